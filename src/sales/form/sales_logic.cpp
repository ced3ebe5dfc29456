/*
 * Turns the collected form data into one record and prices it. SalesLogic::build_ui_snapshot fills
 * the record block by block, mostly through small helpers that read the form, put defaults into
 * the gaps and share no state. Order counts towards the end: totals need the finished lines, the
 * stored allowances and charges need the totals, and the dictionary and attachment views copy
 * blocks that must exist by then. Last, lay_over joins the record with the form data. A position,
 * allowance or charge that is no object throws std::invalid_argument and so ends the build.
 */
#include "sales/form/sales_logic.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lay_over.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/document/stored_number.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_load.h"

#include <stdexcept>

namespace orvedo::sales {

namespace {

using Keys = std::initializer_list<const char*>;

// Counted from the issue date, and used by dates_block when the form brings no valid_until of its
// own.
constexpr int OFFER_VALID_DAYS = 30;

// Replaces null alone: an empty text, 0 or false from the form is an answer and stays. That is how
// include_logo = false survives its default of true.
Json value_or(const Json& record, const char* key, const Json& fallback)
{
    const auto& value = get(record, key);
    return value.is_null() ? fallback : value;
}

// Tests with is_unset where value_or tests for null, so the two can't be swapped freely. The
// fallback is worked out before the call in either case, even when it is then dropped.
Json set_or(const Json& record, const char* key, const Json& fallback)
{
    const auto& value = get(record, key);
    return is_unset(value) ? fallback : value;
}

// Writes all the keys, also those the source lacks, so that a block has the same members whatever
// the form holds. Missing values become the fallback, an empty text unless the caller gives
// another.
void copy_values(Json& target, const Json& source, Keys keys, const Json& fallback = "")
{
    for (const auto* key : keys)
        target[key] = value_or(source, key, fallback);
}

void copy_trimmed(Json& target, const Json& source, Keys keys)
{
    for (const auto* key : keys)
        target[key] = trimmed_at(source, key);
}

// Expects doc_type in upper case, as it is compared with the DocumentType constants as it stands.
// `now` is read once, so a new document has the same created_at and updated_at, and a new OC the
// same confirmed_at as well.
Json head(const Json& ui, const std::string& doc_type)
{
    const auto now = local_now_iso();
    Json result;
    result["doc_type"] = doc_type;
    result["doc_id"] = value_or(ui, "doc_id", "");
    result["rev"] = value_or(ui, "rev", 1);
    result["status"] = set_or(ui, "status", DocumentStatus::DRAFT);
    // A thread id from the form is kept, so a rebuilt document stays in its thread.
    // generate_thread_id runs regardless, and its result is dropped in that case.
    result["thread_id"] = set_or(ui, "thread_id", SalesLogic::generate_thread_id());
    result["created_at"] = set_or(ui, "created_at", now);
    result["updated_at"] = now;
    result["profile"] = value_or(ui, "profile", SalesLogic::DEFAULT_PROFILE);
    result["currency"] = value_or(ui, "currency", SalesLogic::DEFAULT_CURRENCY);
    if (doc_type == DocumentType::OFFER) {
        copy_values(result, ui, {"offer_id", "valid_until", "customer_ref"});
    } else if (doc_type == DocumentType::OC) {
        copy_values(result, ui, {"oc_id", "source_offer_id"});
        result["source_offer_rev"] = value_or(ui, "source_offer_rev", 1);
        result["confirmed_at"] = set_or(ui, "confirmed_at", now);
    }
    return result;
}

// Name and bank details are searched by full path through the whole form, and the first text found
// wins: a seller without an IBAN of its own gets that of payment.bank. The other members come from
// the seller block alone.
Json seller_block(const Json& ui)
{
    const auto& seller = object_at(ui, "seller");
    const auto first
        = [&](std::initializer_list<std::string_view> paths) { return trimmed(first_text(ui, paths)); };
    Json block;
    block["name"] = first({"seller.name", "seller_profile", "payment.bank.account_holder"});
    copy_trimmed(block, seller, {"street", "zip", "city"});
    block["postcode"] = set_or(seller, "postcode", value_or(seller, "zip", ""));
    block["country"] = value_or(seller, "country", "DE");
    // Tried in turn: country_code, the spelling countrycode, and the country set above, which
    // itself falls back to "DE". So this has to follow the line that sets country.
    block["country_code"] = set_or(seller, "country_code", set_or(seller, "countrycode", block["country"]));
    block["vat_id"] = trimmed_at(seller, "vat_id");
    block["tax_no"] = trimmed_at(seller, "tax_number");
    block["hr_no"] = trimmed_at(seller, "legal_registration_id");
    copy_trimmed(block, seller, {"email", "phone"});
    block["bank_name"] = first({"seller.bank_name", "seller.bank", "payment.bank.name"});
    block["iban"] = first({"seller.iban", "payment.bank.iban"});
    block["bic"] = first({"seller.bic", "payment.bank.bic"});
    block["bank"] = block["bank_name"];
    return block;
}

// Unlike the seller, a buyer gets no default country: with neither country nor country_code given,
// both stay empty. A missing customer_id takes over the customer number, which is why
// customer_number is filled first.
Json buyer_block(const Json& ui)
{
    const auto& buyer = object_at(ui, "buyer");
    Json block;
    block["customer_number"] = value_or(buyer, "customer_number", "");
    block["customer_id"] = set_or(buyer, "customer_id", block["customer_number"]);
    copy_trimmed(block, buyer, {"name", "street", "zip", "city"});
    block["postcode"] = set_or(buyer, "postcode", value_or(buyer, "zip", ""));
    block["country"] = value_or(buyer, "country", "");
    block["country_code"] = set_or(buyer, "country_code", block["country"]);
    copy_trimmed(block, buyer, {"vat_id", "email", "phone"});
    return block;
}

// Builds one position. The figures come from InvoiceCalculator::line_amounts and not straight from
// the form, so that quantity, price, rate and net amount belong together. `number` is the place in
// the list, whatever numbering the form had.
Json line_block(const Json& ui_line, int number)
{
    const auto amounts = InvoiceCalculator::line_amounts(ui_line);
    const auto text = trimmed(first_text(ui_line, {"description", "name"}));
    const auto unit = trimmed_at(ui_line, "unit");
    Json line;
    // The same value is stored under several names; writing them in one call keeps them from
    // drifting apart. A further name for a value belongs in the key list of its call.
    const auto put = [&](Keys keys, const Json& value) {
        for (const auto* key : keys)
            line[key] = value;
    };
    put({"line_no", "position"}, number);
    // The description goes before the name, and the winner is written to both: a line with just
    // the name "Schraube" has "Schraube" as its description too.
    put({"name", "description"}, text);
    put({"quantity", "invoiced_quantity"}, amounts.quantity);
    line["unit"] = unit.empty() ? "Stk" : unit;
    line["unit_code"] = set_or(ui_line, "unit_code", "C62");
    put({"unit_price", "line_extension_amount_per_unit"}, amounts.unit_price);
    line["line_total"] = amounts.line_total;
    put({"net_amount", "amount_net", "line_extension_amount"}, amounts.net_amount);
    line["gross_amount"] = amounts.gross_amount;
    put({"tax_rate", "vat_rate", "tax_percent"}, amounts.tax_rate);
    put({"tax_category_code", "vat_category_code", "tax_category", "vat_category"}, amounts.tax_category);
    line["discount_amount"] = amounts.discount_amount;
    line["discount_percent"] = amounts.discount_percent;
    line["item_id"] = trimmed(first_text(ui_line, {"item_id", "product_code"}));
    copy_trimmed(line, ui_line, {"product_code", "notes"});
    // The long key wins, then the short one, then an empty text. The same holds for the code
    // below. The short keys are copied as well further down, so both spellings reach the record.
    line["vat_exempt_reason_text"]
        = set_or(ui_line, "vat_exempt_reason_text", value_or(ui_line, "exempt_reason", ""));
    line["vat_exempt_reason_code"]
        = set_or(ui_line, "vat_exempt_reason_code", value_or(ui_line, "exempt_code", ""));
    copy_values(line, ui_line, {"exempt_reason", "exempt_code", "project_ref", "period_start", "period_end"});
    line["line_allowances"] = amounts.line_allowances;
    line["line_charges"] = amounts.line_charges;
    return line;
}

// An entry that is no object stops the build instead of being skipped, because a dropped position
// would quietly change the total. SnapshotService::build_snapshot_from_ui catches the exception
// and turns it into an error text.
Json lines_block(const Json& ui)
{
    auto lines = Json::array();
    for (const auto& line : list_at(ui, "lines")) {
        if (!line.is_object())
            throw std::invalid_argument("a position is no record");
        // The size is read before the push: the first line finds 0 entries and becomes number 1.
        lines.push_back(line_block(line, static_cast<int>(lines.size()) + 1));
    }
    return lines;
}

Json dates_block(const Json& ui, const std::string& doc_type)
{
    const auto& dates = object_at(ui, "dates");
    Json block;
    block["issue"] = value_or(dates, "issue", to_iso(today()));
    copy_values(block, dates, {"service", "due"});
    if (doc_type == DocumentType::OFFER) {
        const auto issue = text_at(block, "issue");
        // Length and the dash at index 4 are checked before parsing, so that index and substr stay
        // in range and "10.05.2024" is not taken for an ISO date. A time is cut off:
        // "2024-05-10T08:00" is read as 2024-05-10.
        const auto day
            = issue.size() >= 10 && issue[4] == '-' ? parse_date(issue.substr(0, 10)) : std::nullopt;
        // For an issue date of 2024-05-10, 30 days later is 2024-06-09. When the issue date can't
        // be read, the offer is valid until today. A valid_until from the form goes before both.
        block["valid_until"]
            = set_or(dates, "valid_until", to_iso(day ? add_days(*day, OFFER_VALID_DAYS) : today()));
    }
    return block;
}

Json settings_block(const Json& ui)
{
    const auto& settings = object_at(ui, "settings");
    Json block;
    block["pdf_lang"] = value_or(settings, "pdf_lang", SalesLogic::DEFAULT_LANG);
    block["pdf_theme"] = value_or(settings, "pdf_theme", "Corporate");
    block["pdf_accent"] = value_or(settings, "pdf_accent", "#70BFCB");
    // A missing key means on, so a form that doesn't know the switch has it enabled; a key that is
    // there decides by its own value.
    block["pdf_payment_qr_enabled"]
        = is_missing(settings, "pdf_payment_qr_enabled") || flag_at(settings, "pdf_payment_qr_enabled");
    // Without values this member is not written at all, unlike the others here, which have
    // defaults.
    if (const auto& values = object_at(settings, "pdf_theme_values"); !values.empty())
        block["pdf_theme_values"] = values;
    block["include_logo"] = value_or(settings, "include_logo", true);
    block["include_watermark"] = value_or(settings, "include_watermark", false);
    return block;
}

// `bank` is created even when the form has no payment, so the path payment.bank can be followed in
// the record. Just accountholder and reference depend on the form having a payment block; the
// other members are there in either case.
Json payment_block(const Json& ui)
{
    const auto& payment = object_at(ui, "payment");
    const auto& bank = object_at(payment, "bank");
    Json block;
    copy_values(block, payment, {"means_code"});
    copy_values(block["bank"], bank, {"iban", "bic", "account_holder", "name"});
    if (!payment.empty())
        copy_values(block["bank"], bank, {"accountholder"});
    copy_values(
        block, payment, {"creditor_reference", "mandate_id", "terms_code", "terms_text", "due_date", "id"});
    if (!payment.empty())
        copy_values(block, payment, {"reference"});
    return block;
}

// Works in two stages. The first members are there for any document, with "DE" as the default
// country code; the address lines, delivery note, instructions, method and partial_allowed join
// them when the form's delivery block isn't empty.
Json delivery_block(const Json& ui)
{
    const auto& delivery = object_at(ui, "delivery");
    Json block;
    copy_values(
        block, delivery, {"location_id", "party_name", "name", "street", "house_no", "postcode", "city"});
    block["country_code"] = value_or(delivery, "country_code", "DE");
    copy_values(block, delivery, {"date", "location_id_scheme", "carrier_name", "tracking_no"});
    if (!delivery.empty()) {
        copy_values(block, delivery,
            {"address_line1", "address_line2", "postal_code", "delivery_note_number", "instructions",
                "method"});
        block["partial_allowed"] = value_or(delivery, "partial_allowed", false);
    }
    return block;
}

// Takes objects and plain texts and skips other entries, which have no bearing on the totals. A
// text counts as both file name and path: "plan.pdf" gives filename and rel_path "plan.pdf" with
// the mime type application/octet-stream.
Json attachments_block(const Json& ui)
{
    const auto& attachments = object_at(ui, "attachments");
    Json block;
    block["mode"] = value_or(attachments, "mode", "NONE");
    block["default_dir"] = value_or(attachments, "default_dir", "");
    auto& items = block["items"] = Json::array();
    for (const auto& given : list_at(attachments, "items")) {
        if (!given.is_object() && !given.is_string())
            continue;
        const Json source = given.is_object() ? given : Json{{"filename", given}, {"rel_path", given}};
        Json item;
        item["filename"] = value_or(source, "filename", "");
        item["mime"] = value_or(source, "mime", "application/octet-stream");
        copy_values(item, source, {"hash", "rel_path", "kind", "source", "note"});
        copy_einvoice_members(item, source);
        items.push_back(std::move(item));
    }
    return block;
}

// Entries that are no objects are left out without an error. Amount and rate default to the number
// 0.0 and not to an empty text, so that a reader can calculate with them.
Json prepayments_block(const Json& ui)
{
    auto entries = Json::array();
    for (const auto& item : list_at(ui, "prepayments")) {
        if (!item.is_object())
            continue;
        Json entry;
        entry["amount"] = value_or(item, "amount", 0.0);
        copy_values(entry, item, {"date", "description", "reference", "invoice_reference"});
        entry["tax_rate"] = value_or(item, "tax_rate", 0.0);
        entries.push_back(std::move(entry));
    }
    return entries;
}

// `payment` is the block nested in the form's terms, with days and method; it is not the top-level
// payment that payment_block reads.
Json terms_block(const Json& ui)
{
    const auto& terms = object_at(ui, "terms");
    const auto& payment = object_at(terms, "payment");
    Json block;
    copy_values(block, terms, {"delivery_terms", "incoterms_code", "warranty_text"});
    copy_values(block["payment"], payment, {"days", "method"});
    block["payment"]["advance_percent"] = value_or(payment, "advance_percent", 0.0);
    return block;
}

// country_code is "DE" even when the form names no representative, so the block being there is no
// sign that there is one.
Json tax_representative_block(const Json& ui)
{
    const auto& given = object_at(ui, "tax_representative");
    Json block;
    copy_values(block, given, {"name", "street", "postcode", "city"});
    block["country_code"] = value_or(given, "country_code", "DE");
    copy_values(block, given, {"tax_id", "vat_id"});
    return block;
}

// Brings the entries into one shape for two later steps, calculate_totals and
// stored_allowances_charges, which both read the list. As with positions, an entry that is no
// object throws, because leaving it out would change the total.
Json raw_allowances_charges(const Json& ui, const char* key)
{
    auto items = Json::array();
    for (const auto& given : list_at(ui, key)) {
        if (!given.is_object())
            throw std::invalid_argument("an allowance or charge is no record");
        // `percentage` can hold a number or a flag, so it is read twice: as the last source of the
        // number, and as the flag if it is a boolean. An entry with just "percentage": 5 gives
        // percent 5 and, as that isn't 0, the flag true.
        const double percent = first_number(given, {"percent", "percentage_value", "percentage"}).to_double();
        const auto& flag = get(given, "percentage");
        Json item;
        copy_values(item, given, {"reason_code", "reason_text"});
        item["reason"] = set_or(given, "reason", item["reason_text"]);
        item["amount"] = number_or(get(given, "amount"));
        item["percent"] = percent;
        item["percentage"] = flag.is_boolean() ? flag.get<bool>() : percent != 0.0;
        item["base_amount"] = number_or(get(given, "base_amount"));
        item["tax_category_code"] = value_or(given, "tax_category_code", "S");
        item["tax_rate"] = number_or(get(given, "tax_rate"));
        copy_marks(item, given);
        items.push_back(std::move(item));
    }
    return items;
}

// The second stage, after the totals: normalize_ac takes line_net as its base, which is known only
// once the lines are summed. Amounts are rounded for storing. A missing base amount becomes null
// and so stays distinct from a base of 0.
Json stored_allowances_charges(const Json& raw_items, const char* type, const Json& amounts)
{
    const auto base = Decimal::from_double(number_at(amounts, "line_net"));
    auto items = Json::array();
    for (const auto& raw : raw_items) {
        const auto entry = InvoiceCalculator::normalize_ac(raw, type, base);
        Json item;
        item["amount"] = entry.amount.rounded().to_double();
        item["percent"] = entry.percent.to_double();
        item["base_amount"] = entry.base_amount ? Json(entry.base_amount->rounded().to_double()) : Json();
        item["reason"] = entry.reason;
        item["reason_code"] = entry.reason_code;
        item["tax_category_code"] = entry.tax_category_code;
        item["tax_rate"] = entry.tax_rate.to_double();
        item["type"] = entry.type;
        copy_marks(item, raw);
        items.push_back(std::move(item));
    }
    return items;
}

// The header blocks `doc` and `invoice`, `offer` or `oc` under the names of the data dictionary.
void add_dictionary_views(Json& record, const Json& ui)
{
    const auto ui_text = [&](const char* key) { return value_or(ui, key, ""); };
    record["doc"] = {{"type", record["doc_type"]}, {"id", record["doc_id"]}, {"status", record["status"]},
        {"created_at", record["created_at"]}, {"updated_at", record["updated_at"]},
        {"thread_id", record["thread_id"]}, {"revision", record["rev"]}};

    // Reading with [] would add a missing member as null, so head, buyer, settings and reference
    // must be in the record before this function is called.
    const Json reference = record["reference"];
    const auto doc_type = text_at(record, "doc_type");
    Json view;
    view["number"] = ui_text("doc_id");
    if (doc_type == DocumentType::INVOICE) {
        view["type_code"] = ui_text("invoice_type_code");
        copy_values(view, ui, {"preceding_number", "preceding_date"});
        view["issue_date"] = ui_text("date_issue");
        copy_values(view, ui, {"service_date", "due_date"});
        view["customer_no"] = set_or(record["buyer"], "customer_number", ui_text("customer_no"));
        view["reference"] = reference;
        view["currency"] = set_or(ui, "currency", record["currency"]);
        view["language"] = set_or(ui, "language", record["settings"]["pdf_lang"]);
    } else {
        view["date"] = ui_text("date_issue");
        if (doc_type == DocumentType::OFFER)
            copy_values(view, ui, {"valid_from", "valid_until"});
        view["status"] = record["status"];
        // A type other than offer gets three empty texts in place of the reference block: the
        // source is a null Json, so copy_values finds nothing and writes its fallback.
        if (doc_type == DocumentType::OFFER)
            view["reference"] = reference;
        else
            copy_values(view, Json(), {"offer_number", "offer_date", "customer_order_reference"});
    }
    view["project_reference"] = reference["project_ref"];
    view["contract_reference"] = "";
    view["buyer_reference"] = reference["customer_ref"];
    if (doc_type == DocumentType::INVOICE)
        view["purchase_order_ref"] = "";
    // A type without a block name gets no view; storing it regardless would add a member with an
    // empty name.
    if (const auto block = type_block_key(doc_type); !block.empty())
        record[std::string(block)] = std::move(view);
}

// Derives two lists from the same items, in the same order. The file name serves as attachment_id,
// and rel_path as both path and external_reference. It relies on attachments_block, which gives
// its items these members, if only as empty texts.
void add_attachment_views(Json& record)
{
    auto files = Json::array();
    auto references = Json::array();
    for (const auto& item : record["attachments"]["items"]) {
        files.push_back({{"filename", item["filename"]}, {"mime", item["mime"]}, {"path", item["rel_path"]}});
        references.push_back({{"attachment_id", item["filename"]}, {"description", item["note"]},
            {"external_reference", item["rel_path"]}, {"mime_code", item["mime"]}});
    }
    record["attachments_list"] = std::move(files);
    record["attachment_refs"] = std::move(references);
}

}

Json SalesLogic::build_ui_snapshot(const Json& ui_data, const std::string& doc_type) const
{
    // Makes "offer" and "OFFER" build the same record, as the helpers compare the type exactly.
    const auto type = to_upper(doc_type);
    auto record = head(ui_data, type);
    record["seller"] = seller_block(ui_data);
    record["buyer"] = buyer_block(ui_data);
    record["lines"] = lines_block(ui_data);
    copy_trimmed(record["texts"], object_at(ui_data, "texts"), {"intro", "terms", "footer", "notes"});
    record["dates"] = dates_block(ui_data, type);
    copy_trimmed(record["reference"], object_at(ui_data, "reference"),
        {"customer_ref", "project_ref", "order_ref", "source_offer_id", "source_oc_id"});
    record["settings"] = settings_block(ui_data);
    record["payment"] = payment_block(ui_data);
    record["delivery"] = delivery_block(ui_data);
    record["attachments"] = attachments_block(ui_data);
    record["prepayments"] = prepayments_block(ui_data);
    record["terms"] = terms_block(ui_data);
    record["tax_representative"] = tax_representative_block(ui_data);
    record["tax"] = {{"procedure", value_or(object_at(ui_data, "tax"), "procedure", "STANDARD")}};

    // These raw lists stay out of the record, which gets the normalized entries made from them
    // after the totals.
    const auto allowances = raw_allowances_charges(ui_data, "allowances");
    const auto charges = raw_allowances_charges(ui_data, "charges");
    const auto amounts = calculate_totals(record["lines"], allowances, charges);
    record["amounts"] = amounts;
    record["allowances"] = stored_allowances_charges(allowances, "ALLOWANCE", amounts);
    record["charges"] = stored_allowances_charges(charges, "CHARGE", amounts);
    add_dictionary_views(record, ui_data);
    add_attachment_views(record);
    return lay_over(ui_data, record);
}

// Runs twice in a build: from build_ui_snapshot and again through
// SnapshotService::enrich_snapshot_with_totals. Some figures go out under two names, such as
// line_net and subtotal_net or tax_inclusive and total_gross, so a change has to reach both.
Json SalesLogic::calculate_totals(const Json& lines, const Json& allowances, const Json& charges) const
{
    const auto totals = InvoiceCalculator().calculate_totals(lines, allowances, charges);
    auto by_tax_rate = Json::array();
    auto breakdown = Json::array();
    for (const auto& group : totals.tax_breakdown) {
        // The category is left out here, so two groups with one rate but different categories
        // would stay two rows. A group with net 100 and tax 19 has the gross 119.
        by_tax_rate.push_back({{"rate", group.rate}, {"net", group.taxable_amount}, {"tax", group.tax_amount},
            {"gross", group.taxable_amount + group.tax_amount}});
        breakdown.push_back({{"category", group.category}, {"rate", group.rate},
            {"taxable_amount", group.taxable_amount}, {"tax_amount", group.tax_amount}});
    }
    return {{"subtotal_net", totals.line_net}, {"line_net", totals.line_net},
        {"allowance_total", totals.allowance_total}, {"charge_total", totals.charge_total},
        {"tax_exclusive", totals.tax_exclusive}, {"tax_total", totals.tax_amount},
        {"tax_amount", totals.tax_amount}, {"total_gross", totals.tax_inclusive},
        {"tax_inclusive", totals.tax_inclusive}, {"payable", totals.payable}, {"rounding", 0.0},
        {"currency", DEFAULT_CURRENCY}, {"by_tax_rate", by_tax_rate}, {"tax_breakdown", breakdown}};
}

std::string SalesLogic::generate_thread_id()
{
    return random_uuid();
}

}
