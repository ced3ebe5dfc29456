/*
 * Counts findings by severity and turns a finding into one line of text or a JSON object. In both
 * forms a line or column of 0 counts as unknown.
 */
#include "einvoice/model/finding.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

bool has_errors(const Findings& findings)
{
    return count(findings, Severity::error) > 0;
}

size_t count(const Findings& findings, Severity severity)
{
    return std::ranges::count(findings, severity, &Finding::severity);
}

std::string to_text(Severity severity)
{
    switch (severity) {
    case Severity::error:
        return "error";
    case Severity::warning:
        return "warning";
    default:
        return "info";
    }
}

std::string to_text(const Finding& finding)
{
    auto text = fmt::format("[{}]", to_upper(to_text(finding.severity)));
    // The rule takes precedence: with "BR-DE-15" and "BT-10" both set, the text has "(BR-DE-15)".
    // With neither, the parentheses are left out.
    if (const auto& code = finding.rule.empty() ? finding.term : finding.rule; !code.empty())
        text += fmt::format(" ({})", code);
    text += " " + finding.message;
    if (!finding.place.empty())
        text += " at " + finding.place;
    if (finding.line > 0)
        text += fmt::format(" line {}", finding.line);
    if (finding.line > 0 && finding.column > 0)
        text += fmt::format(":{}", finding.column);
    return text;
}

Json to_json(const Finding& finding)
{
    // Unknown positions become null. The members `official` and `step` are not part of this
    // record.
    const auto position = [](int number) { return number > 0 ? Json(number) : Json(); };
    return {
        {"level", to_text(finding.severity)},
        {"message", finding.message},
        {"path", text_or_null(finding.place)},
        {"line", position(finding.line)},
        {"column", position(finding.column)},
        {"code", text_or_null(finding.rule)},
        {"term", text_or_null(finding.term)},
        {"field", text_or_null(finding.field)},
        {"context", finding.test.empty() ? Json() : Json{{"test", finding.test}}},
    };
}

}
