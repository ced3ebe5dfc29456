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

private:
    std::shared_future<bool> result_;
};

}
