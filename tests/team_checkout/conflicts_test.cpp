/*
 * Plays out checkouts in which the firm's database and the working copy are changed apart and then
 * brought together. The tests share one pattern: team.there() prepares the firm's data, acquire()
 * takes the copy, there() and here() change both sides, and commit_pending() merges them. Real
 * contradictions come back as commit_conflict and wait for settle_conflicts(); others are solved
 * by a new number or by keeping a row, and reported in the notes. Files lie beside each database,
 * under the share and under local(), and are checked by content.
 */
#include "team.h"

#include "foundation/hash.h"

// Both sides have touched the same, or files that no row tells of.
namespace orvedo::team_checkout {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// The order of the members matters: checkout and share are both initialised from team.
struct Conflicts : testing::Test {
    Team team;
    TeamCheckoutRuntimeService checkout{team};
    const std::filesystem::path share = team.db_path.parent_path();

    void acquire()
    {
        // ASSERT leaves only this function, so a test runs on after a failed checkout, with the
        // failure recorded.
        const auto result = checkout.acquire_checkout();
        ASSERT_TRUE(result.ok) << result.error;
    }
    std::filesystem::path local() const { return team.working_db().parent_path(); }
};

}

TEST_F(Conflicts, WaitForTheUserWhileEverythingElseGoesHome)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    team.there("INSERT INTO settings VALUES ('due_days', '10')");
    // What was written before this is the common base; later changes on either side count as
    // differences from it.
    acquire();
    // Two contradictions to the base follow, RE-1 and due_days (10 became 14 there and 30 here),
    // and between them changes that do not clash: one customer on each side and an attachment
    // here.
    team.there(SAVE_DOCUMENT, {"dort", "RE-1", "DRAFT", R"({"texts": "dort"})"});
    team.there(ADD_CUSTOMER, {"K-1", "von dort"});
    team.there("UPDATE settings SET value = '14'");
    team.here(SAVE_DOCUMENT, {"hier", "RE-1", "DRAFT", R"({"texts": "hier"})"});
    team.here(ADD_CUSTOMER, {"K-2", "von hier"});
    team.here("UPDATE settings SET value = '30'");
    team.here("INSERT INTO document_attachments (attachment_id, owner_doc_type, owner_doc_id,"
              " original_filename, rel_path) VALUES ('a', 'INVOICE', 'RE-1', 'plan.pdf', 'plan.pdf')");
    test::write_text(local() / "document_attachments" / "plan.pdf", "Plan");

    const auto partly = checkout.commit_pending();
    EXPECT_EQ(partly.code, CheckoutCode::commit_conflict);
    EXPECT_THAT(partly.conflicts, ElementsAre("Einstellung due_days", "Rechnung RE-1"));
    // The customers are merged in both databases although the commit as a whole reports a
    // conflict; the two contradicting entries keep their own value on each side.
    EXPECT_EQ(team.value_there("SELECT group_concat(name) FROM customers"), "von dort,von hier");
    EXPECT_EQ(team.value_there("SELECT snapshot_id FROM snapshots"), "dort");
    EXPECT_EQ(team.value_here("SELECT group_concat(name) FROM customers"), "von dort,von hier");
    EXPECT_EQ(team.value_here("SELECT snapshot_id FROM snapshots"), "hier") << "his version goes on";
    EXPECT_TRUE(partly.capabilities.can_retry_last_commit);

    // The program is killed before the next working copy stands.
    std::filesystem::remove(team.working_db());
    // The copy is gone, so his version of RE-1 can only come back from what the commit has put
    // aside.
    EXPECT_TRUE(checkout.resume_checkout().ok);
    EXPECT_EQ(team.value_here("SELECT snapshot_id FROM snapshots"), "hier");

    // Nothing replaces the other version unasked.
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    EXPECT_EQ(team.value_there("SELECT snapshot_id FROM snapshots"), "dort");
    const auto open = checkout.list_conflicts();
    ASSERT_EQ(open.size(), 2u);
    // The firm's value comes first, the one from here second.
    EXPECT_THAT(open[0].differences, ElementsAre(Difference{"Wert", "14", "30"}));
    // One decision for each conflict, in the order of list_conflicts(): the setting is taken from
    // here, the invoice from the firm.
    checkout.settle_conflicts({Side::here, Side::team});
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_EQ(team.value_there("SELECT value FROM settings"), "30");
    EXPECT_EQ(team.value_there("SELECT snapshot_id FROM snapshots"), "dort");
    // The choice also reaches the working copy, where the firm's version now replaces his.
    EXPECT_EQ(team.value_here("SELECT snapshot_id FROM snapshots"), "dort");
    EXPECT_EQ(test::read_text(share / "document_attachments" / "plan.pdf"), "Plan")
        << "it contradicts nothing";
    // What lost stays readable in the audit log: his text of the invoice and the firm's value 14.
    EXPECT_THAT(as_text(team.value_there("SELECT group_concat(details_json) FROM audit_events")),
        AllOf(HasSubstr("hier"), HasSubstr("14")));
}

