#pragma once

#include "database/store.h"
#include "foundation/json.h"

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace orvedo::ui {

// Which contacts the list shows, in which order. The texts are those that are stored.
struct ContactsSavedView {
    std::string type = "Alle"; // or "Kunden", "Lieferanten"
    std::string status = "Aktiv"; // or "Archiviert"
    std::string search;
    bool finance_has_open = false;
    bool finance_overdue = false;
    bool finance_dunning = false;
    std::string finance_sort = "Standard"; // or "overdue_amount_total desc" and its like
    std::string sort_column = "name";
    bool sort_desc = false;

    bool operator==(const ContactsSavedView&) const = default;
};

Json to_json(const ContactsSavedView& view);
ContactsSavedView view_from_json(const Json& json);

inline constexpr const char* ACTIVE_CUSTOMERS = "aktive Kunden";
inline constexpr const char* ACTIVE_VENDORS = "aktive Lieferanten";
inline constexpr const char* ARCHIVED_CONTACTS = "archiviert";

// The views by name, in the order of their menu. They travel with the database; three are always there.
class ContactsSavedViews {
public:
    // The three alone when there is no store or nothing readable in it.
    static ContactsSavedViews read(const database::SQLiteStore* store);

    std::vector<std::string> names() const;
    const ContactsSavedView* find(const std::string& name) const;
    static bool is_default(const std::string& name);

    void put(const std::string& name, const ContactsSavedView& view);
    void rename(const std::string& name, const std::string& new_name);
    void remove(const std::string& name);

    // Applies the change here and to what is stored now, which colleagues may have changed meanwhile. False
    // when it could not be stored and lasts only as long as this object.
    bool change(database::SQLiteStore* store, const std::function<void(ContactsSavedViews&)>& apply);

private:
    std::vector<std::pair<std::string, ContactsSavedView>> views_;
};

}
