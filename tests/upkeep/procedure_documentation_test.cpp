/*
 * Generates the procedure documentation from a company profile and reads the written files back.
 * One run leaves two Markdown files with the same text, an internal one and one in the folder the
 * caller names, and repeated runs add files instead of replacing them. The PDF case needs an
 * external printer, while the Markdown converter is checked on plain strings.
 */
#include "upkeep/procedure_documentation.h"

#include "foundation/safe_path.h"
#include "pdf/render/html_printer.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::upkeep {

using testing::HasSubstr;
using testing::StartsWith;

TEST(ProcedureDocumentation, IsWrittenTwiceAndKeepsEarlierOnes)
{
    const test::TemporaryAppData data;
    const auto folder = data.scratch() / "Büro";
    const VerfahrensdokuService service;
    // The address mixes CRLF, a blank line and outer spaces; it has to come out as two trimmed
    // list items. Fields absent from the profile become a "Bitte ergänzen" note, with no {{ left
    // from the template.
    const Json profile = {{"company_name", "Müller & Söhne GmbH"},
        {"company_address", "Weg 1\r\n\r\n 12345 Köln "}, {"backup_cycle", "täglich"}};
    const auto first = service.generate_documentation("md", profile, from_path(folder));
    EXPECT_THAT(from_path(first.exported_md_path.filename()),
        StartsWith("verfahrensdokumentation_mueller_soehne_gmbh_20"));
    const auto text = test::read_text(first.exported_md_path);
    EXPECT_EQ(text, test::read_text(first.internal_md_path));
    EXPECT_THAT(text, HasSubstr("\n- Weg 1\n- 12345 Köln\n"));
    EXPECT_THAT(text, HasSubstr("\n- Sicherungsrhythmus: täglich\n"));
    EXPECT_THAT(text, HasSubstr("Bitte ergänzen"));
    EXPECT_THAT(text, Not(HasSubstr("{{")));

    const auto files = [&] { return std::distance(std::filesystem::directory_iterator(folder), {}); };
    // The first run left one file, so the count must go 2, 3, 4 even when runs follow at once. The
    // format is accepted in capitals as well.
    for (int copies = 2; copies <= 4; ++copies) {
        service.generate_documentation("MD", profile, from_path(folder));
        EXPECT_EQ(files(), copies);
    }
}

TEST(ProcedureDocumentation, BecomesAPdf)
{
    if (pdf::find_html_printer().empty())
        GTEST_SKIP() << "weasyprint is not installed";
    const test::TemporaryAppData data;
    const auto result = VerfahrensdokuService().generate_documentation("PDF", {}, from_path(data.scratch()));
    EXPECT_TRUE(result.pdf_generated);
    EXPECT_THAT(
        from_path(result.exported_pdf_path.filename()), StartsWith("verfahrensdokumentation_unternehmen_"));
    EXPECT_THAT(test::read_text(result.exported_pdf_path), StartsWith("%PDF"));
    // Into the program's own folder, too.
    const auto own = VerfahrensdokuService().generate_documentation(
        "PDF", {}, from_path(result.internal_pdf_path.parent_path()));
    EXPECT_THAT(test::read_text(own.exported_pdf_path), StartsWith("%PDF"));
}

TEST(MarkdownToHtml, KnowsHeadingsListsAndBoldText)
{
    // Text right below a heading stays bare, while a block after a blank line becomes a paragraph
    // with <br> between its lines. "#kein" has no space after the sign and is therefore no
    // heading.
    struct {
        const char* markdown;
        const char* html;
    } const cases[] = {
        {"# A & B\nText\n\nZwei\nZeilen", "<h1>A &amp; B</h1>\nText\n<p>Zwei<br>\nZeilen</p>"},
        {"- **a** b **c**\n- <d>",
            "<ul><li><strong>a</strong> b <strong>c</strong></li>\n<li>&lt;d&gt;</li>\n</ul>"},
        {"### Drei\n\n\n#kein", "<h3>Drei</h3>\n<p>#kein</p>"},
    };
    for (const auto& item : cases)
        EXPECT_EQ(markdown_to_html(item.markdown), item.html);
}

}
