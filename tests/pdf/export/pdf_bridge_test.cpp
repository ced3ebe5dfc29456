/*
 * Follows the export of a document to PDF from the policy check through the completed render data
 * to the written file, and covers the settings and templates that shape it. The bridge takes a
 * prompt, the window's state and a way to run long work, and the tests replace these to refuse,
 * agree or stop. Failures come back as a message, with a flag that tells whether the user knows
 * already. An earlier file at the target must survive a failed or stopped export.
 */
#include "pdf/export/pdf_bridge.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "pdf/export/export_check.h"
#include "pdf/export/pdf_settings.h"
#include "pdf/letter/render_snapshot.h"
#include "pdf/render/html_renderer.h"
#include "platform/identity.h"
#include "support/app_data.h"
#include "support/sample_documents.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using testing::HasSubstr;
using testing::StartsWith;

namespace {

// The path is dotted, as "amounts.total_gross", and the rest of the sample invoice stays complete,
// so a case has one deviation.
Json with(const std::string& path, Json value)
{
    auto document = test::sample_invoice();
    set_path(document, path, std::move(value));
    return document;
}

// A user who answers every question alike.
struct FakePrompt final : sales::UserPrompt {
    bool answer = true;
    // Titles are collected in the order of the calls, questions included, so a test can see what
    // was shown and that nothing else was.
    std::vector<std::string> titles;

    void info(const std::string& title, const std::string&) override { titles.push_back(title); }
    void warning(const std::string& title, const std::string&) override { titles.push_back(title); }
    void error(const std::string& title, const std::string&) override { titles.push_back(title); }
    bool confirm(const std::string& title, const std::string&) override
    {
        titles.push_back(title);
        return answer;
    }
    std::optional<std::filesystem::path> choose_save_file(
        const std::string&, const std::filesystem::path&, const std::string&) override
    {
        // No path means that the user has closed the dialog without choosing.
        return std::nullopt;
    }
};

}

TEST(ExportCheck, FollowsTheLifecycle)
{
    // An empty or unknown status is treated like a draft. Cancelled and archived documents pass
    // without a look at their content, even an empty object. For issued ones a total of 0 is
    // refused while a negative one passes.
    struct {
        const char* status;
        Json document;
        bool allowed;
        bool asks;
        const char* message;
    } cases[] = {
        {"", test::sample_invoice(), true, true, "DRAFT-Status"},
        {"unbekannt", test::sample_invoice(), true, true, "DRAFT-Status"},
        {"CANCELED", test::sample_invoice(), true, false, "soft policy"},
        {"ARCHIVED", Json::object(), true, false, "keine Policy"},
        {"FINAL", test::sample_invoice(), true, false, "validiert"},
        {"FINAL", with("buyer.postcode", ""), false, false, "\n• Buyer: PLZ fehlt"},
        {"SENT", with("amounts", Json::object()), false, false, "Amounts fehlen"},
        {"SENT", with("amounts.total_gross", 0), false, false, "Gesamtbetrag ist 0"},
        {"FINAL", with("amounts.total_gross", -4782.14), true, false, "validiert"},
    };
    for (auto& [status, document, allowed, asks, message] : cases) {
        // The status at the top level is set here, since the cases share the same sample document.
        document["status"] = status;
        const auto verdict = validate_export_policy(document, "INVOICE");
        EXPECT_EQ(verdict.allowed, allowed) << message;
        EXPECT_EQ(verdict.needs_confirmation, asks) << message;
        EXPECT_THAT(verdict.message, HasSubstr(message));
    }
}

