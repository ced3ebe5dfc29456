/*
 * Checks reading, separator detection and writing of CSV on texts in memory, ending with a row
 * that is written and read back.
 */
#include "foundation/files/csv.h"

#include <gmock/gmock.h>

namespace orvedo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(Csv, ReadsQuotesLineBreaksAndBlankLines)
{
    const auto rows
        = read_csv("Name;Text\r\n\r\n\"Müller; \"\"Max\"\"\";\"eins\r\nzwei\"\n\"Löwen\" GmbH;\rx");
    ASSERT_EQ(rows.size(), 5u);
    EXPECT_THAT(rows[0].fields, ElementsAre("Name", "Text"));
    EXPECT_THAT(rows[1].fields, IsEmpty());
    EXPECT_THAT(rows[2].fields, ElementsAre("Müller; \"Max\"", "eins\r\nzwei"));
    EXPECT_EQ(rows[2].line, 3u);
    EXPECT_THAT(rows[3].fields, ElementsAre("Löwen GmbH", ""));
    EXPECT_EQ(rows[3].line, 5u);
    EXPECT_THAT(rows[4].fields, ElementsAre("x"));
}

TEST(Csv, NamesTheLineOfAQuoteThatIsNeverClosed)
{
    try {
        read_csv("a;b\n1;\"cut off\n2;3\n");
        FAIL();
    } catch (const CsvError& error) {
        EXPECT_THAT(error.what(), HasSubstr("Zeile 2"));
    }
}

TEST(Csv, DetectsTheSeparator)
{
    // Separators inside quotes do not count, as the fourth case shows, and a text without any hint
    // gives a semicolon.
    struct {
        const char* text;
        char separator;
    } const cases[] = {
        {"Name;Ort\nMüller, Max;Berlin\nMaier, Eva;Bonn", ';'},
        {"Name,Ort,Preis\nMüller,Berlin,1\nMaier,Bonn,2\n", ','},
        {"Name\tOrt\nMüller, Max\tBerlin\n", '\t'},
        {"\"Nr;1\",\"a;b;c\",x\n\"Nr;2\",\"a\",x\n", ','},
        {"a;b\nc;d;e\nf\n", ';'},
        {"", ';'},
    };
    for (const auto& [text, separator] : cases)
        EXPECT_EQ(detect_csv_separator(text), separator) << text;
}

TEST(Csv, WritesWhatItReads)
{
    const std::vector<std::string> fields{"a;b", "5\" Rohr", "", "eins\nzwei", "1,5"};
    std::string csv;
    append_csv_row(csv, fields);
    EXPECT_EQ(csv, "\"a;b\";\"5\"\" Rohr\";;\"eins\nzwei\";1,5\r\n");
    EXPECT_EQ(read_csv(csv).front().fields, fields);
    // With a comma as separator, 1,5 needs the quotes it went without above.
    append_csv_row(csv = {}, fields, {.separator = ',', .line_end = "\n"});
    EXPECT_TRUE(csv.ends_with(",\"1,5\"\n")) << csv;
}

}
}
