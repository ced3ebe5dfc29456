/*
 * Sorts findings into the figures, groups and verdict of a report. build_check_report first cuts
 * both lists by severity, and the findings of the program's own checks by source as well;
 * ReportBuilder then collects counts and texts in the order of the calls. Errors from either list
 * make the invoice invalid, while warnings merely change tone and title. The final check's
 * findings are not split by source but keep groups of their own.
 */
#include "ui/einvoice/check_report.h"

#include "einvoice/checks/findings_text.h"

#include <algorithm>

namespace orvedo::ui {

using einvoice::Finding;
using einvoice::Findings;
using einvoice::sentence_of;
using einvoice::Severity;

namespace {

// Limits on the lines of a group, while the figures count all findings.
constexpr size_t SHOWN_FINDINGS = 10;
constexpr size_t SHOWN_INFOS = 5;

// Who objects: a field of the form, the record itself, the German rules or the standard's.
enum class Source { field, record, xrechnung, business };

Source source_of(const Finding& finding)
{
    // Decided by which members are filled: a message alone belongs to a form field, a term such as
    // BT-27 without a rule to the record. With a rule the prefix counts: BR-DE-26 is xrechnung,
    // BR-CL-23 is business.
    if (finding.rule.empty())
        return finding.term.empty() ? Source::field : Source::record;
    return finding.rule.starts_with("BR-DE-") || finding.rule.starts_with("PEPPOL-") ? Source::xrechnung
                                                                                     : Source::business;
}

class ReportBuilder {
public:
    using Line = std::string (*)(const Finding&);

    void add_figure(const char* label, size_t count, Tone tone = Tone::danger)
    {
        report.figures.push_back({label, count, tone});
    }

    // An empty list leaves no group, though its figure still appears as 0. With 14 findings and a
    // limit of 10, ten lines are kept and left_out is 4.
    void add_group(const char* heading, const Findings& findings, Line line, Tone tone = Tone::danger,
        const char* noun = "Fehler", size_t shown = SHOWN_FINDINGS)
    {
        if (findings.empty())
            return;
        FindingsReport::Group group{.heading = heading, .tone = tone, .noun = noun};
        for (size_t i = 0; i < std::min(shown, findings.size()); ++i)
            group.lines.push_back(line(findings[i]));
        group.left_out = findings.size() - group.lines.size();
        report.groups.push_back(std::move(group));
    }

    FindingsReport report;
};

// Without a source, findings of each source match; the order stays that of the list.
Findings select(const Findings& findings, Severity severity, std::optional<Source> source = {})
{
    Findings found;
    std::ranges::copy_if(findings, std::back_inserter(found), [&](const Finding& finding) {
        return finding.severity == severity && (!source || source_of(finding) == *source);
    });
    return found;
}

// Errors outrank warnings in tone and title. The explanation is assigned, so whatever is to be
// appended must come after this call.
void set_verdict(FindingsReport& report, bool is_valid, bool has_warnings)
{
    report.tone = !is_valid ? Tone::danger : has_warnings ? Tone::warning : Tone::success;
    report.title = !is_valid ? "Vorprüfung fehlgeschlagen"
        : has_warnings       ? "Vorprüfung erfolgreich (mit Warnungen)"
                             : "Vorprüfung erfolgreich";
    report.verdict = is_valid ? "STATUS: GÜLTIG" : "STATUS: UNGÜLTIG";
    report.explanation = is_valid
        ? "Alle Pflichtfelder und Business Rules sind erfüllt. Die Rechnung ist bereit zur XML-Generierung."
        : "Kritische Fehler gefunden. Bitte beheben Sie diese.";
}

}

FindingsReport build_check_report(const Findings& findings, const Findings& final_check)
{
    const auto mistyped = select(findings, Severity::error, Source::field);
    const auto missing = select(findings, Severity::error, Source::record);
    const auto national = select(findings, Severity::error, Source::xrechnung);
    const auto business = select(findings, Severity::error, Source::business);
    const auto final_errors = select(final_check, Severity::error);
    const auto final_warnings = select(final_check, Severity::warning);
    const auto final_infos = select(final_check, Severity::info);
    const auto national_warnings = select(findings, Severity::warning, Source::xrechnung);
    auto warnings = select(findings, Severity::warning);
    // National warnings have a group of their own. Taking them out here keeps all_warnings from
    // counting them twice: of 5 warnings, 2 of them national, 3 remain and the sum is 5 plus those
    // of the final check.
    std::erase_if(warnings, [](const Finding& finding) { return source_of(finding) == Source::xrechnung; });
    const auto all_warnings = national_warnings.size() + final_warnings.size() + warnings.size();
    const auto infos = select(findings, Severity::info);

    ReportBuilder builder;
    // Takes the full lists rather than the groups, so the verdict does not depend on how findings
    // are sorted.
    set_verdict(builder.report, !has_errors(findings) && !has_errors(final_check), all_warnings > 0);
    if (!mistyped.empty())
        builder.report.explanation += "\nBitte korrigieren Sie die markierten Felder (rotes ❌).";
    builder.report.figures_heading = "📊 Statistik:";
    builder.add_figure("Fehler\n(UI-Felder)", mistyped.size());
    builder.add_figure("Fehler\n(CDM)", missing.size());
    builder.add_figure("Fehler\n(Preflight)", national.size());
    builder.add_figure("Fehler\n(Business)", business.size());
    builder.add_figure("Fehler\n(Final-Check)", final_errors.size());
    builder.add_figure("Warnungen", all_warnings, Tone::warning);
    builder.add_figure("Informationen", infos.size() + final_infos.size(), Tone::accent);

    builder.add_group("VALIDIERUNGS-FEHLER (Formular)", mistyped, sentence_of);
    builder.add_group("CDM-FEHLER (Pflichtfelder)", missing, sentence_of);
    builder.add_group("PREFLIGHT-FEHLER (XRechnung P0-Rules)", national, sentence_of);
    builder.add_group("FINAL-CHECK FEHLER (KoSIT Dry-Run)", final_errors, sentence_of);
    builder.add_group("PREFLIGHT-WARNUNGEN (Hinweise aus Report)", national_warnings, sentence_of,
        Tone::warning, "Warnungen");
    builder.add_group(
        "FINAL-CHECK WARNUNGEN (KoSIT Dry-Run)", final_warnings, sentence_of, Tone::warning, "Warnungen");
    builder.add_group(
        "FINAL-CHECK INFOS", final_infos, sentence_of, Tone::accent, "Informationen", SHOWN_INFOS);
    // The limit is the list's own size, so all of these are written out and left_out is 0.
    builder.add_group(
        "BUSINESS RULES FEHLER", business, sentence_of, Tone::danger, "Fehler", business.size());
    builder.add_group("WARNUNGEN (bitte prüfen)", warnings, sentence_of, Tone::warning, "Warnungen");
    builder.add_group("INFORMATIONEN", infos, sentence_of, Tone::accent, "Informationen", SHOWN_INFOS);
    return builder.report;
}

}
