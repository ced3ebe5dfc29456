#pragma once

#include "einvoice/model/finding.h"

#include <filesystem>
#include <functional>
#include <string>

// The official rules of the ZUGFeRD profiles, from the active pack.
namespace orvedo::einvoice {

struct ZugferdValidationResult {
    bool ok = false; // the schema and all rules accept the file
    std::string profile; // by whose rules; empty when none fits
    std::string guideline_id; // what the file says of itself
    bool xsd_ok = false;
    bool schematron_ok = false;
    Findings findings;
    std::filesystem::path svrl_path; // the rules' own report; empty when there is none
    int svrl_failed_asserts = 0; // warnings too
    int svrl_successful_reports = 0;
    std::filesystem::path summary_xml_path;
    std::string error_code; // why there is no verdict, or `schematron_failed_asserts`
    std::string message; // German, for every error code

    // Nothing is wrong with the document: a tool or the pack is missing or has failed.
    bool has_run() const { return error_code.empty() || error_code == "schematron_failed_asserts"; }
    // "green", "yellow" when one of the two accepts it, else "red".
    std::string status() const;
};

// A check that has run, for views that show it without checking again.
struct ZugferdFindings {
    std::filesystem::path file;
    ZugferdValidationResult result;
};

struct ZugferdValidationOptions {
    std::string profile_name; // empty: the one that the file names
    std::filesystem::path reports_root; // for the summary; empty: the program's own
    std::function<bool()> cancelled;
};

// Takes seconds: run it on a worker. Never throws; the summary is written whatever comes out.
ZugferdValidationResult validate_zugferd(
    const std::filesystem::path& xml_path, const ZugferdValidationOptions& options = {});

// The specification that a CII invoice follows (BT-24); empty when it names none or cannot be read.
std::string read_guideline_id(const std::filesystem::path& xml_path);

}
