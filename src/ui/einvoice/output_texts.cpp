#include "ui/einvoice/output_texts.h"

#include "einvoice/zugferd/pack_store.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using einvoice::Finding;
using einvoice::OutputResult;
using einvoice::Severity;

struct Group {
    Severity severity;
    const char* heading;
    Tone tone;
    size_t shown;
};

constexpr Group GROUPS[] = {{Severity::error, "Fehler", Tone::danger, 12},
    {Severity::warning, "Warnungen", Tone::warning, 12}, {Severity::info, "Hinweise", Tone::accent, 8}};

std::string line_of(const Finding& finding)
{
    const auto text = text_or(finding.message, "Keine Beschreibung");
    if (!finding.field.empty())
        return fmt::format("{} ({}): {}", finding.field, finding.term, text);
    return finding.rule.empty() ? text : fmt::format("[{}] {}", finding.rule, text);
}

struct Advice {
    std::string_view code;
    const char* title;
    const char* next_step;
};

constexpr const char* INSTALL_VERAPDF = "veraPDF lokal installieren/konfigurieren und erneut starten.";
constexpr Advice ADVICE[] = {
    {"pack_not_active", "Kein aktives ProfilePack",
        "Einstellungen → ZUGFeRD Pack Manager öffnen und ein Pack aktivieren."},
    {"java_missing", "Java Runtime erforderlich", "Java installieren und Orvedo neu starten."},
    {"verapdf_missing", "veraPDF erforderlich", INSTALL_VERAPDF},
    {"verapdf_timeout", "veraPDF erforderlich", INSTALL_VERAPDF},
    {"verapdf_execution_failed", "veraPDF erforderlich", INSTALL_VERAPDF},
    {"guideline_id_not_found", "Guideline nicht im Pack gefunden",
        "Profil/aktives Pack prüfen oder passendes Pack aktivieren."},
    {"profile_not_found", "Profil nicht gefunden", "Auswahl prüfen oder anderes aktives Pack verwenden."},
};

struct PdfFailure {
    std::string_view code;
    const char* title;
    const char* text; // with the attachment's name
};

constexpr PdfFailure PDF_FAILURES[] = {
    {"merged_attachment_not_pdfa", "PDF/A-Gate: MERGE-Anhang nicht konform",
        "Der gewählte MERGE-PDF-Anhang ist nicht PDF/A-konform:\n{}\n\nBitte wählen Sie im Dokumenteditor "
        "als "
        "Anhangmethode 'SEPARATE' oder verwenden Sie einen PDF/A-konformen PDF-Anhang."},
    {"merge_attachment_non_pdf", "PDF/A-Gate: MERGE-Anhang nicht geeignet",
        "Im Modus MERGE ist dieser Anhang für ZUGFeRD/PDF-A nicht geeignet:\n{}\n\nBitte wählen Sie im "
        "Dokumenteditor als Anhangmethode 'SEPARATE' oder entfernen Sie den Anhang aus MERGE."},
    {"base_pdf_not_registered", "Basis-PDF nicht registriert",
        "Die Basis-PDF wurde erzeugt, konnte aber intern nicht registriert werden.\nBitte Vorgang erneut "
        "starten. Wenn der Fehler bleibt, Support-Bundle erstellen.\nFehlercode: base_pdf_not_registered"},
    {"base_pdf_not_resolved", "Basis-PDF nicht auflösbar",
        "Die Basis-PDF ist intern nicht auflösbar.\nBitte Vorgang erneut starten. Wenn der Fehler bleibt, "
        "Support-Bundle erstellen.\nFehlercode: base_pdf_not_resolved"},
    {"pdfa_generation_failed", "PDF/A-Erzeugung fehlgeschlagen",
        "Die automatische Erstellung der PDF/A-Basisdatei ist fehlgeschlagen.\nBitte PDF/A-Voraussetzungen "
        "prüfen und erneut starten.\nFehlercode: pdfa_generation_failed"},
    {"pdfa_validation_failed", "PDF/A-Validierung fehlgeschlagen",
        "Die erzeugte Basis-PDF hat die PDF/A-Prüfung nicht bestanden.\nBitte Eingabedaten/Anhänge prüfen "
        "und "
        "erneut starten.\nFehlercode: pdfa_validation_failed"},
    {"pdfa_failed", "PDF/A-Prüfung fehlgeschlagen",
        "Die PDF/A-Pflichtprüfung ist nicht grün.\nDas Hybrid-PDF wurde nicht abgelegt."},
};

// The finished file could not be checked, although veraPDF was found before.
constexpr PdfFailure LATE_FAILURES[] = {
    {"verapdf_missing", "veraPDF erforderlich",
        "PDF/A-Validierung benötigt veraPDF.\nOhne veraPDF wird die Erzeugung eines ZUGFeRD Hybrid-PDF "
        "blockiert.\nPfad kann in den Einstellungen gesetzt werden."},
    {"verapdf_timeout", "veraPDF erforderlich",
        "veraPDF wurde gefunden, hat aber nicht rechtzeitig geantwortet."},
    {"verapdf_execution_failed", "veraPDF erforderlich", "veraPDF konnte nicht gestartet werden."},
};

FailureMessage describe(const PdfFailure& failure, const OutputResult& result)
{
    auto text = fmt::format(fmt::runtime(failure.text), result.attachment);
    if (!result.first_violation.empty())
        text += "\nKurzursache: " + result.first_violation;
    if (!result.report_xml.empty())
        text += "\nReport: " + from_path(result.report_xml);
    return {failure.title, text, true};
}

