#include "sales/form/form_export.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_load.h"
#include "sales/form/prepayments.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// What the export needs in one spelling: dates as 2026-01-31, countries in capitals, no full card number.
EditorForm tidied(const EditorForm& given, bool small_business)
{
    auto form = given;
    for (const auto& field : DATE_FIELDS)
        if (const auto date = parse_date(trimmed(form.*field.member)))
            form.*field.member = to_iso(*date);
    for (const auto country : {&EditorForm::del_country, &EditorForm::tax_rep_country})
        form.*country = text_or(to_upper(trimmed(form.*country)), "DE");
    form.payment_card_pan = last_four_digits(form.payment_card_pan);
    form.currency = text_or(trimmed(form.currency), "EUR");
    form.doc_number = trimmed(form.doc_number);
    if (small_business)
        apply_smallbusiness_defaults(form);
    return form;
}

template <size_t COUNT>
void put_fields(Json& data, const EditorForm& form, const FormField (&fields)[COUNT])
{
    for (const auto& field : fields)
        set_path(data, field.path, trimmed(form.*field.member));
}

Json doc_block(const EditorForm& form, const std::string& doc_type)
{
    return {{"document_number", form.doc_number}, {"document_date", trimmed(form.doc_date)},
        {"document_id", form.current_doc_id}, {"type", doc_type}, {"currency", form.currency},
        {"status", validate_status(doc_type, text_or(form.status, DocumentStatus::DRAFT))},
        {"valid_until", trimmed(form.valid_until)}, {"service_date", trimmed(form.service_date)},
        {"thread_id", trimmed(form.doc_thread_id)}, {"created_at", ""}, {"created_by", ""},
        {"updated_at", ""}};
}

void add_invoice(Json& data, const EditorForm& form)
{
    const auto variant = invoice_variant_key(form.invoice_variant);
    const auto mode = storno_mode_key(form.invoice_storno_mode);
    const auto title = get_invoice_variant_label_de(variant);
    const auto type_code = derive_invoice_type_code(variant, mode);
    const auto due_date = trimmed(form.due_date);
    data["invoice"]
        = {{"number", form.doc_number}, {"date", trimmed(form.doc_date)}, {"currency", form.currency},
            {"due_date", due_date}, {"service_period_start", trimmed(form.service_date)},
            {"type_code", type_code}, {"invoice_type_code", type_code}, {"invoice_variant", variant},
            {"storno_mode", mode}, {"display_title", title}, {"sales_order_ref", trimmed(form.so_ref)}};
    put_fields(data, form, INVOICE_FIELDS);
    auto& doc = data["doc"];
    doc["invoice_variant"] = variant;
    doc["display_title"] = title;
    doc["type_code"] = type_code;
}

void add_type_block(Json& data, const EditorForm& form, const std::string& doc_type)
{
    const Json header = {{"number", form.doc_number}, {"date", trimmed(form.doc_date)}};
    if (doc_type == DocumentType::INVOICE) {
        add_invoice(data, form);
    } else if (doc_type == DocumentType::OFFER) {
        data["offer"] = header;
        data["offer"]["valid_until"] = trimmed(form.valid_until);
    } else if (doc_type == DocumentType::OC) {
        data["oc"] = header;
        data["oc"]["customer_order_reference"] = trimmed(form.po_ref);
        data["oc"]["offer_number"] = trimmed(form.source_offer);
    }
}

// A row that was added and never filled in is no position of the document.
std::vector<PositionRow> rows_with_content(std::vector<PositionRow> rows)
{
    const auto is_blank = [](const PositionRow& row) {
        PositionRow blank;
        blank.tax_rate = row.tax_rate; // a small business has one in every row
        blank.vat_category = row.vat_category;
        return row == blank;
    };
    if (!std::ranges::all_of(rows, is_blank))
        std::erase_if(rows, is_blank);
    return rows;
}

void add_attachments(Json& data, const EditorForm& form)
{
    auto items = Json::array();
    auto files = Json::array();
    auto references = Json::array();
    for (const auto& entry : form.attachments_list) {
        auto item = normalize_attachment_item(entry);
        if (item.is_null())
            continue;
        files.push_back({{"file_name", item["filename"]}, {"mime_type", item["mime"]}, {"content_b64", ""},
            {"sha256", item["hash"]}, {"file_path", item["rel_path"]}});
        references.push_back({{"attachment_id", text_at(entry, "id")}, {"doc_id", form.doc_number},
            {"purpose_code", text_at(entry, "purpose_code", "ZZZ")},
            {"purpose_text", text_at(entry, "description")}, {"file_path", item["rel_path"]}});
        items.push_back(std::move(item));
    }
    data["attachments"] = {
        {"mode", text_or(form.attachments_mode, "NONE")}, {"default_dir", ""}, {"items", std::move(items)}};
    data["attachments_list"] = std::move(files);
    data["attachment_refs"] = std::move(references);
}

