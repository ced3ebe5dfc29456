/*
 * Puts a shell script named java at the front of PATH, which copies a prepared report to where the
 * validator would write its own. The real java and the old PATH are read at construction, before
 * answer() changes anything, and the destructor restores PATH.
 */
#pragma once

#include "platform/identity.h"
#include "platform/process.h"
#include "support/app_data.h"

#include <cstdlib>
#include <string>

namespace orvedo::test {

// A program `java` that plays the official validator. Every other call goes to the real Java.
class ValidatorStub {
public:
    explicit ValidatorStub(std::filesystem::path folder) : folder_(std::move(folder)) { }
    ~ValidatorStub() { ::setenv("PATH", path_.c_str(), 1); }
    ValidatorStub(const ValidatorStub&) = delete;
    ValidatorStub& operator=(const ValidatorStub&) = delete;

    // With "accept" or "reject".
    void answer(const std::string& assessment) const
    {
        const auto program = folder_ / "bin" / "java";
        write_text(folder_ / "answer.xml",
            "<rep:report xmlns:rep=\"http://www.xoev.de/de/validator/varl/1\"><rep:assessment><rep:"
                + assessment + "/></rep:assessment></rep:report>");
        // Calls without a validator jar go to the real java, or fail if there is none. Otherwise
        // the script shifts to -o, takes the next argument as output folder and the last one as
        // the invoice: "-o out a.xml" yields out/a-report.xml.
        write_text(program,
            "#!/bin/sh\ncase \"$*\" in *validator*.jar*) ;; *) exec " + (java_ ? java_->string() : "false")
                + " \"$@\" ;; esac\nwhile [ \"$1\" != -o ]; do shift; done\nfor xml; do :; done\ncp '"
                + (folder_ / "answer.xml").string() + "' \"$2/$(basename \"$xml\" .xml)-report.xml\"\n");
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
        ::setenv("PATH", (program.parent_path().string() + ":" + path_).c_str(), 1);
    }

private:
    std::filesystem::path folder_;
    std::string path_ = platform::environment("PATH");
    std::optional<std::filesystem::path> java_ = platform::find_program("java");
};

}
