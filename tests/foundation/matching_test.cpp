/*
 * Checks text matching that stays bounded on very long input, and the masking of private text
 * built for such input. The matching tests use lengths far above or just beyond the limit to show
 * what is cut and what is refused.
 */
#include "foundation/matching.h"

#include "foundation/private_text.h"

#include <gtest/gtest.h>

namespace orvedo {

TEST(Matching, EndsWithAnyText)
{
    const std::regex number(R"(([a-z]+) (\d+)( [a-z]*)*)");
    std::smatch parts;
    const std::string street = "weg 12 links";
    EXPECT_TRUE(matches(street, parts, number));
    EXPECT_EQ(parts.str(2), "12");

    const auto long_text = "weg 7 " + std::string(1'000'000, 'x');
    // The whole text would fit the pattern, but it is longer than what is examined, so a full
    // match is refused. A search still succeeds because "weg 7" lies at the front.
    EXPECT_FALSE(matches(long_text, parts, number));
    EXPECT_TRUE(finds(long_text, parts, number));
    EXPECT_EQ(parts.str(2), "7");
}

TEST(Matching, CutsNoCharacterInHalf)
{
    std::string text = "x";
    // One byte plus two for each "ä" always gives an odd size. A cut at the even limit would split
    // a character, so the part ends one byte earlier.
    while (text.size() <= MATCHED_LENGTH)
        text += "ä";
    const auto part = matched_part(text);
    EXPECT_EQ(part.size(), MATCHED_LENGTH - 1);
    EXPECT_TRUE(part.ends_with("ä"));
}

TEST(Matching, LeavesOutWhatIsEnclosed)
{
    // An opening sign without its closing one encloses nothing and stays in the text.
    const std::pair<const char*, const char*> cases[]
        = {{"/Q{urn:a}Invoice[1]/Q{urn:b}ID", "/Invoice[1]/ID"}, {"Q{open", "Q{open"}, {"", ""}};
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(without_enclosed(path, "Q{", "}"), expected);
}

// One such line held up the support bundle for a minute.
TEST(PrivateText, IsFoundInTextsWithoutBlanks)
{
    for (const auto* part : {"x", "1", "a@", "password", "DE89", "C:\\Users\\", "//a", "/home/"}) {
        std::string text;
        while (text.size() < 500'000)
            text += part;
        // The address stands behind half a million characters and must be masked all the same.
        EXPECT_FALSE(mask_private_text(text + " eva@firma.de").ends_with("eva@firma.de")) << part;
    }
}

TEST(PrivateText, HidesAnIbanBesideAnySign)
{
    for (const std::string text :
        {"[DE89370400440532013000]", "{DE89 3704 0044 0532 0130 00}", "„DE89370400440532013000“"})
        EXPECT_NE(mask_private_text(text).find("<IBAN>"), std::string::npos) << text;
    // With a letter directly before it, the same run of characters belongs to a longer word and is
    // left alone.
    EXPECT_EQ(mask_private_text("XDE89370400440532013000"), "XDE89370400440532013000");
}

}
