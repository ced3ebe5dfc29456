/*
 * Installs small ZIPs, written by the tests themselves, into a temporary data folder and checks
 * what the BundleService makes of them: the name a bundle gets, the files on disk, the active
 * bundle and the German message for the user. A bundle must be installed before it can be
 * activated, verified, renamed or deleted, so each test begins with install_bundle. Refusals come
 * back as a BundleResult and not as an exception, and the tests then look at the disk to see that
 * the former state was kept.
 */
#include "einvoice/bundles/store.h"

#include "foundation/files/archive.h"
#include "foundation/files/zip_writer.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/settings/settings_store.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;

class BundleStoreTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    BundleService store;

    // The body runs before the members are destroyed, so app_data can still be asked for its root.
    ~BundleStoreTest() override { remove_tree(app_data.root()); }

    // The file name matters, since a bundle without a common top folder is named after its ZIP. A
    // second call with the same name replaces the first file.
    fs::path zip(const std::string& name, std::initializer_list<std::pair<const char*, std::string>> files)
    {
        const auto path = app_data.scratch() / name;
        ZipWriter writer(path);
        for (const auto& [entry, text] : files)
            writer.add_text(entry, text);
        writer.write();
        return path;
    }
    fs::path path(const std::string& relative) const { return store.bundles_root() / relative; }
};

TEST_F(BundleStoreTest, ABundleTakesItsNameFromTheFolderThatHoldsAll)
{
    // Holds the single folder "rules", as does the name of the archive it is stored under.
    // Unpacking gives parts/rules/a.xsl and not parts/rules/rules/a.xsl.
    const auto inner = test::read_text(zip("inner.zip", {{"rules/a.xsl", "a"}}));
    // The entries .DS_Store and __MACOSX lie beside "my bundle" but do not count, so that folder
    // still holds everything and gives the name, with its space turned into an underscore.
    const auto wrapped = zip("any.zip",
        {{"my bundle/parts/rules.zip", inner}, {"my bundle/readme.md", "x"}, {".DS_Store", "x"},
            {"__MACOSX/my bundle/._readme.md", "x"}});
    const auto result = store.install_bundle(wrapped);
    EXPECT_EQ(result.message, "Das Bundle „my_bundle“ ist installiert.");
    EXPECT_EQ(result.bundle_id, "my_bundle");
    EXPECT_TRUE(fs::exists(path("my_bundle/parts/rules/a.xsl"))) << "the ZIP's only folder is taken off";
    EXPECT_TRUE(store.verify_bundle("my_bundle").success);

    // "a" and "b/c" share no top folder, so the name comes from the file, in lower case and
    // without ".zip".
    EXPECT_EQ(store.install_bundle(zip("XRechnung-3.0.2.zip", {{"a", "1"}, {"b/c", "2"}})).bundle_id,
        "xrechnung-3.0.2");
    EXPECT_EQ(store.get_installed_bundles().size(), 2u);
}

