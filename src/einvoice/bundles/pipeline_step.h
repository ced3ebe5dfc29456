#pragma once

#include "einvoice/bundles/bundle_files.h"
#include "einvoice/bundles/syntax.h"
#include "foundation/json.h"
#include "foundation/log.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// What the steps of the pipeline share.
namespace orvedo::einvoice {

struct PipelineRun {
    BundleFiles bundle; // links resolved
    std::string bundle_id;
    std::filesystem::path active_folder; // the same bundle as the pointer gives it
    std::filesystem::path artefacts;
    std::vector<Syntax> syntaxes;
    Json config;
    std::function<void(LogLevel, const std::string&)> say;

    // Writes one artefact, says so and records the step in `_last_built.json`.
    void write(const std::string& name, const Json& content, const std::string& step) const;
    void wrote(const std::string& name, const std::string& step) const;
};

// Notes in `_last_built.json` beside the artefacts' folder, which is named after the bundle, what was done
// last.
void record_last_step(const std::filesystem::path& artefacts, const std::string& step);

// The configuration allows whole lines of comment, which begin with "#" or "//". Throws std::runtime_error.
Json read_json_allow_comments(const std::filesystem::path& path);

}
