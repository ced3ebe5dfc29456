#pragma once

#include "foundation/json.h"
#include "sales/related/document_papers.h"

#include <span>
#include <string>

namespace orvedo::finance {
class OpenItems;
}

// What the preview of the tab "Archiv" says in words. A row is one of the list.
namespace orvedo::ui {

// An entry of the menu "Öffnen".
struct ArchivePaper {
    sales::Paper which;
    const char* label;
    const char* shown; // the notice; null where the preview is for other files
    const char* missing_title;
    const char* missing;
};
std::span<const ArchivePaper> archive_papers();

inline constexpr const char* NO_INVOICE = "Keine Rechnung ausgewählt.";

std::string archive_hint(); // while nothing is selected
std::string describe_invoice(const Json& row);
// Payments and reminders, only to look at. What cannot be read counts as none.
std::string describe_finance(const finance::OpenItems& items, const Json& row);

// At most a million characters, with a line for each element where the file has none.
std::string readable_xml(std::string text);

}
