/*
 * Turns a document's form and parties into the texts and codes that the e-invoice form edits, and
 * carries edits back. make_record derives each shown value with the same helpers that settle later
 * compares against, so a field nobody touched compares equal and its source values stay as they
 * are. settle works in place on the record's own form and parties.
 */
#include "ui/einvoice/cards/form_record.h"

#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/snapshot_model.h"
#include "sales/worth/payment_means.h"

namespace orvedo::ui {

namespace {

constexpr const char* CANCELLATION = "CANCELLATION_INVOICE";

std::string type_code_of(const sales::EditorForm& form)
{
    return sales::derive_invoice_type_code(form.invoice_variant, form.invoice_storno_mode);
}

std::string payment_code_of(const sales::EditorForm& form)
{
    return sales::payment_means_code(form.payment_method);
}

const std::string& mail_of(const parties::Customer& buyer)
{
    return buyer.contact_email.empty() ? buyer.email : buyer.contact_email;
}

// A cancellation keeps its variant and switches only its mode: "384" gives "CORRECTION", every
// other code, so also "381", gives "CREDIT_NOTE".
void settle_type(const std::string& chosen, sales::EditorForm& form)
{
    if (chosen == type_code_of(form))
        return;
    if (form.invoice_variant == CANCELLATION)
        form.invoice_storno_mode = chosen == "384" ? "CORRECTION" : "CREDIT_NOTE";
    else
        form.invoice_variant = sales::get_invoice_variant_from_type_code(chosen);
}

// The form has one field for both; a new text is the street with its number.
void settle_street(const std::string& typed, std::string& street, std::string& house_no)
{
    if (typed == sales::render_street_line(street, house_no))
        return;
    // The whole line goes into the street, so the old number must go too, or it would be rendered
    // again behind the new text.
    street = typed;
    house_no.clear();
}

}

FormRecord make_record(sales::EditorForm form, sales::PartyForms parties)
{
    FormRecord record;
    record.type_code = type_code_of(form);
    record.payment_code = payment_code_of(form);
    record.seller_street = sales::render_street_line(parties.company.street, parties.company.house_no);
    record.buyer_street = sales::render_street_line(parties.buyer.street, parties.buyer.house_no);
    record.delivery_street = sales::render_street_line(form.del_street, form.del_house_no);
    // settle must write to the same member that mail_of read here; without a contact mail the
    // default, email, stays.
    if (!parties.buyer.contact_email.empty())
        record.buyer_mail_source = &parties::Customer::contact_email;
    record.buyer_mail = mail_of(parties.buyer);
    // The moves come last because everything above still reads both arguments.
    record.form = std::move(form);
    record.parties = std::move(parties);
    return record;
}

void settle(FormRecord& record)
{
    auto& form = record.form;
    auto& buyer = record.parties.buyer;
    auto& company = record.parties.company;
    settle_type(record.type_code, form);
    // The method's own wording is replaced only when its code no longer fits the chosen one.
    if (record.payment_code != payment_code_of(form))
        form.payment_method = sales::payment_means_display(record.payment_code);
    settle_street(record.seller_street, company.street, company.house_no);
    settle_street(record.buyer_street, buyer.street, buyer.house_no);
    settle_street(record.delivery_street, form.del_street, form.del_house_no);
    if (record.buyer_mail != mail_of(buyer))
        buyer.*record.buyer_mail_source = record.buyer_mail;
}

std::vector<std::string> type_codes(const sales::EditorForm& form)
{
    return form.invoice_variant == CANCELLATION ? std::vector<std::string>{"381", "384"}
                                                : std::vector<std::string>{"380", "326", "384", "381"};
}

}
