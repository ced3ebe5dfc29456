/*
 * Follows a checkout through its normal life: the team database is filled, a working copy is
 * taken, both sides are changed, and the commit has to bring them together. Team::there plays the
 * colleagues and Team::here the program on this workstation, so the order of these calls around
 * acquire decides who has changed what and when. The checks cover rows, files, renumbered ids and
 * tables whose columns differ. Afterwards value_there reads the team database, and value_here
 * shows what the commit has done to the working copy.
 */
#include "team.h"

#include "database/audit.h"
#include "database/store.h"
#include "foundation/hash.h"
#include "foundation/settings/binding_context.h"
#include "parties/companies.h"
#include "parties/customers.h"

#include <thread>

namespace orvedo::team_checkout {

namespace {

// Both helpers insist on the clean phase. A test therefore starts with a copy that has nothing
// waiting, and a commit that leaves something behind fails at once.
struct RoundTrip : testing::Test {
    Team team;
    TeamCheckoutRuntimeService checkout{team};

    void acquire()
    {
        const auto result = checkout.acquire_checkout();
        ASSERT_TRUE(result.ok) << result.error;
        ASSERT_EQ(phase_of(result), CheckoutPhase::checkout_active_clean) << result.summary.state_reason;
    }
    void commit()
    {
        const auto result = checkout.commit_pending();
        ASSERT_TRUE(result.ok) << result.error;
        // Being ok is not enough: a commit with nothing to do has a code of its own, and so has
        // one whose files are still pending.
        ASSERT_EQ(result.code, CheckoutCode::success);
        ASSERT_EQ(phase_of(result), CheckoutPhase::checkout_active_clean) << result.summary.state_reason;
    }
};

}

TEST_F(RoundTrip, CarriesEveryKindOfChangeHome)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    // This document exists only to be deleted in the working copy, since a deletion has to travel
    // as well.
    team.there(SAVE_DOCUMENT, {"v2", "RE-2", "DRAFT", "{}"});
    team.there(ADD_CUSTOMER, {"K-1", "Alt"});
    team.there("INSERT INTO users (username, role, password_hash, created_utc, updated_utc)"
               " VALUES ('anna', 'admin', 'x', '', '')");
    acquire();

    // No record of these enters the journal by itself.
    database::SQLiteStore store(team.working_db());
    store.set_setting("greeting", "Moin");
    team.here("UPDATE customers SET name = 'Neu' WHERE customer_number = 'K-1'");
    // Saving RE-1 again hits the row that is already there and gives it the new snapshot id v1b.
    // No second row appears.
    team.here(SAVE_DOCUMENT, {"v1b", "RE-1", "SENT", "{\"a\":1}"});
    team.here("DELETE FROM snapshots WHERE doc_id = 'RE-2'");
    team.here("INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount) VALUES ('f', "
              "'2026-01-02', 12.5)");
    // The booking above is the first one in the working copy, hence the 1.
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'INVOICE', 'RE-1', 12.5)");
    team.here("INSERT INTO incoming_documents (id, source_type, doc_kind, created_at, updated_at)"
              " VALUES ('in-1', 'PDF', 'INVOICE', '', '')");
    // Takes over the columns of suppliers but no rows. The team database has no such table at this
    // point, so the commit has to create it before it can fill it.
    team.here("CREATE TABLE deleted_suppliers AS SELECT * FROM suppliers WHERE 0");
    team.here("INSERT INTO deleted_suppliers (name) VALUES ('Alte Firma')");
    ASSERT_TRUE(
        database::append_audit_event(team.working_db(), {.action = "invoice_sent", .entity_id = "RE-1"}));
    // Meanwhile others log in.
    team.there("UPDATE users SET password_hash = 'y'");
    team.there("INSERT INTO audit_events (ts_utc, action, entity_id, host, os_user) VALUES ('', 'login', "
               "'1', '', '')");

    // Nothing has been committed yet, so giving the lock back would strand the changes. The
    // refusal leaves the checkout dirty and ready to commit.
    const auto refused = checkout.release_checkout();
    EXPECT_EQ(refused.code, CheckoutCode::dirty_open);
    EXPECT_EQ(phase_of(refused), CheckoutPhase::checkout_active_dirty);
    EXPECT_TRUE(refused.capabilities.can_commit);
    commit();

    // Read from the team database after the commit. Of the two audit events, login is the greater
    // word and invoice_sent the smaller, so max and min joined prove that both are there.
    const std::pair<const char*, Json> expected[] = {
        {"SELECT value FROM settings WHERE key = 'greeting'", "Moin"},
        {"SELECT name FROM customers WHERE customer_number = 'K-1'", "Neu"},
        {"SELECT status || snapshot_id FROM snapshots WHERE doc_id = 'RE-1'", "SENTv1b"},
        {"SELECT count(*) FROM snapshots", 1},
        {"SELECT t.amount FROM bank_tx_links l JOIN bank_transactions t ON t.id = l.bank_transaction_id",
            12.5},
        {"SELECT count(*) FROM incoming_documents", 1},
        {"SELECT name FROM deleted_suppliers", "Alte Firma"},
        {"SELECT max(action) || min(action) FROM audit_events", "logininvoice_sent"},
        {"SELECT password_hash FROM users", "y"},
    };
    for (const auto& [sql, value] : expected)
        EXPECT_EQ(team.value_there(sql), value) << sql;

    // A second commit finds nothing, and the audit log still has its two events, so nothing was
    // sent twice.
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::nothing_to_commit);
    EXPECT_EQ(team.value_there("SELECT count(*) FROM audit_events"), 2);
    const auto released = checkout.release_checkout();
    EXPECT_TRUE(released.ok) << released.error;
    EXPECT_EQ(phase_of(released), CheckoutPhase::ready_for_checkout);
    EXPECT_FALSE(std::filesystem::exists(team.db_path.string() + ".checkout_lock"));
}

