#pragma once

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/store.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "support/app_data.h"

#include <cstdlib>
#include <stdexcept>

namespace orvedo::test {

// Installs, activates and prepares the official XRechnung bundle in the test's own folder. False without the
// standards data. With `validator` a file stands in for the validator, so that a program `java` can play it.
enum class Validator { none, placeholder };
inline bool install_official_bundle(Validator validator = Validator::none, const char* release = "2026-01-31")
{
    const auto zip = standards_data(std::string("xrechnung-3.0.2-bundle-") + release + ".zip");
    if (zip.empty())
        return false;
    const einvoice::BundleService bundles;
    const auto installed = bundles.install_bundle(zip);
    if (validator == Validator::placeholder)
        write_text(bundles.bundles_root() / installed.bundle_id / "validator/validator-1.6.0-standalone.jar",
            "a program");
    if (!bundles.activate_bundle(installed.bundle_id).success)
        throw std::runtime_error(installed.message);
    if (const auto run = einvoice::run_pipeline(); !run.can_write_invoices())
        throw std::runtime_error(run.message);
    return true;
}

// While it lives, "java" passes every invoice to the placeholder; other programs go to the real one. Each
// start adds a line to `starts`.
class PlayedValidator {
public:
    explicit PlayedValidator(const std::filesystem::path& folder) : starts(folder / "starts")
    {
        const auto java = folder / "bin/java";
        write_text(java,
            "#!/bin/sh\necho 1 >> '" + starts.string() + "'\ncase \"$*\" in *validator*.jar*) ;; *) exec "
                + platform::find_program("java")->string()
                + " \"$@\" ;; esac\nwhile [ \"$1\" != -o ]; do shift; done\nfor xml; do :; done\n"
                  "echo '<r:report xmlns:r=\"http://www.xoev.de/de/validator/varl/1\"><r:assessment><r:accept/>"
                  "</r:assessment></r:report>' > \"$2/$(basename \"$xml\" .xml)-report.xml\"\n");
        std::filesystem::permissions(java, std::filesystem::perms::owner_all);
        ::setenv("PATH", (java.parent_path().string() + ":" + former_path_).c_str(), 1);
    }
    ~PlayedValidator() { ::setenv("PATH", former_path_.c_str(), 1); }
    PlayedValidator(const PlayedValidator&) = delete;

    std::filesystem::path starts;

private:
    std::string former_path_ = platform::environment("PATH");
};

}
