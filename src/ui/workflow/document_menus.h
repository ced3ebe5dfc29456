#pragma once

#include "ui/widgets/look/entry_menu.h"
#include "ui/workflow/document_commands.h"

namespace orvedo::ui {

// What a click on "Öffnen ▾", "Erstellen ▾", "Serienrechnung ▾" and "Weitere ▾" offers for the selected
// document.
std::vector<MenuEntry> open_entries(DocumentCommands& commands);
std::vector<MenuEntry> create_entries(DocumentCommands& commands);
std::vector<MenuEntry> series_entries(DocumentCommands& commands);
std::vector<MenuEntry> more_entries(DocumentCommands& commands);

}
