/*
 * Decodes bytes as UTF-8, UTF-16 or Windows-1252 and encodes the other way, with the expected
 * bytes spelled out.
 */
#include "foundation/files/text_encoding.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

TEST(TextEncoding, ReadsUtf8ElseWindows1252)
{
    EXPECT_EQ(decode_text("\xEF\xBB\xBFStraße"), "Straße");
    EXPECT_EQ(decode_text("Straße 5 €"), "Straße 5 €");
    // The literal is split because the e that follows would otherwise be read as a further hex
    // digit.
    EXPECT_EQ(decode_text("Stra\xDF"
                          "e 5 \x80"),
        "Straße 5 €");
    EXPECT_EQ(decode_text("\xC0\xAF"), "À¯") << "an overlong form is no UTF-8";
    // Windows-1252 assigns no character to 0x81 and 0x8D, so no decoding is left.
    EXPECT_EQ(decode_text("PNG\x81\x8D"), std::nullopt);
}

TEST(TextEncoding, ReadsUtf16ByItsMark)
{
    using namespace std::string_view_literals;
    // The sv suffix keeps the zero bytes, at which a plain literal would end. D83D and DE00 are
    // the two halves of one character.
    EXPECT_EQ(decode_text("\xFF\xFE\xF6\0;\0\x3D\xD8\0\xDE"sv), "ö;😀");
    EXPECT_EQ(decode_text("\xFE\xFF\0\xF6\0;"sv), "ö;");
    EXPECT_EQ(decode_text("\xFF\xFE\xF6"sv), std::nullopt);
    EXPECT_EQ(decode_text("\xFF\xFE\x3D\xD8"sv), std::nullopt) << "half a character";
}

TEST(TextEncoding, WritesWindows1252)
{
    // The arrow, Ł and ź have no place in Windows-1252 and become question marks; ó has one, 0xF3.
    EXPECT_EQ(to_windows_1252("Größe – 5 € → Łódź"),
        "Gr\xF6\xDF"
        "e \x96 5 \x80 ? ?\xF3"
        "d?");
    EXPECT_EQ(with_byte_order_mark("a"),
        "\xEF\xBB\xBF"
        "a");
}

}
}
