#include "pdf/letter/context_mapper.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "pdf/letter/context_lines.h"
#include "pdf/letter/logo.h"
#include "pdf/letter/payment_context.h"
#include "pdf/letter/render_context.h"
#include "platform/file.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_context_mapper");

struct FlatKey {
    const char* key;
    std::string_view path;
};

constexpr FlatKey TEXTS[] = {
    {"doc_id", "doc.id"},
    {"seller_name", "seller.name"},
    {"seller_street", "seller.street"},
    {"seller_postcode", "seller.postcode"},
    {"seller_city", "seller.city"},
    {"seller_vat_id", "seller.vat_id"},
    {"seller_tax_no", "seller.tax_no"},
    {"buyer_name", "buyer.name"},
    {"buyer_street", "buyer.street"},
    {"buyer_postcode", "buyer.postcode"},
    {"buyer_city", "buyer.city"},
    {"customer_id", "buyer.customer_id"},
    {"payment_terms", "payment.terms_text"},
    {"bank_iban", "payment.bank.iban"},
    {"bank_bic", "payment.bank.bic"},
    {"bank_account_holder", "payment.bank.account_holder"},
    {"bank_name", "payment.bank.name"},
    {"intro_text", "texts.intro_text"},
    {"footer_text", "texts.footer_text"},
    {"notes", "texts.notes"},
};

constexpr FlatKey INVOICE_TEXTS[] = {
    {"service_date", "invoice.service_date"},
    {"service_period_start", "invoice.service_period_start"},
    {"service_period_end", "invoice.service_period_end"},
    {"buyer_reference", "invoice.buyer_reference"},
    {"purchase_order_ref", "invoice.purchase_order_ref"},
    {"contract_reference", "invoice.contract_reference"},
    {"project_reference", "invoice.project_reference"},
    {"customer_number", "buyer.customer_id"},
    {"preceding_number", "invoice.preceding_number"},
    {"preceding_date", "invoice.preceding_date"},
};

constexpr FlatKey OC_TEXTS[] = {
    {"offer_number", "oc.offer_number"},
    {"offer_date", "oc.offer_date"},
    {"customer_order_reference", "oc.customer_order_reference"},
    {"contract_reference", "oc.contract_reference"},
    {"oc_variances", "texts.oc_variances"},
};

constexpr const char* BLOCKS[] = {"meta", "doc", "seller", "buyer", "amounts", "delivery", "tax", "texts",
    "settings", "reference", "tax_representative", "terms"};
constexpr const char* LISTS[]
    = {"line_allowances", "line_charges", "allowances", "charges", "tax_breakdowns"};

template <size_t Count>
void copy_texts(Json& context, const Json& snapshot, const FlatKey (&keys)[Count])
{
    for (const auto& [key, path] : keys) {
        const auto& value = get_path(snapshot, path);
        context[key] = value.is_null() ? Json("") : value;
    }
}

void require_records(const Json& snapshot, std::initializer_list<const char*> blocks)
{
    for (const auto* block : blocks)
        if (const auto& value = get(snapshot, block); !value.is_null() && !value.is_object())
            throw sales::MalformedSnapshot(fmt::format("{} ist kein Datensatz", block));
}

Json attachment_items(const Json& snapshot)
{
    const auto& attachments = get(snapshot, "attachments");
    return attachments.is_array() ? attachments : list_at(attachments, "items");
}

// On an offer, prepayments are a plan for the future and settle nothing.
void add_offer_schedule(Json& context, const Json& snapshot)
{
    auto schedule = Json::array();
    for (const auto& row : list_at(snapshot, "prepayments"))
        if (row.is_object())
            schedule.push_back(row);
    context["offer_has_payment_schedule"] = !schedule.empty();
    context["offer_payment_schedule"] = std::move(schedule);
}

void add_payment(Json& context, const Json& snapshot, bool is_offer)
{
    const auto due_date = sales::document_due_date(snapshot);
    auto payment_text = fill_payment_text(text_at(snapshot, "texts.payment_text"), due_date);
    if (payment_text.empty() && !due_date.empty())
        payment_text = fmt::format("Zahlung bis {}.", due_date);
    context["payment"] = normalize_payment_for_template(get(snapshot, "payment"));
    context["payment_due_date"] = due_date;
    context["payment_text"] = payment_text;

    context.update(settlement_context(sales::settle(snapshot)));
    if (is_offer)
        add_offer_schedule(context, snapshot);

    const auto qr = build_epc_qr_context(snapshot, as_text(context["doc_type"]));
    context["qr_epc_enabled"] = qr.enabled;
    context["qr_epc_data_uri"] = qr.data_uri;
}

