#pragma once

#include "foundation/json.h"

#include <functional>
#include <string>
#include <vector>

namespace orvedo::ui {

// Tells a tab which view, selection or filter to show: a flat record, its keys belong to the tab that reads
// it.
using NavigationPayload = Json;

// The label that a main tab carries today, for names with an emoji that older callers use.
std::string normalize_main_tab_name(std::string_view name);

// The way back: before a tab sends the user elsewhere it pushes where he came from.
class Navigation {
public:
    // Shows the tab and hands it the payload; false when it could not.
    using Show = std::function<bool(const std::string& tab, const NavigationPayload& payload)>;

    explicit Navigation(Show show) : show_(std::move(show)) { }

    void push(std::string origin_tab, NavigationPayload origin_payload = NavigationPayload::object());
    bool can_go_back() const { return !stack_.empty(); }
    bool go_back();

    // Called after every change of the stack, as long as `owner` is given no second listener.
    void add_listener(const void* owner, std::function<void()> listener);
    void remove_listener(const void* owner);

private:
    struct Entry {
        std::string origin_tab;
        NavigationPayload origin_payload;
    };
    struct Listener {
        const void* owner;
        std::function<void()> call;
    };

    void notify_listeners();

    Show show_;
    std::vector<Entry> stack_;
    std::vector<Listener> listeners_;
};

}
