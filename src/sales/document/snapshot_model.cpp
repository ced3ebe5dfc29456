/*
 * Builds empty document snapshots and completes stored ones in place. A stored snapshot goes
 * through normalize_snapshot_schema, which reads its type, copies values from older key names to
 * the current ones and then fills the gaps with defaults. The helpers work on references into that
 * one snapshot and add defaults through set_if_missing, so a value that is present stays. A block
 * that a step needs as a record or list and finds to be something else ends the run with
 * MalformedSnapshot; what was added before that remains in the snapshot.
 */
#include "sales/document/snapshot_model.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

namespace {

// One renaming within a block: the value of key `source` is copied to key `target` of the same
// `block`. A value that changes its block, like the profile that goes from `meta` to `doc`, does
// not fit in here.
struct Alias {
    const char* block;
    const char* target;
    const char* source;
};

// Not interchangeable with the table below: here `doc_type` fills `document_type`, there it fills
// `type`.
constexpr Alias LEGACY_ALIASES[] = {
    {"doc", "document_type", "doc_type"},
    {"doc", "document_date", "issue_date"},
    {"seller", "postcode", "zip"},
    {"seller", "hr_no", "register"},
    {"buyer", "postcode", "zip"},
    {"buyer", "customer_id", "customer_number"},
};

// The order of the rows counts where a target has several sources. The first one with a value
// wins, because after it the target is set: `doctype` "offer" beside `doc_type` "invoice" gives
// the type "offer".
constexpr Alias ALIASES_V10_TO_V11[] = {
    {"doc", "document_date", "issue_date"},
    {"doc", "document_date", "issuedate"},
    {"doc", "language", "lang"},
    {"doc", "type", "doctype"},
    {"doc", "type", "doc_type"},
    {"texts", "intro_text", "intro"},
    {"texts", "payment_text", "payment"},
    {"texts", "footer_text", "footer"},
    {"seller", "vat_id", "vatid"},
    {"seller", "tax_no", "taxno"},
    {"seller", "hr_no", "hrno"},
    {"seller", "postcode", "zip"},
    {"buyer", "vat_id", "vatid"},
    {"buyer", "postcode", "zip"},
    {"buyer", "customer_id", "customer_number"},
};

Json empty_texts(std::initializer_list<const char*> keys)
{
    auto record = Json::object();
    for (const auto* key : keys)
        record[key] = "";
    return record;
}

// `defaults` must be an object. The callers write it as a braced list of pairs, which Json turns
// into an object because each pair starts with a string.
void add_missing(Json& record, const Json& defaults)
{
    for (const auto& [key, value] : defaults.items())
        set_if_missing(record, key, value);
}

void add_missing_texts(Json& record, std::initializer_list<const char*> keys)
{
    for (const auto* key : keys)
        set_if_missing(record, key, "");
}

// A missing key throws too: operator[] inserts a null for it, and null is no object. The block
// must therefore have been added before, by add_blocks or by a step just ahead of the call.
Json& record_at(Json& parent, const char* key)
{
    auto& record = parent[key];
    if (!record.is_object())
        throw MalformedSnapshot(std::string("Snapshot block is no record: ") + key);
    return record;
}

// Hands each item to `complete` by reference, so it is changed in place. An empty list is fine, a
// missing one throws as in record_at. An item that is no record stops the loop when the items
// before it are already completed.
template <class Complete>
void for_each_item(Json& snapshot, const char* key, Complete complete)
{
    auto& items = snapshot[key];
    if (!items.is_array())
        throw MalformedSnapshot(std::string("Snapshot block is no list: ") + key);
    for (auto& item : items) {
        if (!item.is_object())
            throw MalformedSnapshot(std::string("Snapshot item is no record: ") + key);
        complete(item);
    }
}

// The older key stays beside the current one, and a target that already has a value keeps it.
void copy_if_unset(Json& block, const Alias& alias)
{
    const auto& source = get(block, alias.source);
    // `source` points into `block`, and the assignment may insert the target there. The copy is
    // made first, because the right side of an assignment is evaluated before the left one.
    if (!is_unset(source) && is_unset(get(block, alias.target)))
        block[alias.target] = Json(source);
}

// Has to run before the other steps of ensure_all_blocks, since record_at and for_each_item throw
// on a block that is not there.
void add_blocks(Json& snapshot, const std::string& doc_type)
{
    const auto add = [&](std::initializer_list<const char*> keys, const Json& value) {
        for (const auto* key : keys)
            set_if_missing(snapshot, key, value);
    };
    const auto record = Json::object();
    const auto list = Json::array();
    add({"meta", "doc", "seller", "buyer"}, record);
    add({"lines"}, list);
    add({"amounts"}, record);
    add({"allowances", "charges"}, list);
    add({"texts", "settings", "attachments", "attachments_meta", "terms"}, record);
    add({"prepayments"}, list);
    add({"payment", "delivery", "reference"}, record);
    // A type without a block of its own gives an empty key, which must not end up as a member of
    // the snapshot.
    if (const auto block = type_block_key(doc_type); !block.empty())
        set_if_missing(snapshot, block, record);
    add({"tax_breakdowns"}, list);
    add({"tax_representative", "tax"}, record);
}

void complete_party(Json& party, std::initializer_list<const char*> texts)
{
    set_if_missing(party, "country_code", "DE");
    // The code has to be filled in first, as it is the default for the country: a party that has
    // only the code "AT" gets "AT" as its country too, not "DE".
    set_if_missing(party, "country", party["country_code"]);
    add_missing_texts(party, texts);
}

// Language, theme and accent come from the document's own settings before the fixed values apply:
// `pdf_accent` "#000000" in the settings becomes the accent of a `doc` that has none. Needs the
// blocks from add_blocks.
void complete_doc(Json& snapshot, const std::string& doc_type)
{
    const auto& settings = snapshot["settings"];
    // Returns a Json by value, because the fallback is built on the spot and a reference to it
    // would dangle.
    const auto setting = [&](const char* key, const char* fallback) -> Json {
        return is_missing(settings, key) ? Json(fallback) : get(settings, key);
    };
    auto& doc = record_at(snapshot, "doc");
    set_if_missing(doc, "type", doc_type);
    add_missing_texts(doc, {"document_number", "document_date"});
    add_missing(doc,
        {{"currency", document_currency(snapshot)}, {"status", DocumentStatus::DRAFT},
            {"profile", "STANDARD_1.0"}});
    set_if_missing(doc, "language", setting("default_lang", "de"));
    set_if_missing(doc, "theme", setting("pdf_theme", "Corporate"));
    set_if_missing(doc, "accent", setting("pdf_accent", "#70BFCB"));
    add_missing_texts(doc, {"thread_id", "created_at", "updated_at", "created_by"});
}

// The default currency comes from document_currency, as in complete_doc and complete_type_block: a
// fixed one could contradict a document in another currency that merely lacks this key. Missing
// totals become 0, nothing is summed up from the lines.
void complete_amounts(Json& snapshot)
{
    auto& amounts = record_at(snapshot, "amounts");
    set_if_missing(amounts, "currency", document_currency(snapshot));
    add_missing(amounts, {{"subtotal_net", 0.0}, {"tax_total", 0.0}, {"total_gross", 0.0}});
    set_if_missing(amounts, "by_tax_rate", Json::array());
}

void complete_payment(Json& payment)
{
    add_missing_texts(
        payment, {"means_code", "means_text", "remittance_info", "due_date", "terms_code", "terms_text"});
    // The inner record must exist before record_at asks for it. A `bank` that holds only an IBAN
    // keeps it and gets the other three keys as empty texts.
    set_if_missing(payment, "bank", Json::object());
    add_missing_texts(record_at(payment, "bank"), {"iban", "bic", "name", "account_holder"});
    add_missing_texts(payment,
        {"debit_iban", "mandate_id", "creditor_id", "creditor_reference", "card_pan", "card_holder",
            "reference", "id"});
}

void complete_delivery(Json& delivery)
{
    set_if_missing(delivery, "country_code", "DE");
    set_if_missing(delivery, "partial_allowed", false);
    add_missing_texts(delivery,
        {"location_id", "party_name", "name", "street", "postcode", "city", "date", "location_id_scheme",
            "house_no", "tracking_no", "carrier_name", "address_line1", "address_line2",
            "delivery_note_number", "instructions", "method"});
}

// `terms.payment` is a record of its own beside the top-level `payment` that complete_payment
// fills; a value written to one does not reach the other.
void complete_terms(Json& terms)
{
    add_missing_texts(terms, {"delivery_terms", "incoterms_code", "warranty_text"});
    set_if_missing(terms, "payment", Json::object());
    add_missing_texts(record_at(terms, "payment"), {"method", "days", "advance_percent"});
}

// The branches must match type_block_key: add_blocks creates only the block named there, and
// record_at throws for one that nobody created. A type without a branch is left alone.
void complete_type_block(Json& snapshot, const std::string& doc_type)
{
    if (doc_type == DocumentType::INVOICE) {
        auto& invoice = record_at(snapshot, "invoice");
        add_missing(invoice, {{"currency", document_currency(snapshot)}, {"type_code", "380"}});
        add_missing_texts(invoice,
            {"due_date", "service_period_start", "service_period_end", "number", "date", "issue_date",
                "buyer_reference", "project_reference", "contract_reference", "purchase_order_ref"});
    } else if (doc_type == DocumentType::OFFER) {
        add_missing_texts(record_at(snapshot, "offer"),
            {"valid_until", "number", "date", "buyer_reference", "project_reference", "contract_reference"});
    } else if (doc_type == DocumentType::OC) {
        add_missing_texts(record_at(snapshot, "oc"),
            {"number", "date", "buyer_reference", "project_reference", "contract_reference",
                "customer_order_reference", "offer_number", "offer_date"});
    }
}

// Fills gaps without calculating: a line with quantity 2 and unit price 10 but no `amount_net`
// gets 0 there, and a missing `line_no` becomes 0, not the position in the list.
void complete_line(Json& line)
{
    // Built at the first call and then shared by every line. The two lists are spelled out as
    // Json::array(), since empty braces would give null.
    static const Json DEFAULTS = {{"line_no", 0}, {"description", ""}, {"quantity", 0.0}, {"unit", "Stk"},
        {"unit_code", "C62"}, {"unit_price", 0.0}, {"tax_rate", 0.0}, {"amount_net", 0.0},
        {"tax_amount", 0.0}, {"amount_gross", 0.0}, {"product_code", ""}, {"project_ref", ""},
        {"period_start", ""}, {"period_end", ""}, {"notes", ""}, {"vat_category", ""},
        {"vat_category_code", ""}, {"vat_exempt_reason_text", ""}, {"vat_exempt_reason_code", ""},
        {"line_allowances", Json::array()}, {"line_charges", Json::array()}};
    add_missing(line, DEFAULTS);
}

void complete_allowance_charge(Json& item)
{
    set_if_missing(item, "reason_code", "");
    // An item that has only `reason`, say "Rabatt", gets the same text as its `reason_text`; with
    // neither of them it stays empty.
    set_if_missing(item, "reason_text", is_missing(item, "reason") ? Json("") : get(item, "reason"));
    add_missing(item,
        {{"amount", 0.0}, {"percentage", false}, {"base_amount", 0.0}, {"tax_category", ""},
            {"multiplier_factor", 1.0}, {"sequence_numeric", 1}});
}

// To be called only for a type that type_block_key knows: whatever is neither invoice nor offer
// gets the keys of an order confirmation.
Json empty_type_block(const std::string& doc_type)
{
    if (doc_type == DocumentType::INVOICE) {
        Json invoice = {{"invoice_type_code", "380"}, {"status", DocumentStatus::DRAFT}};
        add_missing_texts(invoice,
            {"due_date", "service_period_start", "service_period_end", "payment_terms", "payment_means_code",
                "reference_offer_id", "reference_oc_id"});
        return invoice;
    }
    auto block = doc_type == DocumentType::OFFER ? empty_texts({"valid_until", "reference_request"})
                                                 : empty_texts({"reference_offer_id", "reference_order"});
    block["status"] = DocumentStatus::DRAFT;
    return block;
}

Json empty_party(
    std::initializer_list<const char*> before_country, std::initializer_list<const char*> after_country)
{
    auto party = empty_texts(before_country);
    add_missing(party, {{"country_code", "DE"}, {"country", "DE"}});
    add_missing_texts(party, after_country);
    return party;
}

}

