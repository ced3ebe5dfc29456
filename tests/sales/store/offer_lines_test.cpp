/*
 * Checks that saving an offer also writes its lines to an offer_lines table in the database, and
 * that the offer is still stored when that table lacks the needed columns.
 */
#include "repository_fixture.h"

#include "database/connection.h"

namespace orvedo::sales {
namespace {

using OfferLines = RepositoryTest;

TEST_F(OfferLines, AreWrittenWhereTheDatabaseKeepsThem)
{
    auto db = database::open_connection(repository_.db_path(), database::Access::write);
    db.exec("CREATE TABLE offer_lines (offer_id INTEGER, line_id, description, quantity, unit, unit_price,"
            " line_total, product_code, notes)");
    auto offer = document("OFFER", "AN-1");
    repository_.save_offer(offer);
    // The table's offer_id holds the rowid of the offers row, while offers.offer_id holds the
    // number "AN-1", hence the join.
    const auto lines = database::query(
        db, "SELECT l.* FROM offer_lines l JOIN offers o ON o.rowid = l.offer_id WHERE o.offer_id = 'AN-1'");
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(text_at(lines[0], "description"), "Kabel verlegen");
    EXPECT_EQ(number_at(lines[0], "quantity"), 2.0);
    // The fixture's line names no unit, so "Stk" is filled in during the save.
    EXPECT_EQ(text_at(lines[0], "unit"), "Stk");

    db.exec("DROP TABLE offer_lines; CREATE TABLE offer_lines (offer_id INTEGER)");
    auto second = document("OFFER", "AN-2");
    repository_.save_offer(second);
    EXPECT_TRUE(repository_.get_offer("AN-2")) << "an unfit table does not stop the offer";
}

}
}
