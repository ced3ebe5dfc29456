/*
 * Turns a stored document snapshot into a filled editor form with its party forms, or into an
 * error text. load_form reads the plain text fields by table first, then lets the specialised
 * loaders overwrite those that need fallbacks, defaults or shortening. Identity is read early
 * because type, status and currency steer later steps; the parties come late, and the
 * small-business flag and the logo wait for the company they bring. The loaders write into one
 * FormLoad local to load_form, so an exception on the way drops the half-filled result and the
 * caller gets the previous form and parties back.
 */
#include "sales/form/form_load.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_fields.h"
#include "sales/form/named_invoice.h"
#include "sales/form/prepayments.h"

#include <algorithm>
#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::sales {

namespace {

const Logger LOG("document_editor");

// The paths stand in order of preference. Trimming comes after the choice, so it has no say in
// which path wins.
std::string first_trimmed(const Json& snapshot, std::initializer_list<std::string_view> paths)
{
    return trimmed(first_text(snapshot, paths));
}

// The type has to be set before the status, because validate_status judges the status against it.
// A snapshot without a status counts as a draft.
void load_identity(EditorForm& form, const Json& snapshot)
{
    form.edit_mode = true;
    form.current_doc_type = document_type(snapshot);
    form.current_doc_id = snapshot_primary_id(snapshot);
    form.last_saved_snapshot_id = text_at(snapshot, "meta.snapshot_id");
    form.workflow_link_context = object_at(snapshot, "meta.workflow_link_context");
    form.doc_number = document_number(snapshot);
    form.last_saved_doc_number = form.doc_number;
    form.status
        = validate_status(form.current_doc_type, text_or(document_status(snapshot), DocumentStatus::DRAFT));
    form.currency = document_currency(snapshot);
    form.doc_date = document_date(snapshot);
}

// Runs after the field tables and the older references have been read: it replaces the service
// date found there and fills the sales order reference only where they left it empty.
void load_type_block(EditorForm& form, const Json& snapshot)
{
    // The start of a service period stands in for a missing service date. This is read for offers
    // and confirmations too, for which load_form skips the invoice table.
    form.service_date = first_text(snapshot,
        {"invoice.service_date", "invoice.service_period_start", "doc.service_date", "service_date"});
    // An invoice may still become an offer.
    form.valid_until = first_text(snapshot, {"offer.valid_until", "doc.valid_until"});
    if (form.current_doc_type != DocumentType::INVOICE)
        return;
    auto variant = first_text(snapshot, {"invoice.invoice_variant", "doc.invoice_variant"});
    // A variant named in the snapshot wins; the type code is consulted only when there is none.
    if (variant.empty())
        variant = get_invoice_variant_from_type_code(
            first_text(snapshot, {"invoice.invoice_type_code", "invoice.type_code"}));
    form.invoice_variant = invoice_variant_key(variant);
    form.invoice_storno_mode = storno_mode_key(text_at(snapshot, "invoice.storno_mode"));
    if (form.so_ref.empty())
        form.so_ref = text_at(snapshot, "invoice.sales_order_ref");
}

// Older documents keep the references under `doc`, or just the buyer's as a text.
void load_older_references(EditorForm& form, const Json& references)
{
    // The table's paths start at the snapshot's root, but `references` is already the block
    // itself. Cutting the 10 characters of the prefix turns "reference.buyer_reference" into
    // "buyer_reference".
    constexpr std::string_view BLOCK = "reference.";
    for (const auto& field : COMMON_FIELDS)
        if (const std::string_view path = field.path; path.starts_with(BLOCK))
            form.*field.member = text_at(references, path.substr(BLOCK.size()));
    // Has to follow the loop, which assigns buyer_ref as well and would overwrite this text.
    if (references.is_string())
        form.buyer_ref = as_text(references);
}

// Refines what the common table has already put into the form, so it must run after it. The card
// number, for one, is read from the form itself and cut down to its last four digits.
void load_payment_and_delivery(EditorForm& form, const Json& snapshot)
{
    const auto means = first_trimmed(snapshot, {"payment.means_code", "payment.method"});
    form.payment_method = means.empty() ? "BANK_TRANSFER" : payment_means_display(means);
    form.payment_card_pan = last_four_digits(form.payment_card_pan);
    form.due_date = document_due_date(snapshot);
    form.usual_due_days = as_int(get_path(snapshot, "settings.due_days"));
    form.del_name = first_text(snapshot, {"delivery.party_name", "delivery.name"});
    form.del_zip = first_text(snapshot, {"delivery.postcode", "delivery.postal_code"});
    // "DE" replaces only a country that is absent or null. One stored as an empty text stays
    // empty.
    for (const auto& [member, path] : {std::pair(&EditorForm::del_country, "delivery.country_code"),
             std::pair(&EditorForm::tax_rep_country, "tax_representative.country_code")})
        if (get_path(snapshot, path).is_null())
            form.*member = "DE";
    if (get_path(snapshot, "tax.procedure").is_null())
        form.tax_procedure = "STANDARD";
    form.terms_payment_advance_percent = text_at(snapshot, "terms.payment.advance_percent", "0.0");
}

// The output folder falls back to that of the previous form at once. The logo may stay empty here,
// because whether the previous one fits is known only after the parties are loaded.
void load_paths(EditorForm& form, const Json& snapshot, const EditorForm& before)
{
    form.logo_path = first_trimmed(snapshot, {"paths.logo", "settings.paths.logo", "settings.logo_path"});
    form.save_path = first_trimmed(snapshot,
        {"paths.outputdir", "paths.save_path", "settings.paths.output_dir", "settings.paths.save_path",
            "settings.default_save_dir", "settings.save_path"});
    if (form.save_path.empty())
        form.save_path = before.save_path;
}

void fill_if_empty(Json& line, const char* key, const Json& value)
{
    if (is_empty(get(line, key)))
        line[key] = value;
}

// Only a unit price that is present but empty is worked out from the net amount: a net of 100 for
// a quantity of 4 gives 25. A line without the key gets 0, and so does a quantity of zero or less,
// which avoids the division.
Json price_per_unit(const Json& line)
{
    if (is_missing(line, "unit_price"))
        return 0.0;
    if (const auto& price = get(line, "unit_price"); !is_empty(price))
        return price;
    const double quantity = first_number(line, {"quantity", "invoiced_quantity"}).to_double();
    const double net = first_number(line, {"line_extension_amount", "net_amount", "amount_net"}).to_double();
    return quantity > 0.0 ? net / quantity : 0.0;
}

// Lines of other origins under the keys that the positions table reads.
Json completed_line(const Json& given)
{
    auto line = given;
    fill_if_empty(line, "name", text_at(line, "description"));
    fill_if_empty(line, "description", text_at(line, "name"));
    // Filled in before the price, since price_per_unit may divide by it. A line without a quantity
    // counts as 1, so an empty unit price then becomes the whole net amount.
    fill_if_empty(
        line, "invoiced_quantity", is_missing(line, "quantity") ? Json(1.0) : Json(line["quantity"]));
    fill_if_empty(line, "line_extension_amount_per_unit", price_per_unit(line));
    // The rate is copied out first, so that the value written does not refer into the line being
    // changed.
    fill_if_empty(line, "tax_percent", Json(get(line, "tax_rate")));
    fill_if_empty(
        line, "vat_category", first_text(line, {"tax_category_code", "vat_category_code", "tax_category"}));
    return line;
}

// Reads `lines`, or `items` when there are no lines. Entries that are not objects are passed over.
std::vector<PositionRow> load_positions(const Json& snapshot)
{
    const auto& lines = list_at(snapshot, "lines");
    std::vector<PositionRow> rows;
    for (const auto& line : lines.empty() ? list_at(snapshot, "items") : lines) {
        if (!line.is_object())
            continue;
        try {
            rows.push_back(position_from_line(completed_line(line)));
        } catch (const std::invalid_argument& error) {
            // Rows are counted as accepted: after two good ones the message names position 3.
            // load_form catches the new exception and gives up the whole document.
            throw std::invalid_argument(fmt::format("Position {}: {}", rows.size() + 1, error.what()));
        }
    }
    // The form gets at least one row, a blank one if the snapshot has no usable line.
    if (rows.empty())
        rows.emplace_back();
    return rows;
}

// The older key takes precedence whenever the snapshot has it, even if the newer one is there too.
const Json& adjustments_at(const Json& snapshot, const char* key, const char* older_key)
{
    return list_at(snapshot, is_missing(snapshot, older_key) ? key : older_key);
}

// The block is either an object with `mode` and `items` or a bare array, which is then the list
// itself. The older `attachments_meta` is read only if `attachments` is neither. A mode other than
// MERGE or SEPARATE becomes NONE.
void load_attachments(EditorForm& form, const Json& snapshot)
{
    const auto& current = get(snapshot, "attachments");
    const auto& block = current.is_structured() ? current : get(snapshot, "attachments_meta");
    const auto mode = text_at(block, "mode");
    form.attachments_mode = mode == "MERGE" || mode == "SEPARATE" ? mode : "NONE";
    form.attachments_list = block.is_array() ? block : list_at(block, "items");
    form.has_excel_spec = flag_at(snapshot, "excel_spec.has_spec");
    form.excel_spec_path = text_at(snapshot, "excel_spec.path");
}

// Without a filled `buyer` block the address is put together from the flat `customer_...` keys at
// the snapshot's root, so load_parties can treat both layouts alike.
Json buyer_of(const Json& snapshot)
{
    if (const auto& buyer = object_at(snapshot, "buyer"); !buyer.empty())
        return buyer;
    Json buyer;
    for (const auto& [key, older] : {std::pair("name", "customer_name"),
             std::pair("street", "customer_street"), std::pair("postcode", "customer_postcode"),
             std::pair("zip", "customer_zip"), std::pair("city", "customer_city"),
             std::pair("country_code", "customer_country"), std::pair("email", "customer_email")})
        buyer[key] = text_at(snapshot, older);
    return buyer;
}

// `parties` comes in holding the previous parties. The buyer is refilled in either case, while a
// snapshot without a seller leaves company and profile as they were.
void load_parties(PartyForms& parties, const Json& snapshot)
{
    const auto buyer = buyer_of(snapshot);
    fill_buyer(parties, buyer_from_snapshot(buyer));
    parties.selected_customer = first_trimmed(buyer, {"profile_name", "name"});
    if (object_at(snapshot, "seller").empty())
        return;
    load_from_snapshot(parties, {{"seller", get(snapshot, "seller")}});
    parties.seller_profile = first_trimmed(snapshot,
        {"seller_profile", "meta.seller_profile", "meta.workflow_link_context.source_seller_profile",
            "seller.profile_name", "seller.company_profile_name", "seller.name"});
    parties.active_company_profile_id
        = first_trimmed(snapshot, {"doc.mandant_id", "seller.company_profile_id"});
    parties.active_company_profile_label = parties.seller_profile;
}

// A document that names no logo shows that of its company, never that of the company shown before.
void keep_logo_of_same_company(FormLoad& load, const EditorForm& before, const PartyForms& parties_before)
{
    // Needs load_paths and load_parties to have run: the first may already have set a logo, the
    // second brings the company name compared here.
    const bool is_same = trimmed(load.parties.company.name) == trimmed(parties_before.company.name);
    if (is_same && load.form.logo_path.empty())
        load.form.logo_path = before.logo_path;
}

}

