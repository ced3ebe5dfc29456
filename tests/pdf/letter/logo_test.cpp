/*
 * Stores a logo in the data folder and checks that paths from other machines, POSIX or Windows,
 * lead to it by their tail.
 */
#include "pdf/letter/logo.h"

#include "foundation/paths.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::pdf {

TEST(Logo, IsFoundWhereverAColleagueHasIt)
{
    const test::TemporaryAppData data;
    test::write_text(get_data_dir() / "assets" / "logos" / "Nord.png", "logo");
    // This file exists too, so the bare name fails because of its folder.
    test::write_text(get_data_dir() / "Nord.png", "no logo");
    const std::pair<const char*, bool> cases[]
        = {{"assets/logos/Nord.png", true}, {"/home/anna/Orvedo/data/assets/logos/Nord.png", true},
            {"C:\\Users\\anna\\Orvedo\\data\\assets\\logos\\Nord.png", true}, {"Nord.png", false},
            {"assets/logos/Sued.png", false}};
    for (const auto& [path, is_found] : cases)
        EXPECT_EQ(find_logo_file({{"paths", {{"logo", path}}}}).has_value(), is_found) << path;
}

}
