#pragma once

#include "sales/rules/numbering.h"

#include <array>
#include <map>
#include <string>

// What the numbering dialog tells about templates and counters.
namespace orvedo::ui {

inline constexpr std::array NUMBERED_TYPES{"invoice", "offer", "oc"};

// By type of document; a missing or empty text is no template.
using NumberTemplates = std::map<std::string, std::string>;

std::string numbered_type_label(const std::string& doc_type);

// The number a new template would give, and the values that it can name.
std::string template_preview(
    const sales::Numbering& numbering, const std::string& text, const sales::NumberingContext& samples);
// The next number of each type that has a template.
std::string next_numbers(const sales::Numbering& numbering, const NumberTemplates& templates,
    const sales::NumberingContext& samples);
std::string counter_report(const sales::CounterStatistics& statistics);

}
