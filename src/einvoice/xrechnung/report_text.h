#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Validation reports as plain text. Neither function throws: what goes wrong is the text.
namespace orvedo::einvoice {

// HTML with one line for each table row.
std::string text_of_html(const std::string& html);
// The same for a report's file.
std::string extract_text_from_html(const std::filesystem::path& html_path, size_t max_chars = 250000);
// The verdict and the first problems of a report in XML.
std::string extract_human_report_summary(const std::filesystem::path& xml_path);

// "&auml;", "&#228;" and "&#xE4;" as the character.
std::string decode_html_references(std::string_view text);

}
