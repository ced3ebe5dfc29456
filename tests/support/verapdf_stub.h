/*
 * Replaces veraPDF by a shell script with a fixed report and exit code, and enters it in the
 * settings as the command to run.
 */
#pragma once

#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "support/app_data.h"

#include <string>

namespace orvedo::test {

inline void use_verapdf(const std::string& command)
{
    SettingsStore(get_config_path()).set_setting("tools.verapdf.cmd", command);
}

// A program of our own that answers every check with this report, and notes its starts in `starts`.
inline void install_verapdf_stub(
    const std::filesystem::path& folder, const std::string& report, int exit_code = 0)
{
    // The blank in the name makes tests cover paths that need quotes; the setting below therefore
    // quotes it.
    const auto program = folder / "verapdf stub.sh";
    const auto answer = folder / "answer.xml";
    write_text(answer, report);
    // Each start appends its first argument to `starts`, the version query too, which exits with 0
    // whatever exit_code says.
    write_text(program,
        "#!/bin/sh\necho \"$1\" >>'" + (folder / "starts").string()
            + "'\n[ \"$1\" = --version ] && echo 'veraPDF 1.26' && exit 0\ncat '" + answer.string()
            + "'\nexit " + std::to_string(exit_code) + "\n");
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    use_verapdf("\"" + program.string() + "\"");
}

}
