/*
 * Turns the result of a check into the German wording of the validator pages: the state on the
 * card, the blocks of the summaries, the lines for support and the report as plain text. The
 * functions keep no state between calls and can be called in any order. The table of outcomes
 * supplies the wording by status, while the KoSIT functions choose their own words and turn to the
 * table where a check has no verdict. An XML preview is parsed, rid of long texts, indented and
 * then cut to a number of lines.
 */
#include "ui/review/validation_texts.h"

#include "einvoice/xrechnung/report_text.h"
#include "foundation/files/xml.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

using einvoice::FileCheck;
using einvoice::Rules;
using einvoice::Severity;

namespace {

constexpr const char* SUMMARY = "VALIDIERUNGS-ZUSAMMENFASSUNG";
// Applies where a file can't be parsed as XML; the limit given to xml_preview is not used then.
constexpr size_t RAW_LINES = 100;
constexpr size_t LONGEST_LINE = 2000; // an embedded file is one line of many megabytes

struct Outcome {
    std::string_view status;
    Tone tone;
    const char* title;
    const char* headline;
    const char* verdict; // in the summary, with what it means
    const char* meaning;
    const char* next_step;
};

// The last row is the answer for a status that no other row names, because outcome_of falls back
// on the last element: a status of "BLUE" would be shown as "NICHT GEPRÜFT". New rows belong above
// it.
constexpr Outcome OUTCOMES[] = {
    {"GREEN", Tone::success, "OK", "✅ Validierung abgeschlossen", "✅ VALIDIERUNG ERFOLGREICH",
        "Das Dokument entspricht dem Standard.", "Es kann elektronisch verarbeitet werden."},
    {"YELLOW", Tone::warning, "HINWEISE", "⚠ Hinweise gefunden", "⚠ VALIDIERUNG MIT HINWEISEN",
        "Die Prüfung ist nicht vollständig fehlerfrei.", "Bitte Hinweise im Reiter „Fehlerliste“ prüfen."},
    {"RED", Tone::danger, "FEHLER", "❌ Validierung fehlgeschlagen", "❌ VALIDIERUNG FEHLGESCHLAGEN",
        "Das Dokument enthält Fehler.", "Siehe Reiter „Fehlerliste“ und XML-Reports für Details."},
    {"NO_XML_ATTACHMENT", Tone::danger, "FEHLER", "❌ Kein XML-Anhang", "❌ VALIDIERUNG FEHLGESCHLAGEN",
        "Kein eingebettetes XML gefunden.", "Bitte Hybrid-PDF mit ZUGFeRD/Factur-X XML verwenden."},
    {"", Tone::warning, "NICHT GEPRÜFT", "⚠ Prüfung nicht möglich", "⚠ NICHT GEPRÜFT", "", ""},
};

const Outcome& outcome_of(const FileCheck& check)
{
    const auto found = std::ranges::find(OUTCOMES, check.status, &Outcome::status);
    return found == std::end(OUTCOMES) ? *std::prev(std::end(OUTCOMES)) : *found;
}

std::string shown(const std::string& value)
{
    return text_or(value, "-");
}

std::string file_name(const std::filesystem::path& path)
{
    return shown(from_path(path.filename()));
}

std::string yes_no(bool value)
{
    return value ? "ja" : "nein";
}

std::string counts(const FileCheck& check)
{
    return fmt::format("{} Fehler, {} Warnungen, {} Hinweise", count(check.findings, Severity::error),
        count(check.findings, Severity::warning), count(check.findings, Severity::info));
}

// The explanation lines have an empty caption, so they continue the STATUS line. An empty literal
// is left out, which lets a caller pass a row of the table as it is; a null pointer would be
// dereferenced.
TextBlock verdict_block(
    const FileCheck& check, const char* verdict, std::initializer_list<const char*> explanation)
{
    TextBlock block{SUMMARY, {{"STATUS:", verdict}}};
    for (const auto* line : explanation)
        if (*line)
            block.lines.push_back({"", line});
    block.lines.push_back({"Befund:", check.message});
    block.lines.push_back({"Anzahl:", counts(check)});
    return block;
}

// Before there was anything to check.
bool has_failed_to_create(const FileCheck& check)
{
    return check.error_code == "cii_xml_missing" || check.error_code == "cii_generation_failed"
        || check.error_code == "profile_strategy_failed";
}

std::string first_lines(const std::string& text, size_t limit)
{
    auto lines = split(text, "\n");
    const bool is_cut = lines.size() >= limit;
    if (is_cut)
        lines.resize(limit);
    // Comes after the cut to the limit, so lines that are dropped anyway are not shortened first.
    // It also covers raw text, which has not passed through shorten_texts.
    for (auto& line : lines)
        if (line.size() > LONGEST_LINE)
            line = first_characters(line, LONGEST_LINE) + " …";
    return join(lines, "\n") + (is_cut ? fmt::format("\n\n... (erste {} Zeilen) ...", limit) : "");
}

// Before the file is written out: an embedded file has many megabytes.
void shorten_texts(xmlNode* root)
{
    // The limit is in bytes: a character of UTF-8 takes at most 4, so 8000 bytes hold at least
    // 2000 characters. A single line of 5000 bytes is left alone here and shortened later by
    // first_lines.
    for (const auto* element = static_cast<const xmlNode*>(root); element; element = xml_next(element, root))
        for (auto* child = element->children; child; child = child->next)
            if (child->type == XML_TEXT_NODE && size_t(xmlStrlen(child->content)) > 4 * LONGEST_LINE) {
                // A copy: the old text is freed before the new one is read.
                const std::string_view text(reinterpret_cast<const char*>(child->content), 4 * LONGEST_LINE);
                xmlNodeSetContent(child, BAD_CAST first_characters(text, LONGEST_LINE).c_str());
            }
}

std::string indented(xmlDoc* document)
{
    xmlChar* text = nullptr;
    int size = 0;
    // The last argument asks for indentation. libxml2 allocates the buffer, so it has to go back
    // through xmlFree; the returned string is a copy made before the owner releases it.
    xmlDocDumpFormatMemoryEnc(document, &text, &size, "UTF-8", 1);
    const std::unique_ptr<xmlChar, decltype(xmlFree)> owner(text, xmlFree);
    return {reinterpret_cast<const char*>(text), static_cast<size_t>(size)};
}

}

