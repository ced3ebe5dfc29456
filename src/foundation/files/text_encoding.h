#pragma once

#include <optional>
#include <string>
#include <string_view>

// Text files of banks, spreadsheets and tax software come in several encodings.
namespace orvedo {

bool is_utf8(std::string_view bytes);

// UTF-16 with a byte-order mark, UTF-8 with or without one, else Windows-1252; the mark is left out. Nothing
// for bytes that are none of these: a file that is no text.
std::optional<std::string> decode_text(std::string_view bytes);

// "?" for every character that Windows-1252 lacks.
std::string to_windows_1252(std::string_view text);
// By this mark spreadsheet programs recognise UTF-8.
std::string with_byte_order_mark(std::string_view text);

}