TEST(ExportCheck, FinalDocumentsMustBeComplete)
{
    auto document = with("meta.status", "FINAL");
    EXPECT_TRUE(validate_document_for_export(document).allowed);
    document["lines"] = Json::array();
    document["buyer"]["name"] = "";
    FakePrompt prompt;
    // Both gaps are gathered into one message, so the user need not export again to learn of the
    // second.
    const auto verdict = validate_document_for_export(document, &prompt);
    EXPECT_FALSE(verdict.allowed);
    EXPECT_EQ(verdict.message,
        "PDF-Erzeugung nicht möglich (FINAL/SENT):\n\n• Keine Rechnungspositionen vorhanden\n• Käuferdaten "
        "fehlen (customer)");
    EXPECT_THAT(prompt.titles, testing::ElementsAre("Validierung fehlgeschlagen"));

    document["meta"]["status"] = "DRAFT";
    // The same gaps do not stop a draft. Without a prompt nobody can be asked and it is allowed;
    // with one, the user's answer decides.
    EXPECT_TRUE(validate_document_for_export(document).allowed);
    prompt.answer = false;
    EXPECT_FALSE(validate_document_for_export(document, &prompt).allowed);
}

TEST(RenderSnapshot, CompletesLinesAndDates)
{
    // The first line lacks a real price and has a raw unit, the second is complete. Thus it shows
    // which of the mapped values fill in and which are ignored.
    const Json snapshot = {{"lines", {{{"price", 0}, {"unit", "STK"}}, {{"price", 5}, {"unit", "Stück"}}}},
        {"payment", {{"due_date", "31.05.2024"}}}, {"texts", {{"payment_text", "Zahlung bis {due}."}}},
        {"paths", {{"logo", "/tmp/elsewhere.png"}}}};
    const Json mapped = {{"lines", {{{"price", 12.5}, {"unit", "Stk."}}, {{"price", 9}, {"unit", "Stk."}}}}};
    const auto render = build_render_snapshot(snapshot, mapped, "offer");
    // A price of 0 gives way to the mapped 12.5, but 5 is kept although the mapping says 9.
    EXPECT_EQ(render["lines"][0]["price"], 12.5);
    EXPECT_EQ(render["lines"][0]["unit"], "Stk.");
    EXPECT_EQ(render["lines"][1]["price"], 5);
    EXPECT_EQ(render["lines"][1]["unit"], "Stück");
    // The date stood under payment only and is carried to the invoice, and it also replaces {due}
    // in the text.
    EXPECT_EQ(render["invoice"]["due_date"], "31.05.2024");
    EXPECT_EQ(render["texts"]["payment_text"], "Zahlung bis 31.05.2024.");
    EXPECT_EQ(render["doc"]["type"], "OFFER");
    // A logo path that the snapshot brings along is not taken over.
    EXPECT_EQ(render["paths"]["logo"], "");
    // Something that is no record still gives a usable result, with INVOICE as the default type.
    EXPECT_EQ(build_render_snapshot("no record", nullptr, "")["meta"]["doc_type"], "INVOICE");
}

class PdfBridge : public testing::Test {
protected:
    void SetUp() override
    {
        if (!html_renderer_available())
            GTEST_SKIP() << "weasyprint is not installed";
    }

    // A new bridge is built for each call, so changes a test makes to prompt_, document_ or
    // output_ take effect at the next export.
    PdfExportResult export_invoice(PdfWindowState window = {})
    {
        return PDFGeneratorBridge({&prompt_, std::move(window), {}})
            .generate_pdf_from_editor(document_, output_);
    }

    test::TemporaryAppData data_;
    Json document_ = test::sample_invoice();
    FakePrompt prompt_;
    // Needs data_, which is therefore declared earlier. The folder "neu" is not created here, so
    // the export has to make it.
    std::filesystem::path output_ = data_.scratch() / "neu/RE-1.pdf";
};

TEST_F(PdfBridge, SaysWhyAFileCannotBeWritten)
{
    const auto disk = data_.scratch() / "disk";
    test::on_small_disk(disk, 1, [&] {
        const auto filler = test::fill_disk(disk);
        // The target itself lies on the full disk, so the message advises another folder.
        output_ = disk / "RE-1.pdf";
        EXPECT_EQ(export_invoice().message,
            "Auf dem Laufwerk ist kein Platz mehr.\n\nBitte wählen Sie einen anderen Ordner.");
        output_ = data_.scratch() / "RE-1.pdf";
        // Cutting the filler to 512 KiB frees some room, so the work can begin and runs out of
        // space on the way.
        std::filesystem::resize_file(filler, 1 << 19); // too little for the printer's fonts
        // Now the target has room and only the temporary files do not. Another folder would not
        // help, so the advice is left out.
        platform::set_environment("TMPDIR", disk.string());
        EXPECT_EQ(export_invoice().message, "Auf dem Laufwerk ist kein Platz mehr.");
    });
    // A plain file takes the place of the target's folder, which has a message of its own.
    test::write_text(output_.parent_path(), "no folder");
    EXPECT_EQ(export_invoice().message, "Der Ordner ist keiner.\n\nBitte wählen Sie einen anderen Ordner.");
}

