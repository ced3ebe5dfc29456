/*
 * Answers the prompts of the services with Qt dialogs: texts and paths are converted to Qt
 * strings, handed to the notification helpers or the file dialog with parent_ as parent, and the
 * answer is converted back.
 */
#include "ui/widgets/dialogs/window_prompt.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/qt_text.h"

#include <QFileDialog>

namespace orvedo::ui {

void WindowPrompt::info(const std::string& title, const std::string& message)
{
    notify_info(to_qt(title), to_qt(message), parent_);
}

void WindowPrompt::warning(const std::string& title, const std::string& message)
{
    notify_warning(to_qt(title), to_qt(message), parent_);
}

void WindowPrompt::error(const std::string& title, const std::string& message)
{
    notify_error(to_qt(title), to_qt(message), parent_);
}

bool WindowPrompt::confirm(const std::string& title, const std::string& message)
{
    return notify_confirm(to_qt(title), to_qt(message), parent_);
}

std::optional<std::filesystem::path> WindowPrompt::choose_save_file(
    const std::string& title, const std::filesystem::path& suggestion, const std::string& filter)
{
    const auto chosen = QFileDialog::getSaveFileName(parent_, to_qt(title), to_qt(suggestion), to_qt(filter));
    // Qt returns an empty string when the user cancels. The folder is remembered after this test,
    // so a cancelled dialog does not change it.
    if (chosen.isEmpty())
        return {};
    remember_save_folder(chosen);
    return path_from_qt(chosen);
}

}
