/*
 * Checks which vendors are proposed for the other party of a bank transaction, and in which order.
 * The tests store vendors, ask for candidates and compare number, score and reasons as one line of
 * text. Names match regardless of case, umlaut spelling and extra spaces, and IBANs regardless of
 * case and spaces.
 */
#include "finance/bank/vendor_candidates.h"

#include "support/store_fixture.h"

#include <fmt/format.h>

namespace orvedo::finance {
namespace {

class VendorCandidatesTest : public database::StoreTest {
protected:
    VendorCandidates candidates_{store_};

    void store_vendor(const std::string& number, const std::string& name, const std::string& iban = {})
    {
        parties::Vendors(store_).upsert_vendor({.vendor_number = number, .name = name, .iban = iban});
    }
};

TEST_F(VendorCandidatesTest, FindsTheVendorBehindABankTransaction)
{
    store_vendor("L1", "Müller GmbH", "DE12 3456");
    store_vendor("L2", "Müller");
    store_vendor("L3", "Maier", "DE99");
    // Reasons add up for L1, whose account and name both fit, while L2 is only contained in the
    // longer name. In the second case the cleaned IBAN fits nobody, but the raw one still leads to
    // L3. An empty counterparty yields no candidates.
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
        for (const auto& candidate : candidates_.find_vendor_candidates_for_bank_tx(counterparty))
            found.push_back(
                fmt::format("{} {} {}", candidate.vendor_number, candidate.score, candidate.match_reason));
        EXPECT_EQ(found, expected) << counterparty.name;
    }
    // Two stored vendors have Müller in their names, yet -3 as the second argument brings back
    // exactly one.
    EXPECT_EQ(candidates_.find_vendor_candidates_for_bank_tx({.name = "Müller"}, -3).size(), 1u);

    parties::Vendors(store_).archive_vendor("L3");
    EXPECT_TRUE(candidates_.find_vendor_candidates_for_bank_tx({.name = "Maier"}).empty());
}

}
}
