/*
 * Checks the comparison of a stored contact with a typed one, which answers yes, no or that it
 * cannot tell. Each set of changes to one customer is compared three times: under the same number,
 * under another, and against a stored contact that has no number yet. Vendors follow with the bank
 * account as the telling detail.
 */
#include "parties/same_contact.h"

#include <gtest/gtest.h>

namespace orvedo::parties {
namespace {

TEST(SameContact, IsAskedForWhereOnlyTheUserKnows)
{
    // An empty optional is the third answer and must not be confused with false.
    constexpr std::optional<bool> UNKNOWN;
    const Customer hans{.customer_number = "K-1",
        .name = "Hans Voß",
        .street = "Weg 1",
        .city = "Ulm",
        .phone = "0731 55",
        .contact_name = "Eva Voß",
        .datev_debtor_number = "10001"};
    using Changes = std::vector<std::pair<std::string Customer::*, const char*>>;
    const struct {
        const char* what;
        Changes changes;
        std::optional<bool> with_other_number;
        // A first number for an unnumbered contact is usually no sign of another person, so the
        // default is yes.
        std::optional<bool> with_first_number = true;
    } cases[] = {
        {"renumbered", {}, true},
        {"renumbered with his account", {{&Customer::datev_debtor_number, "10002"}}, true},
        {"spelt otherwise",
            {{&Customer::name, "HANS VOSS"}, {&Customer::street, "Weg"}, {&Customer::house_no, "1"},
                {&Customer::phone, "0731/55"}},
            true},
        {"his son", {{&Customer::phone, "0731 66"}}, UNKNOWN},
        {"completed", {{&Customer::email, "hans@voss.example"}, {&Customer::vat_id, "DE1"}}, true},
        {"his son, without telephone", {{&Customer::phone, ""}}, UNKNOWN},
        {"another office", {{&Customer::department, "Bauamt"}}, UNKNOWN},
        {"the flat above", {{&Customer::address_addition, "2. OG"}}, UNKNOWN},
        {"the next one of the house", {{&Customer::name, "Uwe Kern"}}, false},
        {"a branch", {{&Customer::street, "Kai 7"}}, false},
        {"somebody else", {{&Customer::name, "Uwe Kern"}, {&Customer::street, "Kai 7"}}, false, UNKNOWN},
    };
    // Spelling does not count: "HANS VOSS" equals "Hans Voß", and street "Weg" with house number
    // "1" equals "Weg 1".
    for (const auto& [what, changes, with_other_number, with_first_number] : cases) {
        auto typed = hans;
        for (const auto& [member, value] : changes)
            typed.*member = value;
        // An equal number settles it, even where name and street are both different.
        EXPECT_EQ(is_same_contact(&hans, typed), true) << what << " under the same number";
        typed.customer_number = "K-2";
        EXPECT_EQ(is_same_contact(&hans, typed), with_other_number) << what;
        auto unnumbered = hans;
        unnumbered.customer_number.clear();
        EXPECT_EQ(is_same_contact(&unnumbered, typed), with_first_number) << what;
    }

    const Vendor power{.vendor_number = "L-1", .name = "Strom", .street = "Weg 1", .iban = "DE02"};
    auto next = power;
    next.vendor_number = "L-2";
    next.street = "Weg";
    next.house_no = "1";
    next.iban = "DE 02";
    EXPECT_EQ(is_same_contact(&power, next), true);
    // Name and address still agree, so another account alone makes the answer open, not no.
    next.iban = "DE99";
    EXPECT_EQ(is_same_contact(&power, next), UNKNOWN);
}

}
}
