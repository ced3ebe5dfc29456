/*
 * Checks how files are kept for their owners, mostly sales documents: register_artifact copies a
 * source to a place worked out from owner and kind and notes it in the artifacts table, and
 * resolve_artifact_path leads from the row back to the file. Row and file must agree, so some
 * tests break one of them with plain SQL or by removing the file and look at what the next call
 * does. Whether a second file replaces the first depends on the document's status. The last test
 * copies files to a shared folder by the paths in the database.
 */
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "sales/files/artifact_migration.h"
#include "sales/files/artifact_store.h"
#include "sales/files/unfinished_artifacts.h"
#include "sales/related/invoice_files.h"
#include "sales/store/repository_fixture.h"

#include <fmt/format.h>

namespace orvedo::sales {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

class ArtifactStore : public RepositoryTest {
protected:
    std::filesystem::path file(const std::string& content)
    {
        // Each call writes over the same source.pdf, so a stored file that keeps its earlier
        // content proves that the store holds a copy.
        const auto path = data_.scratch() / "source.pdf";
        test::write_text(path, content);
        return path;
    }
    std::string stored(const std::string& owner, const char* kind)
    {
        const auto path = resolve_artifact_path(owner, kind);
        return path ? test::read_text(*path) : "";
    }
    std::string save(Json snapshot) { return repository_.save_document_snapshot(snapshot).snapshot_id; }
    void execute(const std::string& sql)
    {
        // The connection closes at the end of the statement, so it holds no lock when the
        // repository goes on.
        database::open_connection(repository_.db_path(), database::Access::write).exec(sql);
    }
};

TEST_F(ArtifactStore, HasOneFixedPlaceForEachOwnerAndKind)
{
    const std::string uuid = random_uuid();
    EXPECT_EQ(artifact_rel_path(uuid, "PDF", "invoice"), uuid + "/pdf/INVOICE.pdf");
    EXPECT_EQ(artifact_rel_path(uuid, "xml", ""), uuid + "/xml/xrechnung.xml");
    EXPECT_EQ(artifact_rel_path(uuid, "custom", ""), uuid + "/misc/custom/artifact.bin");
    EXPECT_EQ(artifact_rel_path(" ", "PDF", ""), "snapshot_unknown/pdf/DOCUMENT.pdf");
    // The slash would open a further folder, so it becomes an underscore, and twelve hex digits
    // are added to the changed name.
    EXPECT_THAT(
        artifact_rel_path("a/b", "PDF", ""), testing::MatchesRegex("a_b__[0-9a-f]{12}/pdf/DOCUMENT.pdf"));
    // A name of 64 characters is kept whole, hence 64 letters and the slash in the first 65. One
    // character more and it is cut to 24 with a suffix.
    EXPECT_EQ(artifact_rel_path(std::string(64, 'x'), "xml", "").substr(0, 65), std::string(64, 'x') + "/");
    EXPECT_THAT(artifact_rel_path(std::string(65, 'x'), "xml", ""), StartsWith(std::string(24, 'x') + "__"));
}

TEST_F(ArtifactStore, NoFileStaysWithoutItsRecord)
{
    execute("CREATE TRIGGER refuse BEFORE INSERT ON artifacts BEGIN SELECT RAISE(ABORT, 'no'); END");
    EXPECT_FALSE(register_artifact("r", KIND_INCOMING_PDF_RAW, "INCOMING", file("x")).ok);
    // There is no row to resolve, so the place has to be worked out from owner and kind.
    const auto place
        = active_artifacts_root() / to_path(artifact_rel_path("r", KIND_INCOMING_PDF_RAW, "INCOMING"));
    EXPECT_FALSE(std::filesystem::exists(place)) << "the row was refused";
    execute("DROP TRIGGER refuse");

    // The program was killed before the received document was stored.
    for (const char* id : {"lost", "stored", "new"})
        ASSERT_TRUE(register_artifact(id, KIND_INCOMING_PDF_RAW, "INCOMING", file(id)).ok);
    // The 2020 date makes two receipts old enough to be cleared, while new may still be on its way
    // into the database. Of the two, just stored gets an incoming document with its id and so
    // keeps its file.
    execute("UPDATE artifacts SET created_at = '2020-01-01T10:00:00' WHERE snapshot_id <> 'new';"
            "INSERT INTO incoming_documents (id, source_type, doc_kind, created_at, updated_at)"
            " VALUES ('stored', 'PDF', 'OTHER', '', '')");
    // The path is taken before the cleaning, since afterwards no row is left to resolve.
    const auto lost = resolve_artifact_path("lost", KIND_INCOMING_PDF_RAW);
    forget_unstored_receipts();
    EXPECT_FALSE(std::filesystem::exists(*lost));
    EXPECT_EQ(stored("lost", KIND_INCOMING_PDF_RAW), "");
    EXPECT_EQ(stored("stored", KIND_INCOMING_PDF_RAW), "stored");
    EXPECT_EQ(stored("new", KIND_INCOMING_PDF_RAW), "new");
}

TEST_F(ArtifactStore, OnlyFilesOfADraftAreReplaced)
{
    // A final or sent document keeps its first file. So does a received raw PDF, even when its
    // owner is a draft.
    struct {
        const char* type;
        const char* status;
        const char* kind;
        bool replaced;
    } const cases[] = {
        {"INVOICE", "DRAFT", KIND_PDF, true},
        {"INVOICE", "FINAL", KIND_PDF, false},
        {"OFFER", "DRAFT", KIND_PDF, true},
        {"OC", "SENT", KIND_PDF, false},
        {"INVOICE", "DRAFT", KIND_INCOMING_PDF_RAW, false},
    };
    int number = 0;
    for (const auto& [type, status, kind, replaced] : cases) {
        const auto owner = save(document(type, fmt::format("NR-{}", ++number), status));
        EXPECT_TRUE(register_artifact(owner, kind, type, file("old")).stored);
        const auto again = register_artifact(owner, kind, type, file("new"));
        // Keeping the old file is no failure: ok stays true, and stored alone tells whether the
        // new one was taken.
        EXPECT_TRUE(again.ok);
        EXPECT_EQ(again.stored, replaced) << type << ' ' << status << ' ' << kind;
        EXPECT_EQ(stored(owner, kind), replaced ? "new" : "old");
        EXPECT_EQ(get_artifact(owner, kind)->sha256, sha256_hex(replaced ? "new" : "old"));
    }
}

TEST_F(ArtifactStore, TheFirstPrintOfAnIssuedDocumentReplacesThatOfItsDraft)
{
    // The clock of the workstation that issues may be behind. Older versions noted the time alone.
    for (const bool notes_files : {true, false}) {
        auto snapshot = document("INVOICE", notes_files ? "RE-1" : "RE-2", "DRAFT");
        const auto owner = repository_.save_document_snapshot(snapshot).snapshot_id;
        register_artifact(owner, KIND_PDF, "INVOICE", file("draft"));
        for (const auto* path : {"status", "meta.status", "doc.status"})
            set_path(snapshot, path, "FINAL");
        // With noted files the issue time lies in 2000, before the draft's PDF was made, so the
        // list alone can mark it as a draft's. Without the list the current time has to do it.
        set_path(snapshot, "meta.issued_at", notes_files ? "2000-01-01T00:00:00" : local_now_iso());
        if (notes_files)
            set_path(snapshot, DRAFT_FILES, list_artifact_ids(owner));
        // The issued invoice is saved with the draft's owner id, so the draft's PDF is still in
        // the slot. The first print replaces it, and from then on the slot is closed to a second.
        repository_.save_document_snapshot(snapshot, {"INVOICE", owner, true});
        EXPECT_TRUE(shows_former_draft(owner, KIND_PDF));
        EXPECT_TRUE(register_artifact(owner, KIND_PDF, "INVOICE", file("issued")).stored);
        EXPECT_FALSE(register_artifact(owner, KIND_PDF, "INVOICE", file("second print")).stored);
        EXPECT_EQ(stored(owner, KIND_PDF), "issued");
        EXPECT_FALSE(shows_former_draft(owner, KIND_PDF));
    }
}

// After a write that failed half-way the slot holds an old file or the row points to none.
TEST_F(ArtifactStore, MendsWhatAnInterruptedRegistrationLeft)
{
    const auto owner = save(invoice("RE-1", "FINAL"));
    register_artifact(owner, KIND_PDF, "INVOICE", file("old"));
    // The file is left without a row. Although the invoice is final, the leftover must not count
    // as its stored PDF.
    execute("DELETE FROM artifacts");
    EXPECT_TRUE(register_artifact(owner, KIND_PDF, "INVOICE", file("new")).stored);
    EXPECT_EQ(stored(owner, KIND_PDF), "new");

    // Now the row is left without its file, which must not block a new one either.
    std::filesystem::remove(*resolve_artifact_path(owner, KIND_PDF));
    EXPECT_TRUE(register_artifact(owner, KIND_PDF, "INVOICE", file("third")).stored);
    EXPECT_EQ(stored(owner, KIND_PDF), "third");
    auto db = database::open_connection(repository_.db_path(), database::Access::read);
    // The audit entry holds the hash of the file that was lost, here the one with the content new,
    // and not that of its successor.
    EXPECT_EQ(database::query_value(db,
                  "SELECT details_json ->> '$.sha256' FROM audit_events WHERE action = 'artifact_replaced'"),
        sha256_hex("new"))
        << "should the lost file turn up again";
}

TEST_F(ArtifactStore, SaysWhyNothingWasStored)
{
    EXPECT_EQ(register_artifact(" ", KIND_PDF, "", file("x")).error_code, "missing_snapshot_id");
    EXPECT_EQ(register_artifact("v", KIND_PDF, "", data_.scratch() / "none").error_code, "source_missing");
    execute("DROP TABLE artifacts");
    EXPECT_EQ(register_artifact("v", KIND_PDF, "", file("x")).error_code, "db_error");
    // This has to come last: the database file is overwritten with letters and can no longer be
    // opened as one.
    test::write_text(repository_.db_path(), std::string(4096, 'x'));
    EXPECT_THAT(
        register_artifact("v", KIND_PDF, "", file("x")).error, testing::StartsWith("Die Datenbank ist "));
}

TEST_F(ArtifactStore, AnswersFlagsForAWholeList)
{
    const auto with_pdf = save(invoice("RE-1"));
    const auto with_xml = save(invoice("RE-2"));
    register_artifact(with_pdf, KIND_PDF, "INVOICE", file("x"));
    register_artifact(with_xml, "XML", "INVOICE", file("x"));
    auto flags = get_artifact_flags(std::vector<std::string>{with_pdf, with_xml, "unknown"});
    EXPECT_TRUE(flags[with_pdf].pdf && !flags[with_pdf].xml);
    EXPECT_TRUE(flags[with_xml].xml && !flags[with_xml].pdf);
    EXPECT_FALSE(flags["unknown"].pdf);
    EXPECT_TRUE(get_artifact_flags(with_pdf).pdf);
}

TEST_F(ArtifactStore, APathOutOfTheStoreIsNotFollowed)
{
    const auto owner = save(invoice("RE-1"));
    register_artifact(owner, KIND_PDF, "INVOICE", file("x"));
    // Two steps up lead out of the artifact folder, so the row is treated as if there were no
    // file.
    execute("UPDATE artifacts SET rel_path = '../../secret.pdf'");
    EXPECT_FALSE(resolve_artifact_path(owner, KIND_PDF));
}

// Older versions stored absolute paths.
TEST_F(ArtifactStore, AFileOutsideTheProgramsFoldersIsShownBeforeItIsOpened)
{
    const auto owner = save(document("INVOICE", "RE-1", "FINAL"));
    register_artifact(owner, KIND_PDF, "INVOICE", file("x"));
    const auto own = *resolve_artifact_path(owner, KIND_PDF);
    // An absolute path is still followed while it leads into the store.
    execute(fmt::format("UPDATE artifacts SET rel_path = '{}'", own.string()));
    EXPECT_EQ(resolve_artifact_path(owner, KIND_PDF), own);
    EXPECT_FALSE(find_artifact_elsewhere(owner, KIND_PDF));

    const auto elsewhere = file("as sent");
    execute(fmt::format("UPDATE artifacts SET rel_path = '{}'", elsewhere.string()));
    EXPECT_FALSE(resolve_artifact_path(owner, KIND_PDF));
    EXPECT_EQ(find_artifact_elsewhere(owner, KIND_PDF), elsewhere);
    // The call of file rewrites the source.pdf that the row names, so the row's path is checked
    // here and not the content. It must still lead to the file outside.
    EXPECT_FALSE(register_artifact(owner, KIND_PDF, "INVOICE", file("new")).stored);
    EXPECT_EQ(get_artifact(owner, KIND_PDF)->rel_path, elsewhere.string()) << "of an issued invoice";
}

TEST_F(ArtifactStore, FindsTheFileOfExactlyTheStoredInvoice)
{
    const auto owner = save(invoice("RE-1"));
    EXPECT_EQ(resolve_outgoing_invoice_pdf_path_strict(&repository_, "RE-1").second, "pdf_artifact_missing");
    register_artifact(owner, KIND_PDF, "INVOICE", file("x"));
    // An invoice can be named by its number, alone or as invoice_id, or by its snapshot id. An
    // empty object and an unknown number give different reasons.
    const std::pair<Json, std::string> cases[]
        = {{"RE-1", "ok"}, {{{"invoice_id", "RE-1"}}, "ok"}, {{{"snapshot_id", owner}}, "ok"},
            {Json::object(), "missing_invoice_id"}, {"RE-9", "invoice_snapshot_not_found"}};
    for (const auto& [entity, reason] : cases)
        EXPECT_EQ(resolve_outgoing_invoice_pdf_path_strict(&repository_, entity).second, reason) << entity;
    EXPECT_EQ(
        resolve_outgoing_invoice_snapshot_id_strict(nullptr, "RE-1").second, "snapshot_lookup_unavailable");
    EXPECT_TRUE(resolve_invoice_pdf_preview_path(repository_, "RE-1"));
}

TEST_F(ArtifactStore, MigrationCopiesWithoutTouchingWhatIsThere)
{
    const auto from = data_.scratch() / "local";
    const auto to = data_.scratch() / "shared" / "artifacts";
    const auto team = data_.scratch() / "shared" / "team.db";
    for (const char* name : {"a", "b", "c"})
        test::write_text(from / name / "x.pdf", name);
    test::write_text(to / "b" / "x.pdf", "other");
    // In turn: a Windows separator, a target that already differs, an absolute path inside the
    // source folder, a file that is missing, a step out of the folder and an absolute path outside
    // it.
    const std::string paths[]
        = {"a\\x.pdf", "b/x.pdf", (from / "c" / "x.pdf").string(), "d/x.pdf", "../x.pdf", "/elsewhere/x.pdf"};
    int number = 0;
    {
        // The block closes the connection before the database is copied, so the team copy has all
        // six rows.
        auto db = database::open_connection(repository_.db_path(), database::Access::write);
        for (const auto& path : paths)
            database::execute(db,
                "INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES (?1, ?1, 'PDF', "
                "?2, '')",
                {std::to_string(++number), path});
    }
    database::copy_database(repository_.db_path(), team);

    const auto migrate = [&] {
        std::vector<std::string> outcome;
        const auto report = migrate_db_linked_artifacts_to_shared_root(repository_.db_path(), team, from, to);
        for (const auto& entry : report.entries)
            outcome.push_back(entry.action + " " + entry.message);
        EXPECT_EQ(read_json_file(*report.report_json_path).value["total_found"], 6);
        EXPECT_THAT(test::read_text(*report.report_csv_path), StartsWith("source_rel_or_abs,target_rel,"));
        return outcome;
    };
    const auto rest = {"missing source_artifact_missing", "error unsafe_rel_path",
        "error absolute_rel_path_outside_source_root"};
    EXPECT_THAT(migrate(),
        ElementsAre("migrated ", "error target_conflict_hash_mismatch", "migrated ", rest.begin()[0],
            rest.begin()[1], rest.begin()[2]));
    // The second run finds equal files for a and c and skips them, while b still meets other
    // content and is not overwritten.
    EXPECT_THAT(migrate(),
        ElementsAre("skipped ", "error target_conflict_hash_mismatch", "skipped ", rest.begin()[0],
            rest.begin()[1], rest.begin()[2]));
    EXPECT_EQ(test::read_text(to / "a" / "x.pdf"), "a");
    EXPECT_EQ(test::read_text(to / "b" / "x.pdf"), "other");
}

}
}
