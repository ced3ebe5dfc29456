/*
 * Builds the GoBD export: the audit events as CSV and JSONL, a folder for each invoice with its
 * PDF, XML and attachments, and a manifest with checksums. add_gobd_package() selects the
 * invoices, writes the audit events and lets sales::read_documents() feed the stored documents to
 * InvoiceFolders::add(), which files them and collects warnings and missing items. The manifest
 * takes these results over, so it has to be built after the last invoice. export_gobd_package()
 * puts the same content into a folder of its own and records the run in the export protocol.
 */
#include "exports/audit/gobd_package.h"

#include "exports/audit/audit_tables.h"
#include "exports/runs/export_period.h"
#include "exports/runs/file_names.h"
#include "exports/runs/left_out.h"
#include "exports/runs/listed_documents.h"
#include "exports/runs/protocol.h"
#include "exports/runs/stored_files.h"
#include "foundation/event_log.h"
#include "foundation/file_uri.h"
#include "foundation/files/csv.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/store/document_reader.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace orvedo::exports {

namespace {

constexpr const char* AUDIT_TABLE = "audit_events";

// Rows come in the order of id, or of ts_utc where there is no id. With neither column the query
// has no ORDER BY, and SQLite promises no order.
std::string audit_sql(SQLite::Database& db)
{
    const auto order = first_existing_column(db, AUDIT_TABLE, {"id", "ts_utc"});
    return std::string("SELECT * FROM ") + AUDIT_TABLE + (order.empty() ? "" : " ORDER BY " + order);
}

// Every row of the table, in both forms.
Json add_audit_events(const Package& root, const ExportJob& job)
{
    auto db = job.source.store->conn();
    const auto columns = database::column_names(db, AUDIT_TABLE);
    std::string csv;
    std::string lines;
    size_t count = 0;
    // No columns counts as no table. Both files are still added, but empty, and table_present
    // becomes false; a table without events differs from that by the header row in its CSV.
    if (!columns.empty()) {
        append_csv_row(csv, columns);
        for_each_row(db, audit_sql(db), {}, [&](const Json& event) {
            job.check_cancelled();
            // The fields follow columns, as the header does, so each value stays under its title
            // whatever the order inside the event object.
            std::vector<std::string> fields;
            for (const auto& column : columns)
                fields.push_back(as_text(get(event, column)));
            append_csv_row(csv, fields);
            lines += to_json_line(event) + "\n";
            ++count;
        });
    }
    root.add_text("audit_events.csv", std::move(csv));
    root.add_text("audit_events.jsonl", std::move(lines));
    return {{"row_count", count}, {"columns", columns}, {"table_present", !columns.empty()},
        {"csv_path", "audit_events.csv"}, {"jsonl_path", "audit_events.jsonl"}};
}

// Attachments as the first program versions kept them: as bytes, or as a place on somebody's disk.
struct OlderAttachment {
    long long id;
    std::string name;
    std::string uri;
    bool has_data;
};

// Reads the bytes of one attachment on a connection of its own. A row that is gone by then gives
// an empty string, not an error.
std::string older_attachment_data(const database::SQLiteStore& store, long long id)
{
    auto db = store.conn();
    SQLite::Statement row(db, "SELECT embedded_data FROM attachments WHERE id = ?");
    row.bind(1, static_cast<int64_t>(id));
    return row.executeStep() ? row.getColumn(0).getString() : "";
}

class OlderAttachments {
public:
    // Builds the index once, so that of() only has to look up. It notes whether an attachment has
    // bytes but does not load them; older_attachment_data() does that by id.
    explicit OlderAttachments(const ExportSource& source)
    {
        auto db = source.store->conn();
        const auto number = first_existing_column(db, "invoices", {"invoice_number", "doc_id", "number"});
        // Set before the early return, because table_present in the manifest speaks of the table
        // itself, even when invoices lacks the columns that link to it.
        is_there_ = database::table_exists(db, "attachments");
        if (!is_there_ || number.empty() || !database::column_exists(db, "invoices", "id"))
            return;
        // The column with the invoice number differs between databases. It is put into the text of
        // the query, quoted, since SQLite cannot bind a column name as a parameter. Its value is
        // the key that InvoiceFolders::add() looks up with invoice.id.
        for (const auto& row : database::query(db,
                 fmt::format("SELECT i.{} AS invoice, a.id, a.filename, a.external_uri,"
                             " a.embedded_data IS NOT NULL AS has_data FROM attachments a"
                             " JOIN invoices i ON i.id = a.invoice_id ORDER BY a.id",
                     database::quoted(number))))
            by_invoice_[text_at(row, "invoice")].push_back({get(row, "id").get<long long>(),
                text_at(row, "filename"), trimmed_at(row, "external_uri"), as_flag(get(row, "has_data"))});
    }

