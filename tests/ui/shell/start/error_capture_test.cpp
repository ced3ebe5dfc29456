/*
 * Checks that installing the error capture moves an oversized log aside under its name with .old
 * added and leaves a small one as it was.
 */
#include "ui/shell/start/error_capture.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

using namespace orvedo;

TEST(ErrorCapture, NoLogGrowsForEver)
{
    const orvedo::test::TemporaryAppData data;
    const auto large = get_logs_root() / "safe_engine_runs.jsonl";
    const auto small = get_logs_root() / "safe_events.jsonl";
    for (const auto& log : {large, small})
        orvedo::test::write_text(log, "{}\n");
    // Stretches the three bytes to 11,000,000 without writing them out.
    std::filesystem::resize_file(large, 11'000'000);
    ui::install_error_capture();
    // Closed before the check, so no log is still held open.
    close_log_files();
    EXPECT_FALSE(std::filesystem::exists(large));
    EXPECT_TRUE(std::filesystem::exists(large.string() + ".old"));
    EXPECT_EQ(orvedo::test::read_text(small), "{}\n");
}