// Three ways for a file to be known: a row in artifacts, a row in document_attachments, and an
// entry made in the journal by hand.
TEST_F(RoundTrip, CarriesFilesBothWays)
{
    const auto share = team.db_path.parent_path();
    const auto old_sha = sha256_hex("alt");
    test::write_text(share / "artifacts/v1/pdf/INVOICE.pdf", "alt");
    constexpr const char* ADD_ARTIFACT
        = "INSERT OR REPLACE INTO artifacts (id, snapshot_id, kind, rel_path, created_at, sha256)"
          " VALUES (?, 'v1', 'PDF', 'v1/pdf/INVOICE.pdf', '', ?)";
    // The acquire finds the file through this row and brings it into the working copy.
    team.there(ADD_ARTIFACT, {"a1", old_sha});
    acquire();
    const auto root = team.working_db().parent_path();
    EXPECT_EQ(test::read_text(root / "artifacts/v1/pdf/INVOICE.pdf"), "alt");

    // The new contents go to the same path as the old ones. Only the hash in the new row tells
    // that the file on the share is out of date.
    test::write_text(root / "artifacts/v1/pdf/INVOICE.pdf", "neu");
    team.here(ADD_ARTIFACT, {"a2", sha256_hex("neu")});
    test::write_text(root / "document_attachments/invoice/RE-1/plan.pdf", "Plan");
    team.here(
        "INSERT INTO document_attachments (attachment_id, owner_doc_type, owner_doc_id, original_filename,"
        " rel_path) VALUES ('d1', 'INVOICE', 'RE-1', 'plan.pdf', 'invoice/RE-1/plan.pdf')");
    // Resolved after the acquire, because the journal entry below needs the checkout id from the
    // state. The file it names does not exist yet.
    const auto context = team.context();
    ASSERT_TRUE(context.journal()
                    .journal_files(text_at(context.state, "checkout_id"),
                        {{.domain = "attachments",
                            .kind = "attachment",
                            .logical_id = "x",
                            .local_rel_path = "INVOICE/RE-1/scan.pdf"}})
                    .ok());

    // One file is missing: the rest arrives, and the second attempt lets it go.
    const auto partial = checkout.commit_pending();
    EXPECT_EQ(partial.code, CheckoutCode::data_committed_files_pending);
    EXPECT_TRUE(partial.is_partial);
    // The rows and the two files at hand are home, so this is neither clean nor an ordinary dirty
    // checkout: only a file still waits.
    EXPECT_EQ(phase_of(partial), CheckoutPhase::commit_partial_pending);
    EXPECT_EQ(test::read_text(share / "artifacts/v1/pdf/INVOICE.pdf"), "neu");
    EXPECT_EQ(test::read_text(share / "document_attachments/invoice/RE-1/plan.pdf"), "Plan");
    // Now the file that the journal names is there, and the retry can carry it. It reports
    // files_committed, as the data had arrived with the first attempt.
    test::write_text(root / "attachments/INVOICE/RE-1/scan.pdf", "Scan");
    const auto retried = checkout.retry_last_commit();
    EXPECT_EQ(retried.code, CheckoutCode::files_committed) << retried.error;
    EXPECT_EQ(phase_of(retried), CheckoutPhase::checkout_active_clean);
    EXPECT_EQ(test::read_text(share / "attachments/INVOICE/RE-1/scan.pdf"), "Scan");
}

