/*
 * Writes a DATEV export as one ZIP, either with bookings and lists for the tax adviser or with the
 * invoice files alone. A PackageKind chooses between the two, and PackageFiller puts the entries
 * below a root folder named after client, month and day. Along the way it collects warnings,
 * missing files and summary lines, which later entries and the caller use, so the order of its
 * steps matters. export_package runs the whole export around it, while write_steuerberater_zip
 * only packs a run that its caller already holds.
 */
#include "exports/datev/packages.h"

#include "exports/lists/period_rows.h"
#include "exports/runs/export_period.h"
#include "exports/runs/file_names.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"

#include <fmt/format.h>
#include <iterator>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

// has_bookings decides more than the CSV files: it also governs the lists, errors.json, the text
// form of the status summary and some fields of the manifest.
struct PackageKind {
    const char* title; // how its name begins
    const char* schema;
    bool has_bookings;
};
constexpr PackageKind ADVISER_PACKAGE = {"Steuerberater_Paket_", "orvedo.datev.steuerberaterpaket/v1", true};
constexpr PackageKind DOCUMENT_PACKAGE = {"DATEV_Belegpaket_", "orvedo.datev.belegpaket/v1", false};

struct EntryKind {
    std::string_view begin;
    const char* kind;
};
// Matched by the beginning of the path inside the package, and the first match wins. An entry that
// begins like another one has to stand before it if it is the longer.
constexpr EntryKind ENTRY_KINDS[] = {{"EXTF_datev_buchungen", "DATEV_BOOKINGS"},
    {"datev_stammdaten", "DATEV_MASTERDATA"}, {"reports/offene_posten", "OPEN_ITEMS"},
    {"reports/mahnuebersicht", "DUNNING_OVERVIEW"}, {"belege_pdf/", "OUTGOING_PDF"},
    {"xrechnung_xml/", "OUTGOING_XML"}, {"errors", "ERRORS"}, {"validation/", "XRECHNUNG_STATUS_SUMMARY"}};

// "belege_pdf/RE-1.pdf" is an OUTGOING_PDF, while "README.md" matches nothing and is a FILE. The
// path must come without the root folder, or nothing would match.
const char* kind_of(const std::string& path)
{
    for (const auto& each : ENTRY_KINDS)
        if (path.starts_with(each.begin))
            return each.kind;
    return "FILE";
}

std::string month_of(Date date)
{
    return date_digits(date).substr(0, 6);
}

// The label of the client goes before the seller; with neither, the part is left out together with
// its underscore. The month is that of the period's last day and the final date is today: a period
// up to 30 April 2026, packed on 5 May, ends in "202604_20260505".
std::string package_name(const PackageKind& kind, const DatevExport& run)
{
    const auto& result = run.result();
    auto company = text_or(result.mandant_label, run.seller());
    if (!company.empty())
        company = safe_segment(company) + "_";
    return fmt::format("{}{}{}_{}", kind.title, company, month_of(result.date_to), date_digits(today()));
}

// Fills one package below its root folder.
class PackageFiller {
public:
    // Keeps references to kind, job and run and to the run's result, so these must outlive the
    // filler.
    PackageFiller(
        const PackageKind& kind, const ExportJob& job, const DatevExport& run, const Package& package)
        : kind_(kind), job_(job), run_(run), result_(run.result()), name_(package_name(kind, run)),
          root_(package.below(name_))
    {
    }

    // Answers what is missing.
    std::vector<std::string> fill()
    {
        if (kind_.has_bookings) {
            // The bookings are handed over as a function and not as a finished text, so add_text
            // does the calling.
            root_.add_text("EXTF_datev_buchungen.csv", [this] { return run_.render_bookings(); });
            root_.add_text("datev_stammdaten.csv", run_.render_master_data());
            add_list("reports/offene_posten.csv", open_item_table(open_items_on_last_day(job_)), "OP-Zeilen");
            add_list(
                "reports/mahnuebersicht.csv", letter_table(job_, letters_in_period(job_)), "Mahn-Zeilen");
        }
        // Counts the documents finished so far: of three, the reports say 0, 1 and 2. All of them
        // must be through before errors.json, the manifest and the README, which use the warnings
        // and gaps found here.
        size_t done = 0;
        for (const auto& document : run_.documents()) {
            job_.report("Belege werden gesammelt", done++, run_.documents().size());
            add_document(document);
        }
        if (kind_.has_bookings)
            root_.add_text("errors.json",
                to_pretty_json({{"blockers", sanitize_issue_list(result_.blockers)},
                    {"warnings", sanitize_issue_list(result_.warnings)}, {"artifact_warnings", warnings_}}));
        add_summary();
        // The manifest is built now, with the warnings complete, and moved into the function as a
        // copy. The number of files is known only when that function gets the list.
        root_.add_listing(
            "manifest.json", [manifest = manifest(), name = name_](const std::vector<PackedFile>& files) {
                // The captured manifest is const inside the lambda, so the count goes into a copy.
                auto head = manifest;
                head["counts"]["files"] = files.size();
                return manifest_text(head, files, [&](const PackedFile& file) -> Json {
                    return {{"rel_path", name + "/" + file.path}, {"kind", kind_of(file.path)},
                        {"sha256", file.sha256}, {"size_bytes", file.size}};
                });
            });
        root_.add_text("README.md", readme() + missing_lines());
        // Comes after the README and the manifest, as the last entry of the package.
        root_.add_listing("checksums.sha256", render_checksums);
        // Moves the list out, so the README had to be written before, and a filler is good for one
        // call. The lines stay readable afterwards.
        return std::move(missing_);
    }

