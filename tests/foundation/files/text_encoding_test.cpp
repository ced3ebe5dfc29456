#include "foundation/files/text_encoding.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

TEST(TextEncoding, ReadsUtf8ElseWindows1252)
{
    EXPECT_EQ(decode_text("\xEF\xBB\xBFStraße"), "Straße");
    EXPECT_EQ(decode_text("Straße 5 €"), "Straße 5 €");
    EXPECT_EQ(decode_text("Stra\xDF"
                          "e 5 \x80"),
        "Straße 5 €");
    EXPECT_EQ(decode_text("\xC0\xAF"), "À¯") << "an overlong form is no UTF-8";
    EXPECT_EQ(decode_text("PNG\x81\x8D"), std::nullopt);
}

TEST(TextEncoding, WritesWindows1252)
{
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