// Nothing but the document names them.
TEST_F(RoundTrip, CarriesWhatWasAttachedInTheEditor)
{
    // Each payload names a file below the attachments folder and next to it an absolute path
    // outside. The second must not keep the acquire or the commit from succeeding.
    const auto naming = [](const char* file) {
        return Json{{"attachments", {{"items", {{{"rel_path", file}}, {{"rel_path", "/etc/hostname"}}}}}}}
            .dump();
    };
    const auto picture = std::filesystem::path("doc_assets") / "RE-3" / "Plan.png";
    test::write_text(team.db_path.parent_path() / picture, "Bild");
    // The stored path is an absolute one from a Windows machine. What counts is the part from
    // doc_assets on: doc_assets/RE-3/Plan.png is found beside the team database and copied to the
    // same place in the workspace.
    team.there(SAVE_DOCUMENT,
        {"v3", "RE-3", "DRAFT", R"({"excel_spec": {"path": "C:\\Anna\\doc_assets\\RE-3\\Plan.png"}})"});
    const auto share = team.db_path.parent_path() / "document_attachments" / "editor";
    test::write_text(share / "1" / "plan.pdf", "Plan");
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", naming("editor/1/plan.pdf")});
    acquire();
    const auto here = team.working_db().parent_path() / "document_attachments" / "editor";
    EXPECT_EQ(test::read_text(here / "1" / "plan.pdf"), "Plan");
    EXPECT_EQ(test::read_text(team.working_db().parent_path() / picture), "Bild");

    const auto logo = std::filesystem::path("assets") / "logos" / "Nord.png";
    test::write_text(team.working_db().parent_path() / logo, "Logo");
    // The row of the supplier is the only thing that mentions the logo, so the commit has to
    // follow logo_path to find the file.
    team.here("INSERT INTO suppliers (name, logo_path) VALUES ('Nord', 'assets/logos/Nord.png')");
    test::write_text(here / "2" / "scan.pdf", "Scan");
    team.here(SAVE_DOCUMENT, {"v2", "RE-2", "DRAFT", naming("editor/2/scan.pdf")});
    commit();
    EXPECT_EQ(test::read_text(share / "2" / "scan.pdf"), "Scan");
    EXPECT_EQ(test::read_text(team.db_path.parent_path() / logo), "Logo");
}

