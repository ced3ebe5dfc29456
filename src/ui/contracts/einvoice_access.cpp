/*
 * Turns names of views into EInvoiceView values and back by two constant tables. The lookup takes
 * several spellings for one view; the way back gives a single name for each, and that name leads
 * to the same view again.
 */
#include "ui/contracts/einvoice_access.h"

#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

struct ViewName {
    std::string_view name;
    EInvoiceView view;
    // For other spellings to match, the name must stand in the table just as `fold` leaves it.
    bool any_case = false;
};

constexpr ViewName NAMES[] = {
    {"", EInvoiceView::xrechnung},
    {"XRechnung", EInvoiceView::xrechnung},
    {"ZUGFeRD", EInvoiceView::zugferd},
    {"Eingehende XRechnung", EInvoiceView::incoming_xrechnung},
    {"incoming_xrechnung", EInvoiceView::incoming_xrechnung},
    {"xmlvisualisation", EInvoiceView::incoming_xrechnung},
    {"Inbox", EInvoiceView::inbox},
    {"incoming_zugferd", EInvoiceView::incoming_zugferd},
    {"zugferd_incoming", EInvoiceView::incoming_zugferd},
    {"✓ KoSIT-Validator", EInvoiceView::kosit_validator},
    {"validator tab", EInvoiceView::kosit_validator, true},
    {"kosit", EInvoiceView::kosit_validator, true},
    {"validator", EInvoiceView::kosit_validator, true},
    {"validatoren", EInvoiceView::kosit_validator, true},
    {"kosit_validator", EInvoiceView::kosit_validator, true},
    {"zugferd validator", EInvoiceView::zugferd_validator, true},
    {"zugferd_validator", EInvoiceView::zugferd_validator, true},
    {"zugferd_schematron", EInvoiceView::zugferd_validator, true},
};

}

std::optional<EInvoiceView> find_einvoice_view(std::string_view name)
{
    const auto text = trimmed(name);
    const auto folded = fold(text);
    // "ZUGFERD_VALIDATOR" folds to "zugferd_validator" and is found; "zugferd" is not, as the row
    // "ZUGFeRD" counts only in that spelling.
    for (const auto& each : NAMES)
        if (each.name == text || (each.any_case && each.name == folded))
            return each.view;
    return {};
}

std::string_view einvoice_view_name(EInvoiceView view)
{
    constexpr std::pair<EInvoiceView, std::string_view> LOGGED[] = {
        {EInvoiceView::xrechnung, "XRechnung"},
        {EInvoiceView::zugferd, "ZUGFeRD"},
        {EInvoiceView::incoming_xrechnung, "incoming_xrechnung"},
        {EInvoiceView::incoming_zugferd, "incoming_zugferd"},
        {EInvoiceView::inbox, "Inbox"},
        {EInvoiceView::kosit_validator, "kosit_validator"},
        {EInvoiceView::zugferd_validator, "zugferd_validator"},
    };
    // The result is used without a check for the end of the table, so each value of EInvoiceView
    // needs its row in LOGGED. Add one along with a new view.
    return std::ranges::find(LOGGED, view, &std::pair<EInvoiceView, std::string_view>::first)->second;
}

}
