/*
 * Asks the Windows shell for the desktop folder and falls back to Desktop below the home folder.
 */
#include "platform/desktop_folder.h"

#include "platform/identity.h"

#include <windows.h>

#include <knownfolders.h>
#include <objbase.h>
#include <shlobj.h>

namespace orvedo::platform {

std::filesystem::path desktop_folder()
{
    wchar_t* folder = nullptr;
    const bool known = SUCCEEDED(SHGetKnownFolderPath(FOLDERID_Desktop, 0, nullptr, &folder));
    const std::filesystem::path path = known ? std::filesystem::path(folder) : home_folder() / L"Desktop";
    // The shell allocated this text, so it is freed here, after path has taken its copy.
    CoTaskMemFree(folder);
    return path;
}

}
