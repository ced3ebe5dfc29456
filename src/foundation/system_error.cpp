/*
 * Turns errors into text for the user and tells when a drive is nearly full. An exception is
 * narrowed step by step: a plain one gives its own text, a system error the German sentence for
 * its code, a file system error also a path.
 */
#include "foundation/system_error.h"

#include "foundation/safe_path.h"

namespace orvedo {

std::string describe_system_error(const std::error_code& code)
{
    constexpr std::pair<std::errc, const char*> TEXTS[] = {
        {std::errc::no_space_on_device, NO_ROOM},
        {std::errc::permission_denied,
            "Der Zugriff wurde verweigert. Ist die Datei noch in einem anderen Programm geöffnet, oder fehlt "
            "Ihnen das Recht dazu?"},
        {std::errc::operation_not_permitted, "Dazu fehlt Ihnen das Recht."},
        {std::errc::read_only_file_system, "Auf dem Laufwerk kann nicht geschrieben werden."},
        {std::errc::no_such_file_or_directory,
            "Die Datei oder ihr Ordner ist nicht da. Ist das Laufwerk verbunden?"},
        {std::errc::file_exists, "An dieser Stelle liegt schon etwas mit diesem Namen."},
        {std::errc::is_a_directory, "An dieser Stelle liegt ein Ordner mit diesem Namen."},
        {std::errc::not_a_directory, "Der Ordner ist keiner."},
        {std::errc::filename_too_long, "Der Name ist zu lang. Bitte wählen Sie einen kürzeren."},
        {std::errc::io_error, "Das Laufwerk meldet einen Fehler. Ist es noch verbunden?"},
    };
    // The comparison goes through the portable error condition, so a native code of the platform
    // matches when the library maps it to one of these values.
    for (const auto& [known, text] : TEXTS)
        if (code == known)
            return text;
    return "Das Betriebssystem meldet: " + code.message();
}

std::string describe_error(const std::exception& error)
{
    const auto* of_system = dynamic_cast<const std::system_error*>(&error);
    if (!of_system)
        return error.what();
    auto text = describe_system_error(of_system->code());
    const auto* of_files = dynamic_cast<const std::filesystem::filesystem_error*>(&error);
    // Of two paths, as in a copy or a rename, the second is shown, otherwise the first.
    if (of_files && !of_files->path1().empty())
        text += "\n" + from_path(of_files->path2().empty() ? of_files->path1() : of_files->path2());
    return text;
}

bool has_no_room(const std::filesystem::path& folder)
{
    constexpr uintmax_t LEAST = 1 << 20; // what is left of a letter or a report that did not fit
    std::error_code unknown; // then it is the largest number
    // On failure each field is the largest number, so the comparison is false. Exactly 1,048,576
    // bytes still count as room.
    return std::filesystem::space(folder, unknown).available < LEAST;
}

}
