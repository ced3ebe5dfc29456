/*
 * Builds support bundles from prepared logs and a database, unpacks them and searches the text for
 * what must not leave the machine. Names stored in the database are what the logs are searched
 * for, so the rows have to exist before the bundle is made. When a user folder remains, no bundle
 * may appear; when the database cannot be read, lines naming documents are dropped instead of
 * masked.
 */
#include "upkeep/support_bundle.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/files/archive.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::upkeep {

using testing::HasSubstr;

namespace fs = std::filesystem;

// Points TMPDIR at a private folder, so that a test can demand an empty temporary folder
// afterwards. The destructor body runs before the members are destroyed, so the old setting is
// back before data_ goes.
class SupportBundle : public testing::Test {
protected:
    // Other tests are at work in the machine's folder for temporary files.
    SupportBundle()
    {
        fs::create_directories(data_.scratch() / "tmp");
        ::setenv("TMPDIR", (data_.scratch() / "tmp").c_str(), 1);
    }
    ~SupportBundle() override { ::setenv("TMPDIR", temporary_files_.c_str(), 1); }

    // All that support gets to see, in one text.
    std::string content_of(const SupportBundleResult& result)
    {
        // EXPECT rather than ASSERT, because gtest's ASSERT macros return without a value and do
        // not compile in a function that returns a string.
        EXPECT_TRUE(result.ok) << result.error;
        const auto folder = data_.scratch() / "unpacked";
        // Without this, files from an earlier call in the same test would be mixed into the text.
        remove_tree(folder);
        EXPECT_TRUE(safe_extract_zip(result.zip_path, folder));
        std::string text;
        for (const auto& file : fs::recursive_directory_iterator(folder))
            if (file.is_regular_file())
                text += file.path().filename().string() + "\n" + test::read_text(file) + "\n";
        return text;
    }

    // Initialised before the constructor body changes TMPDIR, and so holds the former folder.
    fs::path temporary_files_ = fs::temp_directory_path();
    test::TemporaryAppData data_;
};

TEST_F(SupportBundle, TellsNothingAboutPeople)
{
    database::ensure_schema(get_db_path());
    {
        auto db = database::open_connection(get_db_path(), database::Access::write);
        database::execute(
            db, "INSERT INTO customers (customer_number, name) VALUES ('1', 'Müller & Söhne GmbH')");
        database::execute(db, "INSERT INTO vendors (vendor_number, name) VALUES ('2', 'André Weiß')");
        // This name is in neither customers nor vendors, so it can be masked only if offers are
        // read too.
        database::execute(db,
            "INSERT INTO offers (offer_id, customer_name, snapshot_json) VALUES ('3', 'Laufkunde Ott', "
            "'{}')");
    }
    // The spellings differ from the database on purpose: "Mueller_Soehne_GmbH" stands for "Müller
    // & Söhne GmbH", and "ANDRE  WEISS" for "André Weiß", with capitals, no accent and two spaces.
    const std::string lines = R"(wrote C:\Users\Max\Documents\RE-7_Mueller_Soehne_GmbH.pdf for ANDRE  WEISS
mail max@firma.de AT611904300234573201 \\server\share\x token=abc123 kept
)";
    const auto logs = get_logs_root();
    test::write_text(logs / "Setup_Build_1.log", lines);
    test::write_text(logs / "xml_generation_debug.json",
        R"({"note": "for Müller & Söhne GmbH", "db_password": "geheim", "cdm_probe": {"hits": ["endpoint-9"]}})");
    // The second line is not JSON and must come back wrapped as an _invalid entry, with the name
    // in it masked.
    test::write_text(logs / "safe_events.jsonl",
        R"({"event": "saved", "gross_total": 4711.5, "network": "n"})"
        "\nAndré Weiß broke a line\n");
    test::write_text(logs / "autogen_run.log", lines + "offer for Laufkunde Ott\n");
    // Here the file name itself holds a person's name. content_of adds file names and a line break
    // after each content, so "unknown\n" in the list below would reveal that this file was packed.
    test::write_text(logs / "Rechnung André Weiß.txt", "unknown");
    test::write_text(logs / "validation_report.xml", "report");
    test::write_text(logs / "pdfa" / "reports" / "kosit_report.xml", "report");

    const auto text = content_of(create_support_bundle());
    for (const char* secret :
        {"Max", "Mueller", "Müller", "M\\u00fcller", "Soehne", "WEISS", "Weiß", "firma.de", "AT61", "server",
            "abc123", "geheim", "Ott", "endpoint-9", "4711.5", "\"network\"", "unknown\n"})
        EXPECT_THAT(text, Not(HasSubstr(secret))) << secret;
    EXPECT_THAT(text, HasSubstr("wrote <USERPROFILE>\\Documents\\RE-7_<NAME>.pdf for <NAME>\n"));
    EXPECT_THAT(text, HasSubstr("mail <EMAIL> <IBAN> <NETWORK>\\x token=<SECRET> kept\n"));
    EXPECT_THAT(text, HasSubstr(R"({"event": "saved"})"));
    EXPECT_THAT(text, HasSubstr(R"({"_invalid": true, "raw": "<NAME> broke a line"})"));
    EXPECT_TRUE(fs::is_empty(fs::temp_directory_path()));
}

TEST_F(SupportBundle, IsNotMadeWithAUserFolderInIt)
{
    // The path is a key, not a value. The bundle is refused and the error names the log file that
    // holds it.
    test::write_text(get_logs_root() / "xml_generation_debug.json", R"({"C:\\Users\\Max\\RE-7.xml": "ok"})");
    const auto result = create_support_bundle();
    EXPECT_FALSE(result.ok);
    EXPECT_THAT(result.error, HasSubstr(R"({"paths": ["xml_generation_debug.json"]})"));
    EXPECT_TRUE(fs::is_empty(get_exports_root()));
}

TEST_F(SupportBundle, LeavesDocumentsOutWhenTheDatabaseIsDamaged)
{
    test::write_text(get_db_path(), "no database at all");
    test::write_text(get_logs_root() / "autogen_run.log", "RE-7_Mueller.pdf\nstarted\n");
    const auto text = content_of(create_support_bundle());
    // The file name is followed directly by "started", which proves that the whole line with
    // RE-7_Mueller.pdf is gone.
    EXPECT_THAT(text, HasSubstr("autogen_run.log\nstarted\n"));
    EXPECT_THAT(text, HasSubstr(R"("health": "ERROR")"));
}

}