FormLoad load_form(const Json& snapshot, const EditorForm& before, const PartyForms& parties_before)
{
    FormLoad load{{}, parties_before, !object_at(snapshot, "texts").empty(), {}};
    auto& form = load.form;
    try {
        // An absent block passes. A text or a list in its place stops the load, as type, number
        // and status could not be read from it.
        for (const auto* block : {"meta", "doc"})
            if (const auto& value = get(snapshot, block); !value.is_null() && !value.is_object())
                throw std::invalid_argument(fmt::format("Der Block „{}“ ist beschädigt", block));
        // Comes first because later steps overwrite some of these fields, such as due date,
        // delivery name and postcode.
        for (const auto& field : COMMON_FIELDS)
            form.*field.member = text_at(snapshot, field.path);
        load_identity(form, snapshot);
        if (form.current_doc_type == DocumentType::INVOICE)
            for (const auto& field : INVOICE_FIELDS)
                form.*field.member = text_at(snapshot, field.path);
        if (const auto& references = get(snapshot, "reference"); !references.is_object())
            load_older_references(
                form, is_unset(references) ? get_path(snapshot, "doc.reference") : references);
        load_type_block(form, snapshot);
        load_payment_and_delivery(form, snapshot);
        load_paths(form, snapshot, before);
        form.positions = load_positions(snapshot);
        // Relies on the type and the validated status from load_identity. Allowances and charges
        // are both told whether the document can still be edited.
        const bool is_open = can_edit(form.current_doc_type, form.status);
        form.allowances = adjustment_entries(
            adjustments_at(snapshot, "allowances", "document_allowances"), "ALLOWANCE", is_open);
        form.charges
            = adjustment_entries(adjustments_at(snapshot, "charges", "document_charges"), "CHARGE", is_open);
        form.prepay_rows = restore_prepayments(get(snapshot, "prepayments"), form.currency);
        form.settled_before = object_at(snapshot, SettledBefore::PATH);
        load_attachments(form, snapshot);
        load_parties(load.parties, snapshot);
        // A correction takes the flag from the company just loaded with the document, so this has
        // to follow load_parties.
        if (corrects_another(form))
            form.small_business = load.parties.company.small_business;
        keep_logo_of_same_company(load, before, parties_before);
    } catch (const std::exception& error) {
        LOG.error("Dokument kann nicht geladen werden: {}", error.what());
        // Returns the untouched inputs rather than `load`, which may be half converted. The error
        // text makes ok() false.
        return {before, parties_before, false,
            fmt::format("Dokument konnte nicht geladen werden:\n{}", error.what())};
    }
    return load;
}

}
