/*
 * Checks the helpers for text, safe paths, dates and hashes, mostly with tables of input and
 * expected output. The inputs are the awkward ones: letters outside ASCII, paths that lead out of
 * a folder and days that do not exist.
 */
#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

TEST(Text, KnowsUmlautsAndSpecialBlanks)
{
    EXPECT_EQ(trimmed("\u00A0 Müller\t"), "Müller");
    // The result can be longer than the input, as ß has become two letters.
    EXPECT_EQ(to_upper("größe"), "GRÖSSE");
    EXPECT_TRUE(equals_ignoring_case("STRASSE", "Straße"));
    // Counts characters and not bytes: in UTF-8 these two take four.
    EXPECT_EQ(first_characters("Äöü", 2), "Äö");
    EXPECT_EQ(collapse_blanks("  a \n\t b "), "a b");
}

TEST(Text, ChangesTheCaseOfEveryScript)
{
    // Lower case and folding differ on purpose. Lower case keeps ß and writes Σ at the end of a
    // word as ς, while folding gives ss and σ so that spellings compare equal.
    const struct {
        const char* text;
        const char* lower;
        const char* folded;
    } cases[] = {
        {"MÜLLER & Söhne – 5 €", "müller & söhne – 5 €", "müller & söhne – 5 €"},
        {"Straße", "straße", "strasse"},
        {"×ÀÞ 10 m²", "×àþ 10 m²", "×àþ 10 m²"},
        {"ŸΣ Łódź", "ÿς łódź", "ÿσ łódź"},
    };
    for (const auto& [text, lower, folded] : cases) {
        EXPECT_EQ(to_lower(text), lower);
        EXPECT_EQ(fold(text), folded);
    }
}

TEST(SafePath, KeepsDataInsideItsFolder)
{
    struct {
        const char *text, *segment;
    } cases[] = {{"../../etc", "etc"}, {"...", "unknown"}, {"a/b:c", "a_b_c"}, {"Müller GmbH", "Müller_GmbH"},
        {"550e8400-e29b-41d4-a716-446655440000", "550e8400-e29b-41d4-a716-446655440000"}};
    for (const auto& [text, segment] : cases)
        EXPECT_EQ(safe_segment(text), segment);

    const test::TemporaryAppData data;
    // Makes "out/etc/passwd" look as if it lay inside, though the link leads to the root.
    // Comparing the text of the path would not notice.
    std::filesystem::create_directory_symlink("/", data.scratch() / "out");
    EXPECT_TRUE(resolve_inside(data.scratch(), "a/b.pdf"));
    for (const char* path : {"../b.pdf", "/etc/passwd", "a/../../b", "out/etc/passwd", ""})
        EXPECT_FALSE(resolve_inside(data.scratch(), path)) << path;
}

TEST(Time, ReadsDaysThatExist)
{
    EXPECT_EQ(to_iso(parse_date("31.01.2026").value()), "2026-01-31");
    // February 2026 has 28 days, so 30 days after 31 January is 2 March.
    EXPECT_EQ(to_german(add_days(parse_date("2026-01-31").value(), 30)), "02.03.2026");
    for (const char* text : {"31.02.2025", "2026-13-01", "1.1.26", "", "2026-01-31T10:00:00"})
        EXPECT_FALSE(parse_date(text)) << text;
    const auto now = utc_now_iso();
    EXPECT_EQ(to_utc_iso(parse_utc_iso(now).value()), now);
}

TEST(Hash, MatchesKnownDigests)
{
    EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(sha1_hex("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    // Position 14 holds the version digit of a UUID, and 4 stands for a random one.
    EXPECT_EQ(random_uuid()[14], '4');
}

}
}
