#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>

namespace orvedo::einvoice {

enum class PageFormat { pdf, html };

struct PageRequest {
    std::filesystem::path xml; // an XRechnung in UBL or CII
    std::filesystem::path target; // replaced only by a complete page
    PageFormat format = PageFormat::pdf;
    std::string language = "de";
    std::chrono::seconds time_limit{240}; // invoices of thousands of positions take longer than anybody waits
    std::function<bool()> cancelled;
};

inline constexpr const char* NO_STYLE_SHEETS
    = "Visualisierung nicht initialisiert. Bitte Autogen (inkl. Visualization) ausführen.";

struct DrawnPage {
    bool ok = false;
    std::string message; // German: why there is no page, and what to do
};

// Whether Java is there, which draws them. A missing one is noted for support. Takes up to three seconds.
bool can_draw_pages();

// The page that the active bundle's official style sheets make of an invoice, for people to read. Takes
// seconds: run it on a worker. Never throws.
DrawnPage draw_page(const PageRequest& request);

}