TEST_F(Conflicts, ASecondInvoiceOfOneNumberComesHomeBesideTheFirst)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-6", "DRAFT", "{}"});
    acquire();
    // The common draft was issued on both sides with different texts. Neither may be dropped, so
    // his becomes RE-6-2 and nobody is asked.
    team.there(SAVE_DOCUMENT, {"v2", "RE-6", "FINAL", R"({"texts": "dort"})"});
    team.here(SAVE_DOCUMENT, {"v3", "RE-6", "FINAL", R"({"texts": "hier"})"});
    // RE-7 and K-50 did not exist at checkout and were given out twice. The following rows refer
    // to them in different ways: in a payload, as a prepayment, as the target of a bank link and
    // through an artifact.
    team.there(SAVE_DOCUMENT, {"a", "RE-7", "FINAL", R"({"texts": "dort"})"});
    team.there(ADD_CUSTOMER, {"K-50", "von dort"});
    team.here(ADD_CUSTOMER, {"K-50", "von hier"});
    team.here(SAVE_DOCUMENT,
        {"b", "RE-7", "FINAL", R"({"meta": {"doc_type": "INVOICE"}, "buyer": {"customer_number": "K-50"}})"});
    team.here(SAVE_DOCUMENT, {"c", "RE-8", "DRAFT", R"({"prepayments": [{"invoice_reference": "RE-7"}]})"});
    team.here(
        "INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount) VALUES ('f', '2026-01-02', 9)");
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'OUTGOING_INVOICE', 'RE-7', 9)");
    team.here("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES ('p', 'b', 'PDF', "
              "'b.pdf', '')");
    test::write_text(local() / "artifacts" / "b.pdf", "RE-7 von hier");

    const auto committed = checkout.commit_pending();
    ASSERT_TRUE(committed.ok) << committed.error;
    // Each renumbering has to be told to the user, since customers may already hold a document
    // with the old number.
    EXPECT_THAT(committed.notes,
        UnorderedElementsAre(HasSubstr("schreiben Sie es neu"),
            AllOf(HasSubstr("RE-6-2"), HasSubstr("müsste beide bezahlen")), HasSubstr("K-50-2")));
    EXPECT_EQ(
        team.value_there("SELECT payload_json ->> '$.texts' FROM snapshots WHERE doc_id = 'RE-7'"), "dort");
    // In SQLite || gives NULL if one side is NULL, so this also proves that document_number was
    // written into a payload that had no doc object. The parts are RE-7-2 and K-50-2.
    EXPECT_EQ(team.value_there("SELECT (payload_json ->> '$.doc.document_number') || (payload_json ->> "
                               "'$.buyer.customer_number') FROM snapshots WHERE snapshot_id = 'b'"),
        "RE-7-2K-50-2");
    // References from other documents and from payments must follow the new number, or they would
    // point to the firm's RE-7.
    EXPECT_EQ(team.value_there("SELECT payload_json ->> '$.prepayments[0].invoice_reference' FROM snapshots"
                               " WHERE doc_id = 'RE-8'"),
        "RE-7-2");
    EXPECT_EQ(team.value_there("SELECT target_id FROM bank_tx_links"), "RE-7-2");
    // The PDF goes home unchanged and still shows the old number.
    EXPECT_EQ(test::read_text(share / "artifacts" / "b.pdf"), "RE-7 von hier");
}

