/*
 * Checks how vendors are stored, archived, restored and matched to bank transactions, all through
 * calls on the fixture's store_. Writes are followed into the audit trail and the change journal,
 * and matches are compared as number, score and reason in the order in which they come back.
 */
#include "store_fixture.h"

#include <fmt/format.h>

namespace orvedo::database {
namespace {

Json vendor(const std::string& number, const std::string& name, const std::string& iban = {})
{
    return {{"vendor_number", number}, {"name", name}, {"iban", iban}};
}

TEST_F(StoreTest, SavesAVendorUnderItsNumber)
{
    // A number made of blanks counts as none, and the refused call leaves no journal entry, as the
    // list at the end shows.
    EXPECT_THROW(store_.upsert_vendor({{"name", "Holz"}, {"vendor_number", " "}}), StoreError);
    store_.upsert_vendor({{"vendor_number", " L1 "}, {"name", " Holz "}, {"country", "AT"}});
    auto stored = store_.get_vendor_by_number("L1").value();
    EXPECT_EQ(text_at(stored, "name"), "Holz");
    EXPECT_EQ(text_at(stored, "country_code"), "AT");
    EXPECT_EQ(text_at(newest_audit(), "action"), "masterdata_vendor_created");

    store_.archive_vendor("Holz");
    // stored was read before the archiving, yet writing it back neither revives the vendor nor
    // reports changed fields.
    store_.upsert_vendor(stored);
    EXPECT_TRUE(store_.list_active_vendors().empty());
    EXPECT_EQ(store_.list_archived_vendors().size(), 1u);
    EXPECT_EQ(text_at(newest_audit(), "action"), "masterdata_vendor_updated");
    EXPECT_TRUE(is_missing(newest_audit()["details"], "field_names"));

    store_.restore_vendor(text_at(stored, "id"));
    EXPECT_EQ(texts(store_.list_vendors(), "vendor_number"), std::vector<std::string>{"L1"});
    // Created, archived, updated, restored: archiving is journalled as the DELETE.
    EXPECT_EQ(texts(select("SELECT * FROM change_journal"), "operation"),
        (std::vector<std::string>{"UPSERT", "DELETE", "UPSERT", "UPSERT"}));
}

TEST_F(StoreTest, FindsTheVendorBehindABankTransaction)
{
    store_.upsert_vendor(vendor("L1", "Müller GmbH", "DE12 3456"));
    store_.upsert_vendor(vendor("L2", "Müller"));
    store_.upsert_vendor(vendor("L3", "Maier", "DE99"));
    // Umlauts, case and spacing do not count: "MUELLER  gmbh" equals "Müller GmbH", while L2 is
    // only contained in it and gets 40.
    struct {
        Counterparty counterparty;
        std::vector<std::string> expected;
    } cases[] = {
        {{.name = "MUELLER  gmbh", .iban = "de123456"},
            {"L1 200 iban_exact,name_exact", "L2 40 name_partial"}},
        {{.iban = "DE00", .iban_raw = "de 99"}, {"L3 110 iban_raw_exact"}},
        {{.name = "Fa. Maier, Ulm"}, {"L3 40 name_partial"}},
        {{}, {}},
    };
    for (const auto& [counterparty, expected] : cases) {
        std::vector<std::string> found;
        for (const auto& candidate : store_.find_vendor_candidates_for_bank_tx(counterparty))
            found.push_back(
                fmt::format("{} {} {}", candidate.vendor_number, candidate.score, candidate.match_reason));
        EXPECT_EQ(found, expected) << counterparty.name;
    }
    // Even -3 as the second argument leaves one candidate, although L1 and L2 both fit.
    EXPECT_EQ(store_.find_vendor_candidates_for_bank_tx({.name = "Müller"}, -3).size(), 1u);

    store_.archive_vendor("L3");
    EXPECT_TRUE(store_.find_vendor_candidates_for_bank_tx({.name = "Maier"}).empty());
}

}
}
