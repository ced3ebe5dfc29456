/*
 * Reads received documents from the database and turns their fields into the texts that lists
 * show. read_receipts loads gates, files and documents with link counts separately and joins them
 * in memory by document id. One table of source types gives both the label and the order in which
 * name_file tries a document's files; other types fall back to their stored text and a general
 * order. find_validation_report works on its own, going from stored artifacts to the paths in a
 * validation event.
 */
#include "finance/incoming/receipts.h"

#include "database/rows.h"
#include "einvoice/incoming/incoming_documents.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace orvedo::finance {

using namespace sales;

namespace {

constexpr const char* NONE = "—";

struct SourceType {
    std::string_view code;
    const char* text;
    std::vector<std::string> kinds;
};
// The order of kinds decides which file stands for a document, as name_file stops at the first one
// stored. A ZUGFERD_PDF document with a raw PDF and extracted XML but no VIS-PDF gets "RAW_PDF".
const SourceType SOURCE_TYPES[] = {
    {"EINV_XML", "E-Rechnung XML", {KIND_INCOMING_VIS_PDF, KIND_XR_XML, KIND_INCOMING_ZUGFERD_XML_EXTRACTED}},
    {"ZUGFERD_PDF", "ZUGFeRD-PDF",
        {KIND_INCOMING_VIS_PDF, KIND_INCOMING_PDF_RAW, KIND_INCOMING_ZUGFERD_XML_EXTRACTED}},
    {"PDF", "PDF", {KIND_INCOMING_PDF_RAW}},
    {"IMAGE", "Bild", {KIND_INCOMING_IMAGE_RAW}},
};

// Null means an unknown type. Otherwise the pointer leads into the static table, so it outlives
// the call.
const SourceType* find_source_type(std::string_view source_type)
{
    const auto code = to_upper(trimmed(source_type));
    const auto* found = std::ranges::find(SOURCE_TYPES, std::string_view(code), &SourceType::code);
    return found == std::end(SOURCE_TYPES) ? nullptr : found;
}

struct KindName {
    std::string_view kind;
    const char* name;
};
constexpr KindName KIND_NAMES[] = {
    {KIND_ZUGFERD_HYBRID_PDF, "HYBRID_PDF"},
    {KIND_INCOMING_VIS_PDF, "VIS-PDF"},
    {KIND_INCOMING_PDF_RAW, "RAW_PDF"},
    {KIND_XR_XML, "RAW_XML"},
    {KIND_INCOMING_ZUGFERD_XML_EXTRACTED, "RAW_XML"},
    {KIND_INCOMING_IMAGE_RAW, "IMAGE"},
};

std::string kind_text(const std::string& kind)
{
    const auto* found = std::ranges::find(KIND_NAMES, std::string_view(kind), &KindName::kind);
    return found == std::end(KIND_NAMES) ? kind : found->name;
}

// Path by document and kind.
using Files = std::map<std::pair<std::string, std::string>, std::string>;

// Kinds are upper-cased in SQL because the map is searched by exact key. emplace keeps the first
// row for a document and kind and drops later ones.
Files read_files(SQLite::Database& db)
{
    Files files;
    for (const auto& row : database::query(db,
             "SELECT snapshot_id, upper(kind) AS kind, rel_path FROM artifacts WHERE trim(rel_path) <> ''"
             " AND snapshot_id IN (SELECT id FROM incoming_documents)"))
        files.emplace(std::pair(text_at(row, "snapshot_id"), text_at(row, "kind")), text_at(row, "rel_path"));
    return files;
}

// Needs receipt.document to be filled, since the id and the source type come from it. Without a
// file, receipt_file_name gets an empty stored name.
void name_file(Receipt& receipt, const Files& files)
{
    std::string stored_name;
    receipt.file_kind = NONE;
    for (const auto& kind : artifact_kinds(text_at(receipt.document, "source_type")))
        if (const auto file = files.find({receipt.id(), kind}); file != files.end()) {
            receipt.file_kind = kind_text(kind);
            stored_name = from_path(to_path(file->second).filename());
            break;
        }
    receipt.file_name = receipt_file_name(receipt.document, stored_name);
}

// Event rows of a shared database name these files: only the program's own folders are opened.
std::optional<std::filesystem::path> resolve_report(const std::string& text)
{
    // A relative path fails the absolute test as it stands and is then tried below each root.
    // Joining an absolute path to a root leaves it unchanged, so it must already lie inside one.
    const auto path = to_path(text);
    for (const auto& root : {get_appdata_root(), active_artifacts_root()})
        for (const auto& file : {path, root / path})
            if (platform::is_absolute_path(file) && is_inside(file, root) && is_file(file))
                return file;
    return std::nullopt;
}

}

