/*
 * Keeps track of which outer tab and which views are shown, stores that in the settings and works
 * out where a navigation request leads. Areas and views are stored by their display names and
 * found again through the tables EINVOICE_AREAS and EINVOICE_VIEWS. Area values double as array
 * indexes, so the enum, the tables and the setting keys must keep the same order. A name that is
 * not found leaves the state as it was.
 */
#include "ui/einvoice/frame_state.h"

#include "foundation/json_access.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"

#include <algorithm>
#include <optional>

namespace orvedo::ui {

namespace {

constexpr const char* AREA_KEY = "erechnung.outer_tab";
// One key per area in the order of EInvoiceArea, because loading casts the index to the area.
constexpr std::array<const char*, 3> VIEW_KEYS{
    "erechnung.creation_view", "erechnung.incoming_view", "erechnung.validators_view"};
constexpr const char* FORMER_KEY = "erechnung_subtab"; // read only, while the others are missing

std::optional<EInvoiceArea> find_area(const std::string& name)
{
    // The position in the table becomes the enum value. As name is a std::string, the texts are
    // compared and not the pointers.
    const auto found = std::ranges::find(EINVOICE_AREAS, name);
    if (found == EINVOICE_AREAS.end())
        return {};
    return static_cast<EInvoiceArea>(found - EINVOICE_AREAS.begin());
}

std::optional<EInvoiceView> find_view(EInvoiceArea area, const std::string& name)
{
    // The name alone is not enough: "XRechnung" and "ZUGFeRD" each occur under creation and under
    // incoming.
    for (const auto& info : EINVOICE_VIEWS)
        if (info.area == area && info.name == name)
            return info.view;
    return {};
}

const char* name_of(EInvoiceView view)
{
    return std::ranges::find(EINVOICE_VIEWS, view, &EInvoiceViewInfo::view)->name;
}

// Names other than these two give the default state, which shows the creation of an XRechnung.
EInvoiceFrameState read_former(const std::string& name)
{
    EInvoiceFrameState state;
    if (name == "ZUGFeRD")
        state.select(EInvoiceView::zugferd);
    else if (name == "Eingehende XRechnung")
        state.select(EInvoiceView::inbox);
    return state;
}

}

EInvoiceArea area_of(EInvoiceView view)
{
    // Relies on a row in EINVOICE_VIEWS for each view, as the search result is used without a
    // test. A new view needs its row first.
    return std::ranges::find(EINVOICE_VIEWS, view, &EInvoiceViewInfo::view)->area;
}

std::vector<EInvoiceViewInfo> views_of(EInvoiceArea area)
{
    std::vector<EInvoiceViewInfo> views;
    std::ranges::copy_if(EINVOICE_VIEWS, std::back_inserter(views),
        [&](const EInvoiceViewInfo& info) { return info.area == area; });
    return views;
}

void EInvoiceFrameState::select(EInvoiceView view)
{
    // The area must be set first, as it picks the slot to write. Selecting inbox sets the area to
    // incoming and views[1] to inbox; the other two slots keep their views.
    area = area_of(view);
    views[static_cast<size_t>(area)] = view;
}

EInvoiceFrameState load_frame_state(SettingsStore& settings)
{
    const auto read = [&](const char* key) { return trimmed(as_text(settings.get_setting(key, ""))); };
    const auto area = read(AREA_KEY);
    // The former key counts only while no area is stored. save_frame_state writes an area name, so
    // after the first save the former key is no longer asked.
    if (area.empty())
        return read_former(read(FORMER_KEY));
    EInvoiceFrameState state;
    state.area = find_area(area).value_or(state.area);
    // Each name is looked up within its own area, so a slot cannot receive a view of another area.
    // An unknown name keeps the default.
    for (size_t i = 0; i < VIEW_KEYS.size(); ++i)
        state.views[i] = find_view(static_cast<EInvoiceArea>(i), read(VIEW_KEYS[i])).value_or(state.views[i]);
    return state;
}

void save_frame_state(SettingsStore& settings, const EInvoiceFrameState& state)
{
    settings.set_settings(
        {{AREA_KEY, EINVOICE_AREAS[static_cast<size_t>(state.area)]}, {VIEW_KEYS[0], name_of(state.views[0])},
            {VIEW_KEYS[1], name_of(state.views[1])}, {VIEW_KEYS[2], name_of(state.views[2])}});
}

EInvoiceTarget read_navigation(const EInvoiceFrameState& state, const Json& payload)
{
    EInvoiceTarget target{
        state, trimmed(first_text(payload, {"incoming_id", "target_incoming_id", "doc_id"}))};
    const auto area = find_area(trimmed_at(payload, "target_outer_tab"));
    const auto name = trimmed_at(payload, "target_subtab");
    if (area)
        target.state.area = *area;
    // The order of the cases matters. "XRechnung" with the outer tab "Eingangsrechnungen" selects
    // the received view; without that outer tab it falls through to the creation form. "Inbox" is
    // unique and moves to the incoming area by itself. The last two cases only set the remembered
    // view, so the area changes there only if the payload named one.
    if (const auto incoming = find_view(EInvoiceArea::incoming, name);
        incoming && (name == "Inbox" || area == EInvoiceArea::incoming))
        target.state.select(*incoming);
    else if (const auto form = find_view(EInvoiceArea::creation, name))
        target.state.views[static_cast<size_t>(EInvoiceArea::creation)] = *form;
    else if (const auto validator = find_view(EInvoiceArea::validators, name))
        target.state.views[static_cast<size_t>(EInvoiceArea::validators)] = *validator;
    return target;
}

}
