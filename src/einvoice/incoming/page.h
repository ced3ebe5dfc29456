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
inline constexpr const char* JAVA_NEEDED
    = "Für VIS→PDF (FOP) wird Java benötigt. Bitte Java installieren und Orvedo neu starten.\n\n"
      "IT-Admin: java muss im PATH verfügbar sein.\n\n"
      "Orvedo lädt keine Installationsdateien herunter.\n"
      "Installation erfolgt lokal außerhalb des Tools.\n\n"
      "Ohne Java ist diese Funktion nicht verfügbar. Details siehe Hilfe → E-Rechnung → Voraussetzungen.";

struct DrawnPage {
    bool ok = false;
    std::string message; // German: why there is no page, and what to do
};

// The page that the active bundle's official style sheets make of an invoice, for people to read. Takes
// seconds: run it on a worker. Never throws.
DrawnPage draw_page(const PageRequest& request);

}
