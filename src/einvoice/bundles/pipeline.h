#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

// Derives from the active bundle what writing, checking and showing invoices needs, below
// `data/xr_autogen/<bundle id>`.
namespace orvedo::einvoice {

struct PipelineResult {
    enum class Outcome {
        done,
        no_validator, // invoices cannot be checked officially, so no XRechnung is saved
        failed,
    };

    Outcome outcome = Outcome::failed;
    std::string message; // German, for the user

    // Called by nothing yet.
    bool can_write_invoices() const { return outcome != Outcome::failed; }
};

using LineSink = std::function<void(const std::string&)>;

// Takes some seconds: run it on a worker. Each line of its log is handed out as it comes, on the same thread.
// Only one run at a time, over all programs; a second one is refused. Never throws.
PipelineResult run_pipeline(const LineSink& lines = {});

// Where the artefacts of a bundle lie; the folder may be missing.
std::filesystem::path get_artefacts_dir(const std::filesystem::path& bundle_root);

}
