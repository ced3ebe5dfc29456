/*
 * Builds a menu for one use, waits in `exec` until it closes, and only then runs what was picked;
 * with nothing picked, `chosen` stays empty and nothing runs.
 */
#include "ui/widgets/look/entry_menu.h"

#include "ui/widgets/look/slots.h"

#include <QMenu>

namespace orvedo::ui {

void show_menu(const std::vector<MenuEntry>& entries, const QPoint& position, QWidget* parent)
{
    QMenu menu(parent);
    menu.setObjectName("entries");
    std::function<void()> chosen;
    for (const auto& entry : entries) {
        if (!*entry.text) {
            menu.addSeparator();
            continue;
        }
        auto* action = menu.addAction(entry.text);
        action->setEnabled(entry.enabled);
        // Only noted here, not run. The entry is captured by reference, so the list must outlive
        // `exec`.
        QObject::connect(action, &QAction::triggered, &menu, [&] { chosen = entry.run; });
    }
    menu.exec(position);
    // Once the menu has gone: what it starts may open dialogs.
    if (chosen)
        guarded("menu", chosen)();
}

void show_menu(const std::vector<MenuEntry>& entries, const QWidget& button)
{
    show_menu(entries, below(button), button.window());
}

QPoint below(const QWidget& button)
{
    return button.mapToGlobal(QPoint(0, button.height() + 2));
}

}
