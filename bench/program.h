#pragma once

#include "foundation/paths.h"
#include "platform/identity.h"
#include "ui/shell/application.h"
#include "ui/widgets/look/theme_style.h"

#include <benchmark/benchmark.h>
#include <cstdlib>
#include <fmt/format.h>

namespace orvedo {

// For windows that are measured: an application without a user, and a data folder that goes with it.
inline void start_program()
{
    const auto folder
        = std::filesystem::temp_directory_path() / fmt::format("orvedo-bench-{}", platform::process_id());
    platform::set_environment(APPDATA_ENV, folder.string());
    if (platform::environment("DISPLAY").empty())
        platform::set_environment("QT_QPA_PLATFORM", "offscreen");
    static int argc = 1;
    static char name[] = "bench";
    static char* argv[] = {name, nullptr};
    new ui::Application(argc, argv);
    ui::apply_theme("default");
}

}

// The window is never closed: its workers may still be reading when all is measured.
int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    std::error_code error;
    if (qApp)
        std::filesystem::remove_all(orvedo::get_appdata_root().parent_path(), error);
    std::fflush(nullptr);
    std::_Exit(0);
}
