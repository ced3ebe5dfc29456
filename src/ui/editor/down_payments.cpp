/*
 * Copies the down payments of the invoice that a cancellation or correction names into the form,
 * provided that the form has none yet and a repository is open.
 */
#include "ui/editor/down_payments.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/form/prepayments.h"
#include "sales/store/preceding_invoice.h"
#include "ui/editor/shown_document.h"

namespace orvedo::ui {

void take_over_down_payments(ShownDocument& shown)
{
    const auto& form = shown.form();
    const bool corrects
        = form.invoice_variant == "CANCELLATION_INVOICE" || form.invoice_variant == "CORRECTION_INVOICE";
    const auto repository = shown.app().repositories().sales_repo();
    if (form.current_doc_type != sales::DocumentType::INVOICE || !corrects || !repository
        || sales::has_any_prepayments(form))
        return;
    // Without a matching issued invoice the list stays empty.
    const auto named = sales::find_issued_invoice(*repository, trimmed(form.invoice_preceding_number));
    if (!named)
        return;
    // The rows are restored in the present form's currency, and the form is changed only if there
    // are some.
    auto rows = sales::restore_prepayments(list_at(*named, "prepayments"), form.currency);
    if (!rows.empty())
        shown.change_form([&](sales::EditorForm& changed) { changed.prepay_rows = std::move(rows); });
}

}
