#pragma once

#include "sales/document/handed_out.h"
#include "sales/form/editor_form.h"

// Which text field of the editor's form stands at which place of a document and of a preset, and to whom its
// value belongs. Export, loading and presets walk these tables, and so does whatever gives a document to
// somebody else: a field added here is kept and left behind where it has to be.
namespace orvedo::sales {

// A value goes with its owner: no copy, customer or company gets what belonged to another one.
enum class Owner {
    document, // its own dates
    job, // what names other papers of the same job
    type, // texts: an offer's do not fit an invoice
    customer,
    company,
    nobody, // terms: a template is made for them
};

struct FormField {
    constexpr FormField(std::string EditorForm::*member, const char* path, Owner owner)
        : member(member), path(path), owner(owner)
    {
    }
    std::string EditorForm::*member;
    const char* path;
    Owner owner;
};

inline constexpr FormField COMMON_FIELDS[] = {
    {&EditorForm::doc_thread_id, "doc.thread_id", Owner::job},
    {&EditorForm::buyer_ref, "reference.buyer_reference", Owner::customer},
    {&EditorForm::buyer_kind, "reference.buyer_kind", Owner::customer},
    {&EditorForm::project_ref, "reference.project_reference", Owner::customer},
    {&EditorForm::contract_ref, "reference.contract_reference", Owner::customer},
    {&EditorForm::po_ref, "reference.purchase_order_ref", Owner::customer},
    {&EditorForm::so_ref, "reference.sales_order_ref", Owner::customer},
    {&EditorForm::tool_number, "reference.tool_number", Owner::customer},
    {&EditorForm::reference, "reference.payment_ref", Owner::customer},
    {&EditorForm::source_offer, "reference.source_offer_id", Owner::job},
    {&EditorForm::source_oc, "reference.source_oc_id", Owner::job},
    {&EditorForm::source_invoice, "reference.source_invoice_id", Owner::job},
    {&EditorForm::payment_means_text, "payment.means_text", Owner::nobody},
    {&EditorForm::payment_remittance_info, "payment.remittance_info", Owner::customer},
    {&EditorForm::due_date, "payment.due_date", Owner::document},
    {&EditorForm::payment_terms_code, "payment.terms_code", Owner::nobody},
    {&EditorForm::payment_terms_text, "payment.terms_text", Owner::nobody},
    {&EditorForm::iban, "payment.bank.iban", Owner::company},
    {&EditorForm::bic, "payment.bank.bic", Owner::company},
    {&EditorForm::payment_account_holder, "payment.bank.account_holder", Owner::company},
    {&EditorForm::payment_debit_iban, "payment.debit_iban", Owner::customer},
    {&EditorForm::payment_mandate_id, "payment.mandate_id", Owner::customer},
    {&EditorForm::payment_creditor_id, "payment.creditor_id", Owner::company},
    {&EditorForm::payment_card_pan, "payment.card_pan", Owner::customer},
    {&EditorForm::payment_card_holder, "payment.card_holder", Owner::customer},
    {&EditorForm::del_loc_id, "delivery.location_id", Owner::customer},
    {&EditorForm::del_name, "delivery.name", Owner::customer},
    {&EditorForm::del_street, "delivery.street", Owner::customer},
    {&EditorForm::del_house_no, "delivery.house_no", Owner::customer},
    {&EditorForm::del_zip, "delivery.postcode", Owner::customer},
    {&EditorForm::del_city, "delivery.city", Owner::customer},
    {&EditorForm::del_country, "delivery.country_code", Owner::customer},
    {&EditorForm::del_date, "delivery.date", Owner::document},
    {&EditorForm::del_location_id_scheme, "delivery.location_id_scheme", Owner::customer},
    {&EditorForm::del_carrier_name, "delivery.carrier_name", Owner::customer},
    {&EditorForm::del_tracking_no, "delivery.tracking_no", Owner::job},
    {&EditorForm::tax_rep_name, "tax_representative.name", Owner::company},
    {&EditorForm::tax_rep_street, "tax_representative.street", Owner::company},
    {&EditorForm::tax_rep_zip, "tax_representative.postcode", Owner::company},
    {&EditorForm::tax_rep_city, "tax_representative.city", Owner::company},
    {&EditorForm::tax_rep_country, "tax_representative.country_code", Owner::company},
    {&EditorForm::tax_rep_tax_id, "tax_representative.tax_id", Owner::company},
    {&EditorForm::tax_rep_vat_id, "tax_representative.vat_id", Owner::company},
    {&EditorForm::tax_procedure, "tax.procedure", Owner::nobody},
    {&EditorForm::terms_delivery, "terms.delivery_terms", Owner::nobody},
    {&EditorForm::terms_incoterms, "terms.incoterms_code", Owner::nobody},
    {&EditorForm::terms_warranty, "terms.warranty_text", Owner::nobody},
    {&EditorForm::terms_payment_days, "terms.payment.days", Owner::nobody},
    {&EditorForm::terms_payment_method, "terms.payment.method", Owner::nobody},
    {&EditorForm::text_intro, "texts.intro_text", Owner::type},
    {&EditorForm::text_payment, "texts.payment_text", Owner::type},
    {&EditorForm::text_footer, "texts.footer_text", Owner::type},
    {&EditorForm::text_notes, "texts.notes", Owner::type},
    {&EditorForm::text_reversecharge, "texts.reverse_charge_note", Owner::type},
    {&EditorForm::text_exportnote, "texts.export_note", Owner::type},
    {&EditorForm::language, "settings.pdf_lang", Owner::type},
};

inline constexpr FormField INVOICE_FIELDS[] = {
    {&EditorForm::service_date, "invoice.service_date", Owner::document},
    {&EditorForm::service_period_end, "invoice.service_period_end", Owner::document},
    {&EditorForm::invoice_customer_no, "invoice.customer_no", Owner::customer},
    {&EditorForm::invoice_note, INTERNAL_NOTE, Owner::nobody},
    {&EditorForm::einvoice_note, "invoice.einvoice_note", Owner::document},
    {&EditorForm::invoice_preceding_number, "invoice.preceding_number", Owner::job},
    {&EditorForm::invoice_preceding_date, "invoice.preceding_date", Owner::job},
};

template <class Act>
void for_each_value(Owner owner, const Act& act)
{
    const auto walk = [&](const auto& fields) {
        for (const auto& field : fields)
            if (field.owner == owner)
                act(field.member);
    };
    walk(COMMON_FIELDS);
    walk(INVOICE_FIELDS);
}

// All values of that owner are those of `from`; a blank form has none.
inline void take_values(EditorForm& form, Owner owner, const EditorForm& from = {})
{
    for_each_value(owner, [&](auto member) { form.*member = from.*member; });
}

struct DateField {
    std::string EditorForm::*member;
    const char* label; // as the form names it
};

inline constexpr DateField DATE_FIELDS[] = {
    {&EditorForm::doc_date, "Dokumentdatum"},
    {&EditorForm::service_date, "Leistungsdatum"},
    {&EditorForm::due_date, "Fällig am"},
    {&EditorForm::valid_until, "Gültig bis"},
    {&EditorForm::service_period_end, "Leistung bis"},
    {&EditorForm::invoice_preceding_date, "Vorl. RE-Datum"},
    {&EditorForm::del_date, "Lieferdatum"},
};

// Card numbers are neither stored nor printed beyond their last four digits.
std::string last_four_digits(const std::string& card_number);

}