Json allowance_charge_items(const Json& items, const char* type)
{
    auto result = Json::array();
    for (const auto& item : items) {
        const auto either = [&](const char* key, const char* older) -> const Json& {
            return is_empty(get(item, key)) ? get(item, older) : get(item, key);
        };
        const auto& percent = either("percent", "percentage");
        Json entry = {{"reason_code", text_at(item, "reason_code")},
            {"reason", as_text(either("reason", "reason_text"))}, {"amount", number_or(get(item, "amount"))},
            {"percent", number_or(percent)},
            {"tax_category_code", as_text(either("tax_category_code", "tax_category"))},
            {"tax_rate", number_or(either("tax_rate", "vatrate"))}, {"type", type}};
        if (const double base = number_or(get(item, "base_amount")); base != 0.0)
            entry["base_amount"] = base;
        result.push_back(std::move(entry));
    }
    return result;
}

}

std::string last_four_digits(const std::string& card_number)
{
    std::string digits;
    for (const char letter : card_number)
        if (letter >= '0' && letter <= '9')
            digits += letter;
    return digits.size() > 4 ? digits.substr(digits.size() - 4) : digits;
}

Json export_document_data(const EditorForm& given, const PartyForms& parties)
{
    const auto form = tidied(given, parties.company.small_business);
    const auto doc_type = text_or(form.current_doc_type, DocumentType::INVOICE);
    Json data;
    data["doc_type"] = doc_type;
    data["doc"] = doc_block(form, doc_type);
    put_fields(data, form, COMMON_FIELDS);
    data["payment"]["means_code"] = code_before_dash(form.payment_method);
    data["terms"]["payment"]["advance_percent"]
        = parse_amount(form.terms_payment_advance_percent).value_or(0.0);
    data["selected_customer"] = trimmed(parties.selected_customer);
    data["seller_profile"] = trimmed(parties.seller_profile);
    auto& prepayments = data["prepayments"] = Json::array();
    for (const auto& row : form.prepay_rows)
        prepayments.push_back(prepayment_entry(row, form));
    data["lines"] = document_lines(rows_with_content(form.positions));
    data["paths"] = {{"logo", trimmed(form.logo_path)}, {"outputdir", trimmed(form.save_path)}};
    add_attachments(data, form);
    data["excel_spec"] = {{"has_spec", form.has_excel_spec}, {"path", form.excel_spec_path}};
    add_type_block(data, form, doc_type);
    return data;
}

Json export_allowances_charges(const EditorForm& given, const PartyForms& parties)
{
    auto form = given;
    if (parties.company.small_business)
        apply_smallbusiness_defaults(form);
    return {{"allowances", allowance_charge_items(form.allowances, "ALLOWANCE")},
        {"charges", allowance_charge_items(form.charges, "CHARGE")}};
}

bool apply_smallbusiness_defaults(EditorForm& form)
{
    bool changed = false;
    for (auto& row : form.positions) {
        const auto before = row;
        row.tax_rate = 0.0;
        if (row.vat_category.empty())
            row.vat_category = "E";
        changed |= row != before;
    }
    for (auto* items : {&form.allowances, &form.charges})
        for (auto& item : *items) {
            item["tax_rate"] = 0.0;
            if (is_empty(get(item, "tax_category_code")))
                item["tax_category_code"] = "E";
        }
    return changed;
}

std::vector<FormProblem> unreadable_fields(const EditorForm& form)
{
    std::vector<FormProblem> problems;
    for (const auto& field : DATE_FIELDS)
        if (const auto text = trimmed(form.*field.member); !text.empty() && !parse_date(text))
            problems.push_back(
                {field.label, fmt::format("{}: „{}“ ist kein gültiges Datum.", field.label, text)});
    constexpr std::pair<std::string PrepaymentRow::*, const char*> AMOUNTS[]
        = {{&PrepaymentRow::tax_rate, "Steuer %"}, {&PrepaymentRow::amount_net, "Netto"},
            {&PrepaymentRow::amount_tax, "MwSt"}, {&PrepaymentRow::amount_gross, "Brutto"}};
    for (size_t i = 0; i < form.prepay_rows.size(); ++i)
        for (const auto& [member, label] : AMOUNTS)
            if (const auto text = trimmed(form.prepay_rows[i].*member); !text.empty() && !parse_amount(text))
                problems.push_back(
                    {label, fmt::format("Abschlag {}, {}: „{}“ ist keine Zahl.", i + 1, label, text)});
    return problems;
}

}
