/*
 * Checks which name and folder an export gets, what a save-as request returns with and without
 * somebody to ask, and what the file helpers report before and after a file exists. The fixture
 * sets up temporary application data ahead of the service, because members are constructed in the
 * order of their declaration. The buyer test at the end works on plain inputs and needs no
 * fixture.
 */
#include "pdf/export/pdf_output.h"

#include "pdf/render/legacy_inputs.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::MatchesRegex;

class PdfOutput : public testing::Test {
protected:
    test::TemporaryAppData data_;
    PdfOutputService service_;
};

TEST_F(PdfOutput, SuggestsSafeNames)
{
    struct {
        const char* kind;
        Json context;
        // A regular expression for the whole name, with .* for the part that varies. The slash in
        // RE-2024/001 and the two-byte ü each become one underscore, and a name made of dots gives
        // way to "output".
        const char* name;
    } cases[] = {
        {"zugferd_pdf", {{"file_stem", "RE-2024/001"}, {"prefix", "zugferd_hybrid"}},
            "zugferd_hybrid_RE-2024_001_.*.pdf"},
        {"pdf", {{"doc_id", "Rechnung Müller"}}, "document_Rechnung_M_ller_.*.pdf"},
        {"XML", {{"name", "..."}}, "xrechnung_output_.*.xml"},
        {"other", {{"ext", ".XML "}}, "output_export_.*.xml"},
    };
    for (const auto& [kind, context, name] : cases)
        EXPECT_THAT(service_.suggest_filename(kind, context), MatchesRegex(name));
    // A limit of 3 still leaves eight characters, so very small limits are raised.
    EXPECT_EQ(sanitize_filename_component("abcdefghijk", 3), "abcdefgh");
}

TEST_F(PdfOutput, UsesTheConfiguredFolderExceptForXml)
{
    const auto exports = data_.root() / "exports";
    EXPECT_EQ(service_.get_default_output_dir("Report 2024!"), exports / "report_2024");
    const auto mine = data_.scratch() / "mine";
    SettingsStore(data_.root() / "config/settings.json").set_setting("default_export_dir", mine.string());
    const PdfOutputService service;
    EXPECT_EQ(service.get_default_output_dir("zugferd"), mine);
    EXPECT_EQ(service.get_default_output_dir("xml"), exports / "xrechnung_xml");
}

TEST_F(PdfOutput, AsksTheUserWhereThereIsOne)
{
    const auto suggested = service_.choose_save_as_path({.kind = "pdf"});
    ASSERT_TRUE(suggested);
    EXPECT_EQ(suggested->parent_path(), data_.root() / "exports/pdfs");
    // An empty answer means that the user has cancelled; the suggested path must not take its
    // place.
    EXPECT_FALSE(service_.choose_save_as_path({}, [](const SaveAsRequest& request) {
        EXPECT_EQ(request.title, "Save document_pdf");
        return std::nullopt;
    }));
}

TEST_F(PdfOutput, TellsWhatIsKnownOfAFile)
{
    const auto file = as_path((data_.scratch() / "abc.txt").string());
    EXPECT_FALSE(file_exists(file));
    EXPECT_EQ(pdf::file_size(file), 0u);
    EXPECT_FALSE(short_sha256(file));
    test::write_text(file, "abc");
    EXPECT_TRUE(file_exists(file));
    EXPECT_EQ(pdf::file_size(file), 3u);
    EXPECT_EQ(short_sha256(file), "ba7816bf8f01");
    // A length of 0 still gives one digit.
    EXPECT_EQ(short_sha256(file, 0), "b");
}

TEST(LegacyInputs, TakeOverABuyer)
{
    auto inputs = default_legacy_inputs();
    EXPECT_EQ(inputs.buyer_country, "DE");
    // An address outranks a street when the buyer has both.
    apply_buyer(inputs, {{"name", "Öhler"}, {"street", "Ring 1"}, {"address", "Hof 2"}});
    EXPECT_EQ(inputs.buyer_name, "Öhler");
    EXPECT_EQ(inputs.buyer_street, "Hof 2");
}

}
