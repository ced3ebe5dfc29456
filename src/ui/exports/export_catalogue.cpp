/*
 * Builds the ExportAction for each export: its name, its target, the texts of its dialog and the
 * function that does the work. Nothing is exported here; the runner calls run later with a
 * finished job, so companies, filters and ids are captured by value. A target of {} stands for the
 * default kind, a folder, while the others propose a file name. run takes a bool for the check
 * box, which the lambdas drop and the list exports passed in directly receive.
 */
#include "ui/exports/export_catalogue.h"

#include "exports/audit/audit_zip.h"
#include "exports/audit/gobd_package.h"
#include "exports/audit/idea_export.h"
#include "exports/datev/packages.h"
#include "exports/lists/period_lists.h"
#include "exports/lists/record_lists.h"
#include "exports/packages/adviser_package.h"
#include "exports/packages/audit_package.h"
#include "exports/packages/document_package.h"
#include "exports/packages/selection_package.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

using exports::ExportJob;
using Kind = ExportTarget::Kind;

// The name is only the beginning of the proposal; the runner appends time stamp and suffix, hence
// the underscore at the end of the names.
ExportTarget zip_file(const char* name)
{
    return {Kind::file, name, ".zip"};
}

// For exports without an option.
template <class Run>
auto plain(Run run)
{
    // run is copied into the closure, because the action lives on after this call. The bool is
    // dropped.
    return [run](const ExportJob& job, bool) { return run(job); };
}

}

// The tab passes the company's label here, while its id reaches the export through the job.
// Without an argument the label is empty.
ExportAction adviser_package_action(const std::string& company)
{
    return {"Steuerberater-Komplettpaket", zip_file("Steuerberater_Komplettpaket_"),
        [company](const ExportJob& job, bool) {
            return exports::export_steuerberater_komplettpaket(job, company);
        }};
}

ExportAction audit_package_action()
{
    return {"Prüfungs-Komplettpaket", zip_file("Pruefungs_Komplettpaket_"),
        plain(exports::export_pruefungs_komplettpaket)};
}

ExportAction document_package_action()
{
    return {"Belegpaket", {}, plain(exports::export_gobd_belegpaket_full)};
}

// Does the same work as document_package_action(); only the name and the dialog texts differ.
ExportAction full_document_package_action()
{
    return {.name = "GoBD-Belegpaket",
        .target = {},
        .run = plain(exports::export_gobd_belegpaket_full),
        .dialog_title = "GoBD-Belegpaket erstellen",
        .dialog_heading = "Vollständiges GoBD-Belegpaket",
        .dialog_start = "Paket erzeugen..."};
}

// Filter and scope have to be taken from the same state of the fields, since the scope is what the
// user reads about the filter. With the scope "Jahr 2026" the result gains the line "Nur aus der
// Dokumentauswahl: Jahr 2026"; an empty scope adds nothing.
ExportAction gobd_package_action(const sales::ArchiveFilter& filter, const QString& scope)
{
    return {"GoBD-Export", {}, [=](const ExportJob& job, bool) {
                auto outcome = exports::export_gobd_package(job, filter);
                if (!scope.isEmpty()) // the fields that limit it may be folded away
                    outcome.lines.push_back("Nur aus der Dokumentauswahl: " + from_qt(scope));
                return outcome;
            }};
}

ExportAction idea_action()
{
    return {"IDEA-/Z3-Prüfungsdatenexport", {},
        [](const ExportJob& job, bool) { return exports::export_idea_pruefdaten(job); }};
}

ExportAction audit_zip_action()
{
    return {.name = "GoBD Audit Export",
        .target = zip_file("audit_export_"),
        .run = [](const ExportJob& job, bool) { return exports::export_gobd_audit_zip(job); },
        .dialog_title = "GoBD Audit Export (ZIP)",
        .dialog_start = "Exportieren..."};
}

ExportAction datev_documents_action(const std::string& company)
{
    // The export returns more than the runner needs, so only its outcome is passed on.
    return {"DATEV-Belegpaket", zip_file("DATEV_Belegpaket_"), [company](const ExportJob& job, bool) {
                return exports::export_datev_belegpaket(job, company).outcome;
            }};
}

