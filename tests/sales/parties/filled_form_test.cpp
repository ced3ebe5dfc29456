/*
 * Checks how edits to a shown customer or company reach the two places that keep it, the database
 * and the presets, without undoing changes made elsewhere. Desk plays the screen: a fill sets the
 * shown form and the state it is compared with, the test then edits the shown form or a stored
 * one, and saves follow in either order. Only what differs from the filled state counts as typed.
 * The typed tests run for customers and companies alike, and follow_change is tried on companies
 * alone.
 */
#include "sales/parties/party_forms.h"

#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

constexpr auto DATABASE = PartySource::database;
constexpr auto PRESETS = PartySource::presets;
constexpr auto DOCUMENT = PartySource::document;

// A party that is kept in both places, and the form that shows it.
template <class Form>
struct Kept {
    Form form;
    PartySource source = PRESETS;
};

template <class Form>
struct Desk {
    void fill(const Form& form, PartySource source)
    {
        // Both start from the same form, so nothing counts as typed until shown is edited.
        shown = form;
        filled = {form, source};
    }
    void save(PartySource place)
    {
        // The preset is built as a whole from the shown form and the preset kept so far, while the
        // database record takes on only what was typed.
        if (place == PRESETS)
            preset = filled.whole(shown, std::optional(Kept<Form>{preset}));
        else
            database = filled.typed_on(database, DATABASE, shown);
        // Has to follow the writing, which still needs the filled state from before this save.
        filled.save(place, shown);
        // A form that came from the database then picks up what others changed there. One from a
        // preset or a document is left as it stands, so an old document keeps its old street.
        if (place == DATABASE && filled.source == DATABASE)
            filled.refill(shown, database, DATABASE);
    }

    Form database{.street = "Neue Str.", .phone = "1"};
    // Copied from database, which therefore has to be declared first.
    Form preset = database;
    Form shown;
    FilledForm<Form> filled;
};

template <class Form>
class FilledForms : public testing::Test {
};
using Parties = testing::Types<parties::Customer, parties::Company>;
TYPED_TEST_SUITE(FilledForms, Parties);

}

TYPED_TEST(FilledForms, GiveOnlyWhatWasTypedInWhateverOrderTheyAreSaved)
{
    for (const auto source : {DATABASE, PRESETS, DOCUMENT})
        for (const auto& order : {std::pair(DATABASE, PRESETS), std::pair(PRESETS, DATABASE)}) {
            Desk<TypeParam> desk;
            auto old = desk.database;
            // The document differs from both stores without anyone having typed, and this old
            // street must reach neither of them.
            if (source == DOCUMENT)
                old.street = "Alte Str.";
            desk.fill(old, source);
            const auto stored = desk.database;
            // Saving twice shows that a save does not itself create a difference for the next one
            // to write.
            for (int i = 0; i < 2; ++i) {
                desk.save(order.first);
                desk.save(order.second);
            }
            EXPECT_EQ(desk.database, stored);
            EXPECT_EQ(desk.preset, stored);

            desk.shown.phone = "2";
            // The first save must not use up the edit: the phone number 2 still has to reach the
            // second place.
            desk.save(order.first);
            desk.save(order.second);
            auto expected = stored;
            expected.phone = "2";
            EXPECT_EQ(desk.database, expected);
            EXPECT_EQ(desk.preset, expected);
            EXPECT_EQ(desk.shown.street, old.street) << "a document keeps what it says";
        }
}

TYPED_TEST(FilledForms, ShowWhatAColleagueHasChangedAndKeepWhatWasTyped)
{
    Desk<TypeParam> desk;
    desk.fill(desk.database, DATABASE);
    desk.shown.phone = "2";
    desk.database.street = "Dritte Str.";
    desk.database.phone = "3";
    // The street was not touched and becomes the colleague's; the typed phone number 2 stays over
    // his 3 and is written by the next save.
    desk.filled.refill(desk.shown, desk.database, DATABASE);
    EXPECT_EQ(desk.shown.street + desk.shown.phone, "Dritte Str.2");
    desk.save(DATABASE);
    EXPECT_EQ(desk.database.phone, "2");

    desk.database.phone = "4";
    desk.save(DATABASE);
    EXPECT_EQ(desk.database.phone, "4") << "nothing was typed since";
    EXPECT_EQ(desk.shown.phone, "4");
}

TEST(FollowChange, TakesAddressAndAccountAsAWhole)
{
    // The IBAN has a space here and none in the DE1 below, yet both must count as the same
    // account.
    const parties::Company before{.street = "A", .city = "Ulm", .phone = "1", .iban = "DE 1", .bic = "X"};
    auto now = before;
    now.city = "Bonn";
    now.phone = "2";
    now.iban = "DE2";
    now.bic = "Y";
    EXPECT_EQ(follow_change(before, before, now), now);

    auto other = before; // another branch with an account of its own
    other.street = "B";
    other.phone = "9";
    other.iban = "DE3";
    EXPECT_EQ(follow_change(other, before, now), other);
    other.iban = "DE1";
    // The account matches again, so IBAN and BIC move together to DE2 and Y. The street still
    // differs, so the city stays Ulm instead of becoming Bonn.
    const auto followed = follow_change(other, before, now);
    EXPECT_EQ(followed.iban + followed.bic + followed.city, "DE2YUlm");
}

TYPED_TEST(FilledForms, NeverMixTwoAddresses)
{
    const TypeParam kept{.street = "Neue Str.", .house_no = "1", .city = "Kiel"};
    const TypeParam former{.street = "Alte Str.", .house_no = "7", .city = "Ulm"};
    const auto saved = [&](const TypeParam& shown) {
        const auto form = with_typed_address(changes_on(kept, former, shown), kept, shown);
        return form.street + form.house_no + form.city + form.phone;
    };
    auto shown = former;
    // Only the phone is typed, so the kept address stays whole and just the 2 is added.
    shown.phone = "2";
    EXPECT_EQ(saved(shown), "Neue Str.1Kiel2");
    // One typed part of the address brings all of the shown one along; Neue Str. 8 in Kiel would
    // be a place nobody entered.
    shown.house_no = "8";
    EXPECT_EQ(saved(shown), "Alte Str.8Ulm2") << "as it stands on the screen";
}
}
