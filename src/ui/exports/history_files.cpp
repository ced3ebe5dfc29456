/*
 * Finds those files of a past export run that still exist, and turns a run into the row that a
 * list shows. The finders try the recorded paths in a fixed order and return the first one on
 * disk. Building a row looks at the disk as well, since its place text comes from exported_files.
 */
#include "ui/exports/history_files.h"

#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;

// With the error code, fs::exists answers false instead of throwing for a path that cannot be
// examined, so it counts as missing.
fs::path existing(const std::string& text)
{
    std::error_code error;
    const auto path = to_path(text);
    return !text.empty() && fs::exists(path, error) ? path : fs::path();
}

fs::path first_existing(std::initializer_list<std::string> paths, bool only_readable = false)
{
    constexpr std::string_view READABLE[] = {".md", ".pdf", ".html", ".txt"};
    for (const auto& text : paths) {
        const auto path = existing(text);
        // Lower case, so that Report.PDF counts as readable too.
        const auto extension = to_lower(from_path(path.extension()));
        if (!path.empty() && (!only_readable || std::ranges::count(READABLE, extension) > 0))
            return path;
    }
    return {};
}

// The name first: the beginning of the path is the same in many rows.
std::string history_place(const exports::ExportRun& run)
{
    auto path = exported_files(run);
    if (path.empty()) // it was moved or deleted
        path = to_path(text_or(run.target_path, text_or(run.csv_path, run.zip_path)));
    std::error_code error;
    if (path.empty() && fs::is_directory(to_path(run.report_path), error)) // as folders are found
        path = to_path(run.report_path);
    return path.empty() ? run.export_id
                        : fmt::format("{} ({})", from_path(path.filename()), from_path(path.parent_path()));
}

}

fs::path readable_protocol(const exports::ExportRun& run)
{
    const auto path = first_existing({run.export_log_txt_path, run.report_path, run.target_path}, true);
    // The second look at the report ignores its extension: a report.json or a folder is still
    // better than no answer.
    return path.empty() ? existing(run.report_path) : path;
}

fs::path technical_protocol(const exports::ExportRun& run)
{
    return first_existing({run.export_log_json_path, run.report_path});
}

fs::path packed_file(const exports::ExportRun& run)
{
    return existing(run.zip_path);
}

fs::path exported_files(const exports::ExportRun& run)
{
    return first_existing({run.target_path, run.csv_path, run.zip_path});
}

Json history_row(const exports::ExportRun& run, size_t index)
{
    constexpr size_t TO_THE_SECOND = 19;
    // 2026-04-01T09:30:15.123 becomes 2026-04-01 09:30:15; a shorter text is kept whole.
    return {{"id", run.export_id}, {"index", index},
        {"created_at", replace_all(run.created_at.substr(0, TO_THE_SECOND), "T", " ")},
        {"type", text_or(run.export_type, "UNKNOWN")}, {"status", text_or(run.status, "UNKNOWN")},
        {"source", run.source}, {"batch_id", text_or(run.batch_id, run.export_id)},
        {"path", history_place(run)}};
}

}
