/*
 * Drives a checkout through commits that write the team database but cannot set up the next
 * working copy, and then lets both sides change more. The fixture owns one team and one checkout
 * service; there() writes to the team database and here() to the working copy. A test acquires
 * first, changes both sides, cuts a commit short, changes more, and then ends with a whole commit
 * or a resume. What counts is that rows, links, files and messages still find their own
 * counterparts after the cut.
 */
#include "team.h"

// The rows have reached the team database; then the connection breaks, or the program ends. Afterwards the
// user works on.
namespace orvedo::team_checkout {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct CutCommit : testing::Test {
    Team team;
    // Built from team, so it has to stay declared after it.
    TeamCheckoutRuntimeService checkout{team};

    void acquire()
    {
        const auto result = checkout.acquire_checkout();
        // ASSERT_TRUE leaves only this helper; a test that calls it runs on after a failure.
        ASSERT_TRUE(result.ok) << result.error;
    }
    // Something stands where the fresh copy belongs.
    TeamCheckoutActionResult commit_without_fresh_copy()
    {
        const auto in_the_way = team.working_db().parent_path() / "incoming.db";
        // The inner directory keeps incoming.db from being empty, so neither a plain remove nor a
        // file renamed onto it can clear the way.
        std::filesystem::create_directories(in_the_way / "x");
        auto result = checkout.commit_pending();
        // Cleared before returning, so that the next commit or resume can place its copy.
        std::filesystem::remove_all(in_the_way);
        return result;
    }
    void commit()
    {
        const auto result = checkout.commit_pending();
        EXPECT_TRUE(result.ok) << result.error;
        EXPECT_EQ(phase_of(result), CheckoutPhase::checkout_active_clean);
    }
    std::string customers_there() const
    {
        // Joining NULL gives NULL, and group_concat leaves NULL out; without coalesce a customer
        // who has no number or phone would vanish from the result instead of failing the
        // comparison.
        return as_text(team.value_there("SELECT group_concat(coalesce(customer_number, '') || name || ' ' || "
                                        "coalesce(phone, '')) FROM (SELECT * FROM customers ORDER BY name)"));
    }
};

// Books on bank profile 1, so a test has to insert a profile first. The one parameter fills both
// fingerprint and creation time, which tells the payments of the two sides apart.
constexpr const char* ADD_PAYMENT
    = "INSERT INTO bank_transactions (tx_fingerprint, booking_date, amount, bank_profile_id, created_at)"
      " VALUES (?1, '2026-01-02', 50, 1, ?1)";
constexpr const char* ADD_CONTACT = "INSERT INTO customers (name, created_at) VALUES (?1, ?1)";

}

// Both sides number their rows by themselves.
TEST_F(CutCommit, LaterChangesMeetTheirOwnRows)
{
    team.there("INSERT INTO bank_profiles (profile_name) VALUES ('Giro')");
    acquire();
    // The team gets "dort" and the working copy "hier", so the first new row has the same number
    // on both sides but means a different payment or contact.
    for (const char* sql : {ADD_PAYMENT, ADD_CONTACT}) {
        team.there(sql, {"dort"});
        team.here(sql, {"hier"});
    }
    EXPECT_TRUE(commit_without_fresh_copy().ok);
    // The old working copy is still in place: it lacks "dort" and keeps its own numbering.
    EXPECT_EQ(team.value_here("SELECT group_concat(name) FROM customers"), "hier");

    team.here("UPDATE customers SET phone = '7', customer_number = 'K-7'");
    // Payment 1 is "hier" in this copy but "dort" in the team database, so the commit must
    // translate the number rather than copy it.
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'INVOICE', 'RE-1', 50)");
    commit();
    // "dort" has neither number nor phone and gives "dort "; "hier" gives "K-7" + "hier" + " 7".
    // An update applied by the bare row number would have hit "dort".
    EXPECT_EQ(customers_there(), "dort ,K-7hier 7");
    EXPECT_EQ(team.value_there("SELECT tx_fingerprint FROM bank_tx_links l JOIN bank_transactions t"
                               " ON t.id = l.bank_transaction_id"),
        "hier");
}

// Nothing but their numbers tells them apart.
TEST_F(CutCommit, TwinsStayTwo)
{
    team.there("INSERT INTO customers (name, created_at) VALUES ('Zwilling', ''), ('Zwilling', '')");
    team.there("INSERT INTO document_allowances (doc_type, doc_id, amount) VALUES ('INVOICE', 'RE-1', 5),"
               " ('INVOICE', 'RE-1', 5)");
    acquire();
    // Gives every twin its own number as phone, so that a swapped or merged pair would show in the
    // result.
    team.here("UPDATE customers SET phone = id");
    team.here("DELETE FROM document_allowances");
    commit();
    EXPECT_EQ(customers_there(), "Zwilling 1,Zwilling 2");
    EXPECT_EQ(team.value_there("SELECT count(*) FROM document_allowances"), 0);
}

// The laptop's own one has arrived long ago.
TEST_F(CutCommit, TheFirmsNewLogoStays)
{
    const auto logo = std::filesystem::path("assets/logos/Nord.png");
    team.there("INSERT INTO suppliers (name, logo_path) VALUES ('Nord', 'assets/logos/Nord.png')");
    test::write_text(team.db_path.parent_path() / logo, "alt");
    acquire();
    test::write_text(team.working_db().parent_path() / logo, "von hier");
    team.here("UPDATE suppliers SET city = 'Ulm'");
    commit();
    team.here("UPDATE suppliers SET city = 'Kiel'");
    // The row is sent again while the copy here stays the old one, with the laptop's logo still
    // beside it.
    EXPECT_TRUE(commit_without_fresh_copy().ok);
    test::write_text(team.db_path.parent_path() / logo, "von dort");
    // Touches the row that names the logo, which must not be a reason to send the laptop's file
    // over the firm's newer one.
    team.here("UPDATE suppliers SET city = 'Trier'");
    commit();
    EXPECT_EQ(test::read_text(team.db_path.parent_path() / logo), "von dort");
}