std::string Receipt::id() const
{
    return text_at(document, "id");
}

bool Receipt::is_einvoice() const
{
    return einvoice::IncomingDocuments::is_erechnung_incoming_source_type(text_at(document, "source_type"));
}

bool Receipt::is_manual() const
{
    const auto type = to_upper(trimmed_at(document, "source_type"));
    return type == "PDF" || type == "IMAGE";
}

std::vector<Receipt> read_receipts(const database::SQLiteStore& store)
{
    auto db = store.conn();
    auto gates = einvoice::IncomingDocuments(store).read_finance_gates();
    const auto files = read_files(db);
    std::vector<Receipt> receipts;
    // Links are counted per target before the join, so a document with three links still gives one
    // row, with links = 3. rowid settles the order where created_at is equal.
    for (auto& row : database::query(db,
             "SELECT d.*, coalesce(l.links, 0) AS links FROM incoming_documents d LEFT JOIN"
             " (SELECT target_id, count(*) AS links FROM bank_tx_links"
             " WHERE target_type IN ('INCOMING_DOC', 'INCOMING') GROUP BY target_id) l"
             " ON l.target_id = d.id ORDER BY d.created_at DESC, d.rowid DESC")) {
        auto& receipt = receipts.emplace_back();
        // The count leaves the row before the move, so that document holds only stored columns.
        // The gate and name_file look up by receipt.id(), so they must come after the move.
        receipt.links = as_int(get(row, "links"));
        row.erase("links");
        receipt.document = std::move(row);
        receipt.gate = gates[receipt.id()];
        name_file(receipt, files);
    }
    return receipts;
}

std::string source_type_text(std::string_view source_type)
{
    const auto* known = find_source_type(source_type);
    return known ? known->text : trimmed(source_type);
}

std::string receipt_amount_text(const Json& amount, const Json& document)
{
    // A stored 0 is a number and gives "0.00 EUR", not "—".
    if (!amount.is_number())
        return NONE;
    return fmt::format("{:.2f} {}", amount.get<double>(), text_or(trimmed_at(document, "currency"), "EUR"));
}

std::string receipt_amount_text(const Json& document)
{
    // A payable amount of 0 also counts as a number, so it wins over the gross one.
    const auto& payable = get(document, "amount_payable");
    return receipt_amount_text(payable.is_number() ? payable : get(document, "amount_gross"), document);
}

std::string vendor_text(const Json& document)
{
    const auto name = text_or(trimmed_at(document, "vendor_name_raw"), NONE);
    const auto number = trimmed_at(document, "vendor_number");
    return number.empty() ? name : fmt::format("{} (Nr. {})", name, number);
}

std::string day_of(const std::string& time)
{
    // Cuts the text without parsing it: "2024-05-03T10:15:00" gives "2024-05-03".
    return text_or(first_characters(trimmed(time), 10), NONE);
}

std::vector<std::string> artifact_kinds(std::string_view source_type)
{
    const auto* known = find_source_type(source_type);
    return known ? known->kinds
                 : std::vector<std::string>{KIND_INCOMING_VIS_PDF, KIND_INCOMING_PDF_RAW, KIND_XR_XML,
                     KIND_INCOMING_IMAGE_RAW, KIND_INCOMING_ZUGFERD_XML_EXTRACTED};
}

std::optional<std::filesystem::path> find_validation_report(
    const database::SQLiteStore& store, const std::string& document_id)
{
    for (const char* kind : {KIND_INCOMING_VALIDATION_REPORT_HTML, KIND_INCOMING_VALIDATION_REPORT_XML})
        if (const auto path = resolve_artifact_path(document_id, kind); path && is_file(*path))
            return path;
    const auto events
        = einvoice::IncomingDocuments(store).list_incoming_document_events(document_id, {"validated"}, 1);
    if (events.empty())
        return std::nullopt;
    // The keys stand in order of preference; an empty path or one that resolve_report turns down
    // gives way to the next. Only one event is asked for, so no older one is tried.
    for (const char* key :
        {"report_html_path", "report_path", "report_svrl_path", "varl_path", "report_summary_path"})
        if (const auto text = trimmed_at(events.front()["meta"], key); !text.empty())
            if (auto path = resolve_report(text))
                return path;
    return std::nullopt;
}

}
