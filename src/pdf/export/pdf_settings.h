#pragma once

#include "foundation/json.h"
#include "foundation/settings/settings_store.h"
#include "pdf/export/pdf_bridge.h"

#include <filesystem>
#include <optional>
#include <string>

// What an export needs before and after the render itself.
namespace orvedo::pdf {

inline constexpr const char* PDF_A3 = "pdf/a-3b";

// The user's own templates where that folder exists, else those beside the program. Templates that the user's
// folder lacks are copied there; existing ones are never touched.
std::filesystem::path choose_templates_dir();

// What a document does not say of its language, theme and colour comes from the settings.
void hydrate_pdf_settings(Json& snapshot, SettingsStore& settings);

// PDF_A3 when the user wants his exports so, else empty.
std::string default_pdf_variant(const PdfWindowState& window, SettingsStore& settings);

struct PdfaFinish {
    bool ok = true;
    std::string details; // German
};

// Makes a rendered file fit for PDF/A and has it checked. Without a variant nothing is done.
PdfaFinish postprocess_and_validate_pdfa(const std::filesystem::path& file, const std::string& pdf_variant);

}
