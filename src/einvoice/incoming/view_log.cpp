/*
 * Writes the steps of showing a received invoice as JSON lines into a log. log_view_step adds the
 * error and the state of the active rules, then hands over to log_view_event, which writes the
 * line. Neither lets a failure to log disturb the caller; what they catch is only told at debug
 * level.
 */
#include "einvoice/incoming/view_log.h"

#include "einvoice/bundles/visualisation.h"
#include "foundation/event_log.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"

#include <fstream>

namespace orvedo::einvoice {

namespace {

const Logger LOG("incoming_page");

// "Saxon failed on C:\Users\x\data\a.xml" is "Saxon failed on <PATH>".
std::string without_paths(const std::string& message)
{
    static const std::regex PATH(R"(([A-Za-z]:\\|\\\\)[^\s"]*)");
    return std::regex_replace(matched_part(message), PATH, "<PATH>");
}

Json describe_rules()
{
    const auto bundle = try_get_active_bundle_name();
    const auto artefacts = bundle ? get_active_autogen_dir(Ensure::no) : std::filesystem::path();
    // Without an active bundle the path is empty and no file is looked for. Only the last folder
    // name is logged, not the full path.
    const bool present = bundle && is_file(artefacts / VISUALISATION_ENTRYPOINTS);
    return {{"bundle_id", bundle.value_or("")}, {"autogen_dir", from_path(artefacts.filename())},
        {"entrypoints_file", present ? VISUALISATION_ENTRYPOINTS : ""}, {"entrypoints_present", present}};
}

}

void log_view_event(std::string_view event, const Json& fields) noexcept
{
    try {
        Json line{{"ts", utc_now_iso()}, {"schema_version", "1.0"}, {"event", event}};
        // Fields of the caller replace the standard ones of the same name, so "ts" or "event"
        // among them would win.
        line.update(fields);
        std::ofstream log(get_safe_log_path("xml_visualization.log"), std::ios::app | std::ios::binary);
        log << to_json_line(line) + "\n";
    } catch (const std::exception& error) {
        LOG.debug("Event {} lost: {}", event, error.what());
    }
}

void log_view_step(std::string_view event, Json fields, const std::exception* error) noexcept
{
    // Describing the rules or the error can itself throw, before log_view_event and its own
    // handler are reached.
    try {
        if (error) {
            fields["error_type"] = sanitize_exception(*error).name;
            fields["error"] = without_paths(error->what());
        }
        fields["diag"] = describe_rules();
        log_view_event(event, fields);
    } catch (const std::exception& failure) {
        LOG.debug("Event {} lost: {}", event, failure.what());
    }
}

}
