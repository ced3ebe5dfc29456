#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// An invoice in the terms of EN 16931. Dates are written 2026-01-31, codes are bare ("C62"), and what is
// empty or has no value stands in no XML. `terms.h` names the number, the German name and the place of every
// member.
namespace orvedo::einvoice {

inline constexpr const char* XRECHNUNG_SPECIFICATION
    = "urn:cen.eu:en16931:2017#compliant#urn:xeinkauf.de:kosit:xrechnung_3.0";
inline constexpr const char* PEPPOL_BILLING = "urn:fdc:peppol.eu:2017:poacc:billing:01:1.0";

using Number = std::optional<Decimal>;

struct Address {
    std::string line1; // street and number
    std::string line2;
    std::string line3;
    std::string city;
    std::string postcode;
    std::string subdivision;
    std::string country_code;

    bool operator==(const Address&) const = default;
};

struct Party : Address {
    std::string name;
    std::string trading_name;
    std::string identifier;
    std::string legal_registration;
    std::string vat_id;
    std::string tax_registration; // Steuernummer
    std::string endpoint; // electronic address
    std::string endpoint_scheme; // "EM", "0204", …
    std::string contact_name;
    std::string phone;
    std::string email;

    bool operator==(const Party&) const = default;
};

struct Seller : Party {
    std::string legal_information;

    bool operator==(const Seller&) const = default;
};

struct Buyer : Party {
    std::string accounting_reference;

    bool operator==(const Buyer&) const = default;
};

struct Payee {
    std::string name;
    std::string identifier;
    std::string legal_registration;

    bool operator==(const Payee&) const = default;
};

struct TaxRepresentative : Address {
    std::string name;
    std::string vat_id;

    bool operator==(const TaxRepresentative&) const = default;
};

struct Delivery : Address {
    std::string name;
    std::string location;
    std::string date;

    bool operator==(const Delivery&) const = default;
};

struct Payment {
    std::string means_code; // UNTDID 4461
    std::string means_text;
    std::string remittance;
    std::string account; // IBAN to pay to
    std::string account_name;
    std::string bic;
    std::string card_number; // at most its first six and last four digits
    std::string card_holder;
    std::string mandate;
    std::string creditor_id;
    std::string debited_account; // the payer's IBAN

    bool operator==(const Payment&) const = default;
};

// Of the whole document or of one line; only the document's name their VAT.
struct AllowanceCharge {
    Number amount;
    Number base_amount;
    Number percentage;
    std::string reason;
    std::string reason_code;
    std::string vat_category;
    Number vat_rate;

    bool operator==(const AllowanceCharge&) const = default;
};

struct VatRow {
    Number taxable_amount;
    Number tax_amount;
    std::string category;
    Number rate;
    std::string exemption_reason;
    std::string exemption_code;

    bool operator==(const VatRow&) const = default;
};

struct Totals {
    Number lines; // sum of the lines' net amounts
    Number allowances;
    Number charges;
    Number net;
    Number vat;
    Number vat_in_accounting_currency;
    Number gross;
    Number paid;
    Number rounding;
    Number due;

    bool operator==(const Totals&) const = default;
};

struct PrecedingInvoice {
    std::string number;
    std::string issue_date;

    bool operator==(const PrecedingInvoice&) const = default;
};

struct SupportingDocument {
    std::string reference;
    std::string description;
    std::string location; // a web address
    std::string mime_code;
    std::string filename;
    std::string content; // the embedded file's bytes
    std::filesystem::path file; // embedded when the XML is written, in place of `content`

    bool is_embedded() const { return !content.empty() || !file.empty(); }
    bool operator==(const SupportingDocument&) const = default;
};

struct Classification {
    std::string code;
    std::string scheme; // UNTDID 7143
    std::string scheme_version;

    bool operator==(const Classification&) const = default;
};

struct ItemAttribute {
    std::string name;
    std::string value;

    bool operator==(const ItemAttribute&) const = default;
};

struct Line {
    std::string id;
    std::string note;
    std::string object_identifier;
    Number quantity;
    std::string unit_code;
    Number net_amount;
    std::string order_line;
    std::string accounting_reference;
    std::string period_start;
    std::string period_end;
    std::vector<AllowanceCharge> allowances;
    std::vector<AllowanceCharge> charges;
    Number net_price;
    Number price_discount;
    Number gross_price;
    Number price_base_quantity;
    std::string price_base_unit;
    std::string vat_category;
    Number vat_rate;
    std::string exemption_code; // these two go to the line's VAT row
    std::string exemption_reason;
    std::string name;
    std::string description;
    std::string seller_item_id;
    std::string buyer_item_id;
    std::string standard_item_id; // GTIN
    std::vector<Classification> classifications;
    std::string origin_country;
    std::vector<ItemAttribute> attributes;

    bool operator==(const Line&) const = default;
};

struct EInvoice {
    std::string number;
    std::string issue_date;
    std::string type_code = "380"; // UNTDID 1001
    std::string currency = "EUR";
    std::string accounting_currency;
    std::string tax_point_date;
    std::string tax_point_code;
    std::string due_date;
    std::string payment_terms;
    std::string buyer_reference; // Leitweg-ID
    std::string project;
    std::string contract;
    std::string purchase_order;
    std::string sales_order;
    std::string receiving_advice;
    std::string despatch_advice;
    std::string tender;
    std::string object_identifier;
    std::string note_subject;
    std::string note;
    std::vector<std::string> further_notes;
    std::string process = PEPPOL_BILLING;
    std::string specification = XRECHNUNG_SPECIFICATION;
    std::string period_start;
    std::string period_end;

    Seller seller;
    Buyer buyer;
    Payee payee;
    TaxRepresentative tax_representative;
    Delivery delivery;
    Payment payment;

    std::vector<PrecedingInvoice> preceding_invoices;
    std::vector<SupportingDocument> documents;
    std::vector<AllowanceCharge> allowances;
    std::vector<AllowanceCharge> charges;
    std::vector<Line> lines;
    std::vector<VatRow> vat_rows;
    Totals totals;

    Json attachment; // kept for files of older versions; stands in no XML
    Json extension = Json::object(); // notes of our own programs; stand in no XML

    bool operator==(const EInvoice&) const = default;
};

// Which group of payment details belongs to a means of payment: XRechnung allows exactly one.
enum class PaymentKind { other, credit_transfer, card, direct_debit };
PaymentKind payment_kind(std::string_view means_code);

// The file format of the record. `complete` writes empty groups too, as a template to fill in.
enum class JsonGroups { filled, complete };
Json to_json(const EInvoice& invoice, JsonGroups groups = JsonGroups::filled);

struct InvalidRecord : std::runtime_error {
    using std::runtime_error::runtime_error;
};
// Throws InvalidRecord, which names the unknown key or the value that is no number.
EInvoice einvoice_from_json(const Json& record);

// The bytes to embed. Throws std::runtime_error with the German message when the file cannot be read.
std::string embedded_content(const SupportingDocument& document);
// Gives embedded files of the same name, whatever its case, names of their own: a.pdf, a__2.pdf.
void make_filenames_unique(std::vector<SupportingDocument>& documents);
// An allowance or charge that has only a percentage gets its amount from it, on its own base or this one.
void complete_amount(AllowanceCharge& item, const Decimal& base);

// Called by nothing yet.
// Lays the values of `source` into `target`. Lists are taken whole. A value that a fresh record has as well
// counts as empty; `overwrite` makes the result a copy of the source, so that nothing of another invoice
// stays.
enum class Merge { fill_empty, overwrite };
void merge(EInvoice& target, const EInvoice& source, Merge how = Merge::fill_empty);

}
