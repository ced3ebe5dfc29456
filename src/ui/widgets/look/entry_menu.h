#pragma once

#include <functional>
#include <vector>

class QPoint;
class QWidget;

namespace orvedo::ui {

// One entry of a menu that is made for the moment; it is grey when it has nothing to do.
struct MenuEntry {
    const char* text; // empty: a line between groups
    bool enabled = false;
    std::function<void()> run = {};
};

void show_menu(const std::vector<MenuEntry>& entries, const QPoint& position, QWidget* parent);
void show_menu(const std::vector<MenuEntry>& entries, const QWidget& button);

// Where the menu of a button opens.
QPoint below(const QWidget& button);

}