// Everything after acquire happens on both sides from the same starting point. K-1 changes in
// different columns, and the new rows on each side get the same numbers.
TEST_F(RoundTrip, JoinsWithWhatOthersHaveChangedMeanwhile)
{
    team.there("INSERT INTO customers (customer_number, name, phone) VALUES ('K-1', 'Alt', '1')");
    acquire();
    team.there("UPDATE customers SET phone = '2' WHERE customer_number = 'K-1'");
    team.there(ADD_CUSTOMER, {"K-2", "von dort"});
    team.there("INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount) VALUES ('dort', "
               "'2026-01-02', 1)");
    team.here("UPDATE customers SET name = 'Neu' WHERE customer_number = 'K-1'");
    team.here(ADD_CUSTOMER, {"K-3", "von hier"}); // with the number that the other one has got there
    team.here("INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount) VALUES ('hier', "
              "'2026-01-02', 2)");
    // The 1 means the booking hier, which has that number only in the working copy. On the share 1
    // is already the booking dort.
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'INVOICE', 'RE-1', 2)");
    // Here the number of the booking stands in the middle of a text, where no foreign key would
    // lead to it.
    team.here("INSERT INTO incoming_documents (id, source_type, doc_kind, note, created_at, updated_at)"
              " VALUES ('in-1', 'PDF', 'OTHER', 'Upload: a.pdf (Bank-TX 1)', '', '')");
    commit();

    // The name comes from here and the phone from there, so the merge works by column: Neu and 2
    // instead of one whole row over the other.
    EXPECT_EQ(team.value_there("SELECT name || phone FROM customers WHERE customer_number = 'K-1'"), "Neu2");
    EXPECT_EQ(team.value_there("SELECT group_concat(name) FROM customers WHERE id > 1"), "von dort,von hier");
    // The booking hier has become number 2 on the share, and its link went from 1 to 2 with it.
    // Had the link kept its 1, the join would give dort.
    EXPECT_EQ(team.value_there("SELECT tx_fingerprint FROM bank_tx_links l JOIN bank_transactions t"
                               " ON t.id = l.bank_transaction_id"),
        "hier");
    EXPECT_EQ(team.value_there("SELECT note FROM incoming_documents"), "Upload: a.pdf (Bank-TX 2)");
    // The working copy has taken over the numbers of the team database.
    EXPECT_EQ(team.value_here("SELECT group_concat(name) FROM customers WHERE id > 1"), "von dort,von hier");
}

// A table that an older version has made gets its newer columns with the first profile that is deleted here.
TEST_F(RoundTrip, CarriesRowsOfATableThatHasGrown)
{
    // This table has only two columns, but suppliers has a city too.
    team.there("CREATE TABLE deleted_suppliers (id INT, name TEXT)");
    team.there("INSERT INTO deleted_suppliers VALUES (1, 'Alte Firma')");
    team.there("INSERT INTO suppliers (id, name, city) VALUES (7, 'Muster GmbH', 'Ulm')");
    acquire();
    const database::SQLiteStore store(team.working_db());
    // Deleting moves the profile into deleted_suppliers, which gains the missing columns in the
    // working copy first. The commit has to add them on the share as well before the row fits.
    parties::Companies(store).delete_company({.name = "Muster GmbH"});
    commit();
    EXPECT_EQ(team.value_there("SELECT city FROM deleted_suppliers WHERE id = 7"), "Ulm");
    EXPECT_EQ(team.value_there("SELECT count(*) FROM deleted_suppliers"), 2);
    EXPECT_EQ(team.value_there("SELECT count(*) FROM suppliers"), 0);
}

TEST_F(RoundTrip, ARenamedCompanyStaysOne)
{
    team.there("INSERT INTO suppliers (name) VALUES ('Nord GmbH')");
    acquire();
    const database::SQLiteStore store(team.working_db());
    const parties::Companies companies(store);
    // Dereferenced without a check, which holds because the one supplier was entered above.
    auto company = *companies.get_company();
    company.name = "Nord AG";
    // The second argument is the name under which the company is stored so far. It lets the old
    // row be renamed and the old name be kept in former_names.
    parties::Companies(store).upsert_company(company, "Nord GmbH");
    team.there("UPDATE suppliers SET phone = '1'"); // a colleague
    commit();
    // One company gives one group: new name, former name and the phone entered there under the old
    // name. Had the rename travelled as a new row beside the old one, a comma would separate two.
    EXPECT_EQ(team.value_there("SELECT group_concat(name || former_names || phone) FROM suppliers"),
        "Nord AGNord GmbH1");
}

