#pragma once

#include "ui/shell/ask_share.h"
#include "ui/widgets/dialogs/progress.h"

#include <chrono>
#include <stdexcept>

namespace orvedo::ui {

// Asks the share behind a progress window. One that hangs must not keep the user for ever: the work, which
// owns what it uses, is then left to itself, and an exception tells him.
template <class Work>
auto ask_share_with_progress(QWidget* parent, const QString& title, Work work,
    std::chrono::milliseconds longest = std::chrono::seconds(20), const QString& text = {})
{
    auto answer = ask_share(std::move(work));
    auto status = std::future_status::timeout;
    run_with_progress(
        parent, title, [&] { status = answer.wait_for(longest); }, text);
    if (status != std::future_status::ready)
        throw std::runtime_error("Die Team-Datenbank antwortet nicht. Bitte prüfen Sie die Verbindung und "
                                 "versuchen Sie es erneut.");
    return answer.get();
}

}
