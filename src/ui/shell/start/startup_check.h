#pragma once

#include <future>

namespace orvedo::ui {

// Prepares the user's folders and checks the local database, once for each start and beside the window's own
// work. Its failure is logged; the start goes on.
class StartupCheck {
public:
    // Folders and database file; call it before the stores are opened.
    static void prepare();
    // Once the window stands: reading the whole database would slow its building.
    void begin();
    // Waits for the check. A database that was not sound stays so until the next start.
    bool ok();
    bool is_done() const;
    // Waits as well, and is true once when the database is damaged: one message about it is enough.
    bool take_damage();

private:
    struct Finding {
        bool ok = false;
        bool is_damaged = false;
    };
    static Finding check_database();

    std::shared_future<Finding> result_;
    bool is_told_ = false;
};

}
