#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::pdf {

struct HtmlPrintError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct HtmlPrintJob {
    std::string html;
    std::vector<std::string> style_sheets; // files or data URIs; a later one overrides an earlier one
    std::filesystem::path base_folder; // for relative references
    std::string pdf_variant;
};

// The program that turns HTML into PDF; empty when it is not installed.
std::filesystem::path find_html_printer();

// Runs the HTML printer as a child process of at most three minutes. The output is replaced only by a
// complete PDF. Throws HtmlPrintError, and std::system_error when the file cannot be written.
void print_html(const HtmlPrintJob& job, const std::filesystem::path& output);

}
