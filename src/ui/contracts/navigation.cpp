/*
 * Keeps a stack of the places the user came from and walks it back one entry at a time through the
 * `show_` callback. Every push and every step back tells the listeners, even when there was
 * nothing to go back to. A standard exception from a listener or from showing a tab is logged and
 * goes no further.
 */
#include "ui/contracts/navigation.h"

#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("navigation");

// Several former names may lead to one label: "📋 Positionen" and "📄 Dokument-Editor" both become
// "Dokumenteditor".
constexpr std::pair<std::string_view, std::string_view> FORMER_NAMES[] = {
    {"📊 Dashboard", "Dashboard"},
    {"📁 Dokumenteditor", "Dokumenteditor"},
    {"📋 Positionen", "Dokumenteditor"},
    {"📄 Dokument-Editor", "Dokumenteditor"},
    {"📂 Archiv", "Archiv"},
    {"💶 Finanzen", "Finanzen"},
    {"⚙️ Einstellungen", "Einstellungen"},
    {"📤 Export", "Export"},
    {"👥 Kontakte", "Kontakte"},
    {"📈 Workflow", "Workflow"},
    {"🧾 Workflow", "Workflow"},
    {"🧾 Stammdaten", "Stammdaten"},
    {"👥 Stammdaten", "Stammdaten"},
    {"🧾 E-Rechnung", "E-Rechnung"},
};

}

std::string normalize_main_tab_name(std::string_view name)
{
    // Only a whole name matches. An unknown one comes back trimmed but otherwise as it was.
    const auto text = trimmed(name);
    for (const auto& [former, label] : FORMER_NAMES)
        if (text == former)
            return std::string(label);
    return text;
}

void Navigation::push(std::string origin_tab, NavigationPayload origin_payload)
{
    // Whatever is no object, null for example, becomes an empty record, so `show_` is handed an
    // object in every case.
    if (!origin_payload.is_object())
        origin_payload = NavigationPayload::object();
    stack_.push_back({std::move(origin_tab), std::move(origin_payload)});
    notify_listeners();
}

bool Navigation::go_back()
{
    if (stack_.empty()) {
        notify_listeners();
        return false;
    }
    // Taken off before the tab is shown: a push made meanwhile stays on the stack, and an entry
    // that cannot be shown is used up all the same.
    const auto entry = std::move(stack_.back());
    stack_.pop_back();
    notify_listeners();
    try {
        return show_(entry.origin_tab, entry.origin_payload);
    } catch (const std::exception& e) {
        LOG.warning("Navigation back failed: {}", e.what());
        return false;
    }
}

void Navigation::add_listener(const void* owner, std::function<void()> listener)
{
    // The owner is compared by address alone. A second listener of the same owner is ignored and
    // the first one stays.
    const auto known
        = std::ranges::any_of(listeners_, [&](const Listener& each) { return each.owner == owner; });
    if (!known && listener)
        listeners_.push_back({owner, std::move(listener)});
}

void Navigation::remove_listener(const void* owner)
{
    std::erase_if(listeners_, [&](const Listener& each) { return each.owner == owner; });
}

void Navigation::notify_listeners()
{
    // Walks a copy, since a listener may add or remove listeners, which would invalidate the
    // iteration. One that is added meanwhile is first called in the next round.
    for (const auto& listener : std::vector(listeners_)) {
        try {
            listener.call();
        } catch (const std::exception& e) {
            LOG.warning("Navigation listener failed: {}", e.what());
        }
    }
}

}
