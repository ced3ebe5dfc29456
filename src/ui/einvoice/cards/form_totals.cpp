/*
 * Computes the sums and then the settlement from them on a copy of the form, so the small-business
 * defaults never reach the record.
 */
#include "ui/einvoice/cards/form_totals.h"

#include "sales/form/adjustments.h"
#include "sales/form/form_export.h"
#include "sales/form/prepayments.h"

namespace orvedo::ui {

FormTotals total_up(const FormRecord& record)
{
    auto form = record.form;
    if (record.parties.company.small_business)
        sales::apply_smallbusiness_defaults(form);
    FormTotals totals;
    totals.sums = sales::form_totals(form);
    totals.settlement = sales::settlement_of(form, totals.sums.tax_inclusive);
    return totals;
}

}
