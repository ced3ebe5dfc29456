/*
 * Takes a rule package ZIP through its whole life: it is turned into a pack file, installed,
 * activated and checked again at use. The fixture keeps one package path that make_package writes
 * and build reads, so a test must make its package before building, unless the absence is what it
 * tests. Refusals are compared by error code through code_of, which keeps the tests independent of
 * message wording. Installing and activating are separate steps, and several tests look at the
 * state between them.
 */
#include "einvoice/zugferd/pack_builder.h"
#include "einvoice/zugferd/pack_files.h"
#include "einvoice/zugferd/pack_store.h"

#include "foundation/event_log.h"
#include "foundation/files/archive.h"
#include "foundation/files/zip_writer.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

namespace fs = std::filesystem;

class PackTest : public testing::Test {
protected:
    // Must stay ahead of package, whose initializer asks it for the scratch folder; members are
    // initialized in the order they are declared.
    test::TemporaryAppData app_data;
    fs::path package = app_data.scratch() / "ZF24_DE.zip";

    // The body runs before the members are destroyed, so app_data can still name the root to
    // delete.
    ~PackTest() override { remove_tree(app_data.root()); }

    // Writes to the same path on each call. A test with several packages in a row counts on the
    // new one taking the place of the last.
    void make_package(std::initializer_list<std::pair<const char*, const char*>> files)
    {
        ZipWriter zip(package);
        for (const auto& [name, text] : files)
            zip.add_text(name, std::string(text));
        zip.write();
    }
    void make_small_package()
    {
        // Five entries, the number the run log is searched for later. The name of the PDF matters
        // too: 2.3, 2024-11-15 and en reappear in the expected display text "ZUGFeRD 2.3 (english)
        // · Infopaket vom 15.11.2024", although the ZIP itself is called ZF24_DE.
        make_package({{"Schema/3_Factur-X_1.08_EN16931/FX.xsd", "<schema targetNamespace='urn:a'/>"},
            {"Schema/3_Factur-X_1.08_EN16931/FX_urn_b.xsd", "<schema/>"},
            {"Schema/3_Factur-X_1.08_EN16931/_XSLT_EN16931/FX.xslt", "<a/>"}, {"LICENSE.txt", "free"},
            {"Dokumentation/ZUGFeRD_2.3_2024-11-15_en.pdf", ""}});
    }
    fs::path build(const char* name = "pack.zip")
    {
        return build_from_infopaket_zip(package, app_data.scratch() / name, "1.0.0+import1").pack_file;
    }
    // Gives an empty text when the action succeeds, so comparing with "" asserts success.
    // Exceptions other than PackError pass through and fail the test.
    std::string code_of(const std::function<void()>& act)
    {
        try {
            act();
            return {};
        } catch (const PackError& error) {
            return error.code;
        }
    }
};

TEST_F(PackTest, TheOfficialPackageGivesFiveProfiles)
{
    const auto official = test::standards_data("zugferd/ZF24_DE.zip");
    if (official.empty())
        GTEST_SKIP() << "official package not found";
    package = official;
    ZugferdPackManager packs;
    // Activation takes the id that installation returns; the ZIP path plays no part any more.
    const auto pack = packs.activate_pack(packs.install_pack(build()).pack_id);
    EXPECT_EQ(pack.profile_count, 5u);
    EXPECT_EQ(pack.pack_display, "ZUGFeRD 2.4 (deutsch) · Infopaket vom 04.12.2025");
    for (const auto& profile : list_at(pack.descriptor, "profiles")) {
        // The dotted names lead through nested objects of the descriptor, and the paths found
        // there are relative to the folder of the pack.
        for (const char* path : {"xsd.entrypoint", "schematron.compiled_xslt"})
            EXPECT_TRUE(is_file(pack.pack_dir / text_at(profile, path))) << text_at(profile, "name");
        EXPECT_EQ(list_at(profile, "guideline_ids").size(), 1u);
    }
}