TEST_F(Conflicts, MoneyThatWouldMoveTwiceIsNamed)
{
    team.there("INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount, counterparty_name)"
               " VALUES ('f', '2026-01-02', 100, 'Anna')");
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "FINAL", "{}"});
    acquire();
    constexpr const char* LINK
        = "INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
          " VALUES (1, 'INVOICE', 'RE-1', ?)";
    constexpr const char* CANCEL
        = "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, status, payload_json,"
          " variant, preceding_number)"
          " VALUES (?1, 'INVOICE', ?1, 'FINAL', '{}', 'CANCELLATION_INVOICE', 'RE-1')";
    // Only 100 came in. Both links together would assign 140, so the firm's 40 stays and the note
    // names both amounts.
    team.there(LINK, {40});
    team.here(LINK, {100});
    // Two cancellations under different numbers share no key; they clash only because both name
    // RE-1 as preceding_number.
    team.there(CANCEL, {"RE-2"});
    team.here(CANCEL, {"RE-3"});
    EXPECT_THAT(checkout.commit_pending().notes,
        UnorderedElementsAre(
            AllOf(HasSubstr("Anna"), HasSubstr("hier 100,00"), HasSubstr("in der Firma 40,00")),
            HasSubstr("RE-1 ist schon storniert")));
    EXPECT_EQ(team.value_there("SELECT sum(mapped_amount) FROM bank_tx_links"), 40);
}

// The firm deletes a received document that was accepted here.
TEST_F(Conflicts, WhatStaysKeepsItsFiles)
{
    constexpr const char* ADD_EVENT
        = "INSERT INTO incoming_document_events (incoming_id, event_type, ts) VALUES ('in-1', ?, '')";
    team.there("INSERT INTO incoming_documents (id, source_type, doc_kind, created_at, updated_at)"
               " VALUES ('in-1', 'PDF', 'INVOICE', '', '')");
    team.there("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at)"
               " VALUES ('a', 'in-1', 'XML', 'in-1.xml', '')");
    test::write_text(share / "artifacts/in-1.xml", "Rechnung");
    acquire();
    // The event is the only change here. It has to be enough to hold the document against the
    // deletion by the firm.
    team.here(ADD_EVENT, {"accepted_for_finance"});
    team.there("DELETE FROM incoming_documents");
    team.there("DELETE FROM artifacts");
    std::filesystem::remove(share / "artifacts/in-1.xml");
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_THAT(committed.notes, ElementsAre(HasSubstr("bleibt erhalten")));
    // The file was removed from the share above, so it must have been put back from this side
    // along with its row.
    EXPECT_EQ(test::read_text(share / "artifacts/in-1.xml"), "Rechnung");
}

TEST_F(Conflicts, ANewLogoArrivesAfterABrokenConnection)
{
    const auto logo = std::filesystem::path("assets/logos/Nord.png");
    team.there("INSERT INTO suppliers (name, logo_path) VALUES ('Nord', 'assets/logos/Nord.png')");
    test::write_text(share / logo, "alt");
    acquire();
    test::write_text(local() / logo, "neu");
    team.here("UPDATE suppliers SET city = 'Ulm'");
    // A plain file now stands where the folder was, so nothing can be written below assets while
    // the database stays reachable. The rows are committed and the logo remains to be sent.
    std::filesystem::rename(share / "assets", share / "fort");
    test::write_text(share / "assets", "");
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::data_committed_files_pending);
    // The placeholder has to go first, as a folder cannot be renamed onto a file.
    std::filesystem::remove(share / "assets");
    std::filesystem::rename(share / "fort", share / "assets");

    // The firm changes the logo while his still waits. His wins on the next commit, and the note
    // names the replaced file.
    test::write_text(share / logo, "von dort");
    team.here("UPDATE suppliers SET city = 'Neu-Ulm'");
    EXPECT_THAT(checkout.commit_pending().notes, ElementsAre(HasSubstr("Nord.png")));
    EXPECT_EQ(test::read_text(share / logo), "neu");
    // The pending file must be marked as done, or it would be sent again and again.
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::nothing_to_commit);
}