ExportAction datev_adviser_action(const std::string& company)
{
    return {"DATEV-Steuerberater-Paket", zip_file("DATEV_Steuerberater_Paket_"),
        [company](const ExportJob& job, bool) {
            return exports::export_datev_steuerberater_paket(job, company).outcome;
        },
        "DATEV-zentriertes Kanzlei-Paket inkl. OP- und Mahn-Komfortdateien."};
}

std::vector<ExportAction> payment_list_actions()
{
    // Values go by position: name, target, run, note, option. The empty braces after the function
    // skip the note, so that the text lands in the option and labels the check box.
    return {{"Banktransaktions-Export", {}, exports::export_bank_transactions, {},
                "bank_transactions.jsonl zusätzlich erzeugen"},
        {"Zahlungsabgleich-Export", {}, exports::export_payment_reconciliation}};
}

std::vector<ExportAction> invoice_list_actions()
{
    // Here the fourth value is the note, so the text of the last entry stands under the heading
    // and there is no check box.
    return {{"Offene-Posten-Export", {}, exports::export_open_items},
        {"Periodenübersicht-Export", {}, exports::export_period_overview},
        {"Minimaler Steuerberater-Export", {}, exports::export_minimal_steuerberater,
            "Tool-agnostischer CSV-Export mit README, ohne DATEV-/Paket-Overhead."}};
}

ExportAction dunning_list_action()
{
    return {"Mahnübersicht-Export", {}, exports::export_dunning_overview, {},
        "mahnuebersicht.xlsx zusätzlich erzeugen"};
}

// Derives name, target and function from the enumerator. customers_reduced_csv becomes
// "Kundenstamm CSV (reduziert)", vendors_full_xlsx becomes "Lieferanten-/Kreditoren-Export
// (vollständig XLSX)". A new reduced or XLSX kind has to be added to the conditions here, or it
// counts as full and CSV.
ExportAction contact_list_action(ContactExport which)
{
    const bool is_full
        = which != ContactExport::customers_reduced_csv && which != ContactExport::vendors_reduced_csv;
    const bool is_xlsx
        = which == ContactExport::customers_full_xlsx || which == ContactExport::vendors_full_xlsx;
    const QString extent = is_full ? "vollständig" : "reduziert";
    const QString format = is_xlsx ? "XLSX" : "CSV";
    // Relies on the order of the enumerators: those for vendors have to follow all those for
    // customers. Vendors are written to a folder, customers to a file.
    if (which >= ContactExport::vendors_reduced_csv)
        return {QString("Lieferanten-/Kreditoren-Export (%1 %2)").arg(extent, format), {},
            [=](const ExportJob& job, bool) {
                return exports::export_vendors_creditors(job, is_xlsx, is_full);
            }};
    // export_customers() is not told the format; what differs between CSV and XLSX is the suffix
    // of the target.
    const auto fields = is_full ? exports::CustomerFields::full : exports::CustomerFields::reduced;
    return {QString("Kundenstamm %1 (%2)").arg(format, extent),
        {Kind::file, "Orvedo_Kunden_", is_xlsx ? ".xlsx" : ".csv"},
        [fields](const ExportJob& job, bool) { return exports::export_customers(job, fields); }};
}

// A suffix other than ".xlsx" is named CSV. The type becomes part of the proposed file name, as in
// "Journal_INVOICE_".
ExportAction journal_action(
    const std::string& doc_type, const sales::ArchiveFilter& filter, const QString& suffix)
{
    return {suffix == ".xlsx" ? "Journal XLSX" : "Journal CSV",
        {Kind::file, "Orvedo_Journal_" + to_qt(doc_type) + "_", suffix},
        [=](const ExportJob& job, bool) { return exports::export_journal(job, doc_type, filter); }};
}

ExportAction selection_action(const std::string& doc_type, const std::vector<std::string>& ids)
{
    // type and ids are copied, since the references belong to the signal that brought them.
    return {"Belegpaket", zip_file("Orvedo_Belegpaket_"),
        [=](const ExportJob& job, bool) { return exports::export_belegpaket_zip(job, doc_type, ids); }};
}

}
