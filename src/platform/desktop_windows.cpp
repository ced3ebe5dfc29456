/*
 * Opens files and folders through the Windows shell and shows a file selected in its folder, or
 * else just opens the folder.
 */
#include "platform/desktop.h"

#include "platform/file.h"

#include <windows.h>

#include <shellapi.h>
#include <shlobj.h>

namespace orvedo::platform {

bool open_document(const std::filesystem::path& path)
{
    std::error_code error;
    const auto target = canonical_path(path);
    const bool is_document = std::filesystem::is_regular_file(target, error) && is_known_document(target);
    if (!is_document && !std::filesystem::is_directory(target, error))
        return false;
    // ShellExecuteW returns no real handle: a value above 32 means success, the others are error
    // codes.
    constexpr INT_PTR LARGEST_ERROR = 32;
    const auto opened = ShellExecuteW(nullptr, L"open", target.c_str(), nullptr, nullptr, SW_SHOWNORMAL);
    return reinterpret_cast<INT_PTR>(opened) > LARGEST_ERROR;
}

bool show_in_folder(const std::filesystem::path& file)
{
    auto native = file;
    // ILCreateFromPathW expects backslashes between the names.
    native.make_preferred();
    auto* item = ILCreateFromPathW(native.c_str());
    // With a count of 0 the item itself is selected in its parent folder.
    const bool shown = item && SUCCEEDED(SHOpenFolderAndSelectItems(item, 0, nullptr, 0));
    ILFree(item);
    return shown || open_document(file.parent_path());
}

}