// Both sides have entered her new name, one with a slip.
TEST_F(RoundTrip, ACustomerWhoHasMarriedIsNoConflict)
{
    team.there(ADD_CUSTOMER, {"K-1", "Anna Lang"});
    acquire();
    const database::SQLiteStore store(team.working_db());
    // Two saves in a row, so the working copy first records the original name and then the slip as
    // former names.
    for (const char* name : {"Anna Mejer", "Anna Meier"})
        parties::Customers(store).upsert_customer({.customer_number = "K-1", .name = name});
    team.there("UPDATE customers SET name = 'Anna Meier', former_names = 'Anna Lang'");
    commit();
    // Both sides end with the same current name. The list from here has one entry more than the
    // one from there, and the result keeps both entries, each once.
    EXPECT_EQ(team.value_there("SELECT former_names FROM customers"), "Anna Lang\nAnna Mejer");
}

// Both have fetched the same statement from the bank.
TEST_F(RoundTrip, KnowsABookingThatOthersHaveImportedAsWell)
{
    team.there("INSERT INTO bank_profiles (profile_name) VALUES ('Standard')");
    acquire();
    // The hash h and the fingerprint f are fixed while file name and time vary. Two calls
    // therefore describe one statement that was saved under different names.
    const auto import = [](const char* file, const char* time) {
        return std::vector<std::pair<const char*, database::Values>>{
            {"INSERT INTO bank_import_runs (file_name, file_hash_sha256, import_time) VALUES (?, 'h', ?)",
                {file, time}},
            {"INSERT INTO bank_transactions (bank_profile_id, bank_import_run_id, tx_fingerprint, "
             "booking_date,"
             " amount) VALUES (1, (SELECT max(id) FROM bank_import_runs), 'f', '2026-01-02', 12.5)",
                {}},
        };
    };
    // Another run, present only there, shifts the numbers: the run with hash h becomes 2 on the
    // share but is 1 in the working copy. Equal ids thus cannot be what makes the two match.
    team.there("INSERT INTO bank_import_runs (file_name, file_hash_sha256) VALUES ('alt.csv', 'alt')");
    for (const auto& [sql, values] : import("januar.csv", "2026-02-01 08:00:00"))
        team.there(sql, values);
    for (const auto& [sql, values] : import("umsatz.csv", "2026-02-01 09:00:00"))
        team.here(sql, values);
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'INVOICE', 'RE-1', 12.5)");
    commit();
    EXPECT_EQ(team.value_there("SELECT count(*) FROM bank_transactions"), 1);
    // These are the runs alt and h. The run from here was recognised by its hash and did not
    // become a third one.
    EXPECT_EQ(team.value_there("SELECT count(*) FROM bank_import_runs"), 2);
    // The link was made to the booking imported here and must now hang on the single one that is
    // left.
    EXPECT_EQ(team.value_there("SELECT t.tx_fingerprint FROM bank_tx_links l JOIN bank_transactions t"
                               " ON t.id = l.bank_transaction_id"),
        "f");
}

TEST_F(RoundTrip, ChangesRowsOfATableWithoutKey)
{
    team.there("DROP TABLE customers");
    // The layout of an old table: no id, and the number is called customer_id. Rows in it can only
    // be told apart by their contents.
    team.there("CREATE TABLE customers (customer_id TEXT, name TEXT)");
    team.there("INSERT INTO customers VALUES ('K-1', 'Alt'), ('K-2', 'Berta')");
    acquire();
    std::this_thread::sleep_for(std::chrono::seconds(1)); // the older rows get the time as their own
    const database::SQLiteStore store(team.working_db());
    parties::Customers customers(store);
    // The customer is given by customer_number and yet has to meet the old row K-1, whose number
    // stands in customer_id.
    customers.upsert_customer({.customer_number = "K-1", .name = "Anna"});
    customers.upsert_customer({.customer_number = "K-3", .name = "Clara"});
    commit();
    // The team table now has an id that it lacked before. Berta, whom nobody touched, has got one
    // too, and K-1 was changed in place, so there are three rows and not four.
    EXPECT_EQ(
        team.value_there("SELECT group_concat(name || id) FROM (SELECT * FROM customers ORDER BY name)"),
        "Anna1,Berta2,Clara3");
}

}
