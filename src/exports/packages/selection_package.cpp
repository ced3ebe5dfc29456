/*
 * Packs chosen documents of one type into a ZIP file, each with its snapshot, its PDF if wanted,
 * its stored XML and hybrid files and a manifest of its own. `export_belegpaket_zip` checks the
 * request, opens the package and hands the ids one by one to `SelectionPackage`, which writes the
 * files and collects an item for each document and lines on what is missing. A document that fails
 * is recorded and the rest go on. The items end up in the overall manifest, which is therefore
 * written after the last document and before the package is finished.
 */
#include "exports/packages/selection_package.h"

#include "database/failure_text.h"
#include "exports/runs/file_names.h"
#include "exports/runs/package.h"
#include "exports/runs/stored_files.h"
#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/handed_out.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::exports {

namespace {

constexpr const char* TYPES[]
    = {sales::DocumentType::INVOICE, sales::DocumentType::OFFER, sales::DocumentType::OC, "DUNNING"};

struct ArtifactPart {
    const char* key; // in the manifests
    const char* kind;
    const char* file; // below the version's folder; none: beside the other XML files
    const char* label;
};
// Each key also shapes the overall manifest: "zugferd_xml" becomes "zugferd_xml_present" and, if
// the file exists, "zugferd_xml_path". Renaming a key changes both manifests.
constexpr ArtifactPart ARTIFACTS[] = {
    {"xml", sales::KIND_XR_XML, nullptr, "XML"},
    {"zugferd_xml", sales::KIND_ZUGFERD_XML, "zugferd/zugferd.xml", "ZUGFeRD-XML"},
    {"zugferd_hybrid_pdf", sales::KIND_ZUGFERD_HYBRID_PDF, "zugferd/zugferd_hybrid.pdf",
        "ZUGFeRD-Hybrid-PDF"},
    {"incoming_zugferd_xml_extracted", sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED,
        "incoming/incoming_zugferd_extracted.xml", "Incoming ZUGFeRD-XML"},
};

// Serves one package. Call `add` for each id, and `add_failed` if that throws, then read the
// results. It keeps references to the job and the folder, so both must outlive it.
class SelectionPackage {
public:
    SelectionPackage(const ExportJob& job, std::string doc_type, bool include_pdf, const Package& root)
        : job_(job), files_(job.source), doc_type_(std::move(doc_type)), include_pdf_(include_pdf),
          root_(root)
    {
    }

    // False when there is no such document.
    bool add(const std::string& id)
    {
        auto snapshot = job_.source.documents->load_document(doc_type_, id);
        if (!snapshot)
            return false;
        sales::keep_for_the_house(*snapshot);
        const auto snapshot_id = text_at(*snapshot, "meta.snapshot_id");
        // A document without a number goes by its id, so file names and messages still have
        // something to call it.
        const auto number = text_or(sales::document_number(*snapshot), id);
        const auto base = choose_export_basename(number, id, snapshot_id, names_);
        const auto status = sales::document_status(*snapshot);
        const auto known_status = sales::normalize_status(status);

        // "pdf" stays null both when no PDF was wanted and when none was found; only the second
        // case leaves a warning.
        Json paths = {{"snapshot", "snapshots/" + base + ".snapshot.json"}, {"pdf", nullptr}};
        auto warnings = Json::array();
        root_.add_text(text_at(paths, "snapshot"), to_pretty_json(*snapshot));
        const auto damaged = files_.damaged(snapshot_id);
        if (include_pdf_) {
            auto pdf = files_.artifact(snapshot_id, sales::KIND_PDF); // the hybrid one has a place of its own
            if (!pdf)
                pdf = files_.pdf(doc_type_, id, snapshot_id);
            if (pdf) {
                paths["pdf"] = "pdf/" + base + ".pdf";
                root_.add_file(text_at(paths, "pdf"), *pdf);
            } else {
                warnings.push_back("PDF nicht verfügbar");
                // A damaged PDF gets its own line in the loop below, so the user would otherwise
                // read about it twice. The document's manifest does carry both warnings.
                if (std::ranges::count(damaged, "PDF") == 0)
                    missing_.push_back("PDF zu " + number);
            }
        }
        for (const auto& name : damaged) {
            warnings.push_back(name + " beschädigt");
            missing_.push_back(number + ": " + name + " beschädigt");
        }
        // Fills `paths` and `warnings` in place, so it must run before the manifest and the item
        // are built from them.
        add_artifacts(snapshot_id, base, paths, warnings);

        const Json doc = {{"doc_type", doc_type_}, {"doc_id", id}, {"document_number", number},
            {"snapshot_id", snapshot_id}, {"file_base", base}, {"status_raw", status},
            {"status_normalized", known_status},
            {"export_policy", sales::get_export_policy(doc_type_, known_status)}};
        const auto manifest_path = "manifests/" + base + ".manifest.json";
        root_.add_text(manifest_path,
            to_pretty_json({{"schema", "orvedo.export.document_manifest/v1"}, {"created_at", local_now_iso()},
                {"doc", doc}, {"paths", paths}, {"warnings", warnings}, {"errors", Json::array()}}));
        // Comes last, so a document whose processing throws leaves no item here; the caller then
        // records one through `add_failed`. Files written up to that point are not taken back.
        items_.push_back(item_of(*snapshot, doc, paths, manifest_path));
        return true;
    }

    // Keeps the failed document visible in the overall manifest. An id for which `add` returned
    // false gets no item at all.
    void add_failed(const std::string& id, const std::string& reason)
    {
        items_.push_back({{"doc_id", id}, {"error", reason}, {"exported", false}});
        missing_.push_back("Dokument " + id + ": " + reason);
        ++failed_;
    }

