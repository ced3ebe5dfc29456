/*
 * Appends one line per event to a log file; errors of the folder or the stream are not reported,
 * so that an export goes on without its log.
 */
#include "einvoice/outgoing/export_log.h"

#include "foundation/paths.h"
#include "foundation/private_text.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <filesystem>
#include <fstream>

namespace orvedo::einvoice {

ExportLog::ExportLog() : run_id_(file_stamp()) { }

void ExportLog::write(const char* level, const std::string& message) const
{
    std::error_code ignored;
    std::filesystem::create_directories(get_logs_root(), ignored);
    // 2026-01-31 10:15:00,123
    auto time = replace_all(replace_all(local_now_iso(), "T", " "), ".", ",");
    // Cuts the time after the milliseconds: 10 characters of date, a space, 8 of time, a comma and
    // 3 digits make 23.
    time.resize(std::min<size_t>(time.size(), 23));
    std::ofstream file(get_logs_root() / "xrechnung_xml_generation.log", std::ios::app | std::ios::binary);
    // The first word is the event's name and is written unmasked before the run's number; private
    // text belongs after it.
    const auto name = message.substr(0, message.find_first_of(" \n"));
    file << fmt::format("{} [{}] {} run_id={}{}\n", time, level, name, run_id_,
        replace_all(mask_private_text(message.substr(name.size())), "<LOCALAPPDATA>", "%LOCALAPPDATA%"));
}

}
