/*
 * Checks the bank side of the store: accounts, statement imports, transactions and their links to
 * documents. An account must exist before a transaction can refer to it, and a transaction before
 * it can be linked, so the fixtures build on each other in that order. Amounts pass through as
 * doubles but are settled in cents, and older spellings of directions and target types must lead
 * to the same rows as the current ones.
 */
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "parties/companies.h"
#include "support/store_fixture.h"

namespace orvedo::finance {
namespace {

using database::StoreError;
using database::texts;

class BankImportsTest : public database::StoreTest {
protected:
    BankImports imports_{store_};
    // The static functions for import runs and the sum still open work on a connection given by
    // the caller, so the tests hold one beside the store.
    SQLite::Database db_ = store_.conn();
};

class BankingTest : public BankImportsTest {
protected:
    BankTransactions transactions_{store_};
    BankLinks links_{store_};
    // Needs imports_, which the base class has already set up. Every test of this fixture
    // therefore starts with one default account.
    long long profile_ = imports_.upsert_bank_profile({{"profile_name", "Giro"}, {"is_default", true}});

    Json transaction(const std::string& fingerprint, double amount) const
    {
        // The direction is in an older spelling and the currency is left out, so that storing has
        // to normalize one and fill in the other.
        return {{"bank_profile_id", profile_}, {"tx_fingerprint", fingerprint},
            {"booking_date", "2026-01-31"}, {"amount", amount}, {"direction", "crdt"}};
    }
    long long stored(const std::string& fingerprint, double amount)
    {
        EXPECT_TRUE(transactions_.upsert_bank_transaction(transaction(fingerprint, amount)));
        // The insert does not return an id. The highest one belongs to the new row, provided
        // nothing else inserts in between.
        return select("SELECT MAX(id) AS id FROM bank_transactions")[0]["id"].get<long long>();
    }
};

TEST(BankWords, AreUnderstoodInOlderSpellings)
{
    EXPECT_EQ(normalize_bank_tx_direction(" crdt "), "CREDIT");
    EXPECT_TRUE(is_debit_bank_tx_direction("DBIT"));
    struct {
        const char* type;
        const char* normalized;
        std::vector<std::string> aliases;
    } cases[] = {{"", "OUTGOING_INVOICE", {"OUTGOING_INVOICE", "INVOICE"}},
        {"incoming", "INCOMING_DOC", {"INCOMING_DOC", "INCOMING"}}, {"offer", "OFFER", {"OFFER"}}};
    for (const auto& [type, normalized, aliases] : cases) {
        EXPECT_EQ(normalize_bank_link_target_type(type), normalized);
        EXPECT_EQ(get_bank_link_target_type_aliases(type), aliases);
    }
}

TEST_F(BankImportsTest, MakesADefaultAccountFromTheCompany)
{
    parties::Companies(store_).upsert_company({.name = "Muster", .iban = "DE1", .bank = "Sparkasse"});
    imports_.init_default_profile();
    // The second call must find the account and add no other.
    imports_.init_default_profile();
    const auto profiles = imports_.get_bank_profiles();
    ASSERT_EQ(profiles.size(), 1u);
    EXPECT_EQ(text_at(profiles[0], "profile_name"), "Standard");
    EXPECT_EQ(text_at(profiles[0], "bank_name"), "Sparkasse");
}

TEST_F(BankingTest, HasOneDefaultAccount)
{
    // The new default takes the mark away from Giro, and the default account is listed first.
    imports_.upsert_bank_profile({{"profile_name", "Anlage"}, {"is_default", 1}});
    EXPECT_EQ(texts(imports_.get_bank_profiles(), "is_default"), (std::vector<std::string>{"1", "0"}));
    // With an id the account is changed instead of added, and the mark moves back to it.
    imports_.upsert_bank_profile({{"id", profile_}, {"profile_name", "Giro neu"}, {"is_default", 1}});
    EXPECT_EQ(texts(imports_.get_bank_profiles(), "profile_name"),
        (std::vector<std::string>{"Giro neu", "Anlage"}));
    EXPECT_THROW(imports_.upsert_bank_profile({{"iban", "DE1"}}), StoreError);
}

TEST_F(BankImportsTest, ImportsAStatementOnceButNotAfterAFailure)
{
    const auto run = BankImports::create_bank_import_run(db_, "jan.xml", "hash").value();
    BankImports::update_bank_import_run(db_, run, {.status = "ERROR", .errors = 1, .logs = "[]"});
    // After an error the same file gets its old run back, so a retry adds no second entry.
    EXPECT_EQ(BankImports::create_bank_import_run(db_, "jan.xml", "hash"), run);
    BankImports::update_bank_import_run(
        db_, run, {.status = "SUCCESS", .total = 1, .duplicates = 1, .logs = "[]"});
    // Once a run has succeeded the file is refused, even though that run found nothing but a
    // duplicate.
    EXPECT_EQ(BankImports::create_bank_import_run(db_, "jan.xml", "hash"), std::nullopt);
    EXPECT_EQ(imports_.list_bank_import_runs().size(), 1u);
}

TEST_F(BankImportsTest, NamesTheCsvProfileOfAnImport)
{
    struct {
        const char* logs;
        // The label is the name, or the id where no name is known.
        const char *id, *name, *label;
    } cases[] = {
        {R"x(["profile detected: dkb_umsatzliste_v1 (DKB CSV)"])x", "dkb_umsatzliste_v1", "DKB CSV",
            "DKB CSV"},
        {R"(["csv_profile: A", "x", "csv_profile: B"])", "", "B", "B"},
        {"Profile detected: generic", "generic", "", "generic"},
        {"", "", "", ""},
    };
    for (const auto& [logs, id, name, label] : cases) {
        // The log text doubles as the hash, so each case counts as a different file and gets its
        // own run.
        const auto run = BankImports::create_bank_import_run(db_, "a.csv", logs).value();
        BankImports::update_bank_import_run(db_, run, {.status = "SUCCESS", .logs = logs});
        const auto listed = imports_.list_bank_import_runs().front();
        EXPECT_EQ(text_at(listed, "csv_profile_id"), id) << logs;
        EXPECT_EQ(text_at(listed, "csv_profile_name"), name) << logs;
        EXPECT_EQ(text_at(listed, "csv_profile_label"), label) << logs;
    }
}

TEST_F(BankingTest, StoresATransactionOnce)
{
    EXPECT_TRUE(transactions_.upsert_bank_transaction(transaction("f1", 10)));
    EXPECT_FALSE(transactions_.upsert_bank_transaction(transaction("f1", 10)));
    auto broken = transaction("f2", 10);
    broken["bank_profile_id"] = 999;
    // A failure must throw and not return false, since false stands for a transaction that is
    // already stored.
    EXPECT_THROW(transactions_.upsert_bank_transaction(broken), SQLite::Exception);
    broken = transaction("f2", 10);
    broken.erase("booking_date");
    EXPECT_THROW(transactions_.upsert_bank_transaction(broken), SQLite::Exception);

    const auto listed = transactions_.list_bank_transactions();
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_EQ(text_at(listed[0], "direction"), "CREDIT");
    EXPECT_EQ(text_at(listed[0], "currency"), "EUR");
    EXPECT_TRUE(transactions_.list_bank_transactions(profile_ + 1).empty());
}

TEST_F(BankingTest, ListsWhatIsNotFullyMatched)
{
    const auto tx = stored("f1", -119.70);
    for (const auto* invoice : {"R1", "R2", "R3"}) {
        ASSERT_EQ(transactions_.list_unmatched_bank_transactions(profile_).size(), 1u) << invoice;
        // Before the three links 11970, 7980 and 3990 cents are open, so the payment stays listed
        // each time. The sum is positive although the amount is negative.
        EXPECT_GE(open_cents_of_payment(db_, tx), 3990);
        links_.create_bank_tx_link(tx, invoice, 39.90);
    }
    EXPECT_EQ(open_cents_of_payment(db_, tx), 0);
    EXPECT_TRUE(transactions_.list_unmatched_bank_transactions(profile_).empty());
}

TEST_F(BankingTest, LinksPaymentsToDocuments)
{
    const auto tx = stored("f1", 100);
    const auto link = links_.create_bank_tx_link(tx, "R1", 60);
    EXPECT_EQ(text_at(newest_audit(), "action"), "payment_link_created");
    EXPECT_EQ(newest_audit()["details"]["link_id"], link);
    // Written past BankLinks to get a row with the older type INVOICE, which the checks below must
    // treat like OUTGOING_INVOICE.
    run("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount) VALUES (?, "
        "'INVOICE', 'R2', 40)",
        {tx});

    // The link to R2 is stored under the older word and still counts as the same link.
    EXPECT_THROW(links_.create_bank_tx_link(tx, "R2", 1), DuplicateLink);
    EXPECT_THROW(links_.create_bank_tx_link(tx + 1, "R1", 1), LinkRefused);
    EXPECT_EQ(texts(links_.get_links_for_bank_tx(tx), "target_type"),
        (std::vector<std::string>{"OUTGOING_INVOICE", "OUTGOING_INVOICE"}));
    EXPECT_EQ(links_.count_bank_tx_links_for_target("INVOICE", "R1"), 1);
    EXPECT_EQ(
        text_at(links_.get_bank_tx_links_for_target("INVOICE", "R1").at(0), "booking_date"), "2026-01-31");
    EXPECT_EQ(
        number_at(links_.list_bank_transactions_for_target("INVOICE", "R2").at(0), "mapped_amount"), 40);
    // Ids are trimmed before they are compared: R1 appears twice but is summed once, as 60 and not
    // 120. The empty id drops out, and an invoice without links gets 0.
    EXPECT_EQ(links_.sum_allocated_for_invoices({"R1", " R1 ", "", "R2", "R3"}),
        (std::map<std::string, double>{{"R1", 60}, {"R2", 40}, {"R3", 0}}));
    EXPECT_EQ(links_.sum_allocated_for_invoice(" "), 0);

    // No type is given here, so the row with the older type must be found by transaction and
    // document alone.
    links_.delete_bank_tx_link_by_target(tx, "R2");
    EXPECT_EQ(text_at(newest_audit()["details"], "target_id"), "R2");
    links_.delete_links_of_bank_tx(tx);
    EXPECT_EQ(text_at(newest_audit(), "action"), "payment_link_removed");
    EXPECT_TRUE(links_.get_links_for_bank_tx(tx).empty());
}

}
}