    // Empties the list, so call it once and after the last document.
    Json take_items() { return std::move(items_); }
    size_t failed() const { return failed_; }
    // Files of the documents that were added.
    const std::vector<std::string>& missing() const { return missing_; }

private:
    void add_artifacts(const std::string& snapshot_id, const std::string& base, Json& paths, Json& warnings)
    {
        // Slashes would open further folders, so "2026/17" becomes "artifacts/2026_17/". Without a
        // snapshot id the base name takes its place.
        const auto folder
            = "artifacts/" + text_or(replace_all(replace_all(snapshot_id, "/", "_"), "\\", "_"), base) + "/";
        for (const auto& part : ARTIFACTS) {
            const auto file = files_.artifact(snapshot_id, part.kind);
            paths[part.key] = nullptr;
            if (!file) {
                // Goes only into the document's manifest, not into `missing_`, so the user is not
                // told of it.
                warnings.push_back(std::string(part.label) + " nicht verfügbar");
                continue;
            }
            const auto path = part.file ? folder + part.file : "xml/" + base + ".xml";
            root_.add_file(path, *file);
            paths[part.key] = path;
        }
    }

    Json item_of(
        const Json& snapshot, const Json& doc, const Json& paths, const std::string& manifest_path) const
    {
        // The first path with an amount other than zero wins: with `amounts.total_gross` at 0 and
        // `amounts.gross_total` at 119 the result is 119 and later paths are not read. It stays 0
        // if none has one.
        double amount = 0.0;
        for (const auto* path : {"amounts.total_gross", "amounts.gross_total", "amounts.payable",
                 "totals.total_gross", "totals.gross_total", "totals.payable"})
            if (amount == 0.0)
                amount = number_at(snapshot, path);
        Json item = {{"doc_type", doc_type_}, {"doc_id", doc["doc_id"]}, {"number", doc["document_number"]},
            {"date", sales::document_date(snapshot)}, {"customer", text_at(snapshot, "buyer.name")},
            {"amount", amount}, {"status", doc["status_normalized"]}, {"file_base", doc["file_base"]},
            {"snapshot_path", paths["snapshot"]}, {"doc_manifest_path", manifest_path}};
        // Each kind of file gets a "_present" flag, but a "_path" only if it is there: a missing
        // PDF gives "pdf_present": false and no "pdf_path".
        for (const auto& [key, path] : paths.items())
            if (key != "snapshot")
                item[key + "_present"] = !path.is_null();
        for (const auto& [key, path] : paths.items())
            if (key != "snapshot" && !path.is_null())
                item[key + "_path"] = path;
        return item;
    }

    const ExportJob& job_;
    StoredFiles files_;
    std::string doc_type_;
    bool include_pdf_;
    const Package& root_;
    NameRegistry names_;
    Json items_ = Json::array();
    std::vector<std::string> missing_;
    size_t failed_ = 0;
};

}

ExportOutcome export_belegpaket_zip(const ExportJob& job, const std::string& doc_type,
    const std::vector<std::string>& doc_ids, bool include_pdf)
{
    // Both checks come before the package is created, so a wrong request ends before anything is
    // written.
    if (std::ranges::find(TYPES, doc_type) == std::end(TYPES))
        throw ExportError("Ungültiger Dokumenttyp: " + doc_type);
    std::vector<std::string> ids; // each once
    for (const auto& id : doc_ids)
        if (std::ranges::find(ids, id) == ids.end())
            ids.push_back(id);
    if (ids.empty())
        throw ExportError("Keine Dokument-IDs angegeben");

    const auto log = [&](const char* event, size_t items) {
        log_safe_event(event,
            {{"ok", true}, {"export_type", "belegpaket_zip"}, {"doc_type", doc_type},
                {"items_count", items}});
    };
    log("export.start", ids.size());
    const auto started_at = local_now_iso();
    const Package package(Package::Form::zip, job.target, job);
    const auto root = package.below("Orvedo_Export_Mod1_" + file_stamp());
    SelectionPackage documents(job, doc_type, include_pdf, root);
    ExportOutcome outcome;
    for (size_t i = 0; i < ids.size(); ++i) {
        job.report("Belege werden gesammelt", i, ids.size());
        try {
            if (!documents.add(ids[i]))
                outcome.missing.push_back("Dokument " + ids[i]);
        } catch (const ExportCancelled&) {
            // Cancelling must end the whole export and not count as one failed document. Handlers
            // are tried in order, so this one has to stand before the general one.
            throw;
        } catch (const std::exception& error) { // the target is written in the end
            documents.add_failed(ids[i], database::describe_failure(error));
        }
    }
    // Must be taken before the next line adds missing files to the same list, which so far holds
    // one entry for each id not found. Of 5 ids with one not found and one failed, `items` is 4
    // and the line for the user says 3 of 5.
    const auto items = ids.size() - outcome.missing.size();
    outcome.missing.insert(outcome.missing.end(), documents.missing().begin(), documents.missing().end());
    // "doc_count" is the number of distinct ids asked for, so it exceeds the length of "items" by
    // those that were not found.
    root.add_text("export_manifest.json",
        to_pretty_json({{"export_time", started_at}, {"tool_version", EXPORT_TOOL_VERSION},
            {"export_mode", "MODUS_1_BELEG"}, {"doc_type", doc_type}, {"doc_count", ids.size()},
            {"items", documents.take_items()}}));
    outcome.path = package.finish();
    log("export.done", items);
    outcome.lines = {fmt::format("Dokumente: {} von {}", items - documents.failed(), ids.size())};
    return outcome;
}

}