TEST_F(PdfBridge, ExportsADraftWhenTheUserAgrees)
{
    prompt_.answer = false;
    const auto refused = export_invoice();
    EXPECT_EQ(refused.message, "Export vom User abgebrochen");
    // The user has said no himself, so the caller need not report it to him again.
    EXPECT_TRUE(refused.user_knows);
    EXPECT_FALSE(std::filesystem::exists(output_));
    prompt_.answer = true;
    const auto result = export_invoice();
    EXPECT_TRUE(result.ok) << result.message;
    EXPECT_THAT(test::read_text(output_), StartsWith("%PDF-"));
    // Both exports asked the same question and showed nothing else.
    EXPECT_THAT(prompt_.titles, testing::Each("Export-Warnung"));
}

TEST_F(PdfBridge, SaysWhichProgramIsMissing)
{
    const auto path = platform::environment("PATH");
    // The scratch directory holds no programs, so the renderer cannot be found there.
    platform::set_environment("PATH", data_.scratch().string());
    const auto result = export_invoice();
    // Put back before the checks, so that whatever runs afterwards finds its programs again.
    platform::set_environment("PATH", path);
    EXPECT_FALSE(result.ok);
    EXPECT_EQ(result.message, HTML_RENDERER_MISSING);
    EXPECT_FALSE(result.user_knows);
    EXPECT_TRUE(prompt_.titles.empty()) << "before anything is asked";
}

TEST_F(PdfBridge, AsksBeforeALetterHasNoSender)
{
    document_["seller"].erase("name");
    set_path(document_, "meta.doc_type", "OFFER");
    // An accepted offer raises no draft warning, so the missing sender is the only question.
    document_["status"] = "ACCEPTED";
    prompt_.answer = false;
    EXPECT_FALSE(export_invoice().ok);
    EXPECT_THAT(prompt_.titles, testing::ElementsAre("Absender fehlt"));
}

TEST_F(PdfBridge, KeepsTheEarlierFileWhenPdfAFails)
{
    // The checker is set to a path that does not exist, so PDF/A cannot be confirmed and the
    // export has to fail.
    SettingsStore(get_config_path()).set_setting("tools.verapdf.cmd", "/nowhere/verapdf");
    test::write_text(output_, "the good one");
    const auto result = export_invoice({.default_pdfa_enabled = true});
    EXPECT_FALSE(result.ok);
    // The general sentence comes first and the reason follows it, so both are checked.
    EXPECT_THAT(result.message, StartsWith(PDFA_EXPORT_FAILED));
    EXPECT_THAT(result.message, HasSubstr("PDF/A-Validierung (veraPDF) ist nicht verfügbar."));
    EXPECT_EQ(test::read_text(output_), "the good one");
}

TEST_F(PdfBridge, WhoeverStopsItKeepsTheEarlierFile)
{
    test::write_text(output_, "the good one");
    PdfExportEnvironment environment{&prompt_};
    // The work runs at once, and whenever it asks whether to stop, the answer is yes.
    environment.run_long = [](const PdfExportEnvironment::Work& work) { work([] { return true; }); };
    // The first amount could be exported and the second could not. In both cases stopping wins, so
    // the user hears of no failure after he has given up.
    for (const auto* amount : {"1", "no number"}) {
        set_path(document_, "amounts.total_gross", amount);
        const auto result = PDFGeneratorBridge(environment).generate_pdf_from_editor(document_, output_);
        EXPECT_FALSE(result.ok);
        EXPECT_TRUE(result.user_knows) << "also where it would have failed";
        EXPECT_EQ(test::read_text(output_), "the good one");
    }
}

