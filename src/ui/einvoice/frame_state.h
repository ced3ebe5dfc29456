#pragma once

#include "foundation/json.h"
#include "ui/contracts/einvoice_access.h"

#include <array>
#include <vector>

namespace orvedo {
class SettingsStore;
}

namespace orvedo::ui {

// The tab "E-Rechnung" has three outer tabs, each with views of its own.
enum class EInvoiceArea { creation, incoming, validators };

struct EInvoiceViewInfo {
    EInvoiceView view;
    EInvoiceArea area;
    const char* name; // also in settings and in the way back
};

inline constexpr std::array<EInvoiceViewInfo, 7> EINVOICE_VIEWS{{
    {EInvoiceView::xrechnung, EInvoiceArea::creation, "XRechnung"},
    {EInvoiceView::zugferd, EInvoiceArea::creation, "ZUGFeRD"},
    {EInvoiceView::inbox, EInvoiceArea::incoming, "Inbox"},
    {EInvoiceView::incoming_xrechnung, EInvoiceArea::incoming, "XRechnung"},
    {EInvoiceView::incoming_zugferd, EInvoiceArea::incoming, "ZUGFeRD"},
    {EInvoiceView::kosit_validator, EInvoiceArea::validators, "KoSIT XRechnung"},
    {EInvoiceView::zugferd_validator, EInvoiceArea::validators, "ZUGFeRD Schematron"},
}};
inline constexpr std::array<const char*, 3> EINVOICE_AREAS{
    "Rechnungserstellung", "Eingangsrechnungen", "Validatoren"};

EInvoiceArea area_of(EInvoiceView view);
std::vector<EInvoiceViewInfo> views_of(EInvoiceArea area);

// Which outer tab is shown, and which view each of them showed last.
struct EInvoiceFrameState {
    EInvoiceArea area = EInvoiceArea::creation;
    std::array<EInvoiceView, 3> views{
        EInvoiceView::xrechnung, EInvoiceView::inbox, EInvoiceView::kosit_validator};

    EInvoiceView view() const { return views[static_cast<size_t>(area)]; }
    void select(EInvoiceView view);
    bool operator==(const EInvoiceFrameState&) const = default;
};

EInvoiceFrameState load_frame_state(SettingsStore& settings);
void save_frame_state(SettingsStore& settings, const EInvoiceFrameState& state);

// What another tab or the way back asks for.
struct EInvoiceTarget {
    EInvoiceFrameState state;
    std::string incoming_id; // a received document to open
};
// Views that a payload does not name stay as they are. "XRechnung" is a received one only together with the
// outer tab of received invoices.
EInvoiceTarget read_navigation(const EInvoiceFrameState& state, const Json& payload);

}
