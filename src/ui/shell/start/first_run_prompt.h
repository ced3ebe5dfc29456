#pragma once

class QWidget;

namespace orvedo::ui {

// Offers shortcuts on the desktop and in the start menu, once, where the system has such a thing.
void offer_shortcuts_once(QWidget* window);

}
