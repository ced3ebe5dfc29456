/*
 * Saves the editor's form as a reusable preset, reads a preset back into a form, and dates new
 * forms. collect_preset_data writes a block for the document type, then the common fields,
 * parties, payments and files, leaving out what belongs to one job. load_preset_data overwrites
 * the form in place in a fixed order: type block, references, common fields, and last the form's
 * own dates and job values, which are put back from a copy made at the start. new_form and
 * date_anew work without a preset and share the rule for the due date.
 */
#include "sales/form/form_presets.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/form_fields.h"
#include "sales/form/prepayments.h"
#include "sales/rules/draft.h"
#include "sales/rules/payment_term.h"

#include <stdexcept>

namespace orvedo::sales {

namespace {

constexpr int OFFER_VALID_DAYS = 30;

// What the type's block of a preset holds besides the fields of invoices.
struct BlockField {
    std::string EditorForm::*member;
    // Relative to the type's own block, unlike the paths in the form_fields tables, which start at
    // the preset's root.
    const char* path;
};
constexpr BlockField INVOICE_BLOCK[] = {{&EditorForm::due_date, "due_date"},
    {&EditorForm::buyer_ref, "buyer_reference"}, {&EditorForm::project_ref, "project_reference"},
    {&EditorForm::contract_ref, "contract_reference"}, {&EditorForm::po_ref, "purchase_order_ref"}};
constexpr BlockField OFFER_BLOCK[] = {{&EditorForm::doc_date, "date"},
    {&EditorForm::valid_until, "valid_until"}, {&EditorForm::buyer_ref, "buyer_reference"},
    {&EditorForm::project_ref, "project_reference"}, {&EditorForm::contract_ref, "contract_reference"}};
constexpr BlockField OC_BLOCK[]
    = {{&EditorForm::doc_date, "date"}, {&EditorForm::buyer_ref, "buyer_reference"},
        {&EditorForm::project_ref, "project_reference"}, {&EditorForm::contract_ref, "contract_reference"},
        {&EditorForm::po_ref, "customer_order_reference"}, {&EditorForm::source_offer, "offer_number"}};

// A type other than these three has no block fields, and the empty span makes put and take do
// nothing.
std::span<const BlockField> block_fields(const std::string& doc_type)
{
    if (doc_type == DocumentType::INVOICE)
        return INVOICE_BLOCK;
    if (doc_type == DocumentType::OFFER)
        return OFFER_BLOCK;
    return doc_type == DocumentType::OC ? std::span<const BlockField>(OC_BLOCK)
                                        : std::span<const BlockField>();
}

// Serves both kinds of table, as it needs just `member` and `path`. The caller must pass the JSON
// node that the table's paths start from: the type's block for a BlockField, the root for a
// FormField.
template <class Fields>
void put(Json& data, const EditorForm& form, const Fields& fields)
{
    for (const auto& field : fields)
        set_path(data, field.path, form.*field.member);
}

template <class Fields>
void take(EditorForm& form, const Json& data, const Fields& fields)
{
    for (const auto& field : fields)
        form.*field.member = text_at(data, field.path);
}

// The three blocks are created together, but only that of the given type is filled; the other two
// stay empty objects. A type without a block key yields no blocks at all.
Json type_blocks(const EditorForm& form, const std::string& doc_type)
{
    Json data = {{"invoice", Json::object()}, {"offer", Json::object()}, {"oc", Json::object()}};
    const auto key = type_block_key(doc_type);
    if (key.empty())
        return Json::object();
    put(data[std::string(key)], form, block_fields(doc_type));
    if (doc_type == DocumentType::INVOICE) {
        put(data, form, INVOICE_FIELDS);
        auto& invoice = data["invoice"];
        invoice["invoice_variant"] = invoice_variant_key(form.invoice_variant);
        invoice["storno_mode"] = storno_mode_key(form.invoice_storno_mode);
        // The code is stored beside the variant, and take_type_block falls back to it when a
        // preset names no variant.
        invoice["invoice_type_code"]
            = derive_invoice_type_code(form.invoice_variant, form.invoice_storno_mode);
        invoice["date"] = form.doc_date;
    }
    return data;
}

// The block is chosen by the type the preset names, or as an invoice if it names none. The form's
// own type is not changed, so an offer stays an offer when it takes an invoice preset.
void take_type_block(EditorForm& form, const Json& data)
{
    const auto named_type = to_upper(text_at(data, "doc_type"));
    const auto doc_type = named_type.empty() ? DocumentType::INVOICE : named_type;
    const auto key = type_block_key(doc_type);
    // Set before the early return, so that a preset of another type leaves no variant or storno
    // mode from the form's earlier content.
    form.invoice_variant = "STANDARD";
    form.invoice_storno_mode = "CREDIT_NOTE";
    if (key.empty())
        return;
    const auto& block = object_at(data, key);
    take(form, block, block_fields(doc_type));
    if (doc_type == DocumentType::INVOICE) {
        take(form, data, INVOICE_FIELDS);
        auto variant = first_text(data, {"invoice.invoice_variant", "invoice_variant"});
        if (variant.empty())
            variant
                = get_invoice_variant_from_type_code(first_text(block, {"invoice_type_code", "type_code"}));
        form.invoice_variant = invoice_variant_key(variant);
        form.invoice_storno_mode = storno_mode_key(first_text(data, {"invoice.storno_mode", "storno_mode"}));
    }
}

// References that the file does not name stay in the form.
void take_references(EditorForm& form, const Json& data)
{
    const auto& references = object_at(data, "reference");
    if (references.empty())
        return;
    for (const auto& field : COMMON_FIELDS) {
        if (!std::string_view(field.path).starts_with("reference."))
            continue;
        // These four can also come from a type block, which has been read by now. If `reference`
        // lacks one of them, that value must survive; the remaining references are overwritten
        // even when the file has none.
        const bool keeps = field.member == &EditorForm::buyer_ref || field.member == &EditorForm::project_ref
            || field.member == &EditorForm::contract_ref || field.member == &EditorForm::po_ref;
        if (const auto& value = get_path(data, field.path); !value.is_null() || !keeps)
            form.*field.member = as_text(value);
    }
}

// The loop comes first, and the lines after it replace single fields that need a default, an older
// key or shortening. References are left to take_references, whose kept values would otherwise be
// lost.
void take_common_fields(EditorForm& form, const Json& data)
{
    for (const auto& field : COMMON_FIELDS)
        if (!std::string_view(field.path).starts_with("reference."))
            form.*field.member = text_at(data, field.path);
    // Bank details directly under `payment` count only if the whole `bank` block is absent or
    // empty. A block with an IBAN but no BIC is taken as it is.
    if (object_at(data, "payment.bank").empty()) {
        form.iban = text_at(data, "payment.iban");
        form.bic = text_at(data, "payment.bic");
    }
    form.payment_method = text_at(data, "payment.method", "BANK_TRANSFER");
    form.payment_card_pan = last_four_digits(form.payment_card_pan);
    form.tax_procedure = text_at(data, "tax.procedure", "STANDARD");
    form.terms_payment_advance_percent = text_at(data, "terms.payment.advance_percent", "0.0");
    form.del_zip = first_text(data, {"delivery.postcode", "delivery.zip"});
    form.del_country = first_text(data, {"delivery.country_code", "delivery.country"});
    form.tax_rep_zip = first_text(data, {"tax_representative.postcode", "tax_representative.zip"});
    form.tax_rep_country
        = first_text(data, {"tax_representative.country_code", "tax_representative.country"});
    // The default applies only if the country key itself is missing. A country stored as blank
    // stays blank.
    if (form.tax_rep_country.empty() && is_missing(get(data, "tax_representative"), "country_code"))
        form.tax_rep_country = "DE";
}

// Undoes part of what the take functions have just read, so it has to run after them. Dates and
// job values found in a preset therefore have no effect on the form.
void keep_own_values(EditorForm& form, const EditorForm& own)
{
    // Document date and valid-until stand in neither owner table, so take_values alone would not
    // bring them back.
    for (const auto& field : DATE_FIELDS)
        form.*field.member = own.*field.member;
    for (const auto owner : {Owner::document, Owner::job})
        take_values(form, owner, own);
}

// Only an offer plans. All others name money that was received once.
std::vector<PrepaymentRow> planned_payments(const Json& data, const EditorForm& own)
{
    // The type of the form decides, not that of the preset: an invoice keeps its own rows even if
    // the preset comes from an offer.
    if (own.current_doc_type != DocumentType::OFFER)
        return own.prepay_rows;
    auto rows = restore_prepayments(get(data, "prepayments"), own.currency);
    // A calendar date belongs to the earlier offer and is emptied. Wording that parse_date cannot
    // read as a date stays.
    for (auto& row : rows)
        if (parse_date(row.date))
            row.date.clear();
    return rows;
}

}

Json collect_preset_data(const EditorForm& given, const PartyForms& parties)
{
    // Works on a copy, so that emptying the job's values does not touch the form on screen.
    auto form = given;
    take_values(form, Owner::job);
    const auto doc_type
        = form.current_doc_type.empty() ? DocumentType::INVOICE : to_upper(form.current_doc_type);
    Json data = {{"doc_type", doc_type}};
    data.update(type_blocks(form, doc_type));
    data["seller_profile"] = parties.seller_profile;
    data["selected_customer"] = parties.selected_customer;
    data["seller"]
        = {{"small_business", parties.company.small_business}, {"iban", trimmed(parties.company.iban)}};
    put(data, form, COMMON_FIELDS);
    data["payment"]["method"] = form.payment_method;
    // Has to follow the common fields, which have just written the number as it stands in the
    // form.
    data["payment"]["card_pan"] = last_four_digits(form.payment_card_pan);
    // Stored as a number, with 0 for an empty or unreadable entry.
    data["terms"]["payment"]["advance_percent"]
        = parse_amount(form.terms_payment_advance_percent).value_or(0.0);
    data["buyer"] = get(export_masterdata(parties), "buyer");
    auto& prepayments = data["prepayments"] = Json::array();
    // The array is written for the other types too, but stays empty, matching planned_payments,
    // which reads it only for offers.
    if (doc_type == DocumentType::OFFER)
        for (const auto& row : form.prepay_rows)
            prepayments.push_back(prepayment_entry(row, form));
    drop_payment_references(data, {trimmed(form.doc_number)});
    data["attachments"] = {{"mode", form.attachments_mode}, {"list", form.attachments_list}};
    data["excel_spec"] = {{"has_spec", form.has_excel_spec}, {"path", form.excel_spec_path}};
    data["paths"] = {{"save_path", form.save_path}, {"logo_path", form.logo_path}};
    return data;
}

// Replaces form fields only. The profile names, buyer and seller values that collect_preset_data
// stores are not applied here, and positions, allowances and charges stay as they are.
void load_preset_data(const Json& data, EditorForm& form)
{
    if (!data.is_object())
        throw std::invalid_argument("Die Datei enthält kein Preset.");
    // Has to be copied before the first take call, as it is the only source for the values put
    // back later.
    const auto own = form;
    take_type_block(form, data);
    take_references(form, data);
    take_common_fields(form, data);
    keep_own_values(form, own);
    form.prepay_rows = planned_payments(data, own);
    form.attachments_mode = text_at(data, "attachments.mode", "NONE");
    form.attachments_list = list_at(data, "attachments.list");
    form.has_excel_spec = flag_at(data, "excel_spec.has_spec");
    form.excel_spec_path = text_at(data, "excel_spec.path");
    form.save_path = text_at(data, "paths.save_path");
    form.logo_path = first_text(data, {"paths.logo", "paths.logo_path"});
}

EditorForm new_form(const std::string& doc_type, bool with_default_dates, int due_days)
{
    EditorForm form;
    form.current_doc_type = doc_type;
    date_anew(form, with_default_dates, due_days);
    // date_anew leaves the service date alone, so it is set here. Without default dates both stay
    // empty.
    form.service_date = form.doc_date;
    return form;
}

// The three dates are cleared first, so a form that is dated again keeps none of its old ones,
// even without default dates.
void date_anew(EditorForm& form, bool with_default_dates, int due_days)
{
    form.doc_date = form.due_date = form.valid_until = {};
    if (!with_default_dates)
        return;
    form.usual_due_days = due_days;
    form.doc_date = d_today();
    // Net days found in the terms text go before the setting: with 30 in the text and due_days of
    // 14, `usual` is 30, while usual_due_days still holds 14.
    const auto usual = typed_net_days(form.payment_terms_text).value_or(due_days);
    // If days_to_pay gives no number, the due date stays empty as cleared above.
    if (const auto days = days_to_pay(form.terms_payment_days, usual))
        form.due_date = d_future(*days);
    form.valid_until = d_future(OFFER_VALID_DAYS);
}

}
