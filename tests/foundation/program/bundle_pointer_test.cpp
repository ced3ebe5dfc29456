/*
 * Checks how the active bundle is chosen, repaired and used to find validator and mapping files. A
 * pointer file in the store names the bundle, and a registry value is a second source that the
 * start reconciles with it. The tests set up either or both, call the lookup or repair, and
 * compare the returned name, the pointer file and the registry. An in-memory registry keeps the
 * real one out of it.
 */
#include "foundation/program/bundle_pointer.h"

#include "foundation/paths.h"
#include "foundation/program/common_paths.h"
#include "platform/identity.h"
#include "platform/registry.h"
#include "support/app_data.h"

#include <gtest/gtest.h>
#include <map>

namespace orvedo {
namespace {

// Keeps registry values in a map, so a test can set them beforehand and look at what is left
// afterwards.
class RegistryMap final : public platform::Registry {
public:
    std::optional<std::string> read(const std::string& key, const std::string& name) const override
    {
        const auto found = values.find(key + "|" + name);
        // An absent value must be told from one that holds an empty text.
        return found == values.end() ? std::nullopt : std::optional(found->second);
    }
    bool write(const std::string& key, const std::string& name, const std::string& text) override
    {
        values[key + "|" + name] = text;
        return true;
    }
    bool remove(const std::string& key, const std::string& name) override
    {
        // The result says whether there was a value to remove.
        return values.erase(key + "|" + name) > 0;
    }

    std::map<std::string, std::string> values;
};

class BundlePointerTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    // Shared between the fixture and the platform layer, so the tests see the changes made by the
    // code under test.
    std::shared_ptr<RegistryMap> registry = std::make_shared<RegistryMap>();
    // Members are initialised in order, so the temporary data folder is in place before this path
    // is asked for.
    std::filesystem::path store = get_xr_bundle_root();
    std::string name = "xrechnung-3.0.2-bundle-2025-07-10";