// Templates that were written against the snapshot itself find it here, with the lines as they print.
Json template_snapshot(const Json& snapshot, const Json& context)
{
    auto copy = snapshot;
    copy["lines"] = context["lines"];
    copy["payment"] = context["payment"];
    const auto profile = trimmed_at(snapshot, "seller_profile");
    if (trimmed_at(copy, "seller.name").empty() && !profile.empty())
        ensure_object(copy, "seller")["name"] = profile;
    copy["logo_path"] = context["logo_path"];
    copy["has_logo"] = context["has_logo"];
    return copy;
}

Json base_context(const Json& snapshot, const std::string& doc_type)
{
    require_records(snapshot, {"doc", "delivery"});
    if (object_at(snapshot, "amounts").empty())
        LOG.warning("amounts Block fehlt im Snapshot - PDF zeigt 0!");

    auto context = Json::object();
    for (const auto* block : BLOCKS)
        context[block] = object_at(snapshot, block);
    for (const auto* list : LISTS)
        context[list] = list_at(snapshot, list);
    context["doc_type"] = doc_type;
    copy_texts(context, snapshot, TEXTS);
    context["doc_number"] = sales::document_number(snapshot);
    context["doc_date"] = sales::document_date(snapshot);
    context["lang"] = text_or(first_text(snapshot, {"doc.language", "meta.language"}), "de");
    context["lines"] = map_lines(get(snapshot, "lines"));

    for (const auto* total : {"subtotal_net", "tax_total", "total_gross", "tax_exclusive"})
        context[total] = number_at(snapshot, fmt::format("amounts.{}", total));
    const double payable = number_at(snapshot, "amounts.payable");
    context["payable"] = payable != 0.0 ? Json(payable) : context["total_gross"];
    context["currency"] = sales::document_currency(snapshot);
    context["tax_rates"] = list_at(snapshot, "amounts.by_tax_rate");

    context["pdf_lang"] = text_or(first_text(snapshot, {"settings.pdf_lang"}), as_text(context["lang"]));
    context["pdf_theme"] = text_or(first_text(snapshot, {"settings.pdf_theme"}), "Corporate");
    context["pdf_accent"] = text_or(first_text(snapshot, {"settings.pdf_accent"}), "#70BFCB");

    const bool is_offer = to_upper(trimmed(doc_type)) == sales::DocumentType::OFFER;
    context["is_offer_document"] = is_offer;
    add_payment(context, snapshot, is_offer);
    context["attachments"] = attachment_items(snapshot);
    return context;
}

void add_invoice_keys(Json& context, const Json& snapshot)
{
    require_records(snapshot, {"invoice"});
    context["invoice"] = object_at(snapshot, "invoice");
    copy_texts(context, snapshot, INVOICE_TEXTS);
    context["due_date"] = sales::document_due_date(snapshot);
    context["invoice_number"] = sales::document_number(snapshot);
    context["invoice_date"] = sales::document_date(snapshot);
    if (context["buyer_reference"].is_structured()) {
        LOG.error("invoice.buyer_reference ist Dict - muss String sein!");
        context["buyer_reference"] = "";
    }
    const auto kind = sales::resolve_invoice_kind(snapshot);
    context["invoice_display_title"] = kind.title;
    context["type_code"] = kind.type_code;
    context["is_credit_note"] = kind.is_credit_note;

    const auto& references = get_path(snapshot, "invoice.reference");
    if (!references.is_object())
        return;
    for (const auto* key : {"buyer_reference", "project_reference", "contract_reference",
             "purchase_order_ref", "tool_number", "source_offer_id", "source_oc_id", "source_invoice_id"})
        context[key] = is_missing(references, key) ? Json("") : get(references, key);
    context["references"] = references;
}

void add_offer_keys(Json& context, const Json& snapshot)
{
    context["offer"] = object_at(snapshot, "offer");
    context["offer_number"] = sales::document_number(snapshot);
    context["offer_date"] = sales::document_date(snapshot);
    context["valid_until"] = text_at(snapshot, "doc.valid_until");
    context["offer_specific_text"] = text_at(snapshot, "texts.offer_specific");
}

void add_oc_keys(Json& context, const Json& snapshot)
{
    context["oc"] = object_at(snapshot, "oc");
    context["oc_number"] = sales::document_number(snapshot);
    context["oc_date"] = sales::document_date(snapshot);
    copy_texts(context, snapshot, OC_TEXTS);
}