// The server has restored an older file.
TEST_F(CutCommit, ALinkWithoutItsPaymentStaysOut)
{
    team.there("INSERT INTO bank_profiles (profile_name) VALUES ('Giro')");
    // Taken before the payment "verloren" is booked, so restoring this file loses that payment.
    const auto older = team.app_data.scratch() / "older.db";
    database::copy_database(team.db_path, older);
    team.there(ADD_PAYMENT, {"verloren"});
    acquire();
    std::filesystem::copy_file(older, team.db_path, std::filesystem::copy_options::overwrite_existing);
    // Takes the number that "verloren" had. The link below says 1 and means "verloren"; matched by
    // number alone it would settle the wrong payment.
    team.there(ADD_PAYMENT, {"fremd"});
    team.here("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
              " VALUES (1, 'INVOICE', 'RE-1', 50)");
    const auto committed = checkout.commit_pending();
    EXPECT_TRUE(committed.ok) << committed.error;
    EXPECT_THAT(committed.notes, ElementsAre(HasSubstr("nicht mehr vorhanden")));
    EXPECT_EQ(team.value_there("SELECT count(*) FROM bank_tx_links"), 0);
}

// Before the next copy stands, the firm issues the draft that both sides have changed.
TEST_F(CutCommit, AnIssuedInvoiceStaysAsItIs)
{
    team.there(SAVE_DOCUMENT, {"v1", "RE-1", "DRAFT", "{}"});
    acquire();
    team.there(SAVE_DOCUMENT, {"dort", "RE-1", "DRAFT", R"({"texts": "dort"})"});
    team.here(SAVE_DOCUMENT, {"hier", "RE-1", "DRAFT", R"({"texts": "hier"})"});
    EXPECT_EQ(commit_without_fresh_copy().code, CheckoutCode::data_committed_state_sync_failed);
    // Changes the status only, so the issued invoice keeps the text "dort".
    team.there("UPDATE snapshots SET status = 'FINAL'");
    EXPECT_THAT(checkout.resume_checkout().notes, ElementsAre(HasSubstr("steht im Protokoll")));
    EXPECT_THAT(checkout.list_conflicts(), IsEmpty());
    commit();
    // The text from here is named in a note and not written into the invoice, which is issued by
    // now.
    EXPECT_EQ(team.value_there("SELECT status || (payload_json ->> '$.texts') FROM snapshots"), "FINALdort");
}

// Where the commit had something to say, it is ended before the work goes on.
TEST_F(CutCommit, LosesNeitherWhatItHadToSayNorWhatWasDoneSince)
{
    acquire();
    team.there("INSERT INTO settings VALUES ('due_days', '14')");
    // Both sides add the same key with different values; this is the conflict that has to survive
    // the cut.
    team.here("INSERT INTO settings VALUES ('due_days', '30')");
    for (const auto& [sql, number] : {std::pair(SAVE_DOCUMENT, "RE-7"), std::pair(SAVE_DOCUMENT, "RE-8")})
        team.here(sql, {number, number, "FINAL", R"({"meta": {"doc_type": "INVOICE"}, "texts": "hier"})"});
    // Issued there under a number that was also issued here, so the one from here has to move to
    // RE-7-2.
    team.there(SAVE_DOCUMENT, {"dort", "RE-7", "FINAL", R"({"texts": "dort"})"});
    EXPECT_EQ(commit_without_fresh_copy().code, CheckoutCode::data_committed_state_sync_failed);
    // On his way, after a new start
    team.here(
        SAVE_DOCUMENT, {"neu", "RE-7", "FINAL", R"({"meta": {"doc_type": "INVOICE"}, "texts": "neu"})"});
    // Has no WHERE: it archives the invoices of the working copy, where the moved one is still
    // called RE-7.
    team.here("UPDATE snapshots SET status = 'ARCHIVED'");
    team.here(ADD_CUSTOMER, {"K-1", "unterwegs"});

    const auto resumed = checkout.resume_checkout();
    EXPECT_TRUE(resumed.ok) << resumed.error;
    EXPECT_THAT(resumed.notes, ElementsAre(HasSubstr("RE-7-2")));
    EXPECT_THAT(resumed.conflicts, ElementsAre("Einstellung due_days"));
    // This customer was entered after the cut, so the resume must carry it over into the new copy.
    EXPECT_EQ(team.value_here("SELECT name FROM customers"), "unterwegs");
    // Without this the note on RE-7-2 could come up again below, where no notes are expected.
    checkout.mark_read(resumed.notes);
    EXPECT_EQ(checkout.commit_pending().code, CheckoutCode::commit_conflict);
    // Settles the conflict in favour of this side, which is why due_days ends as 30 and not 14.
    const auto retried = checkout.retry_last_commit();
    EXPECT_TRUE(retried.ok) << retried.error;
    EXPECT_THAT(retried.notes, IsEmpty());
    // RE-7 is the team's own and stays FINAL; the archiving done here reached the moved RE-7-2 and
    // RE-8.
    EXPECT_EQ(team.value_there(
                  "SELECT group_concat(doc_id || status) FROM (SELECT * FROM snapshots ORDER BY doc_id)"),
        "RE-7FINAL,RE-7-2ARCHIVED,RE-8ARCHIVED");
    EXPECT_EQ(team.value_there("SELECT value FROM settings"), "30");
    EXPECT_EQ(customers_there(), "K-1unterwegs ");
}

}
