/*
 * Keeps a form in step with the earlier invoice that it names. `given_by` works out what the
 * former and the present one give to the form, and `follow_named` replaces a field that is empty
 * or still holds what the former gave. Any variant takes the date; those in `CORRECTING` take
 * service days and taxes, too. `forget_corrected` removes the service days and payments again and
 * has to run while the form still names the corrected invoice.
 */
#include "sales/form/named_invoice.h"

#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_load.h"
#include "sales/form/form_taxes.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

constexpr std::string_view CORRECTING[] = {"CANCELLATION_INVOICE", "CORRECTION_INVOICE", "CREDIT_NOTE"};

bool has_service_of(const EditorForm& form, const EditorForm& other)
{
    return std::ranges::all_of(SERVICE_DAYS, [&](auto member) { return form.*member == other.*member; });
}

void take_service(EditorForm& form, const EditorForm& from)
{
    for (const auto member : SERVICE_DAYS)
        form.*member = from.*member;
}

// What it gives to an invoice of that kind. Without one only the proposed day is given.
EditorForm given_by(const Json& named, const std::string& variant, const std::string& proposed_day)
{
    EditorForm given;
    given.service_date = proposed_day;
    if (named.is_null())
        return given;
    const auto load = load_form(named);
    // An invoice that cannot be loaded counts as none: the proposed day is all that is given.
    if (!load.ok())
        return given;
    const auto& invoice = load.form;
    given.invoice_preceding_date = invoice.doc_date;
    if (std::ranges::count(CORRECTING, variant) == 0)
        return given;
    take_service(given, invoice);
    // `follow_named` takes a status that is set as the sign that an invoice is being corrected.
    given.small_business = load.parties.company.small_business;
    given.positions = invoice.positions;
    given.allowances = invoice.allowances;
    given.charges = invoice.charges;
    // A credit note gets no prepayments from the invoice it names.
    if (variant != "CREDIT_NOTE")
        given.prepay_rows = invoice.prepay_rows;
    return given;
}

}

bool corrects_another(const EditorForm& form)
{
    return form.current_doc_type == DocumentType::INVOICE
        && std::ranges::count(CORRECTING, form.invoice_variant) > 0
        && !trimmed(form.invoice_preceding_number).empty();
}

void follow_named(EditorForm& form, const NamedInvoices& named, bool is_small_business_today)
{
    const auto former = given_by(named.former, named.former_variant, named.proposed_day);
    const auto now = given_by(named.now, form.invoice_variant, named.proposed_day);
    const auto follow = [&](auto member) {
        // If the form has the former invoice's date, 2026-01-31, it takes the new one; if another
        // date was typed, that stays.
        if ((form.*member).empty() || form.*member == former.*member)
            form.*member = now.*member;
    };
    follow(&EditorForm::invoice_preceding_date);
    follow(&EditorForm::prepay_rows);
    form.settled_before.clear(); // the next save knows
    const bool is_corrected = now.small_business.has_value();
    // The service days move together, or the form could mix those of two invoices. They move when
    // all are as the former gave them, or when all are empty and an invoice is corrected.
    if (has_service_of(form, former) || (is_corrected && has_service_of(form, {})))
        take_service(form, now);
    else if (!form.service_date.empty()) // only when it ended, or the delivery, was typed
        follow(&EditorForm::service_date);

    // Goes before `take_taxes`: rates cleared by a change of status are gaps then, which
    // `TaxesOf::untaxed` fills from the corrected invoice.
    take_tax_status(form, now.small_business, is_small_business_today);
    if (!is_corrected)
        return;
    // A cancellation mirrors its invoice and takes over all taxes of matching entries; the other
    // kinds fill in missing ones and keep a rate that was chosen.
    const bool cancels = form.invoice_variant == "CANCELLATION_INVOICE";
    take_taxes(form, now, cancels ? TaxesOf::all : TaxesOf::untaxed);
    if (cancels)
        keep_printed_adjustments(form, named.now);
}

void forget_corrected(EditorForm& form, const std::string& proposed_day)
{
    // In any other document these days and payments are its own and must stay.
    if (!corrects_another(form))
        return;
    take_service(form, {});
    form.service_date = proposed_day;
    form.prepay_rows.clear();
    form.settled_before.clear();
}

}
