/*
 * Checks that filters the user chose himself are set aside when a jump brings others, and come
 * back afterwards except where he chose anew in between.
 */
#include "ui/widgets/lists/own_choices.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

TEST(OwnChoices, WaitForTheUserUnlessHeChoosesOthers)
{
    const FilterState own = {{"search", "Sandkamp"}, {"status", "Offen"}, {"unlinked", false}};
    const FilterState jump = {{"search", nullptr}, {"status", ""}, {"unlinked", true}};
    const struct {
        const char* what;
        FilterState left;
        FilterState found;
    } cases[] = {
        {"nothing chosen", jump, own},
        {"another search", {{"search", "Meier"}, {"status", ""}, {"unlinked", true}},
            {{"search", "Meier"}, {"status", "Offen"}, {"unlinked", false}}},
        {"another status", {{"search", nullptr}, {"status", "Bezahlt"}, {"unlinked", true}},
            {{"search", "Sandkamp"}, {"status", "Bezahlt"}, {"unlinked", false}}},
    };
    for (const auto& [what, left, found] : cases) {
        OwnChoices choices;
        choices.set_aside(own, jump);
        // The second jump hands in what was left on the screen. A field that differs from the
        // first jump is the user's new choice: "Meier" replaces "Sandkamp", while the untouched
        // empty status still gives back "Offen".
        choices.set_aside(left, {{"search", nullptr}, {"status", "Entwurf"}, {"unlinked", false}});
        EXPECT_TRUE(choices.are_aside());
        EXPECT_EQ(choices.take_back({{"search", nullptr}, {"status", "Entwurf"}, {"unlinked", false}}), found)
            << what << ", then a second jump";
        EXPECT_FALSE(choices.are_aside());
        // Once taken back, nothing is kept, so the given state returns unchanged.
        EXPECT_EQ(choices.take_back(left), left) << "no jump, nothing to take back";
    }
}