// The views point to string literals, so the result stays valid after `doc_type` is gone.
std::string_view type_block_key(std::string_view doc_type)
{
    if (doc_type == DocumentType::INVOICE)
        return "invoice";
    if (doc_type == DocumentType::OFFER)
        return "offer";
    return doc_type == DocumentType::OC ? "oc" : std::string_view();
}

// Several keys carry their older names here, such as `zip`, `lang`, `intro` and `doc_type`. The
// current ones appear once normalize_snapshot_schema has run over the result. A type that
// type_block_key does not know gives a snapshot without a type block.
Json create_empty_snapshot(const std::string& doc_type)
{
    // One reading of the clock for both times, so that a new document does not look as if it had
    // been changed after its creation.
    const auto now = local_now_iso();
    Json snapshot;
    snapshot["meta"] = {{"doc_type", doc_type}, {"status", DocumentStatus::DRAFT}, {"source", "UI"},
        {"created_at", now}, {"updated_at", now}, {"profile", "STANDARD_1.0"}};
    snapshot["doc"] = {{"doc_type", doc_type}, {"document_number", ""}, {"issue_date", ""},
        {"currency", "EUR"}, {"lang", "de"}, {"status", DocumentStatus::DRAFT}, {"profile", "STANDARD_1.0"}};
    snapshot["seller"] = empty_party({"name", "street", "zip", "city"},
        {"register", "legal_registration_id", "vat_id", "tax_no", "phone", "email", "bank_name", "iban",
            "bic", "website"});
    snapshot["buyer"] = empty_party({"customer_number", "name", "street", "zip", "city"},
        {"vat_id", "tax_no", "contact_name", "contact_email", "contact_phone", "reference"});
    snapshot["lines"] = Json::array();
    snapshot["amounts"] = {{"currency", "EUR"}, {"subtotal_net", 0.0}, {"tax_total", 0.0},
        {"total_gross", 0.0}, {"by_tax_rate", Json::array()}};
    snapshot["allowances"] = Json::array();
    snapshot["charges"] = Json::array();
    snapshot["texts"] = empty_texts({"intro", "payment", "footer", "notes"});
    snapshot["settings"] = {{"pdf_lang", "de"}, {"pdf_theme", "Corporate"}, {"pdf_accent", "#70BFCB"},
        {"include_logo", true}, {"include_watermark", false}, {"currency", "EUR"},
        {"paths", empty_texts({"logo", "output_dir", "save_path"})}};
    snapshot["attachments"] = {{"mode", "KEINE"}, {"items", Json::array()}};
    snapshot["attachments_meta"] = Json::object();
    snapshot["tax_breakdowns"] = Json::array();
    snapshot["delivery"] = Json::object();
    snapshot["terms"] = Json::object();
    snapshot["status"] = DocumentStatus::DRAFT;
    if (const auto block = type_block_key(doc_type); !block.empty())
        snapshot[std::string(block)] = empty_type_block(doc_type);
    return snapshot;
}

