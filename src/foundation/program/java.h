#pragma once

#include <chrono>
#include <string>

namespace orvedo {

struct JavaProbe {
    bool ok = false;
    std::string version_hint; // the first line of what Java says
    std::string error_hint; // "java_not_found", "timeout" or "exit_nonzero"
};

// Whether the installed Java can be started. It costs a start of Java: ask only to explain why a run failed.
JavaProbe probe_java(std::chrono::seconds timeout = std::chrono::seconds(3));

// What the user can do, in German; empty when Java works.
std::string java_problem(const JavaProbe& probe);

}