void add_logo_and_flags(Json& context, const Json& snapshot)
{
    const auto logo = resolve_logo_uri(snapshot);
    context["logo_path"] = logo;
    context["paths"] = object_at(snapshot, "paths");
    context["paths"]["logo"] = logo;
    context["has_logo"] = !logo.empty();
    context["has_delivery_address"] = has_delivery_address(snapshot);
    context["has_attachments"] = !context["attachments"].empty();
    context["has_service_period"]
        = flag_at(context, "service_period_start") && flag_at(context, "service_period_end");
    context["snapshot"] = template_snapshot(snapshot, context);
}

Json fallback_context(const Json& snapshot, const std::string& doc_type)
{
    LOG.warning("Erstelle Fallback-Context für {} (Fehler im Haupt-Mapping)", doc_type);
    Json context = {{MAPPING_FAILED, true}, {"doc_type", doc_type}, {"doc_number", "ERROR"}, {"doc_date", ""},
        {"lang", "de"}};
    for (const auto* block : {"seller", "buyer", "texts"})
        context[block] = object_at(snapshot, block);
    context["lines"] = Json::array();
    context["amounts"]
        = {{"subtotal_net", 0.0}, {"tax_total", 0.0}, {"total_gross", 0.0}, {"currency", "EUR"}};
    context["settings"] = {{"currency", "EUR"}, {"pdf_lang", "de"}};
    context["paths"] = Json::object();
    for (const auto* text : {"logo_path", "qr_epc_data_uri"})
        context[text] = "";
    for (const auto* flag : {"has_delivery_address", "has_logo", "has_attachments", "qr_epc_enabled"})
        context[flag] = false;
    for (const auto* list : LISTS)
        context[list] = Json::array();
    context["attachments"] = Json::array();
    return context;
}

void write_diagnostic_copy(const Json& context, std::initializer_list<std::string> names) noexcept
{
    try {
        const auto text = to_pretty_json(without_payment_data(context));
        for (const auto& name : names)
            platform::write_file_atomic(
                get_logs_root() / "debug" / to_path(name + ".json"), text, platform::Access::owner_only);
    } catch (const std::exception& error) {
        LOG.debug("Kontextkopie nicht geschrieben: {}", error.what());
    }
}

}

Json PDFContextMapper::snapshot_to_invoice_pdf_context(const Json& snapshot) const
{
    try {
        auto context = base_context(snapshot, sales::DocumentType::INVOICE);
        add_invoice_keys(context, snapshot);
        add_logo_and_flags(context, snapshot);
        write_diagnostic_copy(context, {"context_debug"});
        return context;
    } catch (const std::exception& error) {
        LOG.error("INVOICE Context-Mapping fehlgeschlagen: {}", error.what());
        return fallback_context(snapshot, sales::DocumentType::INVOICE);
    }
}

Json PDFContextMapper::snapshot_to_sales_pdf_context(const Json& snapshot) const
{
    const auto& meta = object_at(snapshot, "meta"); // one that names no type is an offer here
    const auto doc_type
        = is_missing(meta, "doc_type") ? sales::DocumentType::OFFER : text_at(meta, "doc_type");
    const auto file = "context_debug_" + text_or(to_lower(doc_type), "sales");
    Json context;
    try {
        context = base_context(snapshot, doc_type);
        if (doc_type == sales::DocumentType::OFFER)
            add_offer_keys(context, snapshot);
        else if (doc_type == sales::DocumentType::OC)
            add_oc_keys(context, snapshot);
        add_logo_and_flags(context, snapshot);
    } catch (const std::exception& error) {
        LOG.error("Sales Context-Mapping fehlgeschlagen: {}", error.what());
        context = fallback_context(snapshot, sales::DocumentType::OFFER);
    }
    write_diagnostic_copy(context, {"context_debug", safe_segment(file)});
    return context;
}

Json without_payment_data(const Json& context)
{
    const std::function<Json(const std::string&, const Json&)> clean
        = [&](const std::string& key, const Json& value) -> Json {
        if (value.is_object()) {
            auto result = Json::object();
            for (const auto& [name, member] : value.items())
                result[name] = clean(name, member);
            return result;
        }
        if (value.is_array()) {
            auto result = Json::array();
            for (const auto& item : value)
                result.push_back(clean(key, item));
            return result;
        }
        if (!value.is_string())
            return value;
        const auto& text = value.get_ref<const std::string&>();
        if (key == "qr_epc_data_uri")
            return "[redacted:qr_epc_data_uri]";
        if (const auto name = to_lower(key); name.find("iban") != std::string::npos || name == "card_pan")
            return mask_iban(text);
        if (trimmed(text).starts_with("data:image/") && text.find("base64,") != std::string::npos)
            return "[redacted:data_image_base64]";
        return value;
    };
    return clean({}, context);
}

}