TEST_F(BundleStoreTest, WhatCannotBeInstalledLeavesTheActiveBundleAsItWas)
{
    const auto good = zip("b.zip", {{"b/readme.md", "good"}});
    ASSERT_TRUE(store.install_bundle(good).success);
    ASSERT_TRUE(store.activate_bundle("b").success);

    auto cut_off = test::read_text(good);
    // A ZIP keeps its directory of entries at the end, so the first half has lost it.
    test::write_text(app_data.scratch() / "cut.zip", cut_off.substr(0, cut_off.size() / 2));
    auto nested = test::read_text(zip("0.zip", {{"x", "x"}, {"y", "y"}}));
    // Each round reads n.zip back before the next one overwrites it. After three rounds and
    // deep.zip around them, four archives lie inside one another below the outer one.
    for (int level = 0; level < 3; ++level)
        nested = test::read_text(zip("n.zip", {{"b/again.zip", nested}, {"b/readme.md", "bad"}}));
    const auto many = zip("deep.zip", {{"b/again.zip", nested}, {"b/readme.md", "bad"}});
    // Besides the damaged and the too deeply nested archive: an entry that leads out of its
    // folder, a bundle that would be called _current.txt, and a file that does not exist.
    for (const auto& bad :
        {app_data.scratch() / "cut.zip", many, zip("up.zip", {{"b/readme.md", "bad"}, {"../x", "x"}}),
            zip("own.zip", {{"_current.txt/x", "x"}}), app_data.scratch() / "absent.zip"}) {
        const auto result = store.install_bundle(bad);
        EXPECT_FALSE(result.success) << bad;
        EXPECT_FALSE(result.message.empty());
    }
    // The refused archives with a folder "b" carry the text "bad", so "good" shows that the active
    // bundle of that name was not touched.
    EXPECT_EQ(test::read_text(path("b/readme.md")), "good");
    EXPECT_EQ(try_get_active_bundle_name(), "b");
    EXPECT_EQ(store.get_installed_bundles().size(), 1u) << "nothing half unpacked is left";
    EXPECT_FALSE(fs::exists(app_data.root() / "data/x"));

    // Replaces the file behind the first install. Its top folder is "b" again, so the active
    // bundle is exchanged in place and has to go through the pipeline once more.
    test::write_text(app_data.scratch() / "b.zip", test::read_text(zip("c.zip", {{"b/readme.md", "newer"}})));
    EXPECT_TRUE(store.install_bundle(app_data.scratch() / "b.zip").needs_pipeline);
    EXPECT_EQ(test::read_text(path("b/readme.md")), "newer");
}

TEST_F(BundleStoreTest, ChangedAndMissingFilesAreFound)
{
    ASSERT_TRUE(
        store.install_bundle(zip("b.zip", {{"b/one", "1"}, {"b/two", "2"}, {"b/three", "3"}})).success);
    remove_tree(path("b/one"));
    remove_tree(path("b/two"));
    test::write_text(path("b/two"), "changed");
    // "three" is unchanged and not listed. Paths are given from the bundle's folder, hence "one"
    // and not "b/one".
    const auto result = store.verify_bundle("b");
    EXPECT_EQ(result.message, "2 Dateien fehlen oder sind verändert. Bitte das Bundle erneut importieren.");
    EXPECT_EQ(result.details, "Fehlt: one\nVerändert: two");
}

TEST_F(BundleStoreTest, TheActiveBundleIsNeitherRenamedNorDeleted)
{
    for (const char* name : {"a", "b"})
        ASSERT_TRUE(store.install_bundle(zip("x.zip", {{(std::string(name) + "/f").c_str(), "x"}})).success);
    // A bundle named in the settings goes before the one that was activated, so activate_bundle
    // has to set the entry back to "current".
    SettingsStore(get_config_path()).set_active_bundle("b");
    ASSERT_TRUE(store.activate_bundle("a").success);
    EXPECT_EQ(SettingsStore(get_config_path()).get_active_bundle(), "current") << "b would go before it";
    const auto* is_active = "Dieses Bundle ist aktiv. Bitte zuerst ein anderes aktivieren.";
    // The calls run while the table is built, in the order written, as a braced list is evaluated
    // from left to right. Later rows rely on earlier ones: "b" becomes "c" and is then deleted as
    // "c". The first row shows that a name already taken is reported before the bundle being
    // active.
    const struct {
        BundleResult result;
        const char* message;
    } cases[] = {
        {store.rename_bundle("a", "b"), "Es gibt schon ein Bundle „b“."},
        {store.rename_bundle("a", "c"), is_active},
        {store.delete_bundle("a"), is_active},
        {store.delete_bundle("../xr_autogen"), "Das Bundle „../xr_autogen“ ist nicht installiert."},
        {store.activate_bundle("."), "Das Bundle „.“ ist nicht installiert."},
        {store.rename_bundle("b", "../b"), "„../b“ ist kein Name für ein Bundle."},
        {store.rename_bundle("b", "c"), "Neuer Name: c"},
        {store.delete_bundle("c"), "Gelöscht: c"},
    };
    for (const auto& [result, message] : cases)
        EXPECT_EQ(result.message, message);
    EXPECT_EQ(store.repair_store().details, "Aktiv ist: a");
}

}
}
