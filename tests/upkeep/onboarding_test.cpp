/*
 * Drives the set-up wizard's service on settings kept in a temporary app data folder. Marks for
 * finished and skipped steps go in and come back as the point to resume at, until finish and
 * reset. An import that fails has to report itself line by line.
 */
#include "upkeep/onboarding.h"

#include "foundation/paths.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::upkeep {
namespace {

TEST(Onboarding, RemembersWhereTheUserStopped)
{
    const test::TemporaryAppData data;
    SettingsStore settings(get_config_path());
    OnboardingWizardService service(settings);
    EXPECT_TRUE(service.should_start_wizard());
    service.mark_completed("company");
    service.mark_skipped("bundle");
    // Completing company a second time must leave the resume point at bundle.
    service.mark_completed("company");
    EXPECT_EQ(service.resume(), "bundle");
    EXPECT_TRUE(service.is_step_completed("company"));
    EXPECT_FALSE(service.is_step_completed("bundle"));
    service.finish();
    EXPECT_FALSE(service.should_start_wizard());
    service.reset();
    EXPECT_EQ(service.resume(), "");
}

TEST(Onboarding, ABundleThatCannotBeInstalledEndsTheSetUp)
{
    const test::TemporaryAppData data;
    SettingsStore settings(get_config_path());
    OnboardingWizardService service(settings);
    std::string said;
    EXPECT_FALSE(service.execute_bundle_workflow(
        data.scratch() / "fehlt.zip", [&](const std::string& line) { said += line + '\n'; }));
    EXPECT_NE(said.find("Import fehlgeschlagen"), std::string::npos);
    EXPECT_FALSE(service.check_bundle_status().active);
}

}
}