    const std::vector<std::string>& lines() const { return lines_; }

private:
    // Adds a table as CSV and notes its size for the user, such as "OP-Zeilen: 12". The header is
    // not counted.
    void add_list(const char* name, const ListTable& table, const char* label)
    {
        root_.add_text(name, to_csv(table));
        lines_.push_back(fmt::format("{}: {}", label, table.rows.size()));
    }

    // Packs the PDF and the XML of one invoice under a common name, such as "RE-7-20260401" or
    // "RE-7-undated". A file that is not there does not stop the package: it leaves a warning, and
    // files.missing supplies the words for the user.
    void add_document(const ExportedDocument& document)
    {
        const auto date = document.date ? date_digits(*document.date) : "undated";
        const auto name = safe_segment(document.invoice_number + "-" + date, "artifact");
        const auto& files = run_.files();
        const auto pdf = files.pdf(sales::DocumentType::INVOICE, document.doc_id, document.snapshot_id);
        // The XRechnung goes first; the XML of a ZUGFeRD invoice takes its place only when there
        // is none. A warning follows when both are absent.
        auto xml = files.artifact(document.snapshot_id, sales::KIND_XR_XML);
        if (!xml)
            xml = files.artifact(document.snapshot_id, sales::KIND_ZUGFERD_XML);
        if (pdf)
            root_.add_file("belege_pdf/" + pdfs_.take_file(name + ".pdf"), *pdf);
        else
            warn("DATEV_PACKAGE_PDF_MISSING", "PDF");
        if (xml)
            root_.add_file("xrechnung_xml/" + xmls_.take_file(name + ".xml"), *xml);
        else
            warn("DATEV_PACKAGE_XML_MISSING", "XML");
        // The last argument tells whether at least one of the two files was found.
        for (auto& name :
            files.missing("Rechnung " + document.invoice_number, document.snapshot_id, pdf || xml))
            missing_.push_back(std::move(name));
    }

    // These warnings reach errors.json and the manifest's count only in a package with bookings.
    // In the other one, gaps show through the list of missing files alone.
    void warn(const char* code, const char* kind)
    {
        warnings_.push_back({{"code", code}, {"kind", kind}, {"severity", "warning"}});
    }

    void add_summary()
    {
        // Taken once, so that the JSON and the text carry the same time.
        const auto now = local_now_iso();
        const auto total = run_.documents().size();
        root_.add_text("validation/xrechnung_status_summary.json",
            to_pretty_json({{"schema", "orvedo.datev.xrechnung_status_summary/v1"}, {"created_at", now},
                {"counts", Json(result_.xrechnung_status_counts)}, {"total_invoices", total}}));
        if (!kind_.has_bookings)
            return;
        auto text
            = fmt::format("XRechnung-Status Summary\nErstellt: {}\nRechnungen gesamt: {}\n", now, total);
        for (const auto& [status, count] : result_.xrechnung_status_counts)
            text += fmt::format("{}: {}\n", status, count);
        root_.add_text("validation/xrechnung_status_summary.txt", text);
    }

    Json manifest() const
    {
        // "files" starts as 0 and an empty array; fill sets the count once the entries are known.
        Json manifest = {{"schema", kind_.schema}, {"package_name", name_}, {"created_at", local_now_iso()},
            {"period", {{"date_from", to_iso(result_.date_from)}, {"date_to", to_iso(result_.date_to)}}},
            {"mandant", {{"id", result_.mandant_id}, {"label", result_.mandant_label}}},
            {"counts",
                {{"invoices", run_.documents().size()}, {"files", 0}, {"warnings", result_.warnings.size()},
                    {"blockers", result_.blockers.size()}}},
            {"xrechnung_status_counts", Json(result_.xrechnung_status_counts)}, {"files", Json::array()}};
        if (kind_.has_bookings) {
            manifest["period"]["label"] = month_of(result_.date_to);
            manifest["counts"]["artifact_warnings"] = warnings_.size();
        }
        return manifest;
    }