    bool is_there() const { return is_there_; }
    const std::vector<OlderAttachment>& of(const std::string& invoice) const
    {
        // Static, because the caller gets a reference that must stay valid after the call.
        static const std::vector<OlderAttachment> NONE;
        const auto found = by_invoice_.find(invoice);
        return found == by_invoice_.end() ? NONE : found->second;
    }

private:
    bool is_there_ = false;
    std::map<std::string, std::vector<OlderAttachment>> by_invoice_;
};

// Writes one folder for each invoice.
class InvoiceFolders {
public:
    // Collects the attachments of all invoices up front, so add() finds them by id. root and job
    // are kept as references and must outlive this object.
    InvoiceFolders(const Package& root, const ExportJob& job)
        : root_(root), job_(job), files_(job.source), older_(job.source),
          attachments_(sales::read_attachments(
              *job.source.documents, sales::DocumentType::INVOICE, job.source.attachments_root))
    {
    }

    // A draft without a PDF was never an invoice.
    void add(const sales::ArchiveRow& invoice, const Json& snapshot)
    {
        const auto pdf = files_.pdf(sales::DocumentType::INVOICE, invoice.id, invoice.snapshot_id);
        if (!pdf && !sales::is_issued(invoice.status))
            return;
        // An id that leaves no usable file name becomes "Rechnung". The registry gets the id as
        // well, since different ids can end up as the same cleaned name.
        const auto folder = "documents/invoices/"
            + names_.take(text_or(safe_filename(invoice.id, 80), "Rechnung"), invoice.id) + "/";
        // entry_ and the two counters describe the current invoice only. The helpers below write
        // into them, so they are reset before the first add_file().
        entry_ = {{"invoice_id", invoice.id}, {"files", Json::array()}, {"warnings", Json::array()}};
        exported_ = 0;
        missing_count_ = 0;
        const auto xml = files_.artifact(invoice.snapshot_id, sales::KIND_XR_XML);
        add_file(folder + "invoice.pdf", pdf, "invoice.pdf nicht verfügbar");
        add_file(folder + "invoice.xml", xml, "invoice.xml nicht verfügbar");
        for (const auto& name : files_.damaged(invoice.snapshot_id))
            entry_["warnings"].push_back(name + " beschädigt");
        // The last argument is true as soon as either PDF or XML was found, while the warnings
        // above name each absent file separately.
        for (auto& name : files_.missing("Rechnung " + invoice.number, invoice.snapshot_id, pdf || xml))
            missing_.push_back(std::move(name));

        // Attachment names compete only within the folder of one invoice, so each invoice starts
        // with a fresh registry.
        attachment_names_ = {};
        // Attachments come from three places and take their names in this order: the document
        // itself, the list read in the constructor, the older table.
        auto attachments = sales::attachments_in_document(snapshot, job_.source.attachments_root);
        if (const auto own = attachments_.find(invoice.id); own != attachments_.end())
            std::ranges::copy(own->second, std::back_inserter(attachments));
        for (const auto& attachment : attachments)
            add_attachment(folder, text_or(attachment.display_filename, attachment.original_filename),
                whole_file(attachment), invoice.number);
        // Bytes in the database go before the external place, which is used only when
        // embedded_data is NULL. An attachment with id 7 and no name is called attachment_7.
        for (const auto& attachment : older_.of(invoice.id)) {
            const auto name = text_or(attachment.name, fmt::format("attachment_{}", attachment.id));
            if (attachment.has_data)
                add_data(folder, name, attachment.id);
            else
                add_attachment(
                    folder, name, files_.checked(path_from_file_uri(attachment.uri)), invoice.number);
        }
        // missing counts attachments only; an absent PDF or XML appears in the warnings instead.
        entry_["attachment_summary"]
            = {{"table_present", older_.is_there()}, {"exported", exported_}, {"missing", missing_count_}};
        items_.push_back(std::move(entry_));
    }

