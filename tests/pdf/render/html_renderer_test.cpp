/*
 * Checks the way from a snapshot to a finished PDF, and the preparation of the template context
 * that precedes it. The HtmlRenderer tests render into a scratch folder and examine the text
 * through pdftotext or the PDF objects through QPDF; they are skipped when the renderer is not
 * available. The RenderContext tests stop before any PDF is made and therefore run without it.
 * Several layout tests use amounts and line counts chosen to land exactly on a page or column
 * edge, so their numbers belong to the present page design.
 */
#include "pdf/render/html_renderer.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "pdf/export/render_job.h"
#include "pdf/letter/render_context.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/letter/sample_letters.h"
#include "platform/process.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>

namespace orvedo::pdf {

using testing::HasSubstr;
using testing::Not;

class HtmlRenderer : public testing::Test {
protected:
    void SetUp() override
    {
        // A skip in SetUp also keeps the test body from running, so no test has to ask again.
        if (!html_renderer_available())
            GTEST_SKIP() << "weasyprint is not installed";
    }

    static std::string text_of(const std::filesystem::path& pdf)
    {
        return platform::run_child({.arguments = {"pdftotext", "-layout", pdf.string(), "-"}}).output;
    }

    test::TemporaryAppData data_;
    // Spaces and umlauts in the name put each rendering and each call of pdftotext through a path
    // that needs correct quoting and encoding.
    std::filesystem::path output_ = data_.scratch() / "Rechnung für Öhler.pdf";
};

TEST_F(HtmlRenderer, PrintsEveryKindOfLetter)
{
    struct {
        const char* type;
        const char* theme;
        const char* title;
    } cases[] = {
        {"INVOICE", "Corporate", "Rechnung RE-2026-0148"},
        {"OFFER", "Standard", "Angebot RE-2026-0148"},
        {"OC", "Custom", "Auftragsbestätigung RE-2026-0148"},
        {"DUNNING", "dark", "1. Mahnung zur Rechnung RE-2026-0148"},
    };
    for (const auto& [type, theme, title] : cases) {
        // One dunning record serves all four kinds; the type alone decides which title is printed
        // over the same number.
        auto document = test::sample_dunning_context();
        document["doc"]["type"] = type;
        document["settings"]["pdf_theme"] = theme;
        ASSERT_TRUE(render_pdf_from_snapshot(document, output_)) << type;
        EXPECT_THAT(text_of(output_), HasSubstr(title));
    }
}

TEST_F(HtmlRenderer, WideFiguresLeaveTheTotalsWordsTheirRoom)
{
    auto sample = print_shop();
    // 1234.567 × 600 = 740,740.20, a figure wide enough to press on the column with the words. If
    // these wrapped, the layout text would have them on separate lines and the search would fail.
    sample.form.positions[0].quantity = 1234.567;
    sample.form.positions[0].unit_price = 600;
    ASSERT_TRUE(render_pdf_from_snapshot(prepare_for_rendering(sample.document(), "INVOICE"), output_));
    EXPECT_THAT(text_of(output_), HasSubstr("USt auf 740.740,20")) << "on one line";
}

TEST_F(HtmlRenderer, ALongRegisterLeavesTheVatIdOnTheSheet)
{
    auto sample = print_shop();
    auto& company = sample.parties.company;
    // With the short number gone, the long register text is what the letter has to find room for.
    company.hr_no.clear();
    company.commercial_register
        = "Amtsgericht Kiel, HRA 1234, persönlich haftende Gesellschafterin: Wiesner Verwaltungs-GmbH, "
          "Amtsgericht Kiel, HRB 12345, Geschäftsführer: Jan Wiesner, Dr. Petra Wiesner-Hansen";
    ASSERT_TRUE(render_pdf_from_snapshot(prepare_for_rendering(sample.document(), "INVOICE"), output_));
    EXPECT_THAT(text_of(output_), HasSubstr("USt-IdNr. " + company.vat_id));
}

TEST_F(HtmlRenderer, NoPositionIsPrintedBelowTheSheet)
{
    // Another font, margin or row height moves the page break, and the count then has to be chosen
    // anew to meet this edge.
    constexpr int COUNT = 51; // the second page ends within the VAT, which takes two lines
    auto sample = print_shop();
    sample.form.current_doc_type = "OFFER";
    sample.form.positions.assign(COUNT, position("Kabel", 1, "Stk.", 40000, 19));
    ASSERT_TRUE(render_pdf_from_snapshot(prepare_for_rendering(sample.document(), "OFFER"), output_));
    const auto text = text_of(output_);
    // The number must follow a line start and blanks, so row 11 cannot stand in for row 1. A row
    // that slipped below the sheet would leave its number without a match.
    for (int number = 1; number <= COUNT; ++number)
        EXPECT_THAT(text, testing::ContainsRegex(fmt::format("\n *{} +Kabel", number)));
}

TEST_F(HtmlRenderer, ALongDescriptionMayEndWithThePage)
{
    std::string stairs = "Treppe";
    // Together with the first line this makes 33 lines in the third of four positions.
    for (int step = 0; step < 32; ++step) // the last of them fills the page
        stairs += "\nStufe";
    auto sample = print_shop();
    sample.form.positions.assign(4, position("Kabel", 1, "Stk.", 400, 19));
    sample.form.positions[2].description = stairs;
    ASSERT_TRUE(render_pdf_from_snapshot(prepare_for_rendering(sample.document(), "INVOICE"), output_));
    const auto text = text_of(output_);
    // The first form feed ends page one. The description has to begin before it, even though its
    // row reaches the foot of the page.
    EXPECT_LT(text.find("Treppe"), text.find('\f')) << "not overleaf as a whole";
}

TEST_F(HtmlRenderer, WhatIsPrintedIsWhatIsCopied)
{
    for (const auto* theme : {"Corporate", "Standard"}) {
        auto sample = print_shop();
        sample.theme = theme;
        // The text mixes a decomposed ü with invisible characters inside a date. After clean-up
        // the date must read 2026-01-48 and the name Müller with a single composed letter, or
        // searching and copying from the PDF would miss them.
        sample.form.positions[0].description = "Wohnungseigentu\u0308mergemeinschaftsversammlungsprotokoll, "
                                               "Stand 2026\u200b-0\u20601\u00ad-4\u200e\ufffe8\n"
                                               "RE\u20112025 \u2029 Mu\u0308ller";
        // The address is too long to fit easily into the rest of a line. It must still come out in
        // one piece, without a hyphen that a reader would copy along.
        sample.form.text_notes
            = "Bitte senden Sie Ihre Bestätigung bis zum Ende des Monats an unsere Adresse "
              "rechnungseingang.gemeindeverwaltung@hollerbuschwiek.example";
        ASSERT_TRUE(render_pdf_from_snapshot(prepare_for_rendering(sample.document(), "INVOICE"), output_));
        const auto text = text_of(output_);
        for (const auto* expected :
            {"Rechnung RE-2026-0148", "post@hollerbusch-wiek.example", "2026-01-48", "RE-2025", "Müller",
                "Süderklint", "040 66969-100", "rechnungseingang.gemeindeverwaltung@hollerbuschwiek.example"})
            EXPECT_THAT(text, HasSubstr(expected)) << theme;
        // None of these may reach the text layer: typographic hyphens, the soft hyphen, zero-width
        // characters and a combining diaeresis look harmless in print but spoil a copied number or
        // name.
        for (const auto* hidden : {"\u2010", "\u2011", "\u00ad", "\u200b", "\u200e", "\u2060", "\u0308"})
            EXPECT_THAT(text, Not(HasSubstr(hidden))) << theme;
    }
}

// The archive format forbids what a plain PDF may leave out.
TEST_F(HtmlRenderer, PdfA3CarriesWhatArchivesNeed)
{
    // Sixty lines are enough for more than one page, which the carry-over and page number checks
    // at the end rely on.
    auto document = test::long_invoice(60);
    // The picture brings an image into the file, so that the check of image streams below has
    // something to look at.
    document["qr_epc_enabled"] = true;
    document["qr_epc_data_uri"]
        = "data:image/png;base64,"
          "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==";
    ASSERT_TRUE(render_pdf_from_snapshot(document, output_, {}, "pdf/a-3b"));

    QPDF pdf;
    pdf.processFile(output_.c_str());
    auto catalogue = pdf.getRoot();
    // PDF/A ties device colours to an output intent, which a plain PDF may omit.
    EXPECT_TRUE(catalogue.hasKey("/OutputIntents"));
    const auto metadata = catalogue.getKey("/Metadata").getStreamData();
    // The XMP packet is copied by length, because the stream buffer is not a terminated string.
    const std::string xmp(reinterpret_cast<const char*>(metadata->getBuffer()), metadata->getSize());
    EXPECT_THAT(xmp, HasSubstr("pdfaid"));
    int fonts = 0;
    for (auto object : pdf.getAllObjects()) {
        if (object.isDictionaryOfType("/FontDescriptor")) {
            ++fonts;
            // TrueType programs are embedded under FontFile2, CFF and OpenType ones under
            // FontFile3. A descriptor with neither would depend on fonts of the reading machine.
            EXPECT_TRUE(object.hasKey("/FontFile2") || object.hasKey("/FontFile3"));
        }
        // The key may be absent, which means false. Where it is written, PDF/A demands false as
        // well.
        if (object.isStream() && object.getDict().hasKey("/Interpolate")) {
            EXPECT_FALSE(object.getDict().getKey("/Interpolate").getBoolValue());
        }
    }
    // Without this the loop would also pass for a file in which no font descriptor was found.
    EXPECT_GT(fonts, 0);
    EXPECT_GT(QPDFPageDocumentHelper(pdf).getAllPages().size(), 1u);

    const auto text = text_of(output_);
    EXPECT_THAT(text, HasSubstr("Übertrag"));
    EXPECT_THAT(text, HasSubstr("Seite 2 von "));
}

TEST_F(HtmlRenderer, AFailureLeavesTheEarlierFile)
{
    // This content stands for a letter rendered earlier; after all the failures below it has to be
    // unchanged.
    test::write_text(output_, "the good one");
    const auto templates = data_.scratch() / "templates";
    // Two faults of the template itself: a tag that is never closed, reported with its line, and a
    // comment alone, which renders to nothing and is refused as empty.
    for (const auto& [text, expected] : {std::pair("\n{{ broken", "invoice.html, Zeile 2: "),
             std::pair("{# nothing #}\n", "invoice.html ist leer")}) {
        test::write_text(templates / "invoice.html", text);
        std::string fault;
        EXPECT_FALSE(render_pdf_from_snapshot(test::sample_invoice(), output_, {templates, {}}, {}, &fault));
        EXPECT_THAT(fault, HasSubstr(expected));
    }
    // An unknown PDF variant and a snapshot that is no object are refused too, here without asking
    // for the fault text.
    EXPECT_FALSE(render_pdf_from_snapshot(test::sample_invoice(), output_, {}, "pdf/x"));
    EXPECT_FALSE(render_pdf_from_snapshot("no record", output_));
    EXPECT_EQ(test::read_text(output_), "the good one");
    // The two entries are the old PDF and the templates folder, so no temporary file remains.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(data_.scratch()), {}), 2)
        << "nothing is left behind";
}

TEST_F(HtmlRenderer, RendersAJobFile)
{
    const auto job = data_.scratch() / "job.json";
    write_json_file(job, {{"snapshot", test::sample_invoice()}, {"output_path", output_.string()}});
    EXPECT_EQ(run_render_job(job.string()), 0);
    EXPECT_TRUE(std::filesystem::exists(output_));

    // In turn: an empty file, JSON that is no object, broken JSON, and an object without an output
    // path. All give exit code 2, as does the blank path below.
    for (const auto* payload : {"", "[]", "{", "{\"snapshot\": {}}"}) {
        test::write_text(job, payload);
        EXPECT_EQ(run_render_job(job.string()), 2) << payload;
    }
    EXPECT_EQ(run_render_job(" "), 2);
    EXPECT_EQ(render_job_argument({"orvedo", "--render-job", "a.json"}), "a.json");
    // Without the switch there is no job, and a normal start can go on.
    EXPECT_EQ(render_job_argument({"orvedo"}), std::nullopt);
}

TEST(RenderContext, KnowsAnotherDeliveryAddress)
{
    const Json buyer = {{"name", "Öhler"}, {"street", "Ring"}, {"house_no", "1"}, {"city", "Köln"}};
    struct {
        Json delivery;
        bool other;
    } cases[] = {
        {Json::object(), false},
        {buyer, false},
        {{{"city", "Bonn"}}, true},
        {{{"address_line1", "Ring 2"}}, true},
        {{{"party_name", "Lager"}}, true},
    };
    for (const auto& [delivery, other] : cases)
        EXPECT_EQ(has_delivery_address({{"buyer", buyer}, {"delivery", delivery}}), other) << delivery;
}

TEST(RenderContext, NormalisesAttachmentsAndInlinesTheLogo)
{
    const test::TemporaryAppData data;
    const auto file = data.scratch() / "Plan.PDF";
    test::write_text(file, "abc");
    // The attachments come wrapped in an object with items and include an entry that is no record.
    // The context must hold a flat list with that entry dropped.
    const Json document = {{"attachments", {{"items", {{{"rel_path", file.string()}}, "no record"}}}},
        {"paths", {{"logo", file.string()}}},
        {"settings", {{"paths", {{"logo", "https://example.invalid/a.png"}}}}}};
    // Unless the caller asks for reading, the content stays empty while the entry itself is kept.
    EXPECT_EQ(prepare_template_context(
                  document, LetterKind::invoice, LetterLanguage("de"))["attachments"][0]["content_b64"],
        "")
        << "large files are not read for nothing";
    const auto context = prepare_template_context(
        document, LetterKind::invoice, LetterLanguage("de"), AttachmentContent::read);
    ASSERT_EQ(context["attachments"].size(), 1u);
    EXPECT_EQ(context["attachments"][0]["file_name"], "Plan.PDF");
    // The type is found although the extension is in capitals.
    EXPECT_EQ(context["attachments"][0]["mime_type"], "application/pdf");
    // Base64 of the three bytes abc.
    EXPECT_EQ(context["attachments"][0]["content_b64"], "YWJj");
    // The local logo becomes a data URI, and the web address in the settings does not displace it.
    EXPECT_THAT(text_at(context, "paths.logo"), testing::StartsWith("data:"));

    const auto remote = prepare_template_context(
        {{"paths", {{"logo", "https://example.invalid/a.png"}}}}, LetterKind::invoice, LetterLanguage("de"));
    // A logo on the web is dropped instead of fetched, and has_logo follows, so a template can
    // leave out the picture.
    EXPECT_EQ(text_at(remote, "paths.logo"), "");
    EXPECT_EQ(remote["has_logo"], false);
}

}
