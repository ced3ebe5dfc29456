/*
 * Opens files and folders through xdg-open; showing a file opens the folder around it without
 * selecting the file.
 */
#include "platform/desktop.h"

#include "platform/process.h"

#include <thread>

namespace orvedo::platform {

bool open_document(const std::filesystem::path& path)
{
    std::error_code error;
    // Fails when nothing is there. Links are resolved first, so that the real file's extension is
    // checked and not the link's.
    const auto target = std::filesystem::canonical(path, error);
    const bool is_folder = !error && std::filesystem::is_directory(target, error);
    if (error
        || !(is_folder || (std::filesystem::is_regular_file(target, error) && is_known_document(target))))
        return false;
    const auto opener = find_program("xdg-open");
    if (!opener)
        return false;
    // Some desktops keep the opener running as long as the document is open.
    std::thread([arguments = std::vector{opener->string(), target.string()}] {
        run_child({.arguments = arguments});
    }).detach();
    // True means that an opener was found and handed to the thread; its result is not known here.
    return true;
}

bool show_in_folder(const std::filesystem::path& file)
{
    return open_document(file.parent_path());
}

}
