#pragma once

#include "foundation/json.h"

#include <QTimer>
#include <filesystem>

namespace orvedo::ui {

class ShownDocument;

// Keeps what is typed and not saved in a file, at most five minutes old, so that it outlives a crash.
class Autosave final {
public:
    explicit Autosave(ShownDocument& shown);
    // An orderly end leaves nothing behind that nobody asked for.
    ~Autosave();

    // After each change of the open document.
    void document_changed();
    void write();
    // The same, and an orderly end leaves it behind too. Throws when there is nothing that could be kept.
    void leave_behind();
    // Asks about what the last run has left. Until that is loaded or dropped, nothing takes its place.
    void offer();

private:
    bool waits_for_answer() const;
    bool restore(const Json& snapshot);
    void remove();

    ShownDocument& shown_;
    QTimer timer_;
    std::filesystem::path ours_; // any other still waits for an answer
    bool outlives_us_ = false;
};

}
