#pragma once

namespace orvedo::ui {

// A tab whose open document can wait on this PC while it cannot be stored.
class DraftKeeper {
public:
    virtual ~DraftKeeper() = default;
    // The program ends; the next start offers it again. False when it cannot be kept: the user has been told.
    virtual bool keep_for_next_start() = 0;
};

}
