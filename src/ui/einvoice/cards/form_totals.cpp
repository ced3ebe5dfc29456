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
    auto prepayments = Json::array();
    if (sales::has_any_prepayments(form))
        for (const auto& row : form.prepay_rows)
            prepayments.push_back(sales::prepayment_entry(row, form));
    totals.settlement = sales::settle({
        {"doc", {{"type", form.current_doc_type}, {"currency", form.currency}}},
        {"amounts", {{"total_gross", totals.sums.tax_inclusive}}},
        {"prepayments", prepayments},
    });
    return totals;
}

}