CheckState ready_state()
{
    return {Tone::quiet, "BEREIT", "⏳ Bereit für Validierung", {}};
}

CheckState running_state(const std::string& file, const std::string& report_folder)
{
    return {Tone::info, "VALIDIERUNG LÄUFT", "⏳ Validierung läuft...", {file, "Report: " + report_folder}};
}

// Below the file name stands at most one more line, and the first case that fits wins. A hybrid
// PDF with an attachment and 3 errors shows its PDF/A line and not "3 Fehler"; an XML file without
// errors shows its name alone.
CheckState result_state(const FileCheck& check, const std::string& file)
{
    const auto& outcome = outcome_of(check);
    CheckState state{outcome.tone, outcome.title, outcome.headline, {file}};
    if (!check.has_verdict())
        state.lines.push_back(check.message);
    else if (!check.attachment.empty())
        state.lines.push_back("PDF/A: " + pdfa_text(check));
    else if (const auto errors = count(check.findings, Severity::error); errors > 0)
        state.lines.push_back(fmt::format("{} Fehler", errors));
    return state;
}

CheckState kosit_running_state(const std::string& file)
{
    return {Tone::info, "VALIDIERUNG LÄUFT", "⏳ Prüfe Dokument... (ca. 15-20s)", {file, "Bitte warten..."}};
}

