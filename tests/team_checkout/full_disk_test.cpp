/*
 * Fills up the disk of this PC or of the share and checks that acquiring or committing is refused
 * with a message naming the full place. Each test runs on a small disk mounted for it, fills that
 * with a filler file, tries, removes the filler and tries again with the same service. The second
 * try must succeed, so a refusal may leave nothing behind that blocks it.
 */
#include "support/small_disk.h"
#include "team.h"

#include "database/connection.h"
#include "foundation/paths.h"

namespace orvedo::team_checkout {

using testing::HasSubstr;

TEST(FullDisk, ACheckoutNeedsRoomOnThisPc)
{
    Team team;
    const auto local = get_data_dir() / "team_checkout";
    test::on_small_disk(local, 40, [&] {
        TeamCheckoutRuntimeService checkout(team);
        const auto filler = test::fill_disk(local);
        const auto refused = checkout.acquire_checkout();
        EXPECT_FALSE(refused.ok);
        EXPECT_THAT(refused.error, HasSubstr("Auf diesem PC ist kein Platz mehr"));
        // A lock left by the refused try would keep the database taken although nobody works on
        // it.
        EXPECT_FALSE(std::filesystem::exists(team.db_path.string() + ".checkout_lock"));

        // 35 << 20 is 36,700,160 bytes, or 35 MiB. The disk is no longer full, but the refusal has
        // to come all the same.
        std::filesystem::resize_file(filler, 35 << 20);
        EXPECT_EQ(checkout.acquire_checkout().code, CheckoutCode::disk_full)
            << "a copy would leave no room for work";

        std::filesystem::remove(filler);
        const auto taken = checkout.acquire_checkout();
        EXPECT_TRUE(taken.ok) << taken.error;
    });
}

TEST(FullDisk, ACommitNeedsRoomOnTheShare)
{
    Team team;
    const auto share = team.db_path.parent_path();
    const auto aside = team.app_data.scratch() / "aside.db";
    // The small disk takes the place of the share's directory, so the database waits elsewhere and
    // is copied back under its old path.
    database::copy_database(team.db_path, aside);
    test::on_small_disk(share, 8, [&] {
        database::copy_database(aside, team.db_path);
        TeamCheckoutRuntimeService checkout(team);
        ASSERT_TRUE(checkout.acquire_checkout().ok);
        // Makes the commit need noticeably more room than an ordinary row.
        team.here(ADD_CUSTOMER, {"K-1", std::string(100'000, 'x')});
        const auto filler = test::fill_disk(share);
        const auto refused = checkout.commit_pending();
        EXPECT_FALSE(refused.ok);
        EXPECT_THAT(refused.error, HasSubstr("Auf dem Laufwerk der Team-Datenbank ist kein Platz mehr"));
        EXPECT_EQ(phase_of(refused), CheckoutPhase::checkout_active_dirty) << "work goes on";
        team.here(ADD_CUSTOMER, {"K-2", "Neu"});

        std::filesystem::remove(filler);
        const auto committed = checkout.commit_pending();
        EXPECT_TRUE(committed.ok) << committed.error;
        // K-1 from before the refusal and K-2 from after it arrive together.
        EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 2);
    });
}

TEST(FullDisk, ACommitNeedsRoomOnThisPc)
{
    Team team;
    const auto local = get_data_dir() / "team_checkout";
    test::on_small_disk(local, 40, [&] {
        TeamCheckoutRuntimeService checkout(team);
        ASSERT_TRUE(checkout.acquire_checkout().ok);
        team.here(ADD_CUSTOMER, {"K-1", "Neu"});
        const auto filler = test::fill_disk(local);
        const auto refused = checkout.commit_pending();
        EXPECT_FALSE(refused.ok);
        EXPECT_THAT(refused.error, HasSubstr("Auf diesem PC ist kein Platz mehr"));
        // A full disk here must stop the commit before any row reaches the team.
        EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 0);

        std::filesystem::remove(filler);
        const auto committed = checkout.commit_pending();
        EXPECT_TRUE(committed.ok) << committed.error;
        EXPECT_EQ(team.value_there("SELECT count(*) FROM customers"), 1);
        EXPECT_EQ(phase_of(committed), CheckoutPhase::checkout_active_clean);
    });
}

}