// Can be repeated: a second run finds the keys in place and changes nothing. After an exception
// the snapshot is completed only in part, for example with a finished `seller` when `lines` turns
// out to be a text.
void ensure_all_blocks(Json& snapshot, const std::string& doc_type)
{
    if (!snapshot.is_object())
        throw MalformedSnapshot("Snapshot is no record");
    add_blocks(snapshot, doc_type);
    complete_party(record_at(snapshot, "seller"),
        {"name", "street", "city", "vat_id", "tax_no", "phone", "email", "bank_name", "iban", "bic",
            "website"});
    complete_party(record_at(snapshot, "buyer"),
        {"name", "street", "city", "vat_id", "tax_no", "contact_name", "contact_email", "contact_phone"});
    add_missing_texts(record_at(snapshot, "texts"),
        {"notes", "intro_text", "payment_text", "footer_text", "export_note", "reverse_charge_note",
            "offer_specific", "oc_variances"});
    complete_amounts(snapshot);
    complete_doc(snapshot, doc_type);
    complete_payment(record_at(snapshot, "payment"));
    complete_delivery(record_at(snapshot, "delivery"));
    complete_terms(record_at(snapshot, "terms"));
    for_each_item(snapshot, "prepayments", [](Json& item) {
        add_missing_texts(item, {"amount", "date", "reference"});
    });
    add_missing_texts(record_at(snapshot, "reference"),
        {"buyer_reference", "project_reference", "contract_reference", "purchase_order_ref", "tool_number",
            "payment_ref", "source_offer_id", "source_oc_id", "source_invoice_id"});
    auto& representative = record_at(snapshot, "tax_representative");
    set_if_missing(representative, "country_code", "DE");
    add_missing_texts(representative, {"name", "street", "postcode", "city", "tax_id", "vat_id"});
    set_if_missing(record_at(snapshot, "tax"), "procedure", "STANDARD");
    complete_type_block(snapshot, doc_type);
    for_each_item(snapshot, "lines", complete_line);
    for_each_item(snapshot, "allowances", complete_allowance_charge);
    for_each_item(snapshot, "charges", complete_allowance_charge);
}