// A check without a verdict gets the common wording of result_state, which leaves out the time. Of
// the rest, GREEN and YELLOW count as accepted, and a different status falls through to the
// rejection at the end.
CheckState kosit_result_state(const FileCheck& check, const std::string& file, const std::string& time)
{
    if (!check.has_verdict())
        return result_state(check, file);
    if (check.status == "GREEN")
        return {Tone::success, "VALIDIERUNG ERFOLGREICH", "✅ ACCEPTABLE", {file, time}};
    if (check.status == "YELLOW")
        return {Tone::warning, "VALIDIERUNG MIT HINWEISEN", "⚠ ACCEPTABLE",
            {file, fmt::format("{} Hinweise · {}", count(check.findings, Severity::warning), time)}};
    // The validator's own word is preferred, with REJECTED as the substitute. With 3 errors the
    // last line reads "3 Fehler · 12:30:00"; with none counted it repeats the status, so "0
    // Fehler" never stands beside a rejection.
    const auto status = text_or(check.kosit_status, "REJECTED");
    const auto errors = count(check.findings, Severity::error);
    return {Tone::danger, "VALIDIERUNG FEHLGESCHLAGEN", "❌ " + status,
        {file, (errors > 0 ? fmt::format("{} Fehler", errors) : status) + " · " + time}};
}

// The tone is danger whatever the status of the check; the error code decides the headline alone.
CheckState handed_over_state(const FileCheck& check)
{
    return {Tone::danger, "EXTERNE DIAGNOSE",
        has_failed_to_create(check) ? "❌ ZUGFeRD-Erzeugung fehlgeschlagen" : "❌ Externe Diagnose geladen",
        {"profile=" + shown(check.profile), "error_code=" + shown(check.error_code)}};
}

TextBlock handed_over_summary(const FileCheck& check)
{
    const InfoLine code{"", "Fehlercode: " + shown(check.error_code)};
    TextBlock block{SUMMARY, {{"STATUS:", "❌ EXTERNE DIAGNOSE / ERZEUGUNGSFEHLER"}}};
    if (has_failed_to_create(check))
        block.lines.insert(block.lines.end(),
            {{"", "Die ZUGFeRD-Erzeugung ist vor der eigentlichen Schematron-Prüfung fehlgeschlagen."},
                {"", "Es konnte keine valide XML/PDF-Kombination erzeugt werden."}, code,
                {"", "Nächste Aktion: Fehlerdetails prüfen oder Eingabedaten im Formular korrigieren."}});
    else
        block.lines.insert(block.lines.end(),
            {{"", "Externe Diagnoseartefakte wurden geladen."}, code,
                {"", "Nächste Aktion: Reiter 'Fehlerliste' und 'Diagnose (Summary XML)' prüfen."}});
    block.lines.push_back({"",
        fmt::format("Handoff geladen: profile={}, guideline_id={}, error_code={}", shown(check.profile),
            shown(check.specification), shown(check.error_code))});
    return block;
}

// pdfa_ok has three states, and the unset one has to be tested first, since the next test
// dereferences it. A failed check with a count of 0 gives a plain "nein" instead of "nein (0
// Fehler)".
std::string pdfa_text(const FileCheck& check)
{
    if (!check.pdfa_ok)
        return "nicht geprüft";
    if (*check.pdfa_ok)
        return "ja";
    return check.pdfa_errors > 0 ? fmt::format("nein ({} Fehler)", check.pdfa_errors) : "nein";
}

// The first text that applies wins, with the assessment before the message. GREEN is tested ahead
// of both, so a message of a check without problems is not shown here.
std::string text_without_findings(const std::optional<FileCheck>& check)
{
    if (!check)
        return "Noch keine Validierung durchgeführt.";
    if (check->status == "GREEN")
        return "Keine Probleme erkannt.";
    return text_or(text_or(check->assessment, check->message),
        "Keine Detail-Issues verfügbar. Bitte KoSIT-Validator öffnen.");
}

std::vector<TextBlock> kosit_summary(const FileCheck& check, const std::filesystem::path& xml,
    const std::string& time, const std::string& bundle)
{
    // The missing verdict is tested before acceptance, so a check without one is not reported as a
    // rejected document. It gets no explanation lines, just the message and the counts.
    const bool is_accepted = check.status == "GREEN" || check.status == "YELLOW";
    auto verdict = !check.has_verdict() ? verdict_block(check, outcome_of(check).verdict, {})
        : is_accepted                   ? verdict_block(check, "✓ VALIDIERUNG ERFOLGREICH",
                                {"Die XRechnung entspricht dem Standard.", "Sie kann elektronisch versendet werden."})
                                        : verdict_block(check, "✗ VALIDIERUNG FEHLGESCHLAGEN",
                                            {"Die XRechnung enthält Fehler.", "Siehe Tab 'Probleme' für Details."});
    if (!check.conformance.empty())
        verdict.lines.push_back({"Konformitätsprüfung:", check.conformance});
    if (!check.assessment.empty())
        verdict.lines.push_back({"Bewertung:", check.assessment});
    return {std::move(verdict),
        {"DATEI", {{"Datei:", file_name(xml)}, {"Ordner:", from_path(xml.parent_path())}, {"Zeit:", time}}},
        {"BERICHTE", {{"XML:", file_name(check.report_xml)}, {"HTML:", file_name(check.report_html)}}},
        {"VALIDATOR", {{"Bundle:", bundle}}}};
}

