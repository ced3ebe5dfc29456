#include "ui/workflow/document_info.h"

#include "foundation/json_access.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/store/artifact_store.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using sales::DocumentType;

constexpr const char* NOTHING = "—";
constexpr size_t MOST_LINKS = 8;

std::string or_nothing(std::string text)
{
    return text.empty() ? NOTHING : text;
}

std::string source_offer(const Json& document, const std::string& type)
{
    const auto number = trimmed_at(document, "reference.source_offer_id");
    if (!number.empty())
        return number;
    return trimmed_at(document, type == DocumentType::OC ? "oc.offer_number" : "invoice.offer_number");
}

std::string describe_links(const std::vector<sales::LinkedDocument>& links)
{
    std::string text;
    for (size_t i = 0; i < std::min(links.size(), MOST_LINKS); ++i)
        text += fmt::format("{}{}: {} {}", i ? "\n" : "",
            links[i].direction == "out" ? "Ausgehend" : "Eingehend",
            sales::get_doc_type_label(links[i].linked_doc_type),
            links[i].linked_doc_number.empty() ? links[i].linked_doc_id : links[i].linked_doc_number);
    if (links.size() > MOST_LINKS)
        text += fmt::format("\n... +{} weitere", links.size() - MOST_LINKS);
    return text;
}

std::filesystem::path existing(const std::optional<std::filesystem::path>& path)
{
    std::error_code error;
    return path && std::filesystem::is_regular_file(*path, error) ? *path : std::filesystem::path();
}

}

DocumentInfo read_document_info(const sales::SalesRepository& repository, const Json& row)
{
    const auto type = text_at(row, "doc_type");
    const auto id = text_at(row, "id");
    const auto document = repository.load_document(type, id).value_or(Json::object());
    DocumentInfo info;
    info.lines = {
        {"Dokument:", text_at(row, "type") + " " + text_at(row, "number")},
        {"Status:", text_at(row, "status")},
        {"Mahn:", text_at(row, "dunning")},
        {"Kunde:", text_at(row, "customer")},
        {"Datum:", text_at(row, "date")},
        {"Betrag:", text_at(row, "amount")},
        {"Quelle Angebot:", or_nothing(source_offer(document, type))},
        {"Quelle AB:", or_nothing(trimmed_at(document, "reference.source_oc_id"))},
        {"Quelle Rechnung:", or_nothing(trimmed_at(document, "reference.source_invoice_id"))},
        {"Verknüpfungen:", or_nothing(describe_links(repository.list_document_links(type, id)))},
    };
    if (const auto version = text_at(document, "meta.snapshot_id"); !version.empty()) {
        info.pdf = existing(sales::resolve_artifact_path(version, sales::KIND_PDF));
        info.hybrid_pdf = existing(sales::resolve_artifact_path(version, sales::KIND_ZUGFERD_HYBRID_PDF));
    }
    if (type == DocumentType::INVOICE)
        info.dunning_pdf = existing(repository.get_latest_dunning_pdf_path(id));
    return info;
}

}