// The aliases must come before the defaults. A snapshot with `lang` "en" gets the language "en";
// if ensure_all_blocks ran first, `language` would already hold a default such as "de" and the
// "en" would no longer be copied.
Json& normalize_snapshot_schema(Json& snapshot)
{
    const auto doc_type = document_type(snapshot);
    apply_aliases_v10_to_v11(snapshot);
    ensure_all_blocks(snapshot, doc_type);
    return snapshot;
}

// For an invoice, "R-7" goes to two keys at the top, three in `doc` and to `invoice.number`. A
// place left out would keep its former number, which matters for a snapshot copied from another
// document.
void set_document_number(Json& snapshot, const std::string& number)
{
    for (const auto* path : {"doc_id", "document_number", "doc.id", "doc.document_id", "doc.document_number"})
        set_path(snapshot, path, number);
    if (const auto block = type_block_key(document_type(snapshot)); !block.empty())
        ensure_object(snapshot, block)["number"] = number;
}

void apply_known_legacy_aliases(Json& snapshot)
{
    // A block without members is skipped, as operator[] would add it to the snapshot.
    // apply_aliases_v10_to_v11 in contrast creates its blocks.
    for (const auto& alias : LEGACY_ALIASES)
        if (!object_at(snapshot, alias.block).empty())
            copy_if_unset(snapshot[alias.block], alias);
}