    // The file names in these texts repeat those used in fill and add_document. Renaming an entry
    // there means changing it here as well.
    std::string readme() const
    {
        const auto begin = fmt::format("- Export-Datum: {}\n- Zeitraum: {} bis {}\n- Rechnungen: {}\n",
            local_now_iso(), to_iso(result_.date_from), to_iso(result_.date_to), run_.documents().size());
        if (!kind_.has_bookings)
            return "# DATEV-Belegpaket\n\n" + begin
                + "- Enthalten: belege_pdf/, xrechnung_xml/, validation/\n"
                  "- Abgrenzung: Ohne DATEV-Buchungsdaten CSV und ohne OP-/Mahn-Komfortdateien.\n";
        return "# DATEV Steuerberaterpaket\n\n" + begin
            + "- Buchungen CSV: EXTF_datev_buchungen.csv\n"
              "- Stammdaten CSV: datev_stammdaten.csv\n"
              "- OP-Komfortdatei: reports/offene_posten.csv\n"
              "- Mahn-Komfortdatei: reports/mahnuebersicht.csv\n"
              "- Fehlerprotokoll: errors.json\n"
              "- Abgrenzung: Dieses DATEV-Steuerberater-Paket ist DATEV-zentriert und nicht identisch mit "
              "dem neutralen Steuerberater-Komplettpaket.\n"
              "- Abgleich: Im IDEA-/Z3-Prüfdatenexport nennt die Spalte amount_revenue den Umsatz (brutto), "
              "der hier für jede Rechnung gebucht ist.\n"
              "- Hinweise: PDF/XML stammen primär aus dem DB-Artefaktstore.\n";
    }

    // Nothing when the package is complete, else one list item per gap. It reads missing_, so it
    // has to run after the documents and before fill gives the list away.
    std::string missing_lines() const
    {
        return missing_.empty() ? "" : "\n## Es fehlt\n\n- " + join(missing_, "\n- ") + "\n";
    }

    const PackageKind& kind_;
    const ExportJob& job_;
    const DatevExport& run_;
    const ExportResult& result_;
    // Must stay declared before root_, which is built from it: members are initialised in the
    // order of their declaration.
    std::string name_;
    Package root_;
    NameRegistry pdfs_;
    NameRegistry xmls_;
    // An array from the start, so that a package without gaps writes [] and not null.
    Json warnings_ = Json::array();
    std::vector<std::string> missing_;
    std::vector<std::string> lines_;
};

DatevPackageResult export_package(
    const PackageKind& kind, const char* label, const ExportJob& job, const std::string& mandant_label)
{
    // The kind decides whether the run books: with false it only gathers the documents of the
    // period.
    DatevExport run(job, {.books = kind.has_bookings, .mandant_label = mandant_label});
    if (run.is_blocked()) {
        // A blocked run is completed too, but without a written path, and its blockers and
        // warnings become the message. No package has been opened by then.
        const auto blocked = run.complete();
        throw ExportError(trimmed(std::string(label) + " fehlgeschlagen:\n"
            + format_datev_issues(blocked.blockers, blocked.warnings) + "\n\n"
            + place_in_settings(blocked.blockers)));
    }
    DatevPackageResult result;
    DatevExport::Written written;
    {
        // The block ends the filler and the package before the run is completed. fill must come
        // before lines, which it fills, and finish gives the path that complete needs.
        const Package package(Package::Form::zip, zip_path(job.target), job);
        PackageFiller filler(kind, job, run, package);
        result.outcome.missing = filler.fill();
        result.outcome.lines = filler.lines();
        result.outcome.path = package.finish();
    }
    (kind.has_bookings ? written.zip : written.belegpaket_zip) = result.outcome.path;
    result.run = run.complete(written);
    result.outcome.warnings = warnings_for_user(result.run.warnings);
    // The report's path comes from complete, so this line can only be added at the end.
    result.outcome.lines.push_back("Report: " + from_path(result.run.report_path));
    return result;
}

}

DatevPackageResult export_datev_steuerberater_paket(const ExportJob& job, const std::string& mandant_label)
{
    return export_package(ADVISER_PACKAGE, "DATEV-Steuerberater-Paket", job, mandant_label);
}

DatevPackageResult export_datev_belegpaket(const ExportJob& job, const std::string& mandant_label)
{
    return export_package(DOCUMENT_PACKAGE, "DATEV-Belegpaket", job, mandant_label);
}

// Neither checks whether the run is blocked nor completes it; both stay with the caller.
fs::path write_steuerberater_zip(
    const ExportJob& job, const DatevExport& run, const fs::path& folder, std::vector<std::string>& missing)
{
    // Its name holds the day alone: a second run must not take the place of the first.
    const auto target = free_path(folder / to_path(package_name(ADVISER_PACKAGE, run) + ".zip"));
    const Package package(Package::Form::zip, target, job);
    PackageFiller filler(ADVISER_PACKAGE, job, run, package);
    missing = filler.fill();
    return package.finish();
}

// Only the last extension is replaced: "paket.tar.gz" gives "paket.tar.zip", and a name without
// one gets ".zip" appended.
fs::path zip_path(const fs::path& target)
{
    auto path = target;
    if (!equals_ignoring_case(from_path(path.extension()), ".zip"))
        path.replace_extension(".zip");
    return path;
}

}
