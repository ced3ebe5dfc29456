/*
 * Builds a shell link through COM and saves it to a file. Each step in write_link runs only if the
 * one before succeeded, and write_shortcut turns the first failure into the system's message.
 */
#include "platform/shortcut.h"

#include "platform/wide_text.h"

#include <system_error>
#include <windows.h>

#include <objbase.h>
#include <shlobj.h>

namespace orvedo::platform {

namespace {

// An object of the shell, released at the end.
template <class Interface>
class Object {
public:
    Object() = default;
    ~Object()
    {
        if (object_)
            object_->Release();
    }
    Object(const Object&) = delete;
    Object& operator=(const Object&) = delete;

    Interface* operator->() const { return object_; }
    // For calls that return an object through void**. Use it once per object: a second pointer
    // would overwrite the first without releasing it.
    void** place() { return reinterpret_cast<void**>(&object_); }

private:
    Interface* object_ = nullptr;
};

// Being a function of its own, it releases both objects on return, before write_shortcut calls
// CoUninitialize.
HRESULT write_link(const std::filesystem::path& file, const Shortcut& shortcut)
{
    Object<IShellLinkW> link;
    Object<IPersistFile> content;
    auto result
        = CoCreateInstance(CLSID_ShellLink, nullptr, CLSCTX_INPROC_SERVER, IID_IShellLinkW, link.place());
    if (SUCCEEDED(result))
        result = link->SetPath(shortcut.program.c_str());
    if (SUCCEEDED(result))
        result = link->SetWorkingDirectory(shortcut.program.parent_path().c_str());
    if (SUCCEEDED(result))
        result = link->SetDescription(to_wide(shortcut.description).c_str());
    if (SUCCEEDED(result) && !shortcut.icon.empty())
        result = link->SetIconLocation(shortcut.icon.c_str(), 0);
    if (SUCCEEDED(result))
        result = link->QueryInterface(IID_IPersistFile, content.place());
    return SUCCEEDED(result) ? content->Save(file.c_str(), TRUE) : result;
}

}

bool knows_shortcuts()
{
    return true;
}

std::string write_shortcut(const std::filesystem::path& file, const Shortcut& shortcut)
{
    // A thread that has COM already answers S_FALSE, which counts as success and needs its
    // CoUninitialize too. One set up in another mode fails here and must not be uninitialised.
    const bool began = SUCCEEDED(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED));
    const auto result = write_link(file, shortcut);
    if (began)
        CoUninitialize();
    return SUCCEEDED(result) ? "" : std::system_category().message(result);
}

}
