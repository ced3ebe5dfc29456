/*
 * Builds the names of exported invoice files from the document number and the syntax or profile,
 * and hands out fresh paths for temporary files. Document numbers go through the path sanitizer
 * and profiles through a filter for plain ASCII characters; each has a fallback word for when
 * nothing is left. Asking for a temporary path also creates its folder and clears old files out of
 * it, but the new file itself is left to the caller.
 */
#include "einvoice/outgoing/file_names.h"

#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/export/pdf_output.h"

#include <chrono>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::hours KEPT{7 * 24};

std::string name_of(std::string_view document_number)
{
    return text_or(pdf::sanitize_filename_component(document_number), "entwurf");
}

// "basicwl" for "BASIC WL".
std::string profile_token(std::string_view profile)
{
    std::string token;
    for (const char letter : to_lower(profile))
        if ((letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') || letter == '-'
            || letter == '_')
            token += letter;
    return text_or(token, "unknown");
}

void remove_old_files(const fs::path& folder)
{
    // Taken from the clock of the file system library, because last_write_time answers in that
    // clock.
    const auto oldest = fs::file_time_type::clock::now() - KEPT;
    std::error_code ignored;
    // A file that cannot be removed stays and is tried again at the next call for this folder.
    for (const auto& entry : fs::directory_iterator(folder, ignored))
        if (entry.is_regular_file(ignored) && entry.last_write_time(ignored) < oldest)
            fs::remove(entry.path(), ignored);
}

}

std::string xrechnung_file_name(std::string_view document_number, Syntax syntax)
{
    return fmt::format("{}_{}.xml", name_of(document_number), to_lower(to_text(syntax)));
}

std::string zugferd_xml_name(std::string_view document_number, std::string_view profile)
{
    return fmt::format("{}_zugferd_cii_{}.xml", name_of(document_number), profile_token(profile));
}

std::string zugferd_pdf_name(std::string_view document_number, std::string_view profile)
{
    return fmt::format("{}_zugferd_{}.pdf", name_of(document_number), profile_token(profile));
}

fs::path temporary_file(std::string_view folder, std::string_view prefix, std::string_view extension)
{
    const auto place = get_data_dir() / "tmp" / to_path(folder);
    fs::create_directories(place);
    remove_old_files(place);
    // Four random bytes, written as eight hex digits, keep two names apart that get the same
    // stamp.
    return place
        / to_path(fmt::format("{}{}_{}{}", prefix, file_stamp(), to_hex(random_bytes(4)), extension));
}

}
