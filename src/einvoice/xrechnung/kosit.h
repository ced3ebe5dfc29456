#pragma once

#include "einvoice/xrechnung/report.h"

#include <filesystem>
#include <functional>
#include <string>

// The official validator of the active bundle, a Java program that others have written.
namespace orvedo::einvoice {

struct KositResult {
    enum class Status { acceptable, rejected, unknown, timeout, cancelled, error };

    Status status = Status::error;
    std::string message; // German, for the user
    Findings findings;
    std::string specification; // what the file says that it follows (BT-24)
    std::string conformance; // two sentences of the report for people; either may be empty
    std::string assessment;
    std::filesystem::path xml_file;
    std::filesystem::path report_xml; // empty when there is none, as is the page for people
    std::filesystem::path report_html;
    bool java_has_failed = false; // no bundle helps then

    // Only then may an XRechnung leave the program.
    bool is_acceptable() const { return status == Status::acceptable; }
    // The validator has judged the file, whatever it found.
    bool has_run() const { return status == Status::acceptable || status == Status::rejected; }
};

std::string to_text(KositResult::Status status); // "ACCEPTABLE"

struct KositOptions {
    std::filesystem::path output_dir; // each run gets a folder of its own in it; empty: the program's own
    std::function<bool()> cancelled;
};

// Takes seconds: run it on a worker. Never throws.
KositResult validate_xrechnung(const std::filesystem::path& xml_path, const KositOptions& options = {});
// The results in the order of the files. Much faster than one by one: nearly all time goes into loading the
// rules.
std::vector<KositResult> validate_xrechnungen(
    const std::vector<std::filesystem::path>& xml_paths, const KositOptions& options = {});

struct ValidatorInfo {
    std::string xrechnung_version = "Unbekannt"; // the bundle that the validator comes from
    std::filesystem::path jar;
    std::string problem; // German; why nothing can be validated, empty when all is well

    bool is_available() const { return problem.empty(); }
};
ValidatorInfo get_validator_info();

// Called by nothing yet: the program asks `get_validator_info`.

// For support: what is there of the active bundle and its validator.
struct BundleStatus {
    struct Components {
        bool current_symlink = false; // the bundle itself
        bool validator_dir = false;
        bool jar = false;
        bool scenarios = false;
        bool resources = false; // a check can do without
        bool manifest = false;
    };

    bool available = false;
    std::string version = "Unbekannt";
    std::filesystem::path path; // empty without a bundle
    Components components;
    Json manifest_data;
    std::vector<std::string> errors; // German
};
BundleStatus get_bundle_status();

}