    BundlePointerTest()
    {
        // The registry has to be exchanged before a test body calls anything that reads it.
        platform::use_registry(registry);
        std::filesystem::create_directories(store / name);
    }
    void point_registry_to(const std::string& text)
    {
        registry->write(REGISTRY_ACTIVE_BUNDLE_KEY, REGISTRY_ACTIVE_BUNDLE_VALUE, text);
    }
    // The parent folders need not exist: tests pass paths with several new levels.
    void touch(const std::string& relative) { test::write_text(store / name / relative, "x"); }
};

TEST_F(BundlePointerTest, ThePointerNamesTheActiveBundle)
{
    EXPECT_FALSE(try_get_active_bundle_name());
    EXPECT_THROW(get_active_bundle_dir(), NoActiveBundle);
    // Blanks and the line break around the name are dropped before it is stored.
    write_current_bundle_id(store, " " + name + "\n");
    EXPECT_EQ(get_current_bundle_id(), name);
    // The identifier joins version and date from the folder name:
    // "xrechnung-3.0.2-bundle-2025-07-10" becomes "3.0.2_2025-07-10".
    EXPECT_EQ(derive_bundle_id_from_bundle_dir(get_active_bundle_dir()), "3.0.2_2025-07-10");
    EXPECT_THROW(write_current_bundle_id(store, "absent"), std::runtime_error);
    EXPECT_THROW(write_current_bundle_id(store, " "), std::invalid_argument);
    // Both refused writes have to leave the earlier pointer untouched.
    EXPECT_EQ(get_current_bundle_id(), name);
}

TEST_F(BundlePointerTest, NothingOutsideTheStoreBecomesActive)
{
    const auto foreign = app_data.scratch() / "foreign";
    std::filesystem::create_directories(foreign);
    std::filesystem::create_directories(store / name / "inner");
    std::filesystem::create_directory_symlink(foreign, store / "link");
    // These lead to a neighbour of the store, the store itself, a foreign folder, a folder below a
    // bundle and, through a link, out of the store again. A bundle must be a real folder directly
    // in the store.
    for (const auto& text : {std::string("../xr_autogen"), std::string("."), foreign.string(),
             name + "/inner", std::string("link"), store.string()}) {
        // Pointer and registry get the same text, so the refusal cannot be owed to just one of the
        // two sources.
        test::write_text(store / CURRENT_POINTER_FILENAME, text);
        point_registry_to(text);
        EXPECT_FALSE(try_get_active_bundle_name()) << text;
    }
}

TEST_F(BundlePointerTest, TheStartRepairsPointerAndRegistryAgainstEachOther)
{
    // Without a pointer file the registry supplies the bundle. It holds a full path here, but only
    // the folder name goes into the pointer.
    point_registry_to((store / name).string());
    EXPECT_EQ(validate_or_clear_active_bundle(), name);
    EXPECT_EQ(test::read_text(store / CURRENT_POINTER_FILENAME), name);

    // Now the pointer is valid and the registry names a bundle that does not exist, so the pointer
    // wins and the stale value is deleted.
    point_registry_to("removed-bundle");
    EXPECT_EQ(validate_or_clear_active_bundle(), name);
    EXPECT_TRUE(registry->values.empty());
}

TEST_F(BundlePointerTest, AnOldAliasBecomesThePointer)
{
    const auto autogen = get_xr_autogen_root();
    EXPECT_FALSE(migrate_current_alias_to_pointer(store, autogen));
    // A link only refers to a bundle, so its target's name can become the pointer and the link can
    // go. The generated folder of the same name goes with it.
    std::filesystem::create_directory_symlink(store / name, store / "current");
    test::write_text(autogen / "current/old.json", "x");
    EXPECT_TRUE(migrate_current_alias_to_pointer(store, autogen));
    EXPECT_EQ(try_get_active_bundle_name(), name);
    EXPECT_FALSE(std::filesystem::exists(store / "current"));
    EXPECT_FALSE(std::filesystem::exists(autogen / "current"));

    // This time "current" is a real folder. Removing it would lose its content, so the migration
    // declines and leaves the generated folder alone too.
    test::write_text(store / "current/manifest.json", "the only copy");
    test::write_text(autogen / "current/bundle_manifest.json", "made from it");
    EXPECT_FALSE(migrate_current_alias_to_pointer(store, autogen));
    EXPECT_TRUE(std::filesystem::exists(store / "current/manifest.json"));
    EXPECT_TRUE(std::filesystem::exists(autogen / "current/bundle_manifest.json"));
}

TEST_F(BundlePointerTest, FindsTheValidatorOfTheBundle)
{
    write_current_bundle_id(store, name);
    EXPECT_FALSE(get_kosit_jar_path());
    touch("validator-1.5.0/validationtool-1.5.0.jar");
    touch("validator-1.5.0/validationtool-1.5.0-standalone.jar");
    touch("validator-configuration-xrechnung_2.3.1/scenarios.xml");
    touch("validator-configuration-xrechnung_3.0.2/scenarios.xml");
    // Both jars are present and the standalone one is preferred.
    EXPECT_EQ(get_kosit_jar_path()->filename(), "validationtool-1.5.0-standalone.jar");
    // The configuration folder is picked by the bundle's version, 3.0.2, while the scenarios file
    // is looked up separately and comes from the other folder.
    EXPECT_EQ(get_validator_configuration_dir()->filename(), "validator-configuration-xrechnung_3.0.2");
    EXPECT_EQ(
        get_kosit_scenarios_path()->parent_path().filename(), "validator-configuration-xrechnung_2.3.1");

    // Once generated copies exist, they are used in preference to the files inside the bundle.
    const auto generated = get_active_autogen_dir() / "validator";
    test::write_text(generated / "bin/tool.jar", "x");
    test::write_text(generated / "scenarios/scenarios.xml", "x");
    const auto [jar, scenarios] = ensure_kosit_artifacts();
    EXPECT_EQ(jar, generated / "bin/tool.jar");
    EXPECT_EQ(scenarios, generated / "scenarios/scenarios.xml");
}

TEST_F(BundlePointerTest, SharedServicesFindTheSamePlaces)
{
    // Without an active bundle this gives the store itself, and afterwards the folder of the
    // bundle.
    EXPECT_EQ(xr_bundles_current_dir(), store);
    write_current_bundle_id(store, name);
    EXPECT_EQ(xr_bundles_current_dir(), store / name);
    EXPECT_EQ(get_xr_bundle_current_dir_optional(), try_get_active_bundle_dir());
    EXPECT_TRUE(std::filesystem::is_directory(data_dir()));
    EXPECT_EQ(sqlite_dir() / get_main_db_file().filename(), get_central_db_path());
}

TEST_F(BundlePointerTest, MappingArtefactsMustBeComplete)
{
    write_current_bundle_id(store, name);
    touch("invoice_mapping_template_xr302.json");
    // One of the two mapping files is not enough. The folder is returned only when both are there.
    EXPECT_THROW(get_xr_artifacts_dir(), std::runtime_error);
    touch("invoice_tree_mapping_xr302.json");
    EXPECT_EQ(get_xr_artifacts_dir(), store / name);
}

}
}
