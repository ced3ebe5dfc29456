#pragma once

#include "einvoice/incoming/check.h"
#include "einvoice/zugferd/pack_store.h"
#include "ui/widgets/look/info_line.h"
#include "ui/widgets/look/tone.h"

#include <string>
#include <vector>

// What the validator pages say about a checked file, decided without widgets.
namespace orvedo::ui {

// The state of a check as its card shows it, from "BEREIT" to the verdict.
struct CheckState {
    Tone tone = Tone::quiet;
    std::string title;
    std::string headline;
    std::vector<std::string> lines;

    bool operator==(const CheckState&) const = default;
};

CheckState ready_state();
CheckState running_state(const std::string& file_name, const std::string& report_folder);
CheckState result_state(const einvoice::FileCheck& check, const std::string& file_name);
// The same on the page of the official validator, which names its own verdict.
CheckState kosit_running_state(const std::string& file_name);
CheckState kosit_result_state(
    const einvoice::FileCheck& check, const std::string& file_name, const std::string& time);
// A failed check that the e-invoice form hands over.
CheckState handed_over_state(const einvoice::FileCheck& check);

// "ja", "nein (2 Fehler)" or "nicht geprüft".
std::string pdfa_text(const einvoice::FileCheck& check);
// Stands in place of findings where there are none.
std::string text_without_findings(const std::optional<einvoice::FileCheck>& check);

struct TextBlock {
    std::string heading;
    std::vector<InfoLine> lines;
};

struct CheckedPaths {
    std::string xml;
    std::string pdf;
    std::string reports;
};

std::vector<TextBlock> kosit_summary(const einvoice::FileCheck& check, const std::filesystem::path& xml,
    const std::string& time, const std::string& bundle);
std::vector<TextBlock> kosit_details(const einvoice::FileCheck& check, const std::string& time);
// The first block tells the outcome.
std::vector<TextBlock> zugferd_summary(
    const einvoice::FileCheck& check, const CheckedPaths& paths, const std::vector<InfoLine>& pack);
TextBlock handed_over_summary(const einvoice::FileCheck& check);

// For support, one "key=value" a line; "-" for what is unknown.
std::string diagnosis(const std::optional<einvoice::FileCheck>& result, const CheckedPaths& paths,
    const std::optional<einvoice::PackInfo>& pack);

// An XML file as a text box can show it: indented, its first lines, none of them endless. What is no XML
// comes as it is.
std::string xml_preview(const std::filesystem::path& path, size_t lines = 400);

// The report as text: verdict and reasons, each caption with its value. Nothing while there is no report.
std::string report_text(
    const einvoice::FileCheck& check, const std::string& heading, const std::string& hint = {});

// The official report without the table that repeats the whole invoice.
std::string without_document_section(const std::string& html);

}
