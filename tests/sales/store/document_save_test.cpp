/*
 * Checks what a save promises: one current version per number, no silent overwriting, and a file
 * to fall back on when the database fails. Most tests save through one repository and then open
 * another, since the constructor is where documents that were saved as files enter the database. A
 * save can name the version it is based on; if another one is stored by then, it ends in a
 * SaveConflict. The later tests replace or damage the database file itself and follow how copies
 * beside it are compared, taken over or kept aside. Rights, audit rows, generated files and links
 * are checked along the way, as they change with the same save.
 */
#include "database/replacement.h"
#include "database/schema_gate.h"
#include "database/upkeep/admin.h"
#include "database/write_permit.h"
#include "foundation/hash.h"
#include "foundation/paths.h"
#include "repository_fixture.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/form/form_export.h"
#include "sales/form/snapshot_builder.h"
#include "sales/rules/draft.h"
#include "sales/store/document_copies.h"
#include "sales/store/lost_database.h"
#include "sales/store/recovery_copies.h"

#include <fmt/format.h>
#include <thread>

namespace orvedo::sales {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class DocumentSave : public RepositoryTest { };

TEST_F(DocumentSave, StoresOneCurrentVersionUnderItsNumber)
{
    for (const char* type : {"INVOICE", "OFFER", "OC"}) {
        // The blanks around the number have to go, while the slashes belong to it and stay.
        auto snapshot = document(type, " RE/2026/1\n");
        const auto receipt = repository_.save_document_snapshot(snapshot);
        EXPECT_EQ(receipt.doc_id, "RE/2026/1");
        EXPECT_EQ(receipt.saved_to, "DB");
        EXPECT_EQ(receipt.snapshot_id, text_at(snapshot, "meta.snapshot_id"));

        snapshot["buyer"]["name"] = "Neu";
        repository_.save_document_snapshot(snapshot);
        // The form a number takes as a file name finds the document too, with slashes turned into
        // underscores.
        const auto stored = repository_.load_document(type, "RE_2026_1");
        ASSERT_TRUE(stored) << type;
        EXPECT_EQ(text_at(*stored, "buyer.name"), "Neu");
        EXPECT_THAT(repository_.list_documents(type), SizeIs(1));
    }
}

TEST_F(DocumentSave, KeepsTheWholeAddressBesideAnOffer)
{
    auto offer = document("OFFER", "AN-1");
    // Street and house number are joined by a blank and the other parts by commas, in the order
    // the column is expected in.
    offer["buyer"]
        = {{"street", "Ring"}, {"house_no", "5"}, {"postcode", "12345"}, {"city", "Ort"}, {"country", "DE"}};
    repository_.save_document_snapshot(offer);
    auto db = database::open_connection(repository_.db_path(), database::Access::read);
    EXPECT_EQ(database::query_value(db, "SELECT customer_address FROM offers"), "Ring 5, 12345 Ort, DE");
}

TEST_F(DocumentSave, SucceedsWhenTheFolderOfOlderPdfsCannotBeRead)
{
    const auto folder = repository_.db_path().parent_path().parent_path() / "pdf";
    // A link to itself cannot be resolved, so any look into the folder fails with an error other
    // than "not found".
    std::filesystem::create_symlink(folder, folder);
    auto snapshot = invoice("RE-1");
    EXPECT_NO_THROW(repository_.save_document_snapshot(snapshot));
}

TEST_F(DocumentSave, SucceedsWhenTheFormerCopyCannotBeRead)
{
    const auto copy = DocumentFiles(repository_.db_path()).folder("INVOICE") / "RE-1.json";
    std::filesystem::create_directories(copy.parent_path());
    // The same trick on the copy itself: it can be neither read nor followed, counts as no
    // document, and must not stop the save.
    std::filesystem::create_symlink(copy, copy);
    EXPECT_FALSE(repository_.document_exists("INVOICE", "RE-1"));
    auto snapshot = invoice("RE-1");
    EXPECT_NO_THROW(repository_.save_document_snapshot(snapshot, {"INVOICE", ""}));
}

TEST_F(DocumentSave, RefusesADocumentWithoutNumber)
{
    // An empty object, null, an empty number, and one that as a file name would lead to the parent
    // folder.
    for (Json snapshot : {Json::object(), Json(), invoice(""), invoice("..")})
        EXPECT_THROW(repository_.save_document_snapshot(snapshot), InvalidDocument);
    EXPECT_THAT(repository_.list_documents("INVOICE"), IsEmpty());
}

// A copy that only got a new number must not name its source anywhere.
TEST_F(DocumentSave, WritesTheNumberWhereverItIsRead)
{
    auto source = invoice("RE-1");
    repository_.save_document_snapshot(source);
    auto copy = source;
    // Two of the five places get the new number. The save has to bring the others into line, or
    // the copy would still be found as RE-1.
    copy["doc_id"] = "RE-2";
    copy["doc"]["document_number"] = "RE-2";
    // Emptied so that the copy does not pass for the stored version of its source.
    copy["meta"]["snapshot_id"] = "";
    repository_.save_document_snapshot(copy);

    const auto stored = *repository_.load_document("INVOICE", "RE-2");
    for (const char* path : {"doc_id", "doc.id", "doc.document_id", "doc.document_number", "invoice.number"})
        EXPECT_EQ(text_at(stored, path), "RE-2") << path;
    std::vector<std::string> ids;
    for (const auto& row : repository_.list_invoices_for_archive())
        ids.push_back(row.id);
    EXPECT_THAT(ids, testing::UnorderedElementsAre("RE-1", "RE-2"));
}

TEST_F(DocumentSave, KeepsNumbersApartThatShareAFileName)
{
    // Both numbers become RE_1 as a file name, so a lookup has to compare the number inside the
    // document as well.
    auto slash = invoice("RE/1");
    auto line = invoice("RE_1");
    line["buyer"]["name"] = "Anderer";
    repository_.save_document_snapshot(slash);
    repository_.save_document_snapshot(line);
    EXPECT_EQ(text_at(*repository_.load_document("INVOICE", "RE/1"), "buyer.name"), "Müller & Söhne");
    EXPECT_TRUE(repository_.delete_document("INVOICE", "RE_1"));
    EXPECT_TRUE(repository_.load_document("INVOICE", "RE/1"));
}

TEST_F(DocumentSave, RefusesToReplaceAVersionTheUserHasNotSeen)
{
    auto first = invoice("RE-1");
    // An empty based_on says that no version is known yet. It is right here and wrong for the
    // other window below, which would overwrite this one unseen.
    const auto seen = repository_.save_document_snapshot(first, {{}, ""}).snapshot_id;

    SalesRepository other_window;
    auto second = invoice("RE-1");
    EXPECT_THROW(other_window.save_document_snapshot(second, {{}, ""}), SaveConflict);
    // The accepted save needs an id of its own; after it the id in seen is out of date, and the
    // first window is refused in turn.
    second["meta"]["snapshot_id"] = random_uuid();
    other_window.save_document_snapshot(second, {{}, seen});
    EXPECT_THROW(repository_.save_document_snapshot(first, {{}, seen}), SaveConflict);
}

TEST_F(DocumentSave, AFinalInvoiceKeepsItsStatusAndEveryAttemptIsRecorded)
{
    auto snapshot = invoice("RE-1", "FINAL");
    repository_.save_document_snapshot(snapshot);
    auto draft = invoice("RE-1");
    // A final invoice can be neither turned back into a draft nor deleted. Both attempts leave an
    // approval_rejected row, although nothing is stored.
    EXPECT_THROW(repository_.save_document_snapshot(draft), PermissionError);
    EXPECT_THROW(repository_.delete_document("INVOICE", "RE-1"), PermissionError);
    snapshot["buyer"]["name"] = "Geändert";
    // Changing the content under the same status is allowed, and the audit row names the field
    // that changed.
    repository_.save_document_snapshot(snapshot);

    std::vector<std::string> actions;
    for (const auto& row : audit_rows())
        actions.push_back(text_at(row, "action"));
    EXPECT_THAT(
        actions, ElementsAre("invoice_created", "approval_rejected", "approval_rejected", "invoice_updated"));
    EXPECT_THAT(text_at(audit_rows().back(), "details_json"), HasSubstr("\"buyer\""));

    auto other = invoice("RE-2");
    repository_.save_document_snapshot(other);
    repository_.delete_document("INVOICE", "RE-2");
    EXPECT_EQ(text_at(audit_rows().back(), "action"), "invoice_deleted") << "explains the missing number";
    EXPECT_EQ(text_at(audit_rows().back(), "entity_id"), "RE-2");
}

TEST_F(DocumentSave, OnlyAnApproverFinalisesInvoicesOfATeam)
{
    struct {
        const char* role;
        bool saves;
        bool allowed;
    } const cases[] = {{"", false, false}, {"viewer", false, false}, {"editor", true, false},
        {"approver", true, true}, {"admin", true, true}};
    for (const auto& [role, saves, allowed] : cases) {
        SalesBinding binding;
        binding.db_path = data_.scratch() / (std::string("team") + role + ".db");
        // The roles count because of shared_mode; each one gets a database of its own so that no
        // case finds the invoice of another.
        binding.shared_mode = true;
        binding.auth.emplace().role = role;
        database::create_shared_database(binding.db_path);
        SalesRepository team(binding);
        auto snapshot = invoice("RE-1");
        // A role that cannot even save a draft ends here, as the checks below need a stored one.
        if (!saves) {
            EXPECT_THROW(team.save_document_snapshot(snapshot), PermissionError) << role;
            continue;
        }
        team.save_document_snapshot(snapshot);
        auto final = invoice("RE-1", "FINAL");
        if (allowed) {
            // check_approval has to give the same answer as the save itself, so that a refusal can
            // be shown before the work is done.
            EXPECT_NO_THROW(team.check_approval(snapshot, "FINAL")) << role;
            EXPECT_EQ(team.save_document_snapshot(final).status, "FINAL") << role;
        } else {
            EXPECT_THROW(team.check_approval(snapshot, "FINAL"), PermissionError) << role;
            EXPECT_NO_THROW(team.check_approval(snapshot, "DRAFT")) << role;
            EXPECT_THROW(team.save_document_snapshot(final), PermissionError) << role;
        }
        // Read back from the database, since a refused save must leave the draft as it was.
        EXPECT_EQ(
            text_at(*team.load_document("INVOICE", "RE-1"), "meta.status"), allowed ? "FINAL" : "DRAFT");
    }
}

// Who has left the shared database may still have its path in the settings.
TEST_F(DocumentSave, NobodyNeedsARoleOnTheOwnDatabase)
{
    database::AuthContext auth;
    // A path without shared_mode and without a role: the path alone must not switch the check of
    // roles on.
    auth.shared_db_path = "/team/orvedo.db";
    repository_.set_auth_context(auth);
    auto snapshot = invoice("RE-1", "FINAL");
    EXPECT_EQ(repository_.save_document_snapshot(snapshot).status, "FINAL");
}

TEST_F(DocumentSave, AReadOnlyRepositoryWritesNothing)
{
    auto snapshot = invoice("RE-1");
    repository_.save_document_snapshot(snapshot);
    repository_.set_read_only(true);
    EXPECT_THROW(repository_.save_document_snapshot(snapshot), PermissionError);
    EXPECT_THROW(repository_.delete_document("INVOICE", "RE-1"), PermissionError);
    EXPECT_THROW(repository_.create_document_link({}), PermissionError);
    // The status keeps the latest refusal, which is that of the link and not of the save or the
    // deletion before it.
    EXPECT_THAT(text_at(repository_.get_backend_status().last_db_error, "reason"),
        HasSubstr("Dokumentenverknüpfung speichern"));
    EXPECT_TRUE(repository_.load_document("INVOICE", "RE-1"));
}

TEST_F(DocumentSave, AFailedWriteIsNoSaveAndLeavesARecoveryCopy)
{
    auto stored = invoice("RE-1");
    repository_.save_document_snapshot(stored);
    auto blocker = database::open_connection(repository_.db_path(), database::Access::write);
    // The trigger is set after the first save, so RE-1 exists and replacing it is what fails.
    blocker.exec(
        "CREATE TRIGGER full BEFORE UPDATE ON snapshots BEGIN SELECT RAISE(ABORT, 'disk full'); END");

    auto newer = invoice("RE-1");
    newer["buyer"]["name"] = "Neu";
    try {
        // The save must throw. A receipt here would let the user close the editor and lose the
        // change.
        repository_.save_document_snapshot(newer);
        FAIL() << "acknowledged a save that is not stored";
    } catch (const StorageError& error) {
        // The exception says where the unsaved version has gone, and that file has to hold the new
        // name, not the stored one.
        EXPECT_THAT(test::read_text(error.recovery_copy()), HasSubstr("Neu"));
    }
    EXPECT_EQ(text_at(*repository_.load_document("INVOICE", "RE-1"), "buyer.name"), "Müller & Söhne");

    blocker.exec("DROP TRIGGER full");
    EXPECT_EQ(repository_.save_document_snapshot(newer).saved_to, "DB");
}

TEST_F(DocumentSave, WhatWasSavedWithoutDatabaseEntersItLater)
{
    SalesBinding files_only;
    // Without the database the saves go to files alone, and the receipt says so with "JSON".
    files_only.use_db = false;
    SalesRepository offline(files_only);
    auto kept = invoice("RE-1");
    EXPECT_EQ(offline.save_document_snapshot(kept).saved_to, "JSON");
    auto offer = document("OFFER", "AN-1");
    offline.save_document_snapshot(offer);
    EXPECT_THAT(offline.list_offers_for_archive(), SizeIs(1));
    // Each fallback is logged under its operation, so that saves without a database leave a trace.
    const auto events = test::read_text(get_logs_root() / "safe_events.jsonl");
    for (const char* operation : {"json_save", "invoice_save", "offer_json_save"})
        EXPECT_THAT(events, HasSubstr(fmt::format("\"operation\": \"{}\"", operation)));
    // This one is saved and deleted while offline. It must not come back when the files are taken
    // over.
    auto deleted = invoice("RE-2");
    offline.save_document_snapshot(deleted);
    EXPECT_TRUE(offline.delete_document("INVOICE", "RE-2"));

    // Constructing it takes the waiting files into the database; the strict list proves that RE-1
    // is there and not just on disk.
    SalesRepository later;
    EXPECT_TRUE(later.load_document("OFFER", "AN-1"));
    EXPECT_THAT(later.list_invoices_for_archive_strict(), SizeIs(1));
}

TEST_F(DocumentSave, ADamagedDatabaseIsReplacedByFilesUntilItIsMended)
{
    const auto path = repository_.db_path();
    const auto aside = data_.scratch() / "good.db";
    // A good copy is set aside first, to play the mended database further down.
    database::copy_database(path, aside);
    test::write_text(path, "no database at all, but long enough to have a header");
    SalesRepository repository;
    EXPECT_FALSE(repository.use_db());
    auto snapshot = invoice("RE-1");
    EXPECT_EQ(repository.save_document_snapshot(snapshot).saved_to, "JSON");

    database::put_in_place(aside, path);
    // The same repository notices that the database works again and moves RE-1 into it without a
    // restart.
    EXPECT_TRUE(repository.check_backend_availability());
    EXPECT_THAT(repository.list_invoices_for_archive_strict(), SizeIs(1));
}

TEST_F(DocumentSave, AnOfflineChangeNeverReplacesAVersionItDoesNotKnow)
{
    SalesBinding files_only;
    files_only.use_db = false;
    SalesRepository offline(files_only);
    for (const std::string number : {"AN-1", "AN-2"}) {
        auto offer = document("OFFER", number);
        const auto version = repository_.save_document_snapshot(offer).snapshot_id;
        auto changed = document("OFFER", number);
        changed["buyer"]["name"] = "Unterwegs";
        // The offline save notes the version it started from. On takeover this tells a plain
        // successor from a change that crossed with another.
        offline.save_document_snapshot(changed, {"OFFER", version});
    }
    // AN-2 now has a newer version in the database than the one changed offline, while AN-1 has
    // not.
    auto newer = document("OFFER", "AN-2");
    newer["buyer"]["name"] = "Im Büro";
    repository_.save_document_snapshot(newer);

    const SalesRepository later;
    EXPECT_EQ(text_at(*later.load_document("OFFER", "AN-1"), "buyer.name"), "Unterwegs");
    EXPECT_EQ(text_at(*later.load_document("OFFER", "AN-2"), "buyer.name"), "Im Büro");
    // The losing version is reported and kept in a file, so the user can still fetch what he
    // wrote.
    const auto conflicts = later.get_backend_status().not_taken_over;
    ASSERT_THAT(conflicts, SizeIs(1));
    EXPECT_THAT(test::read_text(conflicts[0].kept_in), HasSubstr("Unterwegs"));
}

TEST_F(DocumentSave, AnOldDraftDoesNotTakeBackAStatus)
{
    auto offer = document("OFFER", "AN-1");
    const auto version = repository_.save_document_snapshot(offer).snapshot_id;
    auto sent = *repository_.load_document("OFFER", "AN-1");
    // The status is stored in three places that have to agree.
    sent["meta"]["status"] = sent["doc"]["status"] = sent["status"] = "SENT";
    // The last argument states that the change of status is intended.
    repository_.save_document_snapshot(sent, {"OFFER", version, true});
    auto draft = document("OFFER", "AN-1");
    EXPECT_THROW(repository_.save_document_snapshot(draft, {"OFFER", version}), SaveConflict);
    // Without a based_on no version is compared, yet a draft still cannot replace a sent offer.
    EXPECT_THROW(repository_.save_document_snapshot(draft), SaveConflict) << "nor does another draft";
}

TEST_F(DocumentSave, ALostDatabaseIsNoticedAndFilledFromItsCopies)
{
    EXPECT_THAT(find_newer_copies(repository_), IsEmpty());
    auto draft = invoice("RE-0");
    repository_.save_document_snapshot(draft);
    database::create_backup();
    repository_.delete_document("INVOICE", "RE-0");
    // The database is empty although a backup has content. The recorded deletion tells this apart
    // from a loss.
    EXPECT_EQ(find_backup_of_lost_database(repository_), "") << "he has emptied it himself";

    auto snapshot = invoice("RE-1", "FINAL");
    repository_.save_document_snapshot(snapshot);
    EXPECT_EQ(find_backup_of_lost_database(repository_), "");
    // The second backup is the one that has to be offered, as it holds RE-1.
    const auto backup = database::create_backup("later").backup_path;
    std::filesystem::remove(repository_.db_path());

    // The file is gone, so this repository starts with an empty database beside copies that know
    // more.
    SalesRepository later;
    EXPECT_EQ(find_backup_of_lost_database(later), backup);
    EXPECT_TRUE(may_have_newer_copies(later));
    // The result lists what could not be taken over; empty means that everything went in.
    EXPECT_THAT(take_over_copies(later, find_newer_copies(later)), IsEmpty());
    EXPECT_THAT(later.list_invoices_for_archive_strict(), SizeIs(1));
    EXPECT_THAT(find_newer_copies(later), IsEmpty());
}

TEST_F(DocumentSave, ARestoredBackupDoesNotSilentlyTakeBackWhatCameAfterIt)
{
    // Ids and times are set by hand, so that versions of the morning and the evening can be told
    // apart however fast the test runs.
    const auto save = [&](const std::string& number, const std::string& status, const std::string& time) {
        auto snapshot = invoice(number, status);
        snapshot["meta"]["snapshot_id"] = "version-of-" + number;
        snapshot["meta"]["status_updated_at"] = time;
        if (number == "KR-1")
            snapshot["invoice"].update(
                {{"invoice_variant", "CORRECTION_INVOICE"}, {"preceding_number", "RE-3"}});
        repository_.save_document_snapshot(snapshot);
    };
    for (const auto* number : {"RE-1", "RE-2", "KR-1"})
        save(number, "DRAFT", "2026-03-01T08:00:00");
    settle_copies(repository_); // the start of the day
    EXPECT_FALSE(may_have_newer_copies(repository_));
    const auto backup = database::create_backup().backup_path;
    // RE-2 and KR-1 are in the backup as drafts, and RE-3 is not in it at all, though KR-1
    // corrects it.
    for (const auto* number : {"RE-2", "RE-3", "KR-1"})
        save(number, "FINAL", "2026-03-01T17:00:00");
    const auto copies = DocumentFiles(repository_.db_path()).folder("INVOICE");
    // The folder's time is what hints at newer copies. Moving it on by nine hours stands for the
    // working day that the test does not wait for.
    std::filesystem::last_write_time(
        copies, std::filesystem::last_write_time(copies) + std::chrono::hours(9)); // so long has the day been

    ASSERT_TRUE(database::restore_db(backup).ok);
    SalesRepository later;
    // Settling must not take the restored state for the truth and overwrite the newer copies.
    settle_copies(later);
    EXPECT_TRUE(may_have_newer_copies(later));
    EXPECT_THAT(take_over_copies(later, find_newer_copies(later)), IsEmpty());
    EXPECT_EQ(text_at(*later.load_document("INVOICE", "RE-2"), "meta.status"), "FINAL");
    EXPECT_EQ(text_at(*later.load_document("INVOICE", "KR-1"), "meta.preceding_effect"), "REPLACES")
        << "as the customer has it, whatever came back before";
    // RE-1 from the backup, RE-2 and KR-1 in their final versions, and RE-3 from its copy alone.
    EXPECT_THAT(later.list_invoices_for_archive_strict(), SizeIs(4));
    std::filesystem::last_write_time(copies, std::filesystem::file_time_type::clock::now());
    // Binding accepts the present state of the copies as known, so the question does not come up
    // again.
    bind_to_copies(later);
    EXPECT_FALSE(may_have_newer_copies(later));
}

TEST_F(DocumentSave, TwoComputersHaveGivenOneNumberBeforeABackupReplacesTheDatabase)
{
    const DocumentFiles copies(repository_.db_path());
    const auto issued = [](const char* number, const char* status, const char* buyer, const char* time) {
        auto document = invoice(number, status);
        document["buyer"]["name"] = buyer;
        document["meta"]["updated_at"] = time;
        return document;
    };
    // Under RE-1 both sides have issued an invoice; under RE-2 the database has just a draft.
    // Writing the copy directly leaves the database with the other computer's version.
    for (const auto& [number, status] : {std::pair("RE-1", "FINAL"), {"RE-2", "DRAFT"}}) {
        auto of_the_other = issued(number, status, "Schulze", "2026-03-02");
        repository_.save_document_snapshot(of_the_other);
        copies.write("INVOICE", number, issued(number, "FINAL", "Müller", "2026-03-01"));
    }
    auto archived = issued("RE-3", "FINAL", "Müller", "2026-03-01");
    repository_.save_document_snapshot(archived);
    // Kept before the status changes: the copy is then an earlier state of the same invoice, not a
    // different one.
    const auto former = archived;
    set_status(archived, "ARCHIVED");
    repository_.save_document_snapshot(archived, {.changes_status = true});
    copies.write("INVOICE", "RE-3", former);

    const auto found = find_newer_copies(repository_);
    // RE-1 and RE-2 are found. RE-3 is not, since the database is further on than its copy.
    EXPECT_THAT(found, SizeIs(2));
    // An issued invoice is not replaced by another issued one, so RE-1 is refused by name. For
    // RE-2 the issued copy wins over the draft, which is kept aside.
    EXPECT_THAT(take_over_copies(repository_, found), ElementsAre(HasSubstr("RE-1")));
    EXPECT_EQ(text_at(*repository_.load_document("INVOICE", "RE-1"), "buyer.name"), "Schulze");
    EXPECT_EQ(text_at(*repository_.load_document("INVOICE", "RE-2"), "buyer.name"), "Müller");
    const auto kept = recovery_copies(repository_);
    ASSERT_THAT(kept, SizeIs(1)) << "the draft needs another number";
    EXPECT_EQ(text_at(kept[0].snapshot, "buyer.name"), "Schulze");

    auto paid = *repository_.load_document("INVOICE", "RE-1");
    set_status(paid, "ARCHIVED");
    repository_.save_document_snapshot(paid, {.changes_status = true});
    // A third invoice under the same number, while the database has moved its own on to ARCHIVED.
    copies.write("INVOICE", "RE-1", issued("RE-1", "FINAL", "Koch", "2026-03-01"));
    settle_copies(repository_); // the next start
    // The copy follows the database again, and Koch's invoice, which it held, has to survive
    // elsewhere.
    EXPECT_EQ(text_at(*copies.read("INVOICE", "RE-1"), "buyer.name"), "Schulze");
    std::vector<std::string> left;
    for (const auto& copy : find_newer_copies(repository_))
        left.push_back(text_at(copy, "buyer.name"));
    EXPECT_THAT(left, UnorderedElementsAre("Müller", "Koch")) << "nothing else knows their invoices";
}

// Neither in a team's new database nor on a new computer: only the audit trail goes along.
TEST_F(DocumentSave, WhatARestoreHasLeftOutKeepsItsNumberWithoutItsCopy)
{
    auto draft = invoice("RE-2");
    const auto version = repository_.save_document_snapshot(draft).snapshot_id;
    auto left_out = invoice("RE-2", "FINAL");
    set_path(left_out, "meta.doc_type", "INVOICE");
    // The restore left out two documents. RE-2 was issued and keeps its number blocked; RE-3 is a
    // draft and blocks nothing.
    note_left_out(repository_.db_path(), {left_out, invoice("RE-3")});

    int number = 1;
    // The generator starts with RE-2 and is asked again because that number is held, which leads
    // to RE-3.
    EXPECT_EQ(
        repository_.first_free_number("INVOICE", [&] { return fmt::format("RE-{}", ++number); }), "RE-3");
    EXPECT_THAT(repository_.ids_with_prefix("INVOICE", "RE"), testing::Contains("RE-2"));
    // The database has a draft under RE-2, but the holder of the number is the issued invoice that
    // was left out.
    EXPECT_EQ(document_status(*repository_.find_number_holder("INVOICE", "RE-2")), "FINAL");
    EXPECT_FALSE(repository_.document_exists("OFFER", "RE-2"));
    // The version is current, and still the draft must not be saved under a number that a customer
    // has on an invoice.
    EXPECT_THROW(repository_.save_document_snapshot(draft, {"INVOICE", version}), SaveConflict);

    // Once the invoice itself is in the database the block has to end, or its own next change of
    // status would be refused.
    EXPECT_THAT(take_over_copies(repository_, {left_out}), IsEmpty()) << "it has turned up";
    auto stored = *repository_.load_document("INVOICE", "RE-2");
    set_status(stored, "ARCHIVED");
    EXPECT_NO_THROW(
        repository_.save_document_snapshot(stored, {"INVOICE", text_at(stored, "meta.snapshot_id"), true}));
}

TEST_F(DocumentSave, ASharedDatabaseIsNeverReplacedByFilesOfThisWorkstation)
{
    auto local = invoice("RE-1");
    repository_.save_document_snapshot(local);
    SalesBinding binding;
    binding.db_path = data_.scratch() / "team.db";
    binding.shared_mode = true;
    binding.auth = database::AuthContext{.user_id = "1", .role = "editor"};
    // Making the file would give this user an empty database of his own while the team works in
    // another.
    EXPECT_FALSE(SalesRepository(binding).use_db()) << "a missing file is not made anew";
    EXPECT_FALSE(std::filesystem::exists(binding.db_path));
    database::create_shared_database(binding.db_path);
    SalesRepository team(binding);
    // Local copies must not show through here: RE-1 belongs to this workstation and not to the
    // team.
    EXPECT_FALSE(team.load_document("INVOICE", "RE-1"));
    EXPECT_THAT(team.list_invoices_for_archive(), IsEmpty());

    binding.use_db = false;
    SalesRepository unreachable(binding);
    // For a team there is no fallback to files, because colleagues would never see what was saved
    // there.
    EXPECT_THROW(unreachable.save_document_snapshot(local), StorageError);
}

// Only invoices that were issued here: what colleagues have done since is their business.
TEST_F(DocumentSave, ATeamDatabaseFromABackupLacksWhatWasIssuedHere)
{
    SalesBinding binding;
    binding.db_path = data_.scratch() / "team.db";
    binding.shared_mode = true;
    binding.auth = database::AuthContext{.user_id = "1", .role = "admin"};
    database::create_shared_database(binding.db_path);
    SalesRepository team(binding);
    const auto save = [&](const char* number, const char* status) {
        auto snapshot = invoice(number, status);
        team.save_document_snapshot(snapshot);
    };
    // Writes past the repository, as a colleague's machine does, so that this workstation does not
    // learn of it.
    const auto at_colleague = [&](const std::string& sql) {
        auto db = database::open_connection(binding.db_path, database::Access::write_shared);
        db.exec(sql);
    };
    const auto lost = [&] {
        std::vector<std::string> numbers;
        for (const Json& copy : find_lost_invoices(team))
            numbers.push_back(text_at(copy, "doc.document_number"));
        return numbers;
    };
    save("RE-1", "FINAL");
    // Sets the state from which losses are counted from now on.
    accept_team_database(team); // the login
    save("RE-2", "DRAFT");
    save("RE-3", "FINAL");
    // A deleted draft is no loss, and neither is an invoice that went from FINAL to SENT; both are
    // the ordinary work of others.
    at_colleague("DELETE FROM snapshots WHERE doc_id = 'RE-2'");
    at_colleague("UPDATE snapshots SET status = 'SENT',"
                 " payload_json = json_set(payload_json, '$.meta.status', 'SENT') WHERE doc_id = 'RE-3'");
    EXPECT_THAT(lost(), IsEmpty());

    const auto backup = data_.scratch() / "backup.db";
    std::filesystem::copy_file(binding.db_path, backup);
    save("RE-4", "FINAL");
    save("RE-5", "FINAL");
    // The backup was taken before RE-4 and RE-5 were issued, so putting it back loses just these
    // two.
    std::filesystem::copy_file(backup, binding.db_path, std::filesystem::copy_options::overwrite_existing);
    EXPECT_THAT(lost(), ElementsAre("RE-4", "RE-5")) << "of the same day";
    note_left_out(binding.db_path, find_lost_invoices(team));
    EXPECT_THAT(lost(), IsEmpty()) << "the user has left it so";

    save("RE-4", "FINAL");
    accept_team_database(team);
    // The same backup once more, so both are missing again.
    std::filesystem::copy_file(backup, binding.db_path, std::filesystem::copy_options::overwrite_existing);
    // Someone has used the number RE-4 for another invoice meanwhile. Finding the number in the
    // database is therefore not enough; the content has to match.
    at_colleague("INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, payload_json) VALUES"
                 " ('x', 'INVOICE', 'RE-4', 'FINAL', '{\"meta\": {\"status\": \"FINAL\"}}')");
    EXPECT_THAT(lost(), ElementsAre("RE-4", "RE-5"));
    // RE-5 goes back in. RE-4 is refused, as it would overwrite the other invoice, and counts as
    // dealt with from then on.
    EXPECT_THAT(take_over_copies(team, find_lost_invoices(team)),
        ElementsAre(HasSubstr("RE-4: In der Datenbank steht unter dieser Nummer eine andere Rechnung.")));
    EXPECT_THAT(lost(), IsEmpty()) << "it is not asked about again";
    std::filesystem::remove(binding.db_path);
    // A database made from scratch has never held these invoices, so nothing can be missing from
    // it.
    database::create_shared_database(binding.db_path);
    EXPECT_THAT(lost(), IsEmpty()) << "a new one";
}

TEST_F(DocumentSave, WhoHasLostTheRightToWriteStoresNothing)
{
    SalesBinding binding;
    binding.db_path = data_.scratch() / "team.db";
    binding.shared_mode = true;
    binding.auth = database::AuthContext{.user_id = "1", .role = "editor"};
    database::create_shared_database(binding.db_path);
    SalesRepository team(binding);
    auto snapshot = invoice("RE-1");
    bool allowed = false;
    // The permit is asked with the path of the database at the time of the save. It holds
    // references to local variables, which is why it is taken out again at the end of the test.
    database::set_write_permit([&](const std::filesystem::path& path) {
        EXPECT_EQ(path, binding.db_path);
        return allowed;
    });
    // The lock file tells who is writing now, and the refusal passes that name and machine on to
    // the user.
    test::write_text(
        binding.db_path.string() + ".lock", R"({"actor": {"os_user": "jonas", "host": "buero-2"}})");
    try {
        team.save_document_snapshot(snapshot);
        FAIL() << "stored without the right to write";
    } catch (const PermissionError& refusal) {
        EXPECT_THAT(refusal.what(), HasSubstr("jonas an buero-2 hat das Schreibrecht übernommen"));
    }
    EXPECT_FALSE(team.load_document("INVOICE", "RE-1"));
    // The same repository can write again as soon as the permit says so; the refusal is not
    // remembered.
    allowed = true;
    team.save_document_snapshot(snapshot);
    EXPECT_TRUE(team.load_document("INVOICE", "RE-1"));
    database::set_write_permit({});
}

TEST_F(DocumentSave, ADeletedDocumentStaysDeletedUntilItsNumberIsUsedAgain)
{
    auto offer = document("OFFER", "AN-1");
    repository_.save_document_snapshot(offer);
    EXPECT_TRUE(repository_.delete_offer("AN-1"));
    // The second call finds nothing to delete and says so instead of throwing.
    EXPECT_FALSE(repository_.delete_offer("AN-1"));
    EXPECT_FALSE(repository_.get_offer("AN-1"));
    EXPECT_THAT(repository_.list_offers(), IsEmpty());

    offer["buyer"]["name"] = "Wieder da";
    // Saving under the number lifts the deletion, and the list shows the new name and not the
    // deleted entry.
    repository_.save_document_snapshot(offer);
    ASSERT_THAT(repository_.list_offers(), SizeIs(1));
    EXPECT_EQ(repository_.list_offers().front().customer_name, "Wieder da");
}

TEST_F(DocumentSave, FindsAnOfferWhereOlderVersionsKeptIt)
{
    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    // The row is in the snapshots table alone, so the offer has to be found without an entry in
    // the table of offers.
    db.exec("INSERT INTO snapshots (snapshot_id, doc_type, doc_id, payload_json)"
            " VALUES ('s', 'OFFER', 'AN-1', '{\"doc_id\": \"AN-1\"}')");
    EXPECT_TRUE(repository_.get_offer("AN-1"));
    // The type is part of the lookup: the same number does not make it an order confirmation.
    EXPECT_FALSE(repository_.get_oc("AN-1"));
}

// Two windows write at once: the last save of each stays whole, none is lost half-way.
TEST_F(DocumentSave, ManyWritersLoseNothing)
{
    std::vector<std::thread> windows;
    for (int window = 0; window < 4; ++window)
        windows.emplace_back([window] {
            // Each thread opens a repository of its own, as separate windows would; the threads
            // meet only in the database.
            SalesRepository repository;
            for (int number = 0; number < 20; ++number) {
                auto snapshot = invoice(fmt::format("RE-{}-{}", window, number));
                repository.save_document_snapshot(snapshot);
            }
        });
    for (auto& window : windows)
        window.join();
    // 4 windows times 20 documents make 80, and each save has to leave exactly one audit row.
    EXPECT_THAT(repository_.list_invoices_for_archive_strict(), SizeIs(80));
    EXPECT_THAT(audit_rows(), SizeIs(80));
}

// As the editor does it: every save builds the whole document anew.
TEST_F(DocumentSave, AnInvoiceSavedAgainWithoutChangesKeepsItsPdf)
{
    EditorForm form;
    form.doc_number = "RE-1";
    form.status = "FINAL";
    form.positions.emplace_back().description = "Montage";
    const PartyForms parties;
    // The source reads the form when a snapshot is built, so later changes to the form reach the
    // next save.
    const FormSource source(form, parties, [] { return Json::object(); });
    SnapshotService builder(source);
    const auto save = [&] {
        auto build = builder.build_snapshot_from_ui("INVOICE");
        return repository_.save_document_snapshot(build.snapshot).snapshot_id;
    };
    const auto pdf = data_.scratch() / "x.pdf";
    test::write_text(pdf, "%PDF");
    const auto first = save();
    ASSERT_TRUE(register_artifact(first, KIND_PDF, "INVOICE", pdf).ok);
    const auto second = save();
    EXPECT_NE(first, second);
    // The second save has a new id but the same content, so the PDF registered for the first is
    // found under it too.
    EXPECT_TRUE(get_artifact(second, KIND_PDF));
    // With another quantity the PDF would show wrong figures and must not follow.
    form.positions[0].quantity = 7;
    EXPECT_FALSE(get_artifact(save(), KIND_PDF));
}

TEST_F(DocumentSave, FilesFollowOnlyAnUnchangedDocument)
{
    auto snapshot = invoice("RE-1", "FINAL");
    const auto first = repository_.save_document_snapshot(snapshot).snapshot_id;
    const auto pdf = data_.scratch() / "x.pdf";
    test::write_text(pdf, "%PDF");
    ASSERT_TRUE(register_artifact(first, KIND_PDF, "INVOICE", pdf).ok);

    // Just the id and the time differ here, and neither is part of what the PDF shows.
    snapshot["meta"]["snapshot_id"] = "same";
    snapshot["meta"]["updated_at"] = "2026-04-01T08:00:00";
    repository_.save_document_snapshot(snapshot);
    EXPECT_TRUE(get_artifact("same", KIND_PDF));

    snapshot["meta"]["snapshot_id"] = "changed";
    snapshot["lines"][0]["quantity"] = 3;
    repository_.save_document_snapshot(snapshot);
    EXPECT_FALSE(get_artifact("changed", KIND_PDF));
}

TEST_F(RepositoryTest, ALinkLivesAsLongAsBothSayTheyBelongTogether)
{
    auto offer = document("OFFER", "AN-1"), order = document("OC", "AB-1");
    repository_.save_document_snapshot(offer);
    const Json origin = {{"origin", "workflow"}, {"auto_link_enabled", true}, {"source_doc_type", "OFFER"},
        {"source_doc_id", "AN-1"}};
    // Saves the order with the given origin and returns how many links it has afterwards, as
    // saving is what brings the links up to date.
    const auto links_after_saving = [&](const Json& context) {
        order["meta"]["workflow_link_context"] = context;
        repository_.save_document_snapshot(order);
        return repository_.list_document_links("OC", "AB-1").size();
    };
    EXPECT_EQ(links_after_saving(origin), 1U);
    EXPECT_EQ(links_after_saving(nullptr), 0U) << "it is another customer's now";
    EXPECT_EQ(links_after_saving(origin), 1U);
    ASSERT_TRUE(repository_.delete_document("OFFER", "AN-1"));
    // The order still names the offer, but a link to a deleted document must not appear.
    EXPECT_EQ(links_after_saving(origin), 0U);

    repository_.save_document_snapshot(offer);
    EXPECT_EQ(links_after_saving(origin), 1U);
    // The user links the same pair by hand. It stays one link, but it no longer depends on what
    // the order says about its origin.
    repository_.create_document_link({"OFFER", "AN-1", "OC", "AB-1", "", "", "", "manual"});
    EXPECT_EQ(links_after_saving(origin), 1U);
    EXPECT_EQ(links_after_saving(nullptr), 1U) << "the user's own";
}

}
}
