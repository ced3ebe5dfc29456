#pragma once

#include <string>

// UTF-8 and the text of Windows; only the Windows halves use it.
namespace orvedo::platform {

std::wstring to_wide(const std::string& text);
std::string to_utf8(const std::wstring& text);

}
