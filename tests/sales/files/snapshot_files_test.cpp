/*
 * Saves two snapshots under one number, whose slash cannot stand in a file name, and checks that
 * both load again.
 */
#include "sales/files/snapshot_files.h"

#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

TEST(SnapshotFiles, KeepEveryCopy)
{
    const test::TemporaryAppData data;
    const auto first = save_snapshot("RE/1", {{"doc_id", "RE/1"}, {"rev", 1}});
    const auto second = save_snapshot("RE/1", {{"doc_id", "RE/1"}, {"rev", 2}});
    EXPECT_EQ(load_snapshot(first).value().at("rev"), 1);
    EXPECT_EQ(load_snapshot(second).value().at("rev"), 2);

    // The first three bytes are a UTF-8 byte order mark, which loading must skip.
    test::write_text(data.scratch() / "marked.json", "\xEF\xBB\xBF{\"rev\": 3}");
    EXPECT_EQ(load_snapshot(data.scratch() / "marked.json").value().at("rev"), 3);
    EXPECT_FALSE(load_snapshot(data.scratch() / "missing.json"));
}

}
}