TEST_F(PdfBridge, NamesTheFileAfterTheDocument)
{
    // A slash would split the name into folders, so RE/2024/7 becomes RE_2024_7.pdf in the folder
    // of the window's state.
    document_["doc"]["document_number"] = "RE/2024/7";
    PDFGeneratorBridge bridge({&prompt_, {.editor_save_path = data_.scratch().string()}, {}});
    const auto result = bridge.generate_pdf_from_editor(document_);
    EXPECT_EQ(result.message, "PDF erstellt: " + (data_.scratch() / "RE_2024_7.pdf").string());
    // This bridge has neither a folder nor a prompt to ask for one, so no path can be found.
    EXPECT_EQ(PDFGeneratorBridge().generate_pdf_from_editor(document_).message, "Kein Ausgabepfad gewählt");
    EXPECT_EQ(bridge.generate_pdf_from_editor({{"doc", {{"type", "note"}}}}).message,
        "Unbekannter Dokumenttyp: NOTE");
}

TEST_F(PdfBridge, DrawsOnlyPlainDocumentsWithoutTheHtmlRenderer)
{
    // Without an environment there is no prompt, so success or failure shows only in the returned
    // value.
    const PDFGeneratorBridge bridge;
    EXPECT_TRUE(
        bridge.generate_pdf_from_snapshot(test::sample_invoice(), output_, {.use_html_renderer = false}));
    // PDF/A-3 is refused here instead of writing a plain file under that name.
    EXPECT_FALSE(bridge.generate_pdf_from_snapshot(
        test::sample_invoice(), output_, {.pdf_variant = PDF_A3, .use_html_renderer = false}));
    auto unreadable = test::sample_invoice();
    // A quantity that is no number makes the drawing fail, so no invoice with a guessed amount
    // comes out.
    unreadable["lines"][0]["quantity"] = "viele";
    EXPECT_FALSE(bridge.generate_pdf_from_snapshot(unreadable, output_, {.use_html_renderer = false}));
}

TEST(PdfSettings, NewDocumentsTakeTheUsersLook)
{
    // Has to exist before get_config_path is asked, so that the settings land in the temporary
    // directory.
    const test::TemporaryAppData data;
    SettingsStore settings(get_config_path());
    settings.set_settings(
        {{"pdf.theme", "Benutzerdefiniert"}, {"pdf.accent_color", "#a1b2c3"}, {"pdf.language", "EN-GB"}});
    // An empty language counts as not set. The user's values are brought into the stored form:
    // "EN-GB" becomes "en", the German theme name "Custom", and the colour is put in capitals.
    Json older = {{"settings", {{"pdf_lang", ""}}}};
    hydrate_pdf_settings(older, settings);
    EXPECT_EQ(
        older["settings"], Json({{"pdf_lang", "en"}, {"pdf_theme", "Custom"}, {"pdf_accent", "#A1B2C3"}}));

    Json own = {{"settings", {{"pdf_theme", "Corporate"}, {"pdf_accent", "#70BFCB"}, {"pdf_lang", "de"}}}};
    const auto before = own;
    hydrate_pdf_settings(own, settings);
    // A document that has all three values keeps them, whatever the user has set.
    EXPECT_EQ(own, before);
}

TEST(PdfSettings, CompletesTheUsersTemplates)
{
    const test::TemporaryAppData data;
    // Without a folder of the user's own the supplied templates are used.
    EXPECT_EQ(choose_templates_dir(), get_resource_path("app/templates/pdf"));
    const auto own = data.root() / "data/templates/pdf";
    test::write_text(own / "invoice.html", "mine");
    test::write_text(own / "dunning.html", ""); // as older versions have left it on a full disk
    // The call also fills up the folder, so the files can be compared only after it.
    EXPECT_EQ(choose_templates_dir(), own);
    // A template with content is the user's work and must not be overwritten.
    EXPECT_EQ(test::read_text(own / "invoice.html"), "mine");
    // One template is absent and the other empty; both are replaced by the supplied text.
    for (const auto* lacking : {"offer.html", "dunning.html"})
        EXPECT_EQ(test::read_text(own / lacking),
            test::read_text(get_resource_path("app/templates/pdf") / lacking));
}

}
