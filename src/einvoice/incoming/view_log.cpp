#include "einvoice/incoming/view_log.h"

#include "foundation/event_log.h"
#include "foundation/letters.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"

#include <algorithm>
#include <fstream>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("incoming_page");

constexpr const char* LOG_FILE = "xml_visualization.log";

// "C:\…", "\\server\…", or "/home/…" where no word and no address goes on.
bool begins_path(std::string_view text, size_t place)
{
    const auto rest = text.substr(place);
    if (rest.starts_with("\\\\"))
        return true;
    if (rest.size() > 2 && is_ascii_letter(rest[0]) && rest[1] == ':' && rest[2] == '\\')
        return true;
    return rest.starts_with('/') && rest.substr(1, rest.find_first_of(" \n\"") - 1).find('/') != rest.npos
        && (place == 0
            || !(is_word_byte(text[place - 1]) || text[place - 1] == '/' || text[place - 1] == ':'));
}

Json without_paths(const Json& value)
{
    if (value.is_string()) {
        const auto& text = value.get_ref<const std::string&>();
        return mask_paths(text) == text ? text : text.substr(text.find_last_of("/\\") + 1);
    }
    if (!value.is_structured())
        return value;
    auto result = value;
    for (auto& member : result)
        member = without_paths(member);
    return result;
}

std::string find_entry_points(const fs::path& artefacts)
{
    static const std::regex NAMES[] = {std::regex(R"(visualization_entrypoints.*\.json)"),
        std::regex(R"(visualization_entry_points.*\.json)"),
        std::regex(R"(visualization_entrypoint.*\.json)"),
        std::regex(R"(visualization.*entry.*points.*\.json)")};
    std::set<std::string> files;
    std::error_code missing;
    for (const auto& entry : fs::directory_iterator(artefacts, missing))
        files.insert(from_path(entry.path().filename()));
    for (const auto& name : NAMES)
        for (const auto& file : files)
            if (matches(file, name))
                return file;
    return {};
}

}

void log_view_event(std::string_view event, const Json& fields) noexcept
{
    try {
        Json line{{"ts", utc_now_iso()}, {"schema_version", "1.0"}, {"event", event}};
        line.update(without_paths(fields));
        std::ofstream log(get_safe_log_path(LOG_FILE), std::ios::app | std::ios::binary);
        log << to_json_line(line) + "\n";
    } catch (const std::exception& error) {
        LOG.debug("Event {} lost: {}", event, error.what());
    }
}

Json describe_visualisation()
{
    Json diagnosis{
        {"bundle_id", ""}, {"autogen_dir", ""}, {"entrypoints_file", ""}, {"entrypoints_present", false}};
    try {
        diagnosis["bundle_id"] = try_get_active_bundle_name().value_or("");
        const auto artefacts = get_active_autogen_dir(Ensure::no);
        diagnosis["autogen_dir"] = from_path(artefacts.filename());
        const auto entry_points = find_entry_points(artefacts);
        diagnosis["entrypoints_file"] = entry_points;
        diagnosis["entrypoints_present"] = !entry_points.empty();
    } catch (const std::exception& error) {
        LOG.debug("Bundle not described: {}", error.what());
    }
    return diagnosis;
}

Json describe_error(const std::exception& error)
{
    return {{"error_type", sanitize_exception(error).name}, {"error", mask_paths(error.what())}};
}

std::string mask_paths(std::string_view message)
{
    std::string masked;
    for (size_t place = 0; place < message.size();) {
        if (!begins_path(message, place)) {
            masked += message[place++];
            continue;
        }
        masked += "<PATH>";
        place = std::min(message.find_first_of(" \t\r\n\"", place), message.size());
    }
    return masked;
}

}
