/*
 * Remembers how far the user has come in the setup and runs the bundle part of it. Progress lives
 * in the saved state, which is read afresh on each call, so a step counts once save_state has run.
 * The bundle workflow installs, activates and derives in that order, each stage needing the one
 * before, and it does not record any step itself.
 */
#include "upkeep/onboarding.h"

#include "foundation/log.h"
#include "foundation/program/bundle_pointer.h"

#include <algorithm>

namespace orvedo::upkeep {

namespace {

const Logger LOG("onboarding");

}

void OnboardingWizardService::add_step(const char* list, const std::string& step)
{
    auto state = get_state();
    auto& steps = ensure_list(state, list);
    // A step already in the list changes nothing, not even last_step, so repeating an old step
    // does not move the point where resume goes on.
    if (std::ranges::find(steps, Json(step)) != steps.end())
        return;
    steps.push_back(step);
    state["last_step"] = step;
    save_state(state);
}

bool OnboardingWizardService::is_step_completed(const std::string& step)
{
    const auto state = get_state();
    const auto& steps = list_at(state, "completed_steps");
    return std::ranges::find(steps, Json(step)) != steps.end();
}

std::string OnboardingWizardService::resume()
{
    return text_at(get_state(), "last_step");
}

bool OnboardingWizardService::execute_bundle_workflow(
    const std::filesystem::path& zip_path, const einvoice::LineSink& tell)
{
    // Each line goes to the log, and to the caller too if he passed a sink; an empty one must not
    // be called.
    const auto say = [&](const std::string& line) {
        LOG.info("Bundle Workflow: {}", line);
        if (tell)
            tell(line);
    };
    say("📦 Importiere Bundle...");
    const auto installed = bundles_.install_bundle(zip_path);
    if (!installed.success) {
        say("❌ Import fehlgeschlagen: " + installed.message);
        return false;
    }
    say("✅ Import erfolgreich");
    say("🔄 Aktiviere Bundle '" + installed.bundle_id + "'...");
    // Uses the id that the installation answered, so it can only follow a successful import.
    const auto activated = bundles_.activate_bundle(installed.bundle_id);
    if (!activated.success) {
        say("❌ Aktivierung fehlgeschlagen: " + activated.message);
        return false;
    }
    say("✅ Bundle aktiviert");
    say("⚙️ Starte Autogen-Pipeline...");
    const auto derived = einvoice::run_pipeline(tell);
    // A failure here returns false but undoes nothing: the bundle stays installed and active.
    if (!derived.can_write_invoices()) {
        say("❌ Autogen fehlgeschlagen: " + derived.message);
        return false;
    }
    say("✅ Autogen erfolgreich abgeschlossen");
    say("🎉 Bundle-Setup vollständig abgeschlossen!");
    return true;
}

OnboardingWizardService::BundleStatus OnboardingWizardService::check_bundle_status() const
{
    const auto folder = get_active_bundle_dir_optional();
    if (!folder)
        return {};
    std::error_code error;
    // The error code makes an unreadable folder count as missing artefacts instead of throwing.
    return {true, true, std::filesystem::is_directory(einvoice::get_artefacts_dir(*folder), error)};
}

}
