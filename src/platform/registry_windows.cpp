/*
 * Keeps text values below HKEY_CURRENT_USER, with keys, names and values turned from UTF-8 into
 * wide text and back. Failures come out as an empty answer or false, without a reason.
 */
#include "platform/registry.h"

#include "platform/wide_text.h"

#include <windows.h>

namespace orvedo::platform {

namespace {

class UserRegistry final : public Registry {
public:
    std::optional<std::string> read(const std::string& key, const std::string& name) const override
    {
        const auto wide_key = to_wide(key);
        const auto wide_name = to_wide(name);
        DWORD bytes = 0;
        // This call only asks for the size in bytes, closing null included. A value that is not
        // REG_SZ fails here already.
        if (RegGetValueW(HKEY_CURRENT_USER, wide_key.c_str(), wide_name.c_str(), RRF_RT_REG_SZ, nullptr,
                nullptr, &bytes)
            != ERROR_SUCCESS)
            return std::nullopt;
        std::wstring text(bytes / sizeof(wchar_t), L'\0');
        if (RegGetValueW(HKEY_CURRENT_USER, wide_key.c_str(), wide_name.c_str(), RRF_RT_REG_SZ, nullptr,
                text.data(), &bytes)
            != ERROR_SUCCESS)
            return std::nullopt;
        // Going through c_str() ends the text at its first null, so the closing one counted into
        // the buffer stays out.
        return to_utf8(text.c_str());
    }

    bool write(const std::string& key, const std::string& name, const std::string& text) override
    {
        const auto value = to_wide(text);
        // The size covers the closing null: "abc" is stored as 4 characters, 8 bytes.
        return RegSetKeyValueW(HKEY_CURRENT_USER, to_wide(key).c_str(), to_wide(name).c_str(), REG_SZ,
                   value.c_str(), static_cast<DWORD>((value.size() + 1) * sizeof(wchar_t)))
            == ERROR_SUCCESS;
    }

    bool remove(const std::string& key, const std::string& name) override
    {
        return RegDeleteKeyValueW(HKEY_CURRENT_USER, to_wide(key).c_str(), to_wide(name).c_str())
            == ERROR_SUCCESS;
    }
};

}

std::unique_ptr<Registry> make_system_registry()
{
    return std::make_unique<UserRegistry>();
}

}
