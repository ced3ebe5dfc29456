/*
 * Puts findings into words for different readers: a full report, a short list for a form, a single
 * sentence, and counts by part of the invoice. The functions only read the findings and keep their
 * order within each group. They do not build on each other, so each can be changed alone.
 */
#include "einvoice/checks/findings_text.h"

#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

const std::string RULER(60, '=');

struct Chapter {
    Severity severity;
    const char* title;
    const char* sign;
};

// The report prints its chapters in this order. A severity without a row here would be counted
// nowhere in them and its findings left out.
constexpr Chapter CHAPTERS[] = {
    {Severity::error, "FEHLER", "❌"},
    {Severity::warning, "WARNUNGEN", "⚠️ "},
    {Severity::info, "INFORMATIONEN", "ℹ️ "},
};

// The heading is added last, once it is known that something stands below it; a severity without
// findings gives an empty text. The text brings its own leading line breaks, so the caller can
// simply append it.
std::string chapter_text(const Findings& findings, const Chapter& chapter)
{
    std::string text;
    for (const auto& finding : findings) {
        if (finding.severity != chapter.severity)
            continue;
        text += fmt::format("\n{} [{}] {}", chapter.sign, finding.rule, finding.message);
        if (!finding.field.empty() && chapter.severity != Severity::info)
            text += "\n   Feld: " + finding.field;
    }
    return text.empty() ? text : fmt::format("\n\n=== {} ==={}", chapter.title, text);
}

}

std::string get_validation_summary(const Findings& findings)
{
    auto text = fmt::format("{0}\nVALIDIERUNGS-ERGEBNIS\n{0}\n{1}\n\n"
                            "Fehler:    {2}\nWarnungen: {3}\nInfos:     {4}",
        RULER,
        has_errors(findings) ? "❌ STATUS: UNGÜLTIG (kritische Fehler gefunden)"
                             : "✅ STATUS: GÜLTIG (keine kritischen Fehler)",
        count(findings, Severity::error), count(findings, Severity::warning),
        count(findings, Severity::info));
    for (const auto& chapter : CHAPTERS)
        text += chapter_text(findings, chapter);
    return text + "\n" + RULER;
}

// Severity is not looked at: whatever is passed in is listed as something to correct, so the
// caller chooses. No findings give an empty text, not a lone heading.
std::string format_validation_errors_for_ui(const Findings& findings)
{
    if (findings.empty())
        return {};
    std::string text = "Bitte korrigieren Sie folgende Pflichtfelder:\n";
    for (const auto& finding : findings)
        text += fmt::format("\n• {}: {}", finding.field, finding.message);
    return text;
}

// The term is preferred to the rule as the code. It is added only when the message lacks it:
// "Fehlt" with BT-1 becomes "Fehlt (BT-1)", while "BT-1 fehlt" stays as it is.
std::string sentence_of(const Finding& finding)
{
    const auto text = text_or(finding.message, "Keine Beschreibung");
    const auto& code = text_or(finding.term, finding.rule);
    return code.empty() || text.find(code) != std::string::npos ? text : fmt::format("{} ({})", text, code);
}

// Counts findings of any severity, despite the names of the counters.
FindingCounts count_by_part(const Findings& findings)
{
    FindingCounts counts{.total_errors = findings.size()};
    for (const auto& finding : findings) {
        // A reference, so that the increment reaches `counts`. The start of `place` decides, and
        // whatever matches none of the three, an empty place too, goes to the header.
        auto& part = finding.place.starts_with("lines") ? counts.line_errors
            : finding.place.starts_with("supplier")     ? counts.supplier_errors
            : finding.place.starts_with("customer")     ? counts.customer_errors
                                                        : counts.header_errors;
        ++part;
        counts.errors_by_field[finding.field].push_back(finding.message);
    }
    return counts;
}

}
