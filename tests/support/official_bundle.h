#pragma once

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/store.h"
#include "support/app_data.h"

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

}
