/*
 * Logs the exception a slot let out, then hands it to one program-wide handler. Failures while
 * reporting are swallowed.
 */
#include "ui/widgets/look/slots.h"

#include "foundation/log.h"

namespace orvedo::ui {

namespace {

const Logger LOG("ui_callbacks");

SlotFailureHandler& failure_handler()
{
    static SlotFailureHandler handler;
    return handler;
}

std::string current_exception_text()
{
    try {
        // Rethrown only to learn its type; with no exception in flight, this would end the
        // program.
        throw;
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "unknown error";
    }
}

}

void report_slot_failure(const char* name) noexcept
{
    try {
        const std::string what = current_exception_text();
        LOG.error("{}: {}", name, what);
        if (failure_handler())
            failure_handler()(name, what);
    } catch (...) {
        // Nothing is left that could report it.
    }
}

void set_slot_failure_handler(SlotFailureHandler handler)
{
    failure_handler() = std::move(handler);
}

}
