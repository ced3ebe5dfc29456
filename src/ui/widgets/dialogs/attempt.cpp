/*
 * Runs an operation and turns a std::exception from it into a log entry and a message, after which
 * the caller goes on normally. Anything else that is thrown passes through.
 */
#include "ui/widgets/dialogs/attempt.h"

#include "database/failure_text.h"
#include "foundation/log.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

const Logger LOG("ui_actions");

}

QString reason_of(const std::exception& error)
{
    return to_qt(database::describe_failure(error));
}

void attempt(QWidget* window, const FailureText& failure, const std::function<void()>& operation)
{
    try {
        operation();
    } catch (const std::exception& error) {
        // The log keeps the raw what(), while the user reads the text of reason_of().
        LOG.error("{}{}", from_qt(failure.start), error.what());
        notify_error(failure.title, failure.start + reason_of(error), window);
    }
}

}
