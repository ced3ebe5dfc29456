/*
 * Checks that the snapshot store refuses snapshots that say too little, keeps one for each
 * document and filters its list.
 */
#include "sales/store/snapshots.h"

#include "support/store_fixture.h"

namespace orvedo::sales {
namespace {

using database::StoreError;

class SnapshotsTest : public database::StoreTest {
protected:
    Snapshots snapshots_{store_};
};

TEST_F(SnapshotsTest, KeepsOneSnapshotForEachDocument)
{
    EXPECT_THROW(snapshots_.insert_snapshot(Json::object()), StoreError);
    EXPECT_THROW(snapshots_.insert_snapshot({{"meta", {{"doc_type", "OFFER"}}}}), StoreError);
    snapshots_.insert_snapshot(
        {{"meta", {{"snapshot_id", "s1"}, {"doc_type", "OFFER"}}}, {"doc", {{"document_number", "A1"}}}});
    // This one names A1 through doc_id instead of doc.document_number, yet it takes the place of
    // s1 and reads back with the number filled in.
    snapshots_.insert_snapshot(
        {{"meta", {{"snapshot_id", "s2"}, {"doc_type", "OFFER"}, {"status", "FINAL"}}}, {"doc_id", "A1"}});
    EXPECT_FALSE(snapshots_.get_snapshot("s1"));
    const auto snapshot = snapshots_.get_snapshot("A1").value();
    EXPECT_EQ(text_at(snapshot, "meta.snapshot_id"), "s2");
    EXPECT_EQ(text_at(snapshot, "doc.document_number"), "A1");

    EXPECT_EQ(snapshots_.list_snapshots({.doc_type = "OFFER", .status = "all"}).size(), 1u);
    EXPECT_TRUE(snapshots_.list_snapshots({.status = "DRAFT"}).empty());
    // A limit of 0 means nothing, not everything.
    EXPECT_TRUE(snapshots_.list_snapshots({.limit = 0}).empty());
}

}
}