    size_t count() const { return items_.size(); }
    // Moves the items out, so count() has to be read before this call. missing() stays usable
    // afterwards.
    Json summary() { return {{"invoice_count", items_.size()}, {"items", std::move(items_)}}; }
    const std::vector<std::string>& missing() const { return missing_; }

private:
    // Gives the path only if the file exists and is_as_stored() accepts it; otherwise
    // add_attachment() writes a placeholder. A size of 0 or less is passed on as unknown, not as
    // an expected size.
    static std::optional<std::filesystem::path> whole_file(const sales::DocumentAttachment& attachment)
    {
        const auto size
            = attachment.size_bytes > 0 ? std::optional<std::uintmax_t>(attachment.size_bytes) : std::nullopt;
        return attachment.exists && is_as_stored(attachment.abs_path, size, attachment.sha256)
            ? std::optional(attachment.abs_path)
            : std::nullopt;
    }

    // An absent file leaves a warning but no placeholder, unlike in add_attachment().
    void add_file(
        const std::string& name, const std::optional<std::filesystem::path>& file, const char* warning)
    {
        if (!file) {
            entry_["warnings"].push_back(warning);
            return;
        }
        root_.add_file(name, *file);
        entry_["files"].push_back(name);
    }

    std::string attachment_path(const std::string& folder, const std::string& name)
    {
        return folder + "attachments/"
            + attachment_names_.take_file(text_or(safe_filename(name, 140), "Anhang"));
    }

    void add_data(const std::string& folder, const std::string& name, long long id)
    {
        const auto path = attachment_path(folder, name);
        // The function holds the store and the id, not this object: the package is finished only
        // after the InvoiceFolders of add_gobd_package() is gone.
        root_.add_text(path, [store = job_.source.store, id] { return older_attachment_data(*store, id); });
        entry_["files"].push_back(path);
        ++exported_;
    }

    void add_attachment(const std::string& folder, const std::string& name,
        const std::optional<std::filesystem::path>& file, const std::string& invoice)
    {
        // The name is taken whether or not the file can be read. An unreadable scan.pdf leaves
        // scan.pdf.missing.txt in its place, which is listed among the files like a real
        // attachment.
        auto path = attachment_path(folder, name);
        if (file) {
            root_.add_file(path, *file);
            ++exported_;
        } else {
            path += ".missing.txt";
            root_.add_text(path,
                "Attachment konnte zum Exportzeitpunkt nicht gelesen werden.\nReason: source_unavailable\n");
            entry_["warnings"].push_back("Attachment fehlt: " + name);
            missing_.push_back("Anhang " + name + " der Rechnung " + invoice);
            ++missing_count_;
        }
        entry_["files"].push_back(path);
    }

    const Package& root_;
    const ExportJob& job_;
    StoredFiles files_;
    OlderAttachments older_;
    std::map<std::string, std::vector<sales::DocumentAttachment>> attachments_;
    NameRegistry names_;
    NameRegistry attachment_names_;
    Json entry_;
    int exported_ = 0;
    int missing_count_ = 0;
    Json items_ = Json::array();
    std::vector<std::string> missing_;
};

// Only limits that are set get a key, so an empty object means that nothing was narrowed. The
// status is the one asked for, before select_invoices() widens it.
Json scope_of(const ExportJob& job, const sales::ArchiveFilter& filter)
{
    auto scope = Json::object();
    const auto add = [&](const char* key, const std::string& value) {
        if (!value.empty())
            scope[key] = value;
    };
    add("year", filter.year);
    add("status", join(filter.status, ","));
    add("search", filter.search);
    add("customer", filter.customer);
    add("customer_number", filter.customer_number);
    add("date_from", first_day(job.period));
    add("date_to", last_day(job.period));
    return scope;
}

std::vector<sales::ArchiveRow> select_invoices(const ExportJob& job, sales::ArchiveFilter filter)
{
    using sales::DocumentStatus;
    // {FINAL} becomes {FINAL, SENT, ARCHIVED}, as the later states are issued invoices too. filter
    // is a copy, so the caller's stays as it was.
    if (std::ranges::count(filter.status, DocumentStatus::FINAL) > 0)
        filter.status.insert(filter.status.end(), {DocumentStatus::SENT, DocumentStatus::ARCHIVED});
    auto invoices = find_documents(job.source, sales::DocumentType::INVOICE, filter);
    // Without limits the dates are not tested at all, and a row is kept whatever its date says.
    const bool has_period = job.period.first || job.period.last;
    std::erase_if(invoices,
        [&](const sales::ArchiveRow& row) { return has_period && !is_in_period(job.period, row.date); });
    return invoices;
}

}