// His drafts wait for a decision, and one that he has deleted, when customers get the invoices.
TEST_F(Conflicts, NothingReplacesAnInvoiceThatTheFirmHasIssuedMeanwhile)
{
    for (const char* number : {"RE-1", "RE-2", "RE-3"})
        team.there(SAVE_DOCUMENT, {number, number, "DRAFT", "{}"});
    acquire();
    // Sets a new snapshot id and text on all three drafts at once, such as "dortRE-1" there and
    // "hierRE-1" here.
    constexpr const char* WRITE
        = "UPDATE snapshots SET snapshot_id = ?1 || doc_id, payload_json = json_object('texts', ?1)";
    team.there(WRITE, {"dort"});
    team.here(WRITE, {"hier"});
    EXPECT_EQ(checkout.commit_pending().conflicts.size(), 3u);
    // Three cases from here on: RE-1 differs from the issued invoice, RE-2 gets the same text as
    // his, and RE-3 is deleted here.
    team.here("DELETE FROM snapshots WHERE doc_id = 'RE-3'");
    team.there("UPDATE snapshots SET status = 'FINAL', snapshot_id = 'final' || doc_id");
    team.there("UPDATE snapshots SET payload_json = json_object('texts', 'hier') WHERE doc_id = 'RE-2'");
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    // Each entry is number, status and text. His RE-1 moves to RE-1-2 as a draft, RE-2 needs no
    // second copy because the texts agree, and RE-3 stays in spite of his deletion. So there are
    // two notes and no open conflict.
    EXPECT_EQ(team.value_there("SELECT group_concat(doc_id || status || (payload_json ->> '$.texts'), ' ')"
                               " FROM (SELECT * FROM snapshots ORDER BY doc_id)"),
        "RE-1FINALdort RE-1-2DRAFThier RE-2FINALhier RE-3FINALdort");
    EXPECT_THAT(committed.notes, UnorderedElementsAre(HasSubstr("RE-1-2"), HasSubstr("bleibt erhalten")));
}

// He has taken over the firm's text by hand meanwhile.
TEST_F(Conflicts, EndWhenNothingIsLeftToDecide)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    acquire();
    team.there(SAVE_DOCUMENT, {"dort", "RE-1", "DRAFT", R"({"texts": "dort"})"});
    team.here(SAVE_DOCUMENT, {"hier", "RE-1", "DRAFT", R"({"texts": "hier"})"});
    team.here("INSERT INTO document_attachments (attachment_id, owner_doc_type, owner_doc_id,"
              " original_filename, rel_path) VALUES ('a', 'INVOICE', 'RE-1', 'plan.pdf', 'plan.pdf')");
    test::write_text(local() / "document_attachments" / "plan.pdf", "Plan");
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // The snapshot id still differs from the firm's, but the content is equal. The conflict must
    // vanish by comparing content, without a call of settle_conflicts().
    team.here(SAVE_DOCUMENT, {"auch hier", "RE-1", "DRAFT", R"({"texts": "dort"})"});
    EXPECT_THAT(checkout.list_conflicts(), testing::IsEmpty());
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    // The attachment belongs to the document that was in conflict and must still arrive once that
    // is over.
    EXPECT_EQ(test::read_text(share / "document_attachments" / "plan.pdf"), "Plan");
}

// The number was free again, but the firm goes on with the series of the former draft.
TEST_F(Conflicts, AnInvoiceComesHomeThoughItsSeriesIsInUse)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    team.there("INSERT INTO series_templates (id, source_doc_type, source_doc_id, start_date, next_due_date)"
               " VALUES (1, 'INVOICE', 'RE-1', '2026-01-01', '2026-01-01')");
    acquire();
    // The firm uses the series that is deleted here, and a run now refers to it.
    team.there("UPDATE series_templates SET next_due_date = '2026-02-01', runs_done = 1");
    team.there("INSERT INTO series_runs (series_id, period_key, run_date, status)"
               " VALUES (1, '2026-01', '2026-01-01', 'created')");
    team.here("DELETE FROM series_templates");
    team.here("DELETE FROM snapshots");
    team.here(SAVE_DOCUMENT, {"v2", "RE-1", "FINAL", R"({"texts": "verschickt"})"});
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // Only one decision is asked for, although the invoice and its series were both changed on the
    // two sides.
    ASSERT_EQ(checkout.list_conflicts().size(), 1u);
    checkout.settle_conflicts({Side::here});
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_EQ(team.value_there("SELECT snapshot_id || status FROM snapshots"), "v2FINAL");
    // The join finds the run only while its template exists, so 1 proves that the deletion here
    // has removed neither.
    EXPECT_EQ(
        team.value_there("SELECT count(*) FROM series_runs JOIN series_templates s ON s.id = series_id"), 1);
}

TEST_F(Conflicts, ADeletedDraftThatStaysKeepsTheNewPdfOfTheFirm)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    team.there("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at, sha256)"
               " VALUES ('a', 'v1', 'PDF', 'v1.pdf', '', ?)",
        {sha256_hex("alt")});
    test::write_text(share / "artifacts/v1.pdf", "alt");
    acquire();
    team.here("DELETE FROM artifacts");
    team.here("DELETE FROM snapshots");
    // The draft's own row is unchanged at the firm; only its PDF is new. That alone must keep the
    // draft from being deleted.
    team.there("UPDATE artifacts SET sha256 = ?", {sha256_hex("neu")});
    test::write_text(share / "artifacts/v1.pdf", "neu");
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_THAT(committed.notes, ElementsAre(HasSubstr("bleibt erhalten")));
    // Old and new PDF share one path, so carrying out the deletion from here would have removed
    // the new one.
    EXPECT_EQ(test::read_text(share / "artifacts/v1.pdf"), "neu");
}

