/*
 * Tests the two validator pages and the functions that put their results into words. The page
 * tests open files with or without an immediate check and watch the state card, the findings and
 * the history while the event loop runs. The ValidationTexts tests need no window: they compare
 * complete states and diagnosis texts with fixed expectations, so a changed word or line order
 * fails.
 */
#include "ui/review/check_cards.h"
#include "ui/review/kosit_page.h"
#include "ui/review/zugferd_page.h"

#include "ui/editor/answers.h"
#include "ui/review/standstill.h"
#include "ui/shell/fake_app.h"
#include "ui/widgets/lists/findings_list.h"

#include <QTabWidget>

namespace orvedo::ui {
namespace {

using einvoice::FileCheck;
using test::child;

// Gives each test its own database, a broken and a well-formed XML file, and a home directory
// inside the scratch folder.
class Validators : public test::WidgetTest {
protected:
    test::FakeApp app_{data_.scratch() / "orvedo.db"};
    std::filesystem::path damaged_ = data_.scratch() / "damaged.xml";
    std::filesystem::path other_ = data_.scratch() / "other.xml";
    // Read while the members are initialised, so before the constructor's body replaces HOME.
    std::string former_home_ = qgetenv("HOME").toStdString();

    Validators()
    {
        qputenv("HOME", data_.scratch().string().c_str()); // reports go to the user's downloads
        orvedo::test::write_text(damaged_, "<Invoice>\n<cut");
        orvedo::test::write_text(other_, "<Invoice/>");
    }
    // The environment belongs to the whole process; without this, later tests would go on using
    // this test's scratch folder as their home.
    ~Validators() override { qputenv("HOME", former_home_.c_str()); }

