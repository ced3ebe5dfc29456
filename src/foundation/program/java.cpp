#include "foundation/program/java.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/process.h"

namespace orvedo {

namespace {

constexpr size_t LONGEST_HINT = 160;

std::string first_line(const std::string& text)
{
    const auto line = to_code_points(trimmed(text.substr(0, text.find('\n'))));
    return line.size() <= LONGEST_HINT ? from_code_points(line)
                                       : from_code_points(line.substr(0, LONGEST_HINT)) + "...(truncated)";
}

}

JavaProbe probe_java(std::chrono::seconds timeout)
{
    const auto java = platform::find_program("java");
    if (!java)
        return {.error_hint = "java_not_found"};
    const auto run
        = platform::run_child({.arguments = {from_path(*java), "-version"}, .time_limit = timeout});
    if (run.timed_out)
        return {.error_hint = "timeout"};
    const auto hint = first_line(trimmed(run.errors).empty() ? run.output : run.errors);
    return run.succeeded() ? JavaProbe{.ok = true, .version_hint = hint}
                           : JavaProbe{.version_hint = hint, .error_hint = "exit_nonzero"};
}

std::string java_problem(const JavaProbe& probe)
{
    if (probe.ok)
        return {};
    if (probe.error_hint == "java_not_found")
        return "Java wurde nicht gefunden. Bitte installieren Sie eine Java-Laufzeit und starten Sie Orvedo "
               "neu.";
    return "Java ist installiert, startet aber nicht. Bitte installieren Sie die Java-Laufzeit neu.";
}

}
