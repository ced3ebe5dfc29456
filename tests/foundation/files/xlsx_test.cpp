/*
 * Reads workbooks assembled by hand from XML parts and workbooks written by XlsxWriter, and
 * compares the cells as text. The fixture's workbook has the detours that other programs may take:
 * relations, shared strings, number formats and a second sheet as the shown one. The writer's
 * tests read their results back with read_xlsx, so a fault in either side shows. They also check
 * that an older file survives until finish succeeds, even when a disk runs full.
 */
#include "foundation/files/xlsx_reader.h"
#include "foundation/files/xlsx_writer.h"
#include "foundation/files/zip_writer.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

namespace orvedo {
namespace {

using testing::ElementsAre;

class XlsxTest : public testing::Test {
protected:
    test::TemporaryAppData app_data;
    std::filesystem::path path = app_data.scratch() / "Kunden.xlsx";

    // A workbook as other programs write it: the shown sheet is neither the first nor called sheet1.xml.
    void write_workbook(const std::string& rows, const std::string& prolog = "")
    {
        // Ends inside the Type attribute: each use adds the kind of relation and the closing
        // quote.
        const std::string relation
            = "<Relationship Type='http://schemas.openxmlformats.org/officeDocument/2006/relationships/";
        std::filesystem::create_directories(app_data.scratch());
        ZipWriter zip(path);
        zip.add_text("_rels/.rels",
            "<Relationships>" + relation
                + "officeDocument' Id='r1' Target='xl/workbook.xml'/></Relationships>");
        // activeTab counts from 0, so 1 means Kunden. Its r2 leads to table.xml through a target
        // that starts at the root of the package, while the other targets are relative to xl.
        zip.add_text("xl/workbook.xml",
            "<workbook xmlns:r='urn:r'><bookViews><workbookView activeTab='1'/></bookViews><sheets>"
            "<sheet name='Hilfe' r:id='r1'/><sheet name='Kunden' r:id='r2'/></sheets></workbook>");
        zip.add_text("xl/_rels/workbook.xml.rels",
            "<Relationships>" + relation + "worksheet' Id='r1' Target='worksheets/sheet1.xml'/>" + relation
                + "worksheet' Id='r2' Target='/xl/worksheets/table.xml'/>" + relation
                + "styles' Id='r3' Target='styles.xml'/>" + relation
                + "sharedStrings' Id='r4' Target='sharedStrings.xml'/></Relationships>");
        // A cell's s attribute counts the entries of cellXfs from 0: plain, five digits, date,
        // date with time, a text holding the letters of a date, time. The xf in cellStyleXfs must
        // not be counted, or each style would be off by one.
        zip.add_text("xl/styles.xml",
            "<styleSheet><numFmts><numFmt numFmtId='164' formatCode='00000'/>"
            "<numFmt numFmtId='165' formatCode='[$-407]dd/mm/yyyy\\ hh:mm'/>"
            "<numFmt numFmtId='166' formatCode='0.00&quot; days&quot;'/></numFmts>"
            "<cellStyleXfs><xf numFmtId='14'/></cellStyleXfs><cellXfs><xf numFmtId='0'/><xf numFmtId='164'/>"
            "<xf numFmtId='14'/><xf numFmtId='165'/><xf numFmtId='166'/><xf "
            "numFmtId='20'/></cellXfs></styleSheet>");
        // The runs of the second string are joined to "Müller " with its blank kept; the phonetic
        // text in rPh does not belong to it.
        zip.add_text("xl/sharedStrings.xml",
            "<sst><si><t>Name</t></si><si><r><t>Mül</t></r><r><t xml:space='preserve'>ler </t></r>"
            "<rPh><t>x</t></rPh></si></sst>");
        zip.add_text("xl/worksheets/sheet1.xml", "<worksheet><sheetData/></worksheet>");
        zip.add_text(
            "xl/worksheets/table.xml", prolog + "<worksheet><sheetData>" + rows + "</sheetData></worksheet>");
        ASSERT_TRUE(zip.write());
    }
};

TEST_F(XlsxTest, ReadsTheShownSheetByCellReference)
{
    // C1 is absent and B1 is empty; both have to come out as empty cells, or PLZ would slip out of
    // column D. Row 2 has no value and is left out, yet row 4 keeps its number. For the formula in
    // E4 its stored result is read.
    write_workbook(
        "<row r='1'><c r='A1' t='s'><v>0</v></c><c r='B1'/><c r='D1' t='inlineStr'><is><t>PLZ</t></is>"
        "</c></row><row r='2'><c r='A2' s='1'/></row>"
        "<row r='4'><c r='A4' t='s'><v>1</v></c><c r='D4' s='1'><v>1067</v></c>"
        "<c r='E4' t='str'><f>1+1</f><v>=x</v></c></row>");
    const auto rows = read_xlsx(path);
    ASSERT_EQ(rows.size(), 2u);
    EXPECT_THAT(rows[0].cells, ElementsAre("Name", "", "", "PLZ"));
    EXPECT_EQ(rows[1].number, 4u);
    EXPECT_THAT(rows[1].cells, ElementsAre("Müller ", "", "", "01067", "=x"));
    // Hilfe exists but is empty, which is no error; an unknown name is.
    EXPECT_TRUE(read_xlsx(path, "Hilfe").empty());
    EXPECT_THROW(read_xlsx(path, "Preise"), XlsxError);
}

TEST_F(XlsxTest, NumbersReadAsPeopleSeeThem)
{
    // Dates are stored as days and times as parts of a day: 0.75 is 18:00, and .385416666664 of a
    // day is 9.25 hours, so 09:15. The quoted word days in style 4 must not turn 12.5 into a date.
    struct {
        const char* stored;
        int style;
        const char* text;
    } const cases[] = {
        {"1.0001E4", 0, "10001"},
        {"4012345000000", 0, "4012345000000"},
        {"0.30000000000000004", 0, "0.3"},
        {"-5", 1, "-00005"},
        {"46053", 2, "2026-01-31"},
        {"46053.385416666664", 3, "2026-01-31 09:15:00"},
        {"12.5", 4, "12.5"},
        {"0.75", 5, "18:00:00"},
    };
    std::string row;
    for (const auto& [stored, style, text] : cases)
        row += "<c s='" + std::to_string(style) + "'><v>" + stored + "</v></c>";
    // These cells carry no reference, so each takes the column after the one before it.
    write_workbook("<row>" + row + "</row>");
    const auto rows = read_xlsx(path);
    ASSERT_EQ(rows.size(), 1u);
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(rows[0].cells.at(i), cases[i].text) << cases[i].stored;
}

TEST_F(XlsxTest, RefusesWhatIsTooLargeOrHasADocumentType)
{
    write_workbook("<row><c><v>1</v></c></row>", "<!DOCTYPE worksheet [<!ENTITY x 'y'>]>");
    EXPECT_THROW(read_xlsx(path), XlsxError);
    // XFD is column 24 * 676 + 6 * 26 + 4 = 16,384, so a single stored cell yields a row of that
    // many, and the limit on cells must count the gaps. The megabyte of blanks packs to very
    // little, so the size limit must apply to the unpacked text.
    write_workbook("<row><c r='XFD1'><v>1</v></c></row>" + std::string(1024 * 1024, ' '));
    EXPECT_EQ(read_xlsx(path).front().cells.size(), 16'384u);
    EXPECT_THROW(read_xlsx(path, {}, {.cells = 1000}), XlsxError);
    EXPECT_THROW(read_xlsx(path, {}, {.megabytes = 1}), XlsxError);
    // The fixture writes seven entries.
    EXPECT_THROW(read_xlsx(path, {}, {.entries = 5}), XlsxError);
    test::write_text(path, "Name;Ort");
    EXPECT_THROW(read_xlsx(path), XlsxError);
}

TEST_F(XlsxTest, WritesTextsThatStayTexts)
{
    test::write_text(path, "older");
    {
        // Destroyed without finish, the writer must leave the older file as it was.
        XlsxWriter unfinished(path, "Kunden", {"Name"});
        unfinished.add_row({"a"});
    }
    EXPECT_EQ(test::read_text(path), "older");
    XlsxWriter xlsx(path, "Kunden", {"Name", "Betrag"});
    xlsx.add_row({"=1+1", 12.5});
    // XML does not allow U+FFFE, even escaped, so the writer drops it and the word reads back as
    // Zeilen.
    xlsx.add_row({"zwei\nZei\uFFFElen & <mehr>", 100.0});
    // A cell in Excel holds at most 32,767 characters; the rest is cut off. The row also has fewer
    // cells than there are columns.
    xlsx.add_row({std::string(40'000, 'x')});
    xlsx.finish();
    const auto rows = read_xlsx(path);
    ASSERT_EQ(rows.size(), 4u);
    EXPECT_THAT(rows[0].cells, ElementsAre("Name", "Betrag"));
    EXPECT_THAT(rows[1].cells, ElementsAre("=1+1", "12.5"));
    EXPECT_THAT(rows[2].cells, ElementsAre("zwei\nZeilen & <mehr>", "100"));
    EXPECT_EQ(rows[3].cells.front().size(), 32'767u);
}

// The sheet is collected in a temporary file, whose disk may be another one.
TEST_F(XlsxTest, AFullDiskLeavesTheOlderList)
{
    const auto disk = app_data.scratch() / "disk";
    const auto write_rows = [](const std::filesystem::path& target, int rows) {
        XlsxWriter xlsx(target, "Kunden", {"", "Name"});
        for (int row = 0; row < rows; ++row)
            xlsx.add_row({double(row), row % 2 == 0 ? "" : std::to_string(row * 7919)});
        // The reader leaves out a row of empty texts: with 2 rows the file reads back as 3, the
        // header and the two numbered ones.
        xlsx.add_row({"", ""});
        xlsx.finish();
    };
    // Gives the error's text, or "written" when nothing was thrown, so that a missing failure
    // shows up in the comparison.
    const auto refusal = [&](const std::filesystem::path& target, int rows) -> std::string {
        try {
            write_rows(target, rows);
        } catch (const XlsxWriteError& error) {
            return error.what();
        }
        return "written";
    };
    test::on_small_disk(disk, 1, [&] {
        write_rows(disk / "Kunden.xlsx", 2);
        const auto filler = test::fill_disk(disk);
        EXPECT_THAT(
            refusal(disk / "Kunden.xlsx", 9), testing::EndsWith("Auf dem Laufwerk ist kein Platz mehr."));
        // Still the three rows of the first list; the refused one would have had ten.
        EXPECT_EQ(read_xlsx(disk / "Kunden.xlsx").size(), 3u);

        std::filesystem::remove(filler);
        // Moves temporary files to the small disk while the target lies on the ordinary one, so
        // now the collecting fails rather than the target. Two rows still fit, 60,000 do not, and
        // the message names the temporary files.
        setenv("TMPDIR", disk.c_str(), 1);
        write_rows(path, 2);
        EXPECT_THAT(refusal(path, 60'000), testing::EndsWith("für temporäre Dateien ist kein Platz mehr."));
        EXPECT_EQ(read_xlsx(path).size(), 3u);
    });
}

}
}
