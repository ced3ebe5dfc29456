#pragma once

#include <optional>
#include <string>
#include <vector>

namespace orvedo::pdf {

inline constexpr const char* RENDER_JOB_OPTION = "--render-job";

// The value of `--render-job`, when the program was started to render one document. Ask before anything that
// only a program with a window needs.
std::optional<std::string> render_job_argument(const std::vector<std::string>& arguments);

// Renders the job file's document, prints one line of JSON and answers the exit code: 0 or 2.
int run_render_job(const std::string& job_file);

}
