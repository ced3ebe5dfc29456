/*
 * Finds the ERechnungView for a name in a constant table, where several spellings may lead to one
 * view.
 */
#include "ui/contracts/erechnung_access.h"

#include "foundation/text.h"

namespace orvedo::ui {

namespace {

struct ViewName {
    std::string_view name;
    ERechnungView view;
    // True lets the folded input match as well, which works only if the name is written folded in
    // the table.
    bool any_case = false;
};

constexpr ViewName NAMES[] = {
    {"", ERechnungView::xrechnung},
    {"XRechnung", ERechnungView::xrechnung},
    {"ZUGFeRD", ERechnungView::zugferd},
    {"Eingehende XRechnung", ERechnungView::incoming_xrechnung},
    {"incoming_xrechnung", ERechnungView::incoming_xrechnung},
    {"xmlvisualisation", ERechnungView::incoming_xrechnung},
    {"incoming_zugferd", ERechnungView::incoming_zugferd},
    {"zugferd_incoming", ERechnungView::incoming_zugferd},
    {"✓ KoSIT-Validator", ERechnungView::kosit_validator},
    {"validator tab", ERechnungView::kosit_validator, true},
    {"kosit", ERechnungView::kosit_validator, true},
    {"validator", ERechnungView::kosit_validator, true},
    {"validatoren", ERechnungView::kosit_validator, true},
    {"kosit_validator", ERechnungView::kosit_validator, true},
    {"zugferd validator", ERechnungView::zugferd_validator, true},
    {"zugferd_validator", ERechnungView::zugferd_validator, true},
    {"zugferd_schematron", ERechnungView::zugferd_validator, true},
};

}

std::optional<ERechnungView> find_erechnung_view(std::string_view name)
{
    const auto text = trimmed(name);
    const auto folded = fold(text);
    // "Kosit" folds to "kosit" and gives kosit_validator; "xrechnung" gives nothing, since
    // "XRechnung" has to be spelled exactly so.
    for (const auto& each : NAMES)
        if (each.name == text || (each.any_case && each.name == folded))
            return each.view;
    // An unknown name gets no default view: the caller decides what happens then.
    return {};
}

}
