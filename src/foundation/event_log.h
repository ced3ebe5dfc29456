#pragma once

#include "foundation/json.h"

#include <exception>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Two logs of what the program did, without personal or business data, so that they can go into a support
// bundle: one JSON object per line. Fields are dropped by their names, texts masked by patterns.
namespace orvedo {

// One line of `safe_events.jsonl`. Never throws; an event that cannot be written is lost.
void log_safe_event(std::string_view event, const Json& fields = Json::object()) noexcept;

// What an event may say of an exception.
struct SafeException {
    std::string name; // of its class
    std::string text; // a line for it and for each one that caused it, masked as an event's texts are
};
SafeException sanitize_exception(const std::exception& error);

// How identifiers are shortened before they are logged.
std::string short_document_id(std::string_view doc_id); // "id#" and 8 hex digits
std::string short_digest(std::string_view text); // 12 hex digits

struct RunRecord {
    std::string event = "job_runner.run";
    std::vector<std::string> command;
    Json versions = Json::object();
    Json hashes = Json::object();
    std::optional<int> exit_code;
    double duration_sec = 0.0;
    bool timed_out = false;
    bool canceled = false;
    Json extra = Json::object();
};

// One line of `safe_engine_runs.jsonl`; answers the object written. Throws when it cannot be written.
Json log_run_metadata(const RunRecord& run);

std::string sanitize_command(const std::vector<std::string>& command);
// In the logs folder, which is created.
std::filesystem::path get_safe_log_path(std::string_view file_name = "safe_engine_runs.jsonl");

}
