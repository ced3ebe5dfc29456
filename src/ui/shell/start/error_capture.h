#pragma once

namespace orvedo::ui {

// Call it first: from then on the logs folder holds `rc1_startup.log`, which grows, and for support the last
// uncaught exception in `crash_last.log` and the last failed callback in `tk_callback_last.log`. It never
// fails: where the folder cannot be written the program runs without.
void install_error_capture();

// Keeps the exception that is being handled in `crash_last.log` too: the program ends by it.
void capture_failed_start() noexcept;

}
