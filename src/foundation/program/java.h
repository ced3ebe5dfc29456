#pragma once

#include "foundation/job_runner.h"

#include <chrono>
#include <map>
#include <string>
#include <vector>

namespace orvedo {

// Java and the options of every run, to which the program is added; nothing without an installed Java.
std::vector<std::string> java_command();
// The same options for programs that start Java themselves.
std::map<std::string, std::string> java_environment();

struct JavaProbe {
    bool ok = false;
    std::string version_hint; // the first line of what Java says
    std::string error_hint; // "java_not_found", "timeout" or "exit_nonzero"
};

// Whether the installed Java can be started. It costs a start of Java: ask only to explain why a run failed.
JavaProbe probe_java(std::chrono::seconds timeout = std::chrono::seconds(3));

// What the user can do, in German; empty when Java works.
std::string java_problem(const JavaProbe& probe);

// Why a Java program has ended without a result, in German and with what it said. Starts Java once more.
std::string explain_java_failure(const JobResult& run, const std::filesystem::path& output_folder);

}
