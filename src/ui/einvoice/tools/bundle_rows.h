#pragma once

#include "einvoice/bundles/store.h"
#include "ui/widgets/look/tone.h"

#include <optional>
#include <string>
#include <string_view>

// What the bundle window shows, decided without widgets.
namespace orvedo::ui {

// "✅ xrechnung-3.0.2 (⚠️)": active, but its manifest cannot be read.
std::string bundle_row_text(const einvoice::BundleInfo& bundle);

// The line of a pipeline run as the window shows it; nothing for lines that tell no result.
std::optional<std::string> pipeline_result(std::string_view line);

// Green for what went well, red for what failed.
Tone activity_tone(std::string_view message);

}