// "Erfolg" tells whether the check reached a verdict, not whether the document was accepted: a
// rejected document can have "ja" here.
std::vector<TextBlock> kosit_details(const FileCheck& check, const std::string& time)
{
    return {{"TECHNISCHE DETAILS",
        {{"Status:", shown(check.kosit_status)}, {"Erfolg:", yes_no(check.has_verdict())},
            {"Nachricht:", check.message}, {"Spezifikation:", shown(check.specification)},
            {"XML:", from_path(check.xml)}, {"Zeit:", time}, {"Report:", shown(from_path(check.report_xml))},
            {"Anzahl:", counts(check)}}}};
}

std::vector<TextBlock> zugferd_summary(
    const FileCheck& check, const CheckedPaths& paths, const std::vector<InfoLine>& pack)
{
    const bool is_pdf = !paths.pdf.empty();
    const auto& outcome = outcome_of(check);
    std::vector<TextBlock> blocks{verdict_block(check, outcome.verdict, {outcome.meaning, outcome.next_step}),
        {"DATEIEN",
            {{"Modus:", is_pdf ? "Hybrid-PDF/PDF-A" : "XML"}, {"XML:", shown(paths.xml)},
                {"PDF:", shown(paths.pdf)}, {"Report:", shown(paths.reports)}}},
        {"PACK", pack}};
    if (check.rules == Rules::pack)
        blocks.push_back({"SCHEMATRON/XSD",
            {{"Profil:", shown(check.profile)}, {"Guideline:", shown(check.specification)},
                {"XSD:", yes_no(check.xsd_ok)}, {"Schematron:", yes_no(check.schematron_ok)},
                {"Verletzte Regeln:", std::to_string(check.failed_asserts)},
                {"Fehlercode:", shown(check.error_code)}}});
    else
        blocks.push_back({"KOSIT",
            {{"Status:", shown(check.kosit_status)}, {"Guideline:", shown(check.specification)},
                {"Fehlercode:", shown(check.error_code)}}});
    // Depends on the path and not on the attachment, so a PDF without embedded XML still gets this
    // block, with "XML gefunden: nein".
    if (is_pdf)
        blocks.push_back({"PDF / EXTRAKTION",
            {{"XML gefunden:", yes_no(!check.attachment.empty())}, {"Anhang:", shown(check.attachment)},
                {"PDF/A:", pdfa_text(check)}, {"PDF/A-Hinweis:", shown(check.pdfa_message)}}});
    blocks.push_back({"ARTEFAKTE / REPORTS",
        {{"SVRL:", file_name(check.svrl)}, {"Summary:", file_name(check.report_xml)},
            {"Input-XML:", file_name(check.xml)}, {"PDF/A-Report:", file_name(check.report_pdfa)}}});
    return blocks;
}

