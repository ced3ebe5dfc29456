/*
 * Remembers in a JSON file in the config folder that the licence agreement was accepted, and reads
 * its text from the installed resources.
 */
#include "ui/shell/start/eula_store.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"

namespace orvedo::ui {

namespace {

constexpr const char* TEXTS[] = {
    "app/services/licensing/EULA_Orvedo_DE_v1.0.txt",
    "app/services/licensing/EULA_Orvedo_DE.txt",
};

std::filesystem::path accept_path()
{
    return get_config_dir() / "eula_accept.json";
}

}

bool needs_acceptance()
{
    return !flag_at(read_json_file(accept_path()).value, "accepted");
}

void mark_accepted()
{
    write_json_file(
        accept_path(), {{"accepted", true}, {"accepted_at", replace_all(utc_now_precise(), "+00:00", "Z")}});
}

std::string get_eula_text()
{
    // The first file that can be read wins, so the name without a version is only a fallback for
    // the one with it.
    for (const char* text : TEXTS)
        if (auto file = platform::read_file(get_resource_path(text)); file.ok())
            return std::move(file.text);
    return {};
}

}
