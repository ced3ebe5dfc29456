/*
 * Checks how files attached to documents get their names, are copied and follow a database to a
 * share. A target path is built from document number and file name; staging and transfer copy a
 * source below a root and refuse to replace different content. The migration collects what the
 * database refers to, copies it next to the shared database and writes a report. It can be run
 * again, as what has already arrived is skipped.
 */
#include "team_checkout/merge/attachments.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::team_checkout {

using testing::HasSubstr;
using testing::StartsWith;

TEST(Attachments, GetNamesThatAreSafeEverywhere)
{
    // In the first case the slash, colon, space and question mark become underscores, the Windows
    // folders drop off and the umlaut stays. The other two have nothing usable in the document
    // number, which becomes "unknown"; a file name of mere underscores becomes "attachment.bin",
    // and "../../x.pdf" keeps only its last part.
    const struct {
        const char* document;
        const char* file;
        const char* path;
    } cases[] = {{"Re/2024:07", "C:\\Scans\\Beleg März?.pdf", "INVOICE/Re_2024_07/Beleg_März_.pdf"},
        {" ", "___", "INVOICE/unknown/attachment.bin"}, {"..", "../../x.pdf", "INVOICE/unknown/x.pdf"}};
    for (const auto& [document, file, path] : cases)
        EXPECT_EQ(build_target_rel_path(document, file), path);
    // The scheme is recognised in capitals too, and %20 is kept as it is, not turned into a space.
    EXPECT_EQ(resolve_source_path("FILE:///tmp/a%20b.pdf"), "/tmp/a%20b.pdf");
    EXPECT_FALSE(resolve_source_path(" "));
}

TEST(Attachments, AreNeverReplacedByOthers)
{
    const test::TemporaryAppData data;
    const auto source = data.scratch() / "scan.pdf";
    const auto root = data.scratch() / "root";
    test::write_text(source, "eins");
    const auto staged = stage_checkout_attachment(source, root, "RE-1", "scan.pdf");
    EXPECT_EQ(staged.local_rel_path, "INVOICE/RE-1/scan.pdf");
    EXPECT_EQ(staged.sha256, sha256_hex("eins"));
    // The same content under the same name counts as done, so a repeated staging does no harm.
    EXPECT_TRUE(stage_checkout_attachment(source, root, "RE-1", "scan.pdf").ok());

    // From here on the source differs from the staged copy, so both ways of copying must refuse
    // the taken name.
    test::write_text(source, "zwei");
    EXPECT_THAT(stage_checkout_attachment(source, root, "RE-1", "scan.pdf").error,
        StartsWith("Lokales Checkout-Attachment existiert bereits"));
    EXPECT_THAT(transfer_attachment_copy_first(source, root, "INVOICE/RE-1/scan.pdf").error,
        StartsWith("Ziel-Datei existiert bereits"));
    EXPECT_EQ(test::read_text(staged.abs_path), "eins");
    // Paths that climb out with ".." and the empty path come back as an error result, not as an
    // exception.
    for (const char* path : {"../x.pdf", "INVOICE/../../x.pdf", ""})
        EXPECT_THAT(transfer_attachment_copy_first(source, root, path).error, StartsWith("Unsicherer"));

    // Changed since it was journalled
    EXPECT_THROW(transfer_attachment_copy_first(source, root, "INVOICE/neu/a.pdf", sha256_hex("eins")),
        std::runtime_error);
    // The folder has been created by then, but neither the file nor a partial copy may remain in
    // it.
    EXPECT_TRUE(std::filesystem::is_empty(root / "INVOICE/neu"));
}

TEST(Attachments, FollowTheirDocumentsToASharedDatabase)
{
    const test::TemporaryAppData data;
    const auto target_dir = data.scratch() / "share";
    const auto target_db = target_dir / "team.db";
    database::create_shared_database(target_db);
    test::write_text(data.scratch() / "a/scan.pdf", "eins");
    test::write_text(data.scratch() / "b/scan.pdf", "zwei");
    test::write_text(get_data_dir() / "document_attachments/invoice/1/plan.pdf", "Plan");
    test::write_text(get_data_dir() / "document_attachments/editor/2/foto.jpg", "Foto");
    test::write_text(get_data_dir() / "artifacts/dunning_letters/M-1.pdf", "Mahnung");
    {
        auto db = database::open_connection(target_db, database::Access::write);
        // Set up by hand, because the migration is to read this table besides those the schema
        // brings.
        db.exec("CREATE TABLE attachments (id INTEGER PRIMARY KEY, invoice_id, filename, external_uri)");
        // Both scan.pdf belong to invoice 7 and so want the same target,
        // attachments/INVOICE/7/scan.pdf, with different content. The source of the third does not
        // exist.
        const std::pair<const char*, std::string> rows[]
            = {{"scan.pdf", (data.scratch() / "a/scan.pdf").string()},
                {"scan.pdf", (data.scratch() / "b/scan.pdf").string()}, {"weg.pdf", "/weg.pdf"}};
        for (const auto& [name, uri] : rows)
            database::execute(db,
                "INSERT INTO attachments (invoice_id, filename, external_uri) VALUES (7, ?, ?)", {name, uri});
        db.exec("INSERT INTO document_attachments (attachment_id, owner_doc_type, owner_doc_id, "
                "original_filename,"
                " rel_path) VALUES ('d', 'INVOICE', '1', 'plan.pdf', 'invoice/1/plan.pdf')");
        // The reference comes from another PC: only the part from "artifacts" on can be found
        // again, below this PC's data directory.
        db.exec("INSERT INTO dunning_events (invoice_id, stage, action, artifact_ref_pdf)"
                " VALUES ('1', 1, 'GENERATED', 'C:\\artifacts\\dunning_letters\\M-1.pdf')");
        // Offers name their attachments inside the JSON, so the migration has to look there as
        // well.
        db.exec("INSERT INTO offers (offer_id, snapshot_json) VALUES ('AN-1',"
                " '{\"attachments\": {\"items\": [{\"rel_path\": \"editor/2/foto.jpg\"}]}}')");
    }
    const auto report = migrate_external_attachments(get_db_path(), target_db, target_dir);
    // Three rows in attachments, one document attachment, one dunning letter and one file of the
    // offer. They split into 4 copied, 1 not found (weg.pdf) and 1 refused (the second scan.pdf).
    EXPECT_EQ(report.total_found, 6);
    EXPECT_EQ(report.migrated, 4);
    EXPECT_EQ(report.missing.size(), 1u);
    EXPECT_EQ(report.errors.size(), 1u) << "another file of that name";
    EXPECT_EQ(test::read_text(target_dir / "attachments/INVOICE/7/scan.pdf"), "eins");
    EXPECT_EQ(test::read_text(target_dir / "document_attachments/invoice/1/plan.pdf"), "Plan");
    EXPECT_EQ(test::read_text(target_dir / "document_attachments/editor/2/foto.jpg"), "Foto");
    EXPECT_EQ(test::read_text(target_dir / "artifacts/dunning_letters/M-1.pdf"), "Mahnung");
    ASSERT_TRUE(report.report_path);
    EXPECT_THAT(test::read_text(*report.report_path), HasSubstr("Migriert: 4\n"));
    // The second run finds the four copies in place with equal content and leaves them alone.
    EXPECT_EQ(migrate_external_attachments(get_db_path(), target_db, target_dir).skipped, 4);
}

}
