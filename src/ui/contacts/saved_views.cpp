/*
 * Keeps named contact views as an ordered list and stores them as one JSON object in a setting of
 * the database. read starts with the three default views and lays the stored ones over them,
 * translating former names on the way. put, rename and remove touch only the memory; what is to
 * last goes through change, which applies it here and to a freshly read copy and writes that copy.
 */
#include "ui/contacts/saved_views.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("contacts_tab");

constexpr const char* SETTING = "contacts.saved_views";
constexpr const char* DAMAGED_SETTING = "contacts.saved_views.damaged";

// read() seeds a view for each of these names and is_default compares with them, so a further
// default needs an entry in both places.
constexpr const char* DEFAULT_NAMES[] = {ACTIVE_CUSTOMERS, ACTIVE_VENDORS, ARCHIVED_CONTACTS};

struct FormerName {
    const char* former;
    const char* today;
};
// A view stored under a former name takes the place of today's default instead of standing beside
// it: "Kunden aktiv" is read as ACTIVE_CUSTOMERS.
constexpr FormerName FORMER_NAMES[] = {
    {"Standard: Kunden aktiv", ACTIVE_CUSTOMERS},
    {"Kunden aktiv", ACTIVE_CUSTOMERS},
    {"Standard: Lieferanten aktiv", ACTIVE_VENDORS},
    {"Lieferanten aktiv", ACTIVE_VENDORS},
    {"Standard: Archiviert", ARCHIVED_CONTACTS},
    {"Archiviert", ARCHIVED_CONTACTS},
};

std::string name_today(const std::string& name)
{
    const auto* found = std::ranges::find(FORMER_NAMES, name, &FormerName::former);
    return found == std::end(FORMER_NAMES) ? name : found->today;
}

}

Json to_json(const ContactsSavedView& view)
{
    return {{"type", view.type}, {"status", view.status}, {"search", view.search},
        {"finance_has_open", view.finance_has_open}, {"finance_overdue", view.finance_overdue},
        {"finance_dunning", view.finance_dunning}, {"finance_sort", view.finance_sort},
        {"sort_column", view.sort_column}, {"sort_desc", view.sort_desc},
        // Older versions expect them.
        {"columns", {"quality", "type", "number", "name", "zip", "city", "country", "email", "updated_at"}}};
}

ContactsSavedView view_from_json(const Json& json)
{
    ContactsSavedView view;
    // Hands over the field's own default as the fallback for the key.
    const auto text = [&](const char* key, std::string& field) { field = text_at(json, key, field); };
    const auto flag = [&](const char* key, bool& field) { field = flag_at(json, key); };
    text("type", view.type);
    text("status", view.status);
    text("search", view.search);
    flag("finance_has_open", view.finance_has_open);
    flag("finance_overdue", view.finance_overdue);
    flag("finance_dunning", view.finance_dunning);
    text("finance_sort", view.finance_sort);
    text("sort_column", view.sort_column);
    flag("sort_desc", view.sort_desc);
    return view;
}

ContactsSavedViews ContactsSavedViews::read(const database::SQLiteStore* store)
{
    ContactsSavedViews result;
    result.views_ = {{ACTIVE_CUSTOMERS, {.type = "Kunden"}}, {ACTIVE_VENDORS, {.type = "Lieferanten"}},
        {ARCHIVED_CONTACTS, {.status = "Archiviert"}}};
    if (!store)
        return result;
    try {
        const auto stored = store->get_setting(SETTING);
        const auto views = parse_json(stored);
        // An empty setting is normal before anything was saved and passes without a warning. Other
        // text that is no object goes to the handler below, and the three defaults remain.
        if (!stored.empty() && !(views && views->is_object()))
            throw std::runtime_error("kein JSON-Objekt");
        // Entries that are no object or have a blank name are skipped one by one. A stored default
        // overwrites the seeded one in place and so keeps its position in the menu.
        if (views)
            for (const auto& [name, view] : views->items())
                if (view.is_object() && !trimmed(name).empty())
                    result.put(name_today(name), view_from_json(view));
    } catch (const std::exception& error) {
        LOG.warning("KontakteTab: SavedViews konnten nicht geladen werden: {}", error.what());
    }
    return result;
}

std::vector<std::string> ContactsSavedViews::names() const
{
    std::vector<std::string> names;
    for (const auto& [name, view] : views_)
        names.push_back(name);
    return names;
}

// The pointer leads into views_, so it must not be kept across a put or remove.
const ContactsSavedView* ContactsSavedViews::find(const std::string& name) const
{
    for (const auto& [known, view] : views_)
        if (known == name)
            return &view;
    return nullptr;
}

bool ContactsSavedViews::is_default(const std::string& name)
{
    // Former names count as defaults too, since reading would turn them into one.
    return std::ranges::find(DEFAULT_NAMES, name_today(name)) != std::end(DEFAULT_NAMES);
}

void ContactsSavedViews::put(const std::string& name, const ContactsSavedView& view)
{
    for (auto& [known, stored] : views_)
        if (known == name) {
            stored = view;
            return;
        }
    views_.emplace_back(name, view);
}

void ContactsSavedViews::rename(const std::string& name, const std::string& new_name)
{
    const auto* found = find(name);
    if (!found || name == new_name)
        return;
    // Copied because found points into views_ and would not survive the remove. A view that
    // already has the new name is overwritten in its place; otherwise the renamed one moves to the
    // end.
    const auto view = *found;
    remove(name);
    put(new_name, view);
}

void ContactsSavedViews::remove(const std::string& name)
{
    // A default removed here is back after the next read, which seeds it again.
    std::erase_if(views_, [&](const auto& entry) { return entry.first == name; });
}

bool ContactsSavedViews::change(
    database::SQLiteStore* store, const std::function<void(ContactsSavedViews&)>& apply)
{
    // apply runs twice, so it must make the same change on both objects. With A here, A and B in
    // the store and a put of C, this object ends with A and C, the store with A, B and C.
    apply(*this);
    if (!store)
        return false;
    try {
        // What cannot be read may still be of use to somebody.
        if (const auto stored = store->get_setting(SETTING); !stored.empty() && !parse_json(stored))
            store->set_setting(DAMAGED_SETTING, stored);
        auto current = read(store);
        apply(current);
        auto views = Json::object();
        for (const auto& [name, view] : current.views_)
            views[name] = to_json(view);
        store->set_setting(SETTING, to_json_line(views));
        return true;
    } catch (const std::exception& error) {
        LOG.warning("KontakteTab: SavedViews konnten nicht gespeichert werden: {}", error.what());
        return false;
    }
}

}