std::string with_notes(std::string text, const OutputResult& result)
{
    for (const auto& note : result.notes)
        text += "\n\n" + note;
    return text;
}

const char* mark(const std::optional<bool>& verdict)
{
    return !verdict ? "nicht geprüft" : *verdict ? "✔" : "✘";
}

}

FindingsReport build_failure_report(const OutputResult& result)
{
    FindingsReport report{.tone = Tone::danger,
        .title = result.error_code == "xrechnung_rejected" ? "KoSIT-Prüfung nicht bestanden"
                                                           : "Validierung fehlgeschlagen",
        .verdict = result.status.empty() ? "Die Datei wurde nicht gespeichert." : "Status: " + result.status,
        .explanation = result.message};
    if (!result.profile.empty() && !result.file.empty() && result.status.empty())
        report.explanation
            = fmt::format("Validierung fehlgeschlagen (Schematron/XSD/PDF/A). Öffne den Validator für "
                          "Details.\n\nFehlercode: {}\nNächste Aktion: Im Validator öffnen",
                result.error_code);
    if (!result.first_violation.empty())
        report.explanation += "\nKurzursache: " + result.first_violation;
    for (const auto& [severity, heading, tone, shown] : GROUPS) {
        const auto total = einvoice::count(result.findings, severity);
        report.figures.push_back({heading, total, tone});
        if (total == 0)
            continue;
        FindingsReport::Group group{.heading = heading, .tone = tone, .noun = heading};
        for (const auto& finding : result.findings)
            if (finding.severity == severity && group.lines.size() < shown)
                group.lines.push_back(line_of(finding));
        group.left_out = total - group.lines.size();
        report.groups.push_back(std::move(group));
    }
    return report;
}

FailureMessage failure_message(const OutputResult& result)
{
    const auto& code = result.error_code;
    if (code == "profile_disabled_productive")
        return {"Profil nicht für produktiven Export freigegeben", result.message};
    if (const auto failure = std::ranges::find(LATE_FAILURES, code, &PdfFailure::code);
        result.pdfa_ok && failure != std::end(LATE_FAILURES))
        return describe(*failure, result);
    if (const auto advice = std::ranges::find(ADVICE, code, &Advice::code); advice != std::end(ADVICE))
        return {advice->title,
            fmt::format("ZUGFeRD-Preflight fehlgeschlagen.\nFehlercode: {}\n\nNächste Aktion: {}", code,
                advice->next_step)};
    if (const auto failure = std::ranges::find(PDF_FAILURES, code, &PdfFailure::code);
        failure != std::end(PDF_FAILURES))
        return describe(*failure, result);
    if (!result.profile.empty())
        return {"ZUGFeRD-Fehler", result.message};
    if (code == "bundle_missing")
        return {"Fehler", "Bundle-Initialisierung fehlgeschlagen:\n\n" + result.message};
    if (code == "target_not_written")
        return {"Fehler", "XML konnte nicht am Ziel gespeichert werden:\n\n" + result.message};
    return {"KoSIT-Prüfung fehlgeschlagen",
        "Die automatische KoSIT-Prüfung konnte nicht abgeschlossen werden:\n\n" + result.message};
}

std::string xrechnung_success(const OutputResult& result, einvoice::Syntax syntax)
{
    return with_notes(fmt::format("✅ XML erfolgreich erzeugt und KoSIT-validiert.\n\nSyntax: {}\nStatus: "
                                  "{}\nDatei: {}\nGröße: {} bytes",
                          einvoice::to_text(syntax), result.status, from_path(result.file),
                          std::filesystem::file_size(result.file)),
        result);
}

std::string zugferd_success(const OutputResult& result, const std::string& wanted_profile)
{
    auto text = fmt::format("✅ ZUGFeRD {} erfolgreich erzeugt!\n\nProfil (effektiv): {}\nProfil (angefragt): "
                            "{}\nGuideline: {}\nXSD: {}\nSchematron: {}\n",
        result.pdfa_ok ? "Hybrid PDF-A" : "CII XML", result.profile, wanted_profile,
        text_or(result.guideline_id, "–"), mark(result.xsd_ok), mark(result.schematron_ok));
    if (result.pdfa_ok)
        text += fmt::format("PDF/A: {}\n", mark(result.pdfa_ok));
    return with_notes(text + "\nGespeichert: " + from_path(result.file), result);
}

std::string diagnosis_text(const OutputResult& result)
{
    std::optional<einvoice::PackInfo> pack;
    try {
        pack = einvoice::ZugferdPackManager().get_active_pack();
    } catch (const std::exception&) {
        // Without a pack its lines stay empty.
    }
    std::string text = "source=zugferd_outgoing_validation_handoff";
    const auto add = [&](const char* key, const std::string& value) {
        text += fmt::format("\n{}={}", key, text_or(value, "-"));
    };
    add("error_code", result.error_code);
    add("profile_id", result.profile);
    add("guideline_id", result.guideline_id);
    add("validation_input_path", from_path(result.file));
    add("svrl_path", from_path(result.svrl));
    add("summary_path", from_path(result.report_xml));
    add("reports_dir", from_path(result.report_xml.parent_path()));
    add("pack_id", pack ? pack->pack_id : "");
    add("pack_version", pack ? pack->pack_version : "");
    add("source_version", pack ? pack->source_version : "");
    return text;
}

}
