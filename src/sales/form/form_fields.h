#pragma once

#include "sales/document/handed_out.h"
#include "sales/form/editor_form.h"

// Which text field of the editor's form stands at which place of a document and of a preset. Export, loading
// and presets walk these tables, so that a field added here survives all three.
namespace orvedo::sales {

struct FormField {
    std::string EditorForm::*member;
    const char* path;
};

inline constexpr FormField COMMON_FIELDS[] = {
    {&EditorForm::doc_thread_id, "doc.thread_id"},
    {&EditorForm::buyer_ref, "reference.buyer_reference"},
    {&EditorForm::project_ref, "reference.project_reference"},
    {&EditorForm::contract_ref, "reference.contract_reference"},
    {&EditorForm::po_ref, "reference.purchase_order_ref"},
    {&EditorForm::so_ref, "reference.sales_order_ref"},
    {&EditorForm::tool_number, "reference.tool_number"},
    {&EditorForm::reference, "reference.payment_ref"},
    {&EditorForm::source_offer, "reference.source_offer_id"},
    {&EditorForm::source_oc, "reference.source_oc_id"},
    {&EditorForm::source_invoice, "reference.source_invoice_id"},
    {&EditorForm::payment_means_text, "payment.means_text"},
    {&EditorForm::payment_remittance_info, "payment.remittance_info"},
    {&EditorForm::due_date, "payment.due_date"},
    {&EditorForm::payment_terms_code, "payment.terms_code"},
    {&EditorForm::payment_terms_text, "payment.terms_text"},
    {&EditorForm::iban, "payment.bank.iban"},
    {&EditorForm::bic, "payment.bank.bic"},
    {&EditorForm::payment_account_holder, "payment.bank.account_holder"},
    {&EditorForm::payment_debit_iban, "payment.debit_iban"},
    {&EditorForm::payment_mandate_id, "payment.mandate_id"},
    {&EditorForm::payment_creditor_id, "payment.creditor_id"},
    {&EditorForm::payment_card_pan, "payment.card_pan"},
    {&EditorForm::payment_card_holder, "payment.card_holder"},
    {&EditorForm::del_loc_id, "delivery.location_id"},
    {&EditorForm::del_name, "delivery.name"},
    {&EditorForm::del_street, "delivery.street"},
    {&EditorForm::del_house_no, "delivery.house_no"},
    {&EditorForm::del_zip, "delivery.postcode"},
    {&EditorForm::del_city, "delivery.city"},
    {&EditorForm::del_country, "delivery.country_code"},
    {&EditorForm::del_date, "delivery.date"},
    {&EditorForm::del_location_id_scheme, "delivery.location_id_scheme"},
    {&EditorForm::del_carrier_name, "delivery.carrier_name"},
    {&EditorForm::del_tracking_no, "delivery.tracking_no"},
    {&EditorForm::tax_rep_name, "tax_representative.name"},
    {&EditorForm::tax_rep_street, "tax_representative.street"},
    {&EditorForm::tax_rep_zip, "tax_representative.postcode"},
    {&EditorForm::tax_rep_city, "tax_representative.city"},
    {&EditorForm::tax_rep_country, "tax_representative.country_code"},
    {&EditorForm::tax_rep_tax_id, "tax_representative.tax_id"},
    {&EditorForm::tax_rep_vat_id, "tax_representative.vat_id"},
    {&EditorForm::tax_procedure, "tax.procedure"},
    {&EditorForm::terms_delivery, "terms.delivery_terms"},
    {&EditorForm::terms_incoterms, "terms.incoterms_code"},
    {&EditorForm::terms_warranty, "terms.warranty_text"},
    {&EditorForm::terms_payment_days, "terms.payment.days"},
    {&EditorForm::terms_payment_method, "terms.payment.method"},
    {&EditorForm::text_intro, "texts.intro_text"},
    {&EditorForm::text_payment, "texts.payment_text"},
    {&EditorForm::text_footer, "texts.footer_text"},
    {&EditorForm::text_notes, "texts.notes"},
    {&EditorForm::text_reversecharge, "texts.reverse_charge_note"},
    {&EditorForm::text_exportnote, "texts.export_note"},
    {&EditorForm::language, "settings.pdf_lang"},
};

inline constexpr FormField INVOICE_FIELDS[] = {
    {&EditorForm::service_date, "invoice.service_date"},
    {&EditorForm::service_period_end, "invoice.service_period_end"},
    {&EditorForm::invoice_customer_no, "invoice.customer_no"},
    {&EditorForm::invoice_note, INTERNAL_NOTE},
    {&EditorForm::einvoice_note, "invoice.einvoice_note"},
    {&EditorForm::invoice_preceding_number, "invoice.preceding_number"},
    {&EditorForm::invoice_preceding_date, "invoice.preceding_date"},
};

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
