/*
 * Checks reading JSON records by key and dotted path, parsing text within a nesting limit, and
 * telling the states of a JSON file on disk apart. The access tests work on records in memory. The
 * file tests take one path through missing, damaged, readable and unreadable in turn, so their
 * steps depend on order. The locking test holds one lock in its own thread while others ask for
 * the same and for another name.
 */
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "support/app_data.h"

#include <future>
#include <gtest/gtest.h>
#include <thread>

namespace orvedo {
namespace {

TEST(JsonAccess, AsksThreeDifferentQuestionsAboutAbsence)
{
    const Json record = {{"null", nullptr}, {"blank", "  "}, {"text", ""}, {"zero", 0}, {"no", false},
        {"list", Json::array()}};
    struct {
        // A blank text counts as set but empty, while 0 and false count as unset but not empty, so
        // neither question can stand in for the other.
        const char* key;
        bool missing, unset, empty;
    } cases[] = {{"absent", true, true, true}, {"null", false, true, true}, {"blank", false, false, true},
        {"text", false, true, true}, {"zero", false, true, false}, {"no", false, true, false},
        {"list", false, true, true}};
    for (const auto& [key, missing, unset, empty] : cases) {
        EXPECT_EQ(is_missing(record, key), missing) << key;
        EXPECT_EQ(is_unset(get(record, key)), unset) << key;
        EXPECT_EQ(is_empty(get(record, key)), empty) << key;
    }
}

TEST(JsonAccess, ReadsForeignTypesWithoutFailing)
{
    const Json record = {{"rate", "19.5"}, {"count", 3}, {"bank", "text"}};
    EXPECT_EQ(number_at(record, "rate"), 19.5);
    EXPECT_EQ(text_at(record, "count"), "3");
    // The path leads through "bank", which holds a text and has no members, so the fallback "-"
    // comes back.
    EXPECT_EQ(text_at(record, "bank.iban", "-"), "-");
    EXPECT_TRUE(list_at(record, "bank").empty());
}

TEST(JsonAccess, PutsRecordsInTheWayOfAPath)
{
    Json record = {{"payment", "text"}};
    // The text under "payment" gives way to an object because the path must pass through it. The
    // second call finds "DE1" at the end and leaves it.
    set_path_if_empty(record, "payment.bank.iban", "DE1");
    set_path_if_empty(record, "payment.bank.iban", "DE2");
    EXPECT_EQ(to_compact_json(record), R"({"payment":{"bank":{"iban":"DE1"}}})");
}

TEST(Json, IsRefusedWhenItIsNestedWithoutEnd)
{
    const auto nested = [](int depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_FALSE(parse_json(nested(100'000)));
    EXPECT_TRUE(parse_json(nested(100)));
    // The key ends in an escaped quote. A depth count that took it for the end of the text would
    // see the 100,000 brackets as nesting.
    EXPECT_TRUE(parse_json("{\"a\\\"\": \"" + std::string(100'000, '[') + "\"}")) << "a text is not nested";
}

TEST(JsonFile, TellsMissingFromDamaged)
{
    const test::TemporaryAppData data;
    const auto path = data.scratch() / "x.json";
    EXPECT_EQ(read_json_file(path).status, JsonFile::Status::missing);

    test::write_text(path, "{ broken");
    EXPECT_EQ(read_json_file(path).status, JsonFile::Status::damaged);
    // The damaged file is moved, not copied: its content is found under the returned path and the
    // old path is free again.
    const auto kept = keep_damaged_aside(path);
    EXPECT_EQ(test::read_text(kept), "{ broken");
    EXPECT_FALSE(std::filesystem::exists(path));

    test::write_text(path, "\xEF\xBB\xBF{\"name\":\"Müller\"}");
    EXPECT_EQ(text_at(read_json_file(path).value, "name"), "Müller");
    std::filesystem::remove(path);
    // A folder of that name exists but cannot be read as a file, so it is neither missing nor
    // damaged.
    std::filesystem::create_directory(path);
    EXPECT_EQ(read_json_file(path).status, JsonFile::Status::unreadable);
}

TEST(JsonFile, WaitingForOneFileDoesNotBlockAnother)
{
    auto first = lock_file_changes("a.json");
    // The returned lock is a temporary, released at the end of the statement. The thread therefore
    // waits only until "a.json" becomes free.
    std::thread waiting([] { lock_file_changes("a.json"); });
    // The pause gives the thread time to start waiting before the other file is tried.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    const auto second = std::async(std::launch::async, [] { lock_file_changes("b.json"); });
    EXPECT_EQ(second.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    // This has to come before join, which would otherwise wait for a thread that is itself waiting
    // for this lock.
    first.unlock();
    waiting.join();
}

}
}
