#include "ui/einvoice/form_checks.h"

#include "einvoice/outgoing/xrechnung_run.h"
#include "einvoice/zugferd/profiles.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "ui/widgets/dialogs/progress.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

bool is_final_check_on()
{
    constexpr std::string_view YES[] = {"1", "on", "yes", "true"};
    const auto wanted = to_lower(trimmed(platform::environment("ORVEDO_XR_FINAL_PARITY_PROBE")));
    return std::ranges::count(YES, wanted) > 0;
}

einvoice::Findings check_pack(const std::string& profile)
{
    const auto pack = einvoice::ZugferdPackManager().get_active_pack();
    if (std::ranges::count(einvoice::list_profile_options(pack), profile) > 0)
        return {};
    return {{.term = "BT-24",
        .field = "ZUGFeRD-Profil",
        .message = pack ? "Das aktive Profilpaket enthält das Profil " + profile + " nicht."
                        : "Es ist kein ZUGFeRD-Profilpaket aktiv."}};
}

}

einvoice::Findings check_document(const Json& document, const FormChoices& choices)
{
    const auto invoice = einvoice::invoice_of({.snapshot = document});
    const einvoice::ZugferdProfile profile{.name = choices.zugferd_profile};
    if (!choices.zugferd || profile.is_xrechnung())
        return einvoice::check_invoice(invoice, choices.recipient);
    auto findings = check_pack(choices.zugferd_profile);
    std::ranges::move(einvoice::check_for_profile(invoice, profile), std::back_inserter(findings));
    return findings;
}

einvoice::Findings run_final_check(QWidget* window, const Json& document, const FormChoices& choices)
{
    if (choices.zugferd || !is_final_check_on())
        return {};
    einvoice::OutputResult result;
    run_with_progress(window, "Validiere mit KoSIT …", [&] {
        result = einvoice::try_xrechnung(
            {.snapshot = document, .recipient = choices.recipient, .specification = choices.specification},
            einvoice::effective_syntax(document, choices.syntax));
    });
    return result.findings;
}

int position_of(const einvoice::Finding& finding)
{
    constexpr std::string_view PREFIX = "lines[";
    if (!finding.place.starts_with(PREFIX))
        return -1;
    const auto number = std::string_view(finding.place).substr(PREFIX.size());
    return static_cast<int>(parse_integer(number.substr(0, number.find(']'))).value_or(-1));
}

}