TEST_F(PackTest, APackIsInstalledOnceAndUsedOnlyUnchanged)
{
    make_small_package();
    const auto zip = build();
    EXPECT_NE(test::read_text(get_logs_root() / "safe_engine_runs.jsonl").find(R"("zip_file_count": 5)"),
        std::string::npos);
    ZugferdPackManager packs;
    // The same state, no active pack, is reported under a different code by each of the two entry
    // points.
    EXPECT_EQ(code_of([&] { packs.require_active_pack(); }), "no_active_pack");
    EXPECT_EQ(code_of([&] { packs.resolve_active_payload_root(); }), "no_active_zugferd_pack");
    const auto pack = packs.install_pack(zip);
    EXPECT_FALSE(packs.get_active_pack()) << "installing does not activate";
    // An equal timestamp shows that the second installation recognized the pack and returned the
    // existing entry.
    EXPECT_EQ(packs.install_pack(zip).installed_utc, pack.installed_utc);
    packs.activate_pack(pack.pack_id);
    const auto log = test::read_text(get_safe_log_path());
    for (const auto* fact : {"zugferd_pack.migrate_index.completed", "rename_fast_path", "already_installed",
             "zip_sha256_12", "pack_sha256_12"})
        EXPECT_NE(log.find(fact), std::string::npos) << fact;
    EXPECT_EQ(packs.list_installed_packs().size(), 1u);
    EXPECT_EQ(packs.resolve_active_payload_root(), pack.pack_dir / "payload");
    EXPECT_EQ(packs.require_active_pack().source_display, "ZUGFeRD 2.3 (english) · Infopaket vom 15.11.2024");

    const auto schema = pack.pack_dir / "payload/Schema/3_Factur-X_1.08_EN16931/FX.xsd";
    remove_tree(schema);
    // The new text has the same length as the old one, urn:x for urn:a, so a comparison of file
    // sizes would not notice the change.
    test::write_text(schema, "<schema targetNamespace='urn:x'/>");
    EXPECT_EQ(code_of([&] { packs.require_active_pack(); }), "pack_verify_failed");
    EXPECT_EQ(code_of([&] { packs.activate_pack(pack.pack_id); }), "pack_verify_failed");
    // The pack is usable again without a new activation: repairing the files leaves it the active
    // one.
    packs.install_pack(zip);
    EXPECT_TRUE(packs.require_active_pack().verified) << "the same ZIP mends it";
}

TEST_F(PackTest, APackIsRefusedWhoseFilesCouldNotBeOpenedInTheirPlace)
{
    const std::string folder = "Schema/3_Factur-X_1.08_EN16931/_XSLT_EN16931/";
    // Measured with the folder's closing slash, so that the name added below fills exactly what is
    // left. If the limit were 200 and this prefix 150, the name would get 50 letters. The prefix
    // must be shorter than the limit, since the subtraction is unsigned.
    const auto unpacked = from_path(new_unpack_path() / "payload" / folder);
    const auto longest
        = folder + std::string(LONGEST_PATH - unpacked.size(), 'x'); // as long as it may be there
    make_package({{longest.c_str(), "x"}, {(folder + "FX.xslt").c_str(), "<a/>"}});
    const auto zip = build();
    ZugferdPackManager packs;
    // The name just fits where the pack is unpacked, yet installation must still refuse it, and
    // the refused pack may not appear in the list.
    EXPECT_EQ(code_of([&] { packs.install_pack(zip); }), "path_too_long");
    EXPECT_TRUE(packs.list_installed_packs().empty());
}

TEST_F(PackTest, ALostIndexAndAForeignFolderDoNoHarm)
{
    make_small_package();
    ZugferdPackManager packs;
    const auto pack = packs.activate_pack(packs.install_pack(build()).pack_id);
    fs::remove(packs.packs_root() / "index.json");
    // An unfinished JSON text stands for a folder that holds no readable pack; the listing has to
    // pass over it.
    test::write_text(packs.packs_root() / "broken/profilepack.json", "{");
    // A new manager carries nothing over from the first one, so the pack and its active mark must
    // be found without index.json.
    const auto found = ZugferdPackManager().list_installed_packs();
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].pack_id, pack.pack_id);
    EXPECT_TRUE(found[0].is_active);
}

TEST_F(PackTest, WhatIsNoPackageIsRefusedWithItsReason)
{
    // Has to come first, while no package has been written yet.
    EXPECT_EQ(code_of([&] { build(); }), "infopaket_zip_missing");
    make_package({{"readme.txt", "x"}});
    EXPECT_EQ(code_of([&] { build(); }), "infopaket_schema_dir_missing");
    make_package({{"Schema/other/a.xsd", "x"}});
    EXPECT_EQ(code_of([&] { build(); }), "infopaket_profile_dirs_missing");
    // The profile folder is acceptable here, which leaves the .exe as the reason for the refusal.
    make_package({{"Schema/Factur-X_BASIC/a.xsd", "x"}, {"tools/setup.exe", "x"}});
    EXPECT_EQ(code_of([&] { build(); }), "forbidden_extension_in_infopaket_zip");
    // Hands the raw package to the installer without building a pack from it. The same content is
    // then refused under the installer's own code.
    EXPECT_EQ(code_of([&] { ZugferdPackManager().install_pack(package); }), "forbidden_filetype");
    make_package({{"in one folder/Schema/Factur-X_BASIC/a.xsd", "x"}});
    EXPECT_EQ(code_of([&] { build(); }), "");
    // Neither the refused builds nor the successful one may leave working files behind.
    EXPECT_TRUE(fs::is_empty(app_data.root() / "t"));
}

}
}
