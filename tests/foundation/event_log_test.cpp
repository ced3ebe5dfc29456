/*
 * Checks that what the program logs about events, program runs and exceptions holds no private
 * text. Events and runs are written as one JSON object per line below get_logs_root(), and the
 * tests read those files back instead of trusting return values alone. JobRunner writes a run
 * record too, so its tests look into the same file as those of log_run_metadata.
 */
#include "foundation/event_log.h"

#include "foundation/job_runner.h"
#include "foundation/paths.h"
#include "foundation/program/debug_log.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

class EventLogTest : public testing::Test {
protected:
    // The tests depend on starting with empty logs, since at(0) is meant to be a test's own first
    // record.
    test::TemporaryAppData app_data;

    // The newline after the last record leaves an empty piece when splitting, which is no JSON and
    // has to be skipped.
    std::vector<Json> lines(const char* file) const
    {
        std::vector<Json> records;
        for (const auto& line : split(test::read_text(get_logs_root() / file), "\n"))
            if (!line.empty())
                records.push_back(Json::parse(line));
        return records;
    }
    // Sends the text through the real log and takes the last record, so it can be called
    // repeatedly within one test.
    std::string logged(const std::string& text)
    {
        log_safe_event("test", {{"value", text}});
        return lines("safe_events.jsonl").back()["value"];
    }
};

// Fields go by their key, whatever the case and depth: Customer_ID, bank_rows and the iban inside
// the list are dropped, while profile_name and positions_count stay.
TEST_F(EventLogTest, DropsBusinessFieldsAtEveryDepth)
{
    log_safe_event("export.done",
        {{"ok", true}, {"total", 12}, {"name", "Meier"}, {"profile_name", "Büro"}, {"Customer_ID", 4},
            {"counts", {{"positions_count", 3}, {"bank_rows", 9}}},
            {"list", {{{"iban", "x"}, {"kept", 1}}}}});
    auto record = lines("safe_events.jsonl").at(0);
    EXPECT_TRUE(record["ts"].get<std::string>().ends_with("+00:00"));
    // The time differs in each run, so it is removed before the exact comparison.
    record.erase("ts");
    EXPECT_EQ(to_json_line(record),
        R"({"event": "export.done", "ok": true, "profile_name": "Büro", "counts": {"positions_count": 3}, "list": [{"kept": 1}]})");
}

TEST_F(EventLogTest, TellsWhatCausedAnExceptionWithoutPrivateText)
{
    try {
        try {
            throw std::invalid_argument("eva.m@firma-x.de unbekannt");
        } catch (...) {
            std::throw_with_nested(std::runtime_error("12345 Ort fehlt"));
        }
    } catch (const std::exception& error) {
        const auto safe = sanitize_exception(error);
        // throw_with_nested throws a type of the library's own that derives from runtime_error, so
        // the full name varies and a part of it is sought.
        EXPECT_NE(safe.name.find("std::runtime_error"), std::string::npos) << safe.name;
        EXPECT_TRUE(safe.text.ends_with("<ZIP> Ort fehlt\nstd::invalid_argument: <EMAIL> unbekannt"))
            << safe.text;
    }
}

