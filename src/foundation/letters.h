#pragma once

#include <string>
#include <string_view>

// Single letters of UTF-8 text, for code that goes through it byte by byte.
namespace orvedo {

constexpr bool is_digit(char32_t letter)
{
    return letter >= U'0' && letter <= U'9';
}
constexpr bool is_ascii_letter(char32_t letter)
{
    return (letter >= U'a' && letter <= U'z') || (letter >= U'A' && letter <= U'Z');
}
// For words cut out byte by byte: what lies beyond ASCII belongs to them.
constexpr bool is_word_byte(char byte)
{
    return is_digit(byte) || is_ascii_letter(byte) || static_cast<unsigned char>(byte) >= 0x80;
}

// "ä" as "ae", "ß" as "ss"; the text is in small letters.
std::string write_out_umlauts(std::string text);
// As banks write names: "é" as "e" and "ł" as "l", too.
std::string in_plain_letters(std::string text);
// Without blanks and signs, in small letters and with umlauts written out: "Straße 5 (EUR)" is
// "strasse5eur".
std::string letters_and_digits(std::string_view text);
// Without signs that show nothing: soft hyphens, blanks of no width, and U+FFFE, which text copied out of a
// PDF has for each hyphen at the end of a line. No XML may hold that one. Persian words and emoji keep
// theirs, and dots that stand behind their letter become an umlaut.
std::string without_hidden_signs(std::string_view text);
// Without those and any blank, protected ones too, and in capitals: IBANs, VAT ids and the like.
std::string compact(std::string_view text);

// Of compact text: two letters, two digits, letters and digits. The second also checks the digits.
bool looks_like_iban(std::string_view text);
bool is_iban(std::string_view text);
// Of compact text, too: rough address, fine address, check digits, as in "04011000-12345-34". An order number
// such as "2027-04" looks like one as well; the second also checks the digits.
bool looks_like_leitweg_id(const std::string& text);
bool is_checked_leitweg_id(const std::string& text);

}
