/*
 * Builds the command line and environment for running Java and turns a failed run into a German
 * message. Callers start their program with the shared options and come back here only after a
 * failure. The explanation then checks the cheap causes first, probes Java with a short run and
 * adds what the failed program printed. Nothing is cached, so each call looks for Java again.
 */
#include "foundation/program/java.h"

#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "platform/process.h"

#include <fmt/format.h>

namespace orvedo {

namespace {

// Counted in code points, not bytes, and without the mark that shows the cut.
constexpr size_t LONGEST_HINT = 160;

// The quick compiler alone: no run lives long enough to gain from the thorough one. And no way into the
// network: invoices and downloaded style sheets may name any address.
const std::vector<std::string> OPTIONS
    = {"-Dfile.encoding=UTF-8", "-Dsun.jnu.encoding=UTF-8", "-Djava.awt.headless=true", "-Xss8m",
        "-XX:TieredStopAtLevel=1", "-XX:+UseSerialGC", "-Dhttp.proxyHost=127.0.0.1", "-Dhttp.proxyPort=1",
        "-Dhttp.nonProxyHosts=", "-Dhttps.proxyHost=127.0.0.1", "-Dhttps.proxyPort=1",
        "-DsocksProxyHost=127.0.0.1", "-DsocksProxyPort=1"};

std::string first_line(const std::string& text)
{
    // Cutting code points instead of bytes never splits a letter. The trimming also drops the "\r"
    // of a Windows line end. A line of 170 characters keeps its first 160 and gets the mark.
    const auto line = to_code_points(trimmed(text.substr(0, text.find('\n'))));
    return line.size() <= LONGEST_HINT ? from_code_points(line)
                                       : from_code_points(line.substr(0, LONGEST_HINT)) + "...(truncated)";
}

}

std::vector<std::string> java_command()
{
    const auto java = platform::find_program("java");
    if (!java)
        return {};
    std::vector<std::string> command{from_path(*java)};
    command.insert(command.end(), OPTIONS.begin(), OPTIONS.end());
    return command;
}

std::map<std::string, std::string> java_environment()
{
    // The java launcher splits this variable at blanks, so no entry of OPTIONS may contain one.
    return {{"JDK_JAVA_OPTIONS", join(OPTIONS, " ")}};
}

JavaProbe probe_java(std::chrono::seconds timeout)
{
    const auto java = platform::find_program("java");
    if (!java)
        return {.error_hint = "java_not_found"};
    // Runs without OPTIONS: the probe tests the bare Java, not whether it accepts our options.
    const auto run
        = platform::run_child({.arguments = {from_path(*java), "-version"}, .time_limit = timeout});
    if (run.timed_out)
        return {.error_hint = "timeout"};
    // Java prints its version to the error stream even when all is well, so that comes first;
    // standard output counts only when the other is blank.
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

std::string explain_java_failure(const JobResult& run, const std::filesystem::path& output_folder)
{
    // The order matters: a timeout or a full disk explains the failure by itself and spares the
    // extra start of Java that the probe costs.
    if (run.timed_out)
        return "Das Java-Programm wurde nicht rechtzeitig fertig.";
    if (has_no_room(output_folder))
        return NO_ROOM;
    const auto probe = probe_java();
    const auto said = first_line(trimmed(run.stderr_text).empty() ? run.stdout_text : run.stderr_text);
    // A Java that passes the probe leaves its age as the likely cause, so the message names the
    // version line found.
    const auto reason = probe.ok
        ? fmt::format("Das Java-Programm ist gescheitert. Vielleicht ist die installierte "
                      "Java-Laufzeit zu alt ({}).",
            probe.version_hint)
        : java_problem(probe);
    return said.empty() ? reason : fmt::format("{} Java meldet: {}", reason, said);
}

}