// Five digits alone count as a ZIP, not four or six. An IBAN is masked even with a wrong check
// number, but DE883704004405320130001 has 23 characters, one too many, and stays.
TEST_F(EventLogTest, MasksPrivateText)
{
    const auto data = platform::environment(APPDATA_ENV);
    struct {
        std::string text;
        std::string expected;
    } cases[] = {
        {data + "/Orvedo/x", "<LOCALAPPDATA>/Orvedo/x"},
        {"an eva.m@firma-x.de, 12345 Ort, 1234 und 123456", "an <EMAIL>, <ZIP> Ort, 1234 und 123456"},
        {"DE89 3704 0044 0532 0130 00 ok", "<IBAN> ok"},
        {"at611904300234573201,NL91ABNA0417164300 und DE883704004405320130001",
            "<IBAN>,<IBAN> und DE883704004405320130001"},
        {"DE88370400440532013000 DE89-3704-0044-0532-0130-00 (mit Tippfehler)",
            "<IBAN> <IBAN> (mit Tippfehler)"},
        {R"(C:\Users\Max Müller\AppData\Local\Orvedo\a c:/Users/max/b)",
            R"(<LOCALAPPDATA>\Orvedo\a <USERPROFILE>/b)"},
        {R"("\\server\daten\x" https://example.org/a/b)", R"("<NETWORK>\x" https://example.org/a/b)"},
        {R"({"db_password": "a b", "x": 1} Token=abc, fertig)",
            R"({"db_password": <SECRET>, "x": 1} Token=<SECRET>, fertig)"},
        {"Hauptstraße 5, Straße 5, Str. 5, Str.5", "Hauptstraße 5, <ADDR> 5, Str. 5, <ADDR>5"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(logged(text), expected);
}

TEST_F(EventLogTest, AnEventThatCannotBeWrittenIsLostInSilence)
{
    // A file named "data" stands where a directory is needed, so no log can be created. Events
    // swallow that, while log_run_metadata throws and leaves it to its caller.
    test::write_text(app_data.root() / "data", "a file in the way");
    log_safe_event("lost");
    EXPECT_THROW(log_run_metadata({}), std::exception);
}

TEST_F(EventLogTest, RecordsRunsWithoutContentOrPaths)
{
    const auto record = log_run_metadata({.command = {"java", "-jar", "C:\\tools\\v.jar", "rechnung.XML"},
        .hashes = {{"input_xml", "ab"}, {"tool", "cd"}},
        .exit_code = 0,
        .duration_sec = 0.0025,
        .extra
        = {{"stdout_len", 10}, {"cwd", ""}, {"note", std::string(300, 'x')}, {"found", "a <?xml version"}}});
    EXPECT_EQ(record["command"], "java -jar <PATH> <XML_FILE>");
    // 0.0025 s are 2.5 ms, recorded as 2.
    EXPECT_EQ(record["duration_ms"], 2);
    // The hash of the invoice is dropped as well, since it would identify the content.
    EXPECT_EQ(record["hashes"].dump(), R"({"tool":"cd"})");
    EXPECT_EQ(record["extra"]["note"], std::string(240, 'x') + "...(truncated)");
    EXPECT_EQ(record["extra"]["found"], "<XML_CONTENT>");
    EXPECT_FALSE(record["extra"].contains("stdout_len"));
    EXPECT_EQ(lines("safe_engine_runs.jsonl").at(0), record);
}

TEST_F(EventLogTest, AJobKeepsTheBeginningOfItsOutputAndLeavesARecord)
{
    const auto result = JobRunner(100).run({.command = {"sh", "-c", "printf 'ä%.0s' $(seq 300); exit 3"}});
    EXPECT_EQ(result.exit_code, 3);
    // The shell prints 300 times "ä", two bytes each. 256 characters are kept although 100 were
    // asked for, and the cut counts characters, so none is split.
    EXPECT_EQ(result.stdout_text.size(), 2 * 256 + std::string("...(truncated)").size());
    EXPECT_EQ(lines("safe_engine_runs.jsonl").at(0)["extra"].dump(), R"({"cwd":"","shell":false})");
}

// The run log can't be written here, yet a result must come back: -1 with an error text for a
// missing program.
TEST_F(EventLogTest, AJobNeverThrows)
{
    test::write_text(app_data.root() / "data", "no place for the log");
    const auto absent = JobRunner().run({.command = {"no-such-program"}});
    EXPECT_EQ(absent.exit_code, -1);
    EXPECT_FALSE(absent.error.empty());
    // A cancel check that throws counts as "not cancelled", and the job runs to its end.
    const auto undisturbed = JobRunner().run(
        {.command = {"sleep", "0.2"}, .cancelled = []() -> bool { throw std::runtime_error("no answer"); }});
    EXPECT_EQ(undisturbed.exit_code, 0);
    const auto cancelled = JobRunner().run({.command = {"sleep", "20"}, .cancelled = [] { return true; }});
    EXPECT_TRUE(cancelled.canceled);
    EXPECT_FALSE(cancelled.succeeded());
}

TEST(SplitCommand, KeepsQuotedBlanksAndBackslashes)
{
    // Backslashes are plain characters, "" yields an empty argument, and a quoted part joins the
    // letters next to it.
    EXPECT_EQ(split_command(R"("C:\Program Files\vera\verapdf.bat"  -v "" 'a b'c)"),
        (std::vector<std::string>{R"(C:\Program Files\vera\verapdf.bat)", "-v", "", "a bc"}));
    EXPECT_TRUE(split_command("  ").empty());
}

TEST_F(EventLogTest, ADebugLogBeginsAnewInEachRun)
{
    const auto path = get_logs_root() / "debug/amounts_calculation.log";
    // Has to be written before the logger is first fetched, as that is when the old content goes.
    test::write_text(path, "former run\n");
    auto& log = get_debug_logger("amounts_calculation");
    EXPECT_EQ(&log, &get_debug_logger("amounts_calculation"));
    // The snapshot has no amounts, which gives the error line, and five positions, of which three
    // are listed and two counted.
    log_snapshot_summary(
        log, {{"doc_id", "RE-1"}, {"lines", {{{"name", "a"}}, Json(), Json(), Json(), Json()}}});
    const auto text = test::read_text(path);
    EXPECT_EQ(text.find("former run"), std::string::npos);
    EXPECT_NE(
        text.find("debug.amounts_calculation - ERROR    - ❌ AMOUNTS BLOCK FEHLT!\n"), std::string::npos);
    EXPECT_NE(text.find("  ... und 2 weitere Position(en)\n"), std::string::npos);
}

}
}