    static std::string state_of(const QWidget& page)
    {
        return child<CheckStateCard>(page, "check_state")->state().title;
    }
    static int findings_in(const QWidget& page) { return child<FindingsList>(page, "findings")->rowCount(); }
};

TEST_F(Validators, AResultGoesWhenAnotherFileIsChosen)
{
    KositPage page(app_);
    page.open_file(damaged_, true);
    // Looked up without waiting: the running state must be on display when open_file returns.
    EXPECT_EQ(state_of(page), "VALIDIERUNG LÄUFT");
    EXPECT_TRUE(QTest::qWaitFor([&] { return state_of(page) == "VALIDIERUNG FEHLGESCHLAGEN"; }));
    EXPECT_EQ(findings_in(page), 1);
    EXPECT_EQ(child<CheckHistoryCard>(page, "check_history")->count(), 1u);

    page.open_file(damaged_, true);
    page.open_file(other_, false); // while the first one is still checked
    // A fixed wait, because the test is about something that must not happen: a late result for
    // the damaged file may not appear under the other one. Polling for BEREIT would succeed before
    // that result had a chance to arrive.
    QTest::qWait(300);
    EXPECT_EQ(state_of(page), "BEREIT");
    EXPECT_EQ(findings_in(page), 0);
    EXPECT_TRUE(child<QPushButton>(page, "validate")->isEnabled());

    // A missing file is reported in a message and leaves the page as it was, although a check was
    // asked for.
    const auto said = test::accept_messages([&] { page.open_file(data_.scratch() / "missing.xml", true); });
    EXPECT_NE(said.find("nicht gefunden"), std::string::npos);
    EXPECT_EQ(state_of(page), "BEREIT");
}

TEST_F(Validators, AnEndlessPdfHoldsUpNobody)
{
    std::string text = "%PDF-1.4\n";
    // About 1 MB of empty comment lines behind a PDF header, with no objects and no end marker, so
    // a reader searching for either has to go through all of it.
    for (int line = 0; line < 500'000; ++line)
        text += "%\n";
    const auto endless = data_.scratch() / "endless.pdf";
    orvedo::test::write_text(endless, text);
    ZugferdPage page(app_);
    page.show();
    const test::Standstill standstill;
    page.open_file(endless, true);
    QTest::qWait(500);
    // Choosing another file is measured as well, since it mustn't wait for the work on the first
    // one.
    page.open_file(other_, false);
    QTest::qWait(200);
    EXPECT_LT(standstill.milliseconds(), 100);
}

TEST_F(Validators, ACheckThatRanElsewhereIsShownAsItIs)
{
    ZugferdPage page(app_);
    // A result brought in from outside shows its findings, but under a title of its own and
    // without an entry in the history, which is for checks made on this page. No report path is
    // given, so there is none to open.
    page.show_findings({other_,
        {.profile = "BASIC",
            .findings = {{.rule = "BR-01", .message = "x"}},
            .error_code = "schematron_failed_asserts"}});
    EXPECT_EQ(state_of(page), "EXTERNE DIAGNOSE");
    EXPECT_EQ(findings_in(page), 1);
    EXPECT_FALSE(child<QPushButton>(page, "open_svrl")->isEnabled());
    EXPECT_EQ(child<CheckHistoryCard>(page, "check_history")->count(), 0u);
}

// A check without a status is a warning that nothing was tested, not a failure, and its message
// becomes the detail. The PDF/A line appears in the cases with an attachment: pdfa_ok = false with
// 2 errors gives "PDF/A: nein (2 Fehler)".
TEST(ValidationTexts, AMissingToolIsNoVerdict)
{
    const struct {
        FileCheck check;
        CheckState expected;
    } cases[] = {
        {{.status = "GREEN"}, {Tone::success, "OK", "✅ Validierung abgeschlossen", {"a.xml"}}},
        {{.status = "YELLOW", .attachment = "factur-x.xml", .pdfa_ok = true},
            {Tone::warning, "HINWEISE", "⚠ Hinweise gefunden", {"a.xml", "PDF/A: ja"}}},
        {{.status = "RED", .attachment = "factur-x.xml", .pdfa_ok = false, .pdfa_errors = 2},
            {Tone::danger, "FEHLER", "❌ Validierung fehlgeschlagen", {"a.xml", "PDF/A: nein (2 Fehler)"}}},
        {{.message = "Java fehlt"},
            {Tone::warning, "NICHT GEPRÜFT", "⚠ Prüfung nicht möglich", {"a.xml", "Java fehlt"}}},
    };
    for (const auto& [check, expected] : cases)
        EXPECT_EQ(result_state(check, "a.xml"), expected) << expected.title;
}

TEST(ValidationTexts, TheOfficialValidatorNamesItsOwnVerdict)
{
    const struct {
        FileCheck check;
        CheckState expected;
    } cases[] = {
        {{.status = "GREEN"}, {Tone::success, "VALIDIERUNG ERFOLGREICH", "✅ ACCEPTABLE", {"a.xml", "12:00"}}},
        {{.status = "RED", .findings = {{.rule = "BR-01"}}, .kosit_status = "REJECTED"},
            {Tone::danger, "VALIDIERUNG FEHLGESCHLAGEN", "❌ REJECTED", {"a.xml", "1 Fehler · 12:00"}}},
        {{.message = "Java fehlt"},
            {Tone::warning, "NICHT GEPRÜFT", "⚠ Prüfung nicht möglich", {"a.xml", "Java fehlt"}}},
    };
    for (const auto& [check, expected] : cases)
        EXPECT_EQ(kosit_result_state(check, "a.xml", "12:00"), expected) << expected.title;
}

TEST(ValidationTexts, TheDiagnosisHasTheWordsOfOlderVersions)
{
    const CheckedPaths paths{"/a/RE-1.xml", "", "/reports"};
    // With no check at all each value is a dash. Once there is one, as below, unset values have
    // their own forms: an empty guideline_id, False for schematron_ok, None for error_code. The
    // XML path is cut to its file name, while reports_dir stays whole.
    EXPECT_EQ(diagnosis(std::nullopt, {}, std::nullopt),
        "mode=XML\nxml=-\npdf=-\nprofile=-\nguideline_id=-\nxsd_ok=-\nschematron_ok=-\nfailed_asserts=-\n"
        "error_code=-\nsvrl_path=-\nsummary_path=-\nvalidation_input_path=-\nreports_dir=-\npack_id=-\n"
        "pack_version=-\nsource_version=-");
    EXPECT_EQ(diagnosis(einvoice::FileCheck{.status = "GREEN", .profile = "BASIC", .xsd_ok = true}, paths,
                  einvoice::PackInfo{.pack_id = "p", .pack_version = "1.0.0", .source_version = "2.4"}),
        "mode=XML\nxml=RE-1.xml\npdf=-\nprofile=BASIC\nguideline_id=\nxsd_ok=True\nschematron_ok=False\n"
        "failed_asserts=0\nerror_code=None\nsvrl_path=-\nsummary_path=-\nvalidation_input_path=-\n"
        "reports_dir=/reports\npack_id=p\npack_version=1.0.0\nsource_version=2.4");
    // An attachment marks a hybrid file, which gets three more PDF/A lines at the end.
    const einvoice::FileCheck hybrid{.attachment = "factur-x.xml", .pdfa_error_code = "verapdf_missing"};
    EXPECT_TRUE(diagnosis(hybrid, {"", "/a/RE-1.pdf", ""}, std::nullopt)
                    .ends_with("\npdfa_ok=False\npdfa_error_code=verapdf_missing\npdfa_errors_count=0"));
}

TEST_F(Validators, LongXmlIsCutForDisplay)
{
    // The 5000 characters must be shortened without losing what follows: <c/> still stands on its
    // own indented line, and the whole stays below 2100 characters.
    orvedo::test::write_text(other_, "<a><b>" + std::string(5000, 'x') + "</b><c/></a>");
    const auto text = xml_preview(other_);
    EXPECT_NE(text.find("\n  <c/>"), std::string::npos);
    EXPECT_LT(text.size(), 2100u);
    std::string many = "<a>";
    // 500 elements, one to a line, exceed the limit of 400 lines, so the preview ends with the
    // note about the cut.
    for (int i = 0; i < 500; ++i)
        many += "<b/>";
    orvedo::test::write_text(other_, many + "</a>");
    EXPECT_TRUE(xml_preview(other_).ends_with("... (erste 400 Zeilen) ..."));
    // What can't be parsed is shown just as it stands in the file, so the user can see where it
    // breaks off.
    EXPECT_EQ(xml_preview(damaged_), "<Invoice>\n<cut");
    EXPECT_EQ(without_document_section("<p class=\"important\">Inhalt des Rechnungsdokuments:</p><table "
                                       "class=\"document\"><tr/></table>Ende"),
        "Ende");
}

}
}