std::string diagnosis(const std::optional<FileCheck>& result, const CheckedPaths& paths,
    const std::optional<einvoice::PackInfo>& pack)
{
    const bool is_pdf = !paths.pdf.empty();
    // An empty check stands in where there is none, so the fields can be read without a test each
    // time, and known then replaces them with "-". This keeps two cases apart: a check without an
    // error code prints "None", no check at all prints "-".
    const auto check = result.value_or(FileCheck());
    const auto base = [](const std::string& path) { return file_name(to_path(path)); };
    const auto path = [](const std::filesystem::path& file) { return shown(from_path(file)); };
    // Support reads the same words in reports of older versions.
    const auto known = [&](const std::string& value) { return result ? value : std::string("-"); };
    const auto flag = [&](bool value) { return known(value ? "True" : "False"); };
    const auto of_pack = [&](std::string einvoice::PackInfo::*member) {
        return pack ? shown((*pack).*member) : std::string("-");
    };
    std::vector<std::string> lines = {"mode=" + std::string(is_pdf ? "Hybrid-PDF/PDF-A" : "XML"),
        "xml=" + base(paths.xml), "pdf=" + base(paths.pdf), "profile=" + known(check.profile),
        "guideline_id=" + known(check.specification), "xsd_ok=" + flag(check.xsd_ok),
        "schematron_ok=" + flag(check.schematron_ok),
        "failed_asserts=" + known(std::to_string(check.failed_asserts)),
        "error_code=" + known(text_or(check.error_code, "None")), "svrl_path=" + path(check.svrl),
        "summary_path=" + path(check.report_xml), "validation_input_path=" + path(check.xml),
        "reports_dir=" + shown(paths.reports), "pack_id=" + of_pack(&einvoice::PackInfo::pack_id),
        "pack_version=" + of_pack(&einvoice::PackInfo::pack_version),
        "source_version=" + of_pack(&einvoice::PackInfo::source_version)};
    // These keys are left out for XML files and for PDFs without an attachment, so a reader of the
    // lines can't count on them.
    if (is_pdf && !check.attachment.empty())
        lines.insert(lines.end(),
            {"pdfa_ok=" + flag(check.pdfa_ok.value_or(false)),
                "pdfa_error_code=" + shown(check.pdfa_error_code),
                "pdfa_errors_count=" + std::to_string(check.pdfa_errors)});
    return join(lines, "\n");
}

std::string xml_preview(const std::filesystem::path& path, size_t lines)
{
    try {
        const auto document = parse_foreign_xml_file(path);
        shorten_texts(xmlDocGetRootElement(document.get()));
        return first_lines(indented(document.get()), lines);
    } catch (const XmlError&) {
        // Reached when the file does not parse, so the text is shown without new indentation. If
        // it can't be read either, the caller gets an error text and not an exception.
        const auto file = platform::read_file(path);
        return file.ok() ? first_lines(file.text, RAW_LINES) : "Fehler: " + file.error;
    }
}

std::string report_text(const FileCheck& check, const std::string& heading, const std::string& hint)
{
    if (check.report_xml.empty())
        return {};
    // The HTML report is preferred. Where it can't be read, a summary drawn from the XML report
    // and the beginning of that file take its place, without heading and hint.
    const auto html = platform::read_file(check.report_html);
    if (!html.ok())
        return fmt::format("PRÜFBERICHT (XML FALLBACK)\n\nDatei: {}\n\n{}\n\nROH-XML (Auszug)\n\n{}",
            file_name(check.report_xml), einvoice::extract_human_report_summary(check.report_xml),
            xml_preview(check.report_xml));
    // The section is removed before the body is looked up, because the position has to fit the
    // shortened page. Starting at the body keeps the head of the page out of the text. A space in
    // place of the tags between a caption and its value keeps both on one line, as "Status ok".
    const auto page = without_document_section(html.text);
    const auto body = page.find("<body");
    return fmt::format("{}\n\nDatei: {}\n{}\n{}", heading, file_name(check.report_html),
        hint.empty() ? "" : hint + "\n",
        einvoice::text_of_html(
            replace_all(body == std::string::npos ? page : page.substr(body), "</dt><dd>", " ")));
}

std::string without_document_section(const std::string& html)
{
    // A marker that isn't found passes npos on through the searches, and the page comes back
    // unchanged. Otherwise the cut runs from the paragraph before the heading to the end of the
    // first table after it; 8 is the length of the closing table tag. With the paragraph at 100
    // and that tag at 500, the characters 100 to 507 are dropped. This relies on the table holding
    // no other table.
    const auto heading = html.find("Inhalt des Rechnungsdokuments");
    const auto start = heading == std::string::npos ? heading : html.rfind("<p", heading);
    const auto end = start == std::string::npos ? start : html.find("</table>", heading);
    return end == std::string::npos ? html : html.substr(0, start) + html.substr(end + 8);
}

}
