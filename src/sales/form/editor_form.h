#pragma once

#include "sales/document/lifecycle.h"
#include "sales/document/position_row.h"

#include <string>
#include <vector>

namespace orvedo::sales {

// A down payment of an invoice, or an instalment in the payment plan of an offer; numbers as typed.
struct PrepaymentRow {
    std::string description;
    std::string reference; // the milestone of an offer's instalment
    std::string invoice_reference; // number of the down-payment invoice
    std::string date; // when an offer's instalment is due; free text
    std::string tax_rate;
    std::string amount_net;
    std::string amount_tax;
    std::string amount_gross;
    std::string currency;

    bool operator==(const PrepaymentRow&) const = default;
};

// Everything the document editor's form holds, as the fields show it. Texts are UTF-8, dates 2026-01-31,
// types and statuses their upper-case keys. The buyer and the seller stand in PartyForms. A
// default-constructed form is a new invoice without dates and default texts (see new_form).
struct EditorForm {
    // the document and where it is stored
    std::string current_doc_type = DocumentType::INVOICE;
    std::string current_doc_id; // empty until the document is stored
    bool edit_mode = false; // a stored document keeps its number when the type changes
    std::string last_saved_snapshot_id;
    std::string last_saved_doc_number;
    std::string status = "DRAFT";
    std::string doc_thread_id;
    Json workflow_link_context = Json::object();

    std::string preset_name; // under which the form was last saved as a preset

    std::string doc_number;
    std::string proposed_number; // by the program: it follows customer and date
    std::string numbered_day; // the document's date when a number was last proposed
    std::string doc_date;
    std::string service_date;
    std::string due_date; // the one due date, shown at two places
    int usual_due_days = 0; // the user's own term on the day when it was proposed or saved
    std::string valid_until;
    std::string currency = "EUR";
    std::string reference; // the seller's own reference
    std::string save_path;
    std::string logo_path;

    // invoices
    std::string invoice_variant = "STANDARD";
    std::string invoice_storno_mode = "CREDIT_NOTE";
    std::string service_period_end;
    std::string invoice_customer_no;
    std::string invoice_note; // for the house alone
    std::string einvoice_note; // BT-22 of an imported invoice, for the customer
    std::string invoice_preceding_number;
    std::string invoice_preceding_date;
    // Of the invoice that this one corrects or cancels; unset: the company's of today.
    std::optional<bool> small_business;

    // Typed as the name of buyer or seller, though no stored one is called so: the document keeps its own.
    std::string unknown_customer;
    std::string unknown_company;

    // tax
    std::string tax_procedure = "STANDARD";
    std::string tax_rep_name;
    std::string tax_rep_vat_id;
    std::string tax_rep_tax_id;
    std::string tax_rep_street;
    std::string tax_rep_zip;
    std::string tax_rep_city;
    std::string tax_rep_country = "DE";

    // references
    std::string buyer_ref;
    std::string buyer_kind; // "B2G" or "B2B", as the user has switched; empty: his Leitweg-ID tells
    std::string project_ref;
    std::string contract_ref;
    std::string po_ref;
    std::string so_ref;
    std::string tool_number;
    std::string source_offer;
    std::string source_oc;
    std::string source_invoice;

    // payment
    std::string payment_method = "BANK_TRANSFER"; // a code, with its label behind " - " where it has one
    std::string iban;
    std::string bic;
    std::string payment_account_holder;
    std::string payment_means_text;
    std::string payment_remittance_info;
    std::string payment_terms_code;
    std::string payment_terms_text;
    std::string payment_debit_iban;
    std::string payment_mandate_id;
    std::string payment_creditor_id;
    std::string payment_card_pan; // the last four digits only
    std::string payment_card_holder;

    // delivery
    std::string del_loc_id;
    std::string del_location_id_scheme;
    std::string del_name;
    std::string del_street;
    std::string del_house_no;
    std::string del_zip;
    std::string del_city;
    std::string del_country;
    std::string del_date;
    std::string del_carrier_name;
    std::string del_tracking_no;

    // terms
    std::string terms_delivery;
    std::string terms_incoterms;
    std::string terms_warranty;
    std::string terms_payment_days;
    std::string terms_payment_method;
    std::string terms_payment_advance_percent;

    // texts
    std::string text_intro;
    std::string text_payment;
    std::string text_footer;
    std::string text_reversecharge;
    std::string text_exportnote;
    std::string text_notes;
    std::string language; // of the texts and of the whole letter, "de" or "en"; empty: that of the day
    bool use_default_reversecharge = false;
    bool use_default_exportnote = false;

    std::vector<PositionRow> positions = {PositionRow()};
    Json allowances = Json::array(); // of the whole document
    Json charges = Json::array();
    std::vector<PrepaymentRow> prepay_rows;
    Json settled_before = Json::object(); // as the last save noted it, see SettledBefore

    std::string attachments_mode = "NONE"; // "NONE", "MERGE" or "SEPARATE"
    Json attachments_list = Json::array(); // paths and records of stored attachments
    bool has_excel_spec = false; // a picture of a specification is attached
    std::string excel_spec_path;

    bool operator==(const EditorForm&) const = default;
};

}
