/*
 * Turns the result of an output run into texts for the user: a report of findings after a failure,
 * a summary after success and a plain block of keys and values for the clipboard. The functions
 * only read the result and show nothing themselves. The dialogs that call them decide when each
 * text appears.
 */
#include "ui/einvoice/output_texts.h"

#include "einvoice/checks/findings_text.h"
#include "einvoice/zugferd/pack_store.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "ui/widgets/lists/findings_list.h"

#include <filesystem>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

using einvoice::OutputResult;
using einvoice::Severity;

// How one severity appears in the report; shown is the largest number of lines listed for it.
struct Group {
    Severity severity;
    const char* heading;
    Tone tone;
    size_t shown;
};

// The order here is the order in the report, with errors first.
constexpr Group GROUPS[] = {{Severity::error, "Fehler", Tone::danger, 12},
    {Severity::warning, "Warnungen", Tone::warning, 12}, {Severity::info, "Hinweise", Tone::accent, 8}};

// Each note becomes a paragraph of its own. Without notes the text comes back unchanged.
std::string with_notes(std::string text, const OutputResult& result)
{
    for (const auto& note : result.notes)
        text += "\n\n" + note;
    return text;
}

// Several positions may break one rule: only the place in the XML tells them apart. Our own check says which
// position it means.
std::string located(const einvoice::Finding& finding)
{
    const auto text = einvoice::sentence_of(finding);
    // A place such as "/Invoice/ID", or a known line number, gets the place added in brackets.
    // "lines[2]" without a line number gets nothing, since it belongs to our own check.
    const bool is_in_xml = finding.place.starts_with('/') || finding.line > 0;
    return is_in_xml ? fmt::format("{} ({})", text, place_of(finding)) : text;
}

const char* mark(const std::optional<bool>& verdict)
{
    // Three outcomes, not two: no verdict means the check was not run, which must not read like a
    // failed one.
    return !verdict ? "nicht geprüft" : *verdict ? "✔" : "✘";
}

}

FindingsReport build_failure_report(const OutputResult& result)
{
    FindingsReport report{.tone = Tone::danger,
        .title = einvoice::describe(result.failure).title,
        .verdict = result.status.empty() ? "Die Datei wurde nicht gespeichert." : "Status: " + result.status,
        .explanation = result.message};
    // Each severity gets a figure, even when its count is 0, but only those with findings get a
    // group of lines.
    for (const auto& [severity, heading, tone, shown] : GROUPS) {
        const auto total = einvoice::count(result.findings, severity);
        report.figures.push_back({heading, total, tone});
        if (total == 0)
            continue;
        FindingsReport::Group group{.heading = heading, .tone = tone, .noun = heading};
        for (const auto& finding : result.findings)
            if (finding.severity == severity && group.lines.size() < shown)
                group.lines.push_back(located(finding));
        // With 15 errors and a limit of 12 the group lists 12 lines and reports 3 as left out. The
        // count and the loop must select by the same severity, or this unsigned difference could
        // wrap around.
        group.left_out = total - group.lines.size();
        report.groups.push_back(std::move(group));
    }
    return report;
}

std::string success_text(const OutputResult& result, const einvoice::OutputFormat& format)
{
    const auto file = from_path(result.file);
    // The size is read from disk, so the file must already be in its final place when this text is
    // built.
    if (format.kind == einvoice::OutputKind::xrechnung)
        return with_notes(fmt::format("✅ XML erfolgreich erzeugt und KoSIT-validiert.\n\nSyntax: {}\nStatus: "
                                      "{}\nDatei: {}\nGröße: {} bytes",
                              einvoice::to_text(format.syntax), result.status, file,
                              std::filesystem::file_size(result.file)),
            result);
    // pdfa_ok decides both the heading and whether a PDF/A line follows. Effective and requested
    // profile stand side by side because they may differ.
    auto text = fmt::format("✅ ZUGFeRD {} erfolgreich erzeugt!\n\nProfil (effektiv): {}\nProfil (angefragt): "
                            "{}\nGuideline: {}\nXSD: {}\nSchematron: {}\n",
        result.pdfa_ok ? "Hybrid PDF-A" : "CII XML", result.profile, format.profile,
        text_or(result.guideline_id, "–"), mark(result.xsd_ok), mark(result.schematron_ok));
    if (result.pdfa_ok)
        text += fmt::format("PDF/A: {}\n", mark(result.pdfa_ok));
    return with_notes(text + "\nGespeichert: " + file, result);
}

std::string diagnosis_text(const OutputResult& result)
{
    // Looked up when the text is built, so it names the pack active at that moment. The report can
    // be copied without one, which is why a failing lookup must not end the function.
    std::optional<einvoice::PackInfo> pack;
    try {
        pack = einvoice::ZugferdPackManager().get_active_pack();
    } catch (const std::exception&) {
        // Without a pack its lines stay empty.
    }
    std::string text = "source=zugferd_outgoing_validation_handoff";
    // One line per key, with "-" for an empty value, so the same keys appear in each diagnosis.
    const auto add = [&](const char* key, const std::string& value) {
        text += fmt::format("\n{}={}", key, text_or(value, "-"));
    };
    add("error_code", result.error_code);
    add("profile_id", result.profile);
    add("guideline_id", result.guideline_id);
    add("validation_input_path", from_path(result.file));
    add("svrl_path", from_path(result.svrl));
    add("summary_path", from_path(result.report_xml));
    // The folder is derived from the summary path: "/r/a/summary.xml" gives "/r/a", and no path
    // gives "-".
    add("reports_dir", from_path(result.report_xml.parent_path()));
    add("pack_id", pack ? pack->pack_id : "");
    add("pack_version", pack ? pack->pack_version : "");
    add("source_version", pack ? pack->source_version : "");
    return text;
}

}
