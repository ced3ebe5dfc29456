/*
 * Turns the form's choices into an output format and runs checks on the invoice before a file is
 * written. The checks hand back einvoice::Findings, whose place text ties a finding to a position.
 * check_reasons writes that place and position_of reads it back, so both have to keep the same
 * spelling.
 */
#include "ui/einvoice/form_checks.h"

#include "foundation/numbers.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/positions/adjustment_items.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// The variable is read anew on each call. Blanks and case do not matter, so " ON " switches the
// check on, while a value outside the list, such as "2", leaves it off.
bool is_final_check_on()
{
    constexpr std::string_view YES[] = {"1", "on", "yes", "true"};
    const auto wanted = to_lower(trimmed(platform::environment("ORVEDO_XR_FINAL_PARITY_PROBE")));
    return std::ranges::count(YES, wanted) > 0;
}

}

einvoice::OutputFormat format_of(const FormChoices& choices, einvoice::OutputKind kind)
{
    return {.kind = kind,
        .syntax = choices.syntax,
        .specification = choices.specification,
        .profile = choices.zugferd_profile,
        .recipient = choices.recipient};
}

einvoice::Findings check_document(const Json& document, const FormChoices& choices)
{
    using enum einvoice::OutputKind;
    // ZUGFeRD is checked as its XML kind, since the choices do not tell XML and hybrid PDF apart.
    return einvoice::check_document(document, format_of(choices, choices.zugferd ? zugferd_xml : xrechnung));
}

einvoice::Findings check_reasons(std::span<const sales::PositionRow> positions)
{
    // The kind is passed along because allowances and charges lie in separate lists and an item is
    // read according to its kind.
    const auto lacks_reason = [](const Json& items, AdjustmentKind kind) {
        return std::ranges::any_of(
            items, [&](const Json& item) { return check_adjustment(read_adjustment(item, kind)).reason; });
    };
    // A position gets one finding at most, even when both its lists lack a reason. The place
    // counts from 0 and the message from 1: for i = 2 they say "lines[2]" and "Position 3".
    einvoice::Findings findings;
    for (size_t i = 0; i < positions.size(); ++i)
        if (lacks_reason(positions[i].line_allowances, AdjustmentKind::allowance)
            || lacks_reason(positions[i].line_charges, AdjustmentKind::charge))
            findings.push_back({.place = fmt::format("lines[{}]", i),
                .message = fmt::format(
                    "Position {}: Grund oder Grund-Code bei Rabatten/Zuschlägen erforderlich", i + 1)});
    return findings;
}

einvoice::Findings run_final_check(QWidget* window, const Json& document, const FormChoices& choices)
{
    if (choices.zugferd || !is_final_check_on())
        return {};
    einvoice::OutputResult result;
    // The work fills result by reference, so result may be read only after run_with_progress has
    // returned.
    run_with_progress(window, "Validiere mit KoSIT …", [&] {
        result = einvoice::try_output(
            {.format = format_of(choices, einvoice::OutputKind::xrechnung), .snapshot = document});
    });
    return result.findings;
}

int position_of(const einvoice::Finding& finding)
{
    constexpr std::string_view PREFIX = "lines[";
    if (!finding.place.starts_with(PREFIX))
        return -1;
    // "lines[4]" leaves "4]", which is cut at the bracket and gives 4. Text that is no number ends
    // as -1, like a place with another prefix.
    const auto number = std::string_view(finding.place).substr(PREFIX.size());
    return static_cast<int>(parse_integer(number.substr(0, number.find(']'))).value_or(-1));
}

}