std::string gobd_package_name()
{
    constexpr size_t TO_THE_MINUTE = 13; // 20260514_1015
    return "GOBD_EXPORT_" + file_stamp().substr(0, TO_THE_MINUTE);
}

ExportPart add_gobd_package(const Package& root, const ExportJob& job, const sales::ArchiveFilter& filter)
{
    ExportReport report{.export_id = new_export_id("GOBD"),
        .export_type = "GOBD_PACKAGE",
        .period = job.period,
        .created_at = local_now_iso(),
        .filters = scope_of(job, filter)};
    const auto invoices = select_invoices(job, filter);
    InvoiceFolders folders(root, job);

    const auto audit = add_audit_events(root, job);
    std::vector<std::string> ids;
    for (const auto& invoice : invoices)
        ids.push_back(invoice.id);
    size_t done = 0;
    sales::read_documents(*job.source.documents, sales::DocumentType::INVOICE, ids,
        [&](const std::string& id, const Json& snapshot) {
            // Relies on the reader keeping the order of ids. For A, B, C with B deleted meanwhile,
            // the call for C finds done at 1, steps over B and files invoices[2]. An id out of
            // order would run past the end.
            while (invoices[done].id != id) // gone meanwhile
                ++done;
            job.report("Rechnungen werden gesammelt", done, invoices.size());
            folders.add(invoices[done++], snapshot);
        });
    // Taken from the folders, not from invoices, because vanished documents and drafts without a
    // PDF got none. It must be read before summary() empties the items.
    const auto count = folders.count();
    const auto info = build_gobd_app_info(job.source);
    root.add_text("meta/app_info.json",
        to_pretty_json({{"app_version", info.app_version}, {"db_instance_id", info.db_instance_id},
            {"export_ts", report.created_at}, {"scope_filter", report.filters},
            {"audit_event_count", audit["row_count"]}, {"invoice_count", count}}));
    const Json manifest = {{"schema", "orvedo.export.gobd_manifest/v1"}, {"created_at", report.created_at},
        {"export_mode", "GOBD_EXPORT_PACKAGE"}, {"tool_version", info.app_version},
        {"db_instance_id", info.db_instance_id}, {"scope_filter", report.filters}, {"audit", audit},
        {"documents", folders.summary()}, {"files", Json::array()},
        {"notes",
            {"manifest.json ist nicht in files enthalten, wird aber in checksums.sha256 gehasht",
                "checksums.sha256 wird selbst nicht gehasht"}}};
    // The manifest lists the packed files with size and hash, so its text can only be made once
    // they are known. It is captured by value because this function returns before the package is
    // finished.
    root.add_listing("manifest.json", [manifest](const std::vector<PackedFile>& files) {
        return manifest_text(manifest, files, [](const PackedFile& file) -> Json {
            return {{"relative_path", file.path}, {"size_bytes", file.size}, {"sha256", file.sha256}};
        });
    });
    root.add_listing("meta/checksums.sha256", render_checksums);
    // Has to be set before add_protocol() receives the report.
    report.records_count = static_cast<int>(count);
    add_protocol(root, report, "meta/checksums.sha256");
    ExportOutcome outcome{.lines = {fmt::format("Rechnungen: {}", count)}, .missing = folders.missing()};
    if (job.period.first || job.period.last)
        std::ranges::move(invoices_left_out(job), std::back_inserter(outcome.missing));
    return {std::move(report), std::move(outcome)};
}

ExportOutcome export_gobd_package(const ExportJob& job, const sales::ArchiveFilter& filter)
{
    if (!std::filesystem::is_directory(job.target))
        throw ExportError("Zielordner für GoBD-Export ist ungültig.");
    log_safe_event("export.start", {{"ok", true}, {"export_type", "gobd_package"}});
    const Package package(Package::Form::folder, job.target / to_path(gobd_package_name()), job);
    auto [report, outcome] = add_gobd_package(package, job, filter);
    // The final path goes into the report before write_protocol(), so that the stored protocol
    // names the place of the export.
    outcome.path = report.target = package.finish();
    ExportProtocolWriter(job.source).write_protocol(report);
    log_safe_event("export.done",
        {{"ok", true}, {"export_type", "gobd_package"}, {"items_count", listed_files(package)}});
    return outcome;
}

}
