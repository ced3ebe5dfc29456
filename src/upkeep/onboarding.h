#pragma once

// Called by nothing yet: bundles are installed in `ui/einvoice/tools/bundle_window.h`.

#include "einvoice/bundles/pipeline.h"
#include "einvoice/bundles/store.h"
#include "foundation/settings/settings_store.h"

namespace orvedo::upkeep {

// What a first-run assistant needs: which steps the user has seen, and the set-up of an XRechnung bundle.
class OnboardingWizardService {
public:
    explicit OnboardingWizardService(SettingsStore& settings) : settings_(settings) { }

    bool should_start_wizard() { return !settings_.is_onboarding_completed(); }

    Json get_state() { return settings_.get_onboarding_state(); }
    void save_state(const Json& state) { settings_.save_onboarding_state(state); }
    // A step counts once; the latest new one is where the user goes on.
    void mark_completed(const std::string& step) { add_step("completed_steps", step); }
    void mark_skipped(const std::string& step) { add_step("skipped_steps", step); }
    bool is_step_completed(const std::string& step);
    std::string resume();
    void finish() { settings_.mark_onboarding_completed(); }
    void reset() { settings_.reset_onboarding(); }

    // Installs the bundle, makes it the active one and derives what invoices need. Takes a while: run it on a
    // worker. Each step is told in German.
    bool execute_bundle_workflow(const std::filesystem::path& zip_path, const einvoice::LineSink& tell = {});

    struct BundleStatus {
        bool installed = false;
        bool active = false;
        bool autogen_ok = false; // its artefacts are there
    };
    BundleStatus check_bundle_status() const;

private:
    void add_step(const char* list, const std::string& step);

    SettingsStore& settings_;
    einvoice::BundleService bundles_;
};

}