TEST_F(Conflicts, WaitOnWhenACustomerGetsAnotherNumber)
{
    // One customer without a number and one with, so that a conflict cannot depend on having one.
    team.there("INSERT INTO customers (name, customer_number) VALUES ('Anna', NULL), ('Berta', 'K-1')");
    acquire();
    team.there("UPDATE customers SET phone = 'dort'");
    team.here("UPDATE customers SET phone = 'hier'");
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // Gives K-91 and K-92 for the ids 1 and 2. The open conflicts must still be found after this
    // and not pass as new customers.
    team.here("UPDATE customers SET customer_number = 'K-9' || id");
    EXPECT_EQ(checkout.list_conflicts().size(), 2u);
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // The firm's phones are untouched until the decisions below; then phone and new number arrive
    // together.
    EXPECT_EQ(team.value_there("SELECT group_concat(phone) FROM customers"), "dort,dort");
    checkout.settle_conflicts({Side::here, Side::here});
    EXPECT_TRUE(checkout.commit_pending().ok);
    EXPECT_EQ(team.value_there("SELECT group_concat(customer_number || phone) FROM customers"),
        "K-91hier,K-92hier");
}

TEST_F(Conflicts, FilesAreKnownByTheirContent)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "FINAL", "{}"});
    team.there("INSERT INTO suppliers (name, logo_path) VALUES ('Nord', 'assets/logos/Nord.png')");
    test::write_text(share / "assets/logos/Nord.png", "altes Logo");
    acquire();
    constexpr const char* ADD_PDF
        = "INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at, sha256)"
          " VALUES (?1, 'v1', 'PDF', 'v1.pdf', '', ?2)";
    // Both sides create a PDF for the same invoice at the same path, with different content and
    // hash. The firm's is the one that stays, and it replaces the local one too.
    test::write_text(share / "artifacts/v1.pdf", "verschickt");
    team.there(ADD_PDF, {"dort", sha256_hex("verschickt")});
    test::write_text(local() / "artifacts/v1.pdf", "noch einmal");
    team.here(ADD_PDF, {"hier", sha256_hex("noch einmal")});
    // The firm has not touched its logo since the checkout, so the new one may replace it, unlike
    // the PDF.
    test::write_text(local() / "assets/logos/Nord.png", "neues Logo");
    team.here("UPDATE suppliers SET updated_at = 'jetzt'");
    // A received document that was added and deleted again
    const auto context = team.context();
    // Enters a file in the journal that exists neither on disk nor as a row. The commit must get
    // past it and end in the clean phase.
    ASSERT_TRUE(context.journal()
                    .journal_files(text_at(context.state, "checkout_id"),
                        {{.domain = "artifacts",
                            .kind = "artifact",
                            .logical_id = "in-1",
                            .local_rel_path = "in-1.pdf"}})
                    .ok());

    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_EQ(test::read_text(share / "artifacts/v1.pdf"), "verschickt");
    EXPECT_EQ(test::read_text(local() / "artifacts/v1.pdf"), "verschickt");
    EXPECT_EQ(test::read_text(share / "assets/logos/Nord.png"), "neues Logo");
    EXPECT_EQ(phase_of(committed), CheckoutPhase::checkout_active_clean);
}

TEST_F(Conflicts, ADiscardedCopyIsKeptWithItsIssuedDocuments)
{
    team.there(SAVE_DOCUMENT, {"a", "RE-7", "FINAL", "{}"});
    acquire();
    // An issued invoice differs on both sides, so his version would be lost with the copy.
    team.there("UPDATE snapshots SET payload_json = '{\"texts\": 1}'");
    team.here("UPDATE snapshots SET payload_json = '{\"texts\": 2}'");
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // The program was killed before the next copy stood: what waits tells the original alone.
    std::filesystem::remove(team.working_db());
    const auto aborted = checkout.abort_checkout("User abort via toolbar");
    ASSERT_TRUE(aborted.ok) << aborted.error;
    // Aborting removes the working database, but the note must tell where the kept copy lies.
    EXPECT_THAT(aborted.notes, ElementsAre(HasSubstr("kept_")));
    EXPECT_FALSE(std::filesystem::exists(team.working_db()));
}

}