void apply_aliases_v10_to_v11(Json& snapshot)
{
    if (!snapshot.is_object())
        throw MalformedSnapshot("Snapshot is no record");
    // All five blocks are records after this loop, which the references and the table rows below
    // rely on. An unset block becomes an empty record; one with other content, such as a number,
    // makes record_at throw.
    for (const auto* key : {"meta", "doc", "seller", "buyer", "texts"}) {
        if (is_unset(get(snapshot, key)))
            snapshot[key] = Json::object();
        record_at(snapshot, key);
    }
    auto& doc = snapshot["doc"];
    const auto& meta = snapshot["meta"];
    // This value changes its block, so it cannot be a row of the table. It has to be copied before
    // complete_doc puts its own default profile into `doc`.
    if (!is_missing(meta, "profile") && is_unset(get(doc, "profile")))
        doc["profile"] = Json(get(meta, "profile"));
    for (const auto& alias : ALIASES_V10_TO_V11)
        copy_if_unset(snapshot[alias.block], alias);
}

// The blank is added only between two parts that both have text: "Hauptstr." and "5" give
// "Hauptstr. 5", an empty street and "5" give "5".
std::string render_street_line(std::string_view street, std::string_view house_no)
{
    auto line = collapse_blanks(street);
    const auto number = collapse_blanks(house_no);
    if (!line.empty() && !number.empty())
        line += ' ';
    return line + number;
}

}
