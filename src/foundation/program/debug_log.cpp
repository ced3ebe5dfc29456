/*
 * Writes named debug logs, each to its own file below the logs folder, and repeats lines above
 * DEBUG on stderr. `get_debug_logger` creates a log at the first request for its name and hands
 * out the same object afterwards. The functions for snapshots and lines take such a log and turn
 * JSON into readable text. They pass a fallback for each value they show, so "N/A" or "0" can also
 * stand for a missing one.
 */
#include "foundation/program/debug_log.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/identity.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace orvedo {

namespace {

constexpr size_t SHOWN_LINES = 3;

const std::string RULE(60, '=');

std::string shown(const Json& record, const char* key, const char* fallback = "N/A")
{
    return text_at(record, key, fallback);
}

void log_line_adjustments(DebugLog& log, const char* title, const Json& adjustments)
{
    // An empty list leaves no heading behind.
    if (adjustments.empty())
        return;
    log.info(fmt::format("  {}: {}", title, adjustments.size()));
    for (size_t index = 0; index < adjustments.size(); ++index)
        log.info(fmt::format("    [{}] Reason: {}, Amount: {}, Percent: {}", index + 1,
            shown(adjustments[index], "reason"), shown(adjustments[index], "amount", "0"),
            shown(adjustments[index], "percent", "0")));
}

}

bool is_switched_on(const char* variable)
{
    // Blanks and case do not matter, so " True " switches on. Other values, the empty one
    // included, leave it off.
    const auto value = to_lower(trimmed(platform::environment(variable)));
    return value == "1" || value == "on" || value == "yes" || value == "true";
}

DebugLog::DebugLog(const std::string& name) : name_("debug." + name)
{
    // The name becomes a file name through `safe_segment`, while the lines themselves carry it
    // with the prefix "debug.".
    const auto path = get_logs_root() / "debug" / to_path(safe_segment(name) + ".log");
    std::filesystem::create_directories(path.parent_path());
    // Truncating means that a file holds only what was written since its log was last opened.
    file_.open(path, std::ios::trunc);
    if (!file_)
        throw std::system_error(std::make_error_code(std::errc::io_error), from_path(path));
    const std::string rule(80, '=');
    for (const auto& line :
        {rule, "Debug-Logger initialisiert: " + name, "Log-Datei: " + from_path(path), rule}) {
        info(line);
        Logger(name_.c_str()).info("{}", line); // what follows may be business data and stays here
    }
}

void DebugLog::write(const char* level, const std::string& message)
{
    // The first 19 characters are date and time to the second; position 10 is the T between them.
    // "2025-07-10T14:03:05.123" becomes "2025-07-10 14:03:05".
    auto time = local_now_iso().substr(0, 19);
    time[10] = ' ';
    const auto line = fmt::format("{} - {} - {:<8} - {}\n", time, name_, level, message);
    // The line is built before the lock is taken. Holding it for both outputs keeps lines of
    // several threads whole and in the same order in the file and on stderr.
    const std::lock_guard lock(mutex_);
    // Flushed line by line, so that the last lines before a crash are in the file.
    file_ << line << std::flush;
    if (std::string_view(level) != "DEBUG")
        std::fputs(line.c_str(), stderr);
}

DebugLog& get_debug_logger(const std::string& name)
{
    static std::mutex mutex;
    static std::map<std::string, std::unique_ptr<DebugLog>> logs;
    // Held while the log is constructed too, so that two threads cannot open and truncate the same
    // file. When the constructor throws, the entry stays empty and the next call tries again.
    const std::lock_guard lock(mutex);
    auto& log = logs[name];
    if (!log)
        log = std::make_unique<DebugLog>(name);
    // The reference stays valid until the program ends, since entries are not removed.
    return *log;
}

void log_snapshot_summary(DebugLog& log, const Json& snapshot, const std::string& stage)
{
    log.info(stage.empty() ? "=== SNAPSHOT SUMMARY ===" : "=== SNAPSHOT SUMMARY [" + stage + "] ===");
    // `sales/`, which knows all places, stands above this folder.
    const auto doc_id = first_text(snapshot, {"doc_id", "doc.document_id"});
    const auto doc_type = first_text(snapshot, {"doc_type", "doc.type"});
    log.info("Document ID: " + (doc_id.empty() ? "N/A" : doc_id));
    log.info("Document Type: " + (doc_type.empty() ? "N/A" : doc_type));

    // A missing block is reported as an error, but the rest of the summary is still written.
    if (const auto& amounts = get(snapshot, "amounts"); is_unset(amounts)) {
        log.error("❌ AMOUNTS BLOCK FEHLT!");
    } else {
        log.info("Amounts Block:");
        for (const char* key : {"subtotal_net", "allowance_total", "charge_total", "tax_exclusive",
                 "tax_total", "total_gross", "payable"})
            log.info(fmt::format("  {}: {}", key, shown(amounts, key)));
    }

    const auto& lines = list_at(snapshot, "lines");
    log.info(fmt::format("Lines: {} Position(en)", lines.size()));
    for (size_t index = 0; index < std::min(lines.size(), SHOWN_LINES); ++index)
        log.info(fmt::format("  Line {}: {} - Net: {}, Qty: {}", index + 1, shown(lines[index], "name"),
            shown(lines[index], "amount_net", "0"), shown(lines[index], "quantity", "0")));
    // With five lines, three are shown and this reports the other two.
    if (lines.size() > SHOWN_LINES)
        log.info(fmt::format("  ... und {} weitere Position(en)", lines.size() - SHOWN_LINES));
    if (const auto& allowances = list_at(snapshot, "allowances"); !allowances.empty())
        log.info(fmt::format("Document Allowances: {}", allowances.size()));
    if (const auto& charges = list_at(snapshot, "charges"); !charges.empty())
        log.info(fmt::format("Document Charges: {}", charges.size()));
    log.info(RULE);
}

void log_line_details(DebugLog& log, const Json& lines)
{
    // Inputs and results are kept apart so that the adjustments of a line appear between them, in
    // the order of the calculation.
    constexpr std::pair<const char*, const char*> INPUTS[]
        = {{"Quantity", "quantity"}, {"Unit Price", "unit_price"}, {"Discount %", "discount_percent"},
            {"Discount Amount", "discount_amount"}};
    constexpr std::pair<const char*, const char*> RESULTS[]
        = {{"Line Extension", "line_extension_amount"}, {"Net Amount", "amount_net"}};

    log.info("=== LINE DETAILS ===");
    for (size_t index = 0; index < lines.size(); ++index) {
        const auto& line = lines[index];
        // The line break at the start puts the title on a row of its own, below the one with time
        // and level.
        log.info(fmt::format("\nLine {}: {}", index + 1, shown(line, "name")));
        log.info("  Item ID: " + shown(line, "item_id"));
        for (const auto& [title, key] : INPUTS)
            log.info(fmt::format("  {}: {}", title, shown(line, key, "0")));
        log_line_adjustments(log, "Line Allowances", list_at(line, "line_allowances"));
        log_line_adjustments(log, "Line Charges", list_at(line, "line_charges"));
        for (const auto& [title, key] : RESULTS)
            log.info(fmt::format("  {}: {}", title, shown(line, key, "0")));
        log.info(fmt::format("  Tax Rate: {}%", shown(line, "tax_rate", "0")));
        log.info("  Gross Amount: " + shown(line, "gross_amount", "0"));
    }
    log.info(RULE);
}

}
