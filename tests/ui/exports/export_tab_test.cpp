/*
 * Drives the export tab as a user would: texts are typed, buttons clicked, and the modal windows
 * that follow are answered by timers. The fixture stores three invoices and shows a window with
 * this tab alone, so its tests start with a filled list and the period of April 2026. A click that
 * starts an export blocks inside the windows it opens, so answer() has to be called before press()
 * or choose(). Outcomes are read from labels, written files and answered_. Two plain tests check
 * the history files and the period presets directly.
 */
#include "ui/exports/export_tab.h"

#include "database/schema_gate.h"
#include "database/silent_share.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "parties/companies.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "ui/exports/history_files.h"
#include "ui/exports/package_dialogs.h"
#include "ui/exports/period_fields.h"
#include "ui/exports/selection_rows.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"
#include "ui/widgets/application.h"
#include "ui/widgets/lists/document_list_view.h"

#include <QComboBox>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTimer>
#include <filesystem>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

using testing::HasSubstr;

class Exports : public ui::test::WindowTest {
protected:
    Exports()
    {
        // answer() looks for child widgets of the file dialog by name, and a native dialog would
        // not have them.
        QApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
        // window_ is a member and therefore already built here, so these settings reach the file
        // after the window exists but before its tab is selected.
        SettingsStore settings(get_config_path());
        settings.set_settings({{"datev.extf700.advisor_number", "12345"},
            {"datev.extf700.client_number", "54321"}, {"datev.extf700.account_length", 4}});
        save("RE-1", "2026-04-15", "FINAL");
        save("RE-2", "2026-04-20", "ARCHIVED");
        save("RE-3", "2025-04-20", "DRAFT");
        window_.resize(1440, 900);
        window_.show();
        window_.select_tab("Export");
        // The two ends are typed in different notations on purpose, as the fields take German and
        // ISO dates.
        type("global_from", "01.04.2026");
        type("global_to", "2026-04-30");
        // The list fills while the event loop runs, so it has to be waited for. It shows RE-3 of
        // 2025 too, as the global period does not filter it.
        EXPECT_TRUE(QTest::qWaitFor([&] { return list().shown_count() == 3; }));
    }

    // Amounts are stored as positive numbers for every variant: 100 net and 19 tax give 119, even
    // for a credit note.
    void save(const char* number, const char* date, const char* status, const char* currency = "EUR",
        const char* variant = "STANDARD", const char* preceding = "")
    {
        Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
            {"doc", {{"document_number", number}, {"document_date", date}, {"currency", currency}}},
            {"invoice", {{"invoice_variant", variant}, {"preceding_number", preceding}}},
            {"buyer", {{"name", "Sandkamp Architekten"}, {"customer_number", "K-1"}}},
            {"amounts",
                {{"total_gross", 119}, {"payable", 119}, {"tax_total", 19},
                    {"tax_breakdown", {{{"rate", 19}, {"taxable_amount", 100}, {"tax_amount", 19}}}}}}};
        window_.repositories().sales_repo()->save_document_snapshot(document);
    }

    DocumentListView& list() { return *child<DocumentListView>(tab_, "selection_list"); }
    void type(const char* field, const char* text) { child<QLineEdit>(tab_, field)->setText(text); }
    void press(const char* button) { child<QPushButton>(tab_, button)->click(); }
    // The menu must still be open when press() returns. Triggering an entry runs its export to the
    // end, so the answers have to be scheduled beforehand. A text that no entry bears triggers
    // nothing.
    void choose(const char* button, const char* text)
    {
        press(button);
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_TRUE(menu);
        for (auto* entry : menu->actions())
            if (entry->text() == text)
                entry->trigger();
        menu->close();
    }

    // Deals with the windows that come up, one after the other. A file dialog gets a name, any other window
    // the click on a button.
    struct Step {
        std::string button; // or the file's name
        std::string expected = {}; // in one of its texts
    };
    // The timer fires inside the event loop of the modal window, while the click that opened it is
    // still waiting. If the wanted window is not there yet, the same steps are scheduled again 20
    // ms later.
    void answer(std::vector<Step> steps)
    {
        // A repeated call gets the steps that are left, so setting the count anew does not change
        // it.
        awaited_ = int(steps.size());
        QTimer::singleShot(20, &window_, [this, steps]() mutable {
            auto* dialog = QApplication::activeModalWidget();
            // What only shows progress has nothing to answer and goes by itself.
            if (!dialog
                || (!qobject_cast<QFileDialog*>(dialog)
                    && !dialog->findChild<QPushButton*>(steps.front().button.c_str())))
                return answer(steps);
            const auto step = steps.front();
            steps.erase(steps.begin());
            ++answered_;
            --awaited_;
            QString texts;
            for (const auto* label : dialog->findChildren<QLabel*>())
                texts += label->text() + "\n";
            // A step without an expected text matches any window, since every string contains the
            // empty one.
            EXPECT_THAT(texts.toStdString(), HasSubstr(step.expected));
            // The next step is scheduled before this window is closed. Closing it can open the
            // next one within the same call, which would then wait for an answer that nobody had
            // scheduled.
            if (!steps.empty())
                answer(steps);
            if (auto* files = qobject_cast<QFileDialog*>(dialog)) {
                files->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(step.button));
                // accept() is protected in QFileDialog, so it is called by its name.
                QMetaObject::invokeMethod(files, "accept");
            } else {
                child<QPushButton>(*dialog, step.button.c_str())->click();
            }
        });
    }
    // An empty name gives the folder itself, which suits the dialogs that ask for a folder. The
    // folder is created here so that a dialog can accept it.
    std::string scratch(const char* name)
    {
        std::filesystem::create_directories(data_.scratch());
        return (data_.scratch() / name).string();
    }

    // A step whose window never came up is not counted, so tests compare this number to be sure
    // that the windows did appear.
    int answered_ = 0; // windows
    App window_{{{"Export", [](AppContext& app, QWidget* parent) { return new ExportTab(app, parent); }}}};
    // This has to stay below window_, because members are initialised in the order of their
    // declaration.
    QWidget& tab_ = *window_.tab_widget("Export");
};

TEST_F(Exports, MakeTheAdviserPackageOfTheGlobalPeriod)
{
    answer({{scratch("April.zip")}, {"ok", "Rechnung RE-1"}});
    press("adviser_package");
    EXPECT_TRUE(std::filesystem::exists(scratch("April.zip")));
    EXPECT_EQ(child<QLabel>(tab_, "export_status")->text(), "Steuerberater-Komplettpaket abgeschlossen");
    // One package leaves two rows in the history, and they are loaded while the event loop runs.
    EXPECT_TRUE(
        QTest::qWaitFor([&] { return child<DocumentListView>(tab_, "export_history")->shown_count() == 2; }));
}

TEST_F(Exports, RefuseAPeriodThatEndsBeforeItBegins)
{
    type("global_to", "31.03.2026");
    answer({{"message_ok", "endet vor seinem Beginn"}});
    press("audit_package");
    EXPECT_EQ(answered_, 1);
}

TEST_F(Exports, AskBeforeANameWithoutEndingReplacesAPackage)
{
    orvedo::test::write_text(scratch("Audit.zip"), "vom März");
    // The file dialog sees no file called Audit. Only after the ending is added does the name meet
    // Audit.zip, so the question has to come from the export and name the full file.
    answer({{scratch("Audit")}, {"message_cancel", "Audit.zip"}});
    press("audit_package");
    EXPECT_EQ(orvedo::test::read_text(scratch("Audit.zip")), "vom März");
}

TEST_F(Exports, TakeNoEmptyDatabaseForTheTeams)
{
    const auto stand_in = get_failclosed_db_path();
    database::ensure_schema(stand_in);
    window_.repositories().rebind(std::make_shared<database::SQLiteStore>(stand_in),
        std::make_shared<sales::SalesRepository>(sales::SalesBinding{.db_path = stand_in}));
    answer({{"message_ok", "nicht erreichbar"}});
    press("adviser_package");
    EXPECT_EQ(answered_, 1);
}

TEST_F(Exports, SayThatTheDatabaseGivesNoAnswer)
{
    database::set_may_open([](const auto&) { return false; });
    answer({{"message_ok", "nicht erreichbar"}});
    press("adviser_package");
    // The hook does not belong to the fixture, so it has to be taken back here or it would still
    // apply to the tests that follow.
    database::set_may_open({});
}

TEST_F(Exports, OfferTheCompaniesThatAreStoredNow)
{
    parties::Companies companies(*window_.repositories().repo());
    companies.upsert_company({.name = "Alpha GmbH"});
    press("datev_bookings");
    auto* offered = child<QComboBox>(tab_, "datev_company");
    EXPECT_EQ(offered->count(), 1) << "with a single one nothing is left out";
    companies.upsert_company({.name = "Beta GmbH"});
    // Activating the tab reads the companies again. Two of them give three entries, one more than
    // there are companies, and the company that was chosen before stays chosen.
    dynamic_cast<ExportTab&>(tab_).on_tab_activated();
    EXPECT_EQ(offered->count(), 3);
    EXPECT_EQ(offered->currentText(), "Alpha GmbH");
    EXPECT_NE(offered->currentData().toString(), "");
}

TEST_F(Exports, BookTheMonthForDatev)
{
    press("datev_bookings");
    type("datev_from", "2026-04-01");
    type("datev_to", "2026-04-30");
    type("datev_target", scratch("April.csv").c_str());
    // The target April.csv is turned into EXTF_April_Buchungen.csv. RE-1 is final and RE-2
    // archived, and both count as invoices of the month.
    answer({{"message_ok", "Keine Blocker"}, {"ok", "Buchungszeilen"}});
    press("datev_start");
    EXPECT_TRUE(std::filesystem::exists(scratch("EXTF_April_Buchungen.csv")));
    EXPECT_THAT(child<QLabel>(tab_, "datev_readiness")->text().toStdString(), HasSubstr("Rechnungen=2"));
    // The second run finds the file of the first and asks before replacing it, so cancelling ends
    // it there.
    answer({{"message_ok", "Keine Blocker"}, {"message_cancel", "EXTF_April_Buchungen.csv"}});
    press("datev_start");

    // Folding the panel and opening it again drops the result of the last check.
    press("datev_fold");
    press("datev_bookings");
    EXPECT_EQ(child<QLabel>(tab_, "datev_readiness")->text(), "Readiness: DATEV Export bereit");
}

TEST_F(Exports, BookTheGlobalPeriodUntilAnotherOneIsTyped)
{
    const auto shown = [&](const char* field) { return child<QLineEdit>(tab_, field)->text().toStdString(); };
    press("datev_bookings");
    // The text is taken over as it was typed, not turned into an ISO date.
    EXPECT_EQ(shown("datev_from"), "01.04.2026");
    type("global_from", "2025-12-01");
    type("global_to", "2025-12-31");
    EXPECT_EQ(shown("datev_from") + " " + shown("datev_to"), "2025-12-01 2025-12-31");
    // From here on the DATEV period is the user's own, so the later change of global_from no
    // longer reaches it.
    type("datev_from", "2025-12-15");
    type("global_from", "2025-11-01");
    EXPECT_EQ(shown("datev_from") + " " + shown("datev_to"), "2025-12-15 2025-12-31");
}

TEST_F(Exports, MakeTheAdviserPackageOfTheChosenCompany)
{
    parties::Companies companies(*window_.repositories().repo());
    for (const auto* name : {"Alpha GmbH", "Beta GmbH"})
        companies.upsert_company({.name = name});
    press("datev_bookings");
    // The company chosen in the DATEV panel holds for the adviser package too.
    child<QComboBox>(tab_, "datev_company")->setCurrentText("Beta GmbH");
    answer({{scratch("April.zip")}, {"ok", "Firma: Beta GmbH"}});
    press("adviser_package");
    EXPECT_EQ(answered_, 2);
}

TEST_F(Exports, RememberThePeriodOfTheAuditZip)
{
    const auto open = [&](const char* expected, const char* typed) {
        QTimer::singleShot(50, &window_, [=] {
            auto* dialog = QApplication::activeModalWidget();
            auto* last = child<QLineEdit>(*dialog, "dialog_to");
            EXPECT_EQ(last->text(), expected);
            last->setText(typed);
            child<QPushButton>(*dialog, "cancel_export")->click();
        });
        choose("audit_menu", "Audit-Export ZIP");
    };
    // Typing the date that is already shown counts as no change, so the dialog follows the global
    // period to 2026-05-31. Then 2026-06-30 is typed, and it is kept against the global 2026-05-30
    // although the dialog was cancelled.
    open("2026-04-30", "2026-04-30");
    type("global_to", "2026-05-31");
    open("2026-05-31", "2026-06-30");
    type("global_to", "2026-05-30");
    open("2026-06-30", "2026-06-30");
}

TEST_F(Exports, AskBeforeAnInvoiceIsLeftOut)
{
    save("RE-4", "2026-04-21", "FINAL", "USD");
    press("datev_bookings");
    type("datev_from", "2026-04-01");
    type("datev_to", "2026-04-30");
    type("datev_target", scratch("April.csv").c_str());
    // The invoice in USD is named first and can be left out after a confirmation. The count then
    // stays at RE-1 and RE-2.
    answer({{"message_ok", "Keine Blocker"}, {"message_ok", "RE-4: Nur EUR"},
        {"ok", "Nicht im Buchungsstapel"}});
    press("datev_start");
    EXPECT_EQ(answered_, 3);
    EXPECT_THAT(child<QLabel>(tab_, "datev_readiness")->text().toStdString(), HasSubstr("Rechnungen=2"));
}

TEST_F(Exports, PickDocumentsByTypeAndYear)
{
    press("toggle_selection");
    auto* years = child<QComboBox>(tab_, "selection_year");
    // The invoices lie in 2025 and 2026, so there is one entry besides the years.
    EXPECT_EQ(years->count(), 3);
    years->setCurrentText("2026");
    // Qt sends activated only for a choice made by the user, not for setCurrentText, so the test
    // has to send it.
    emit years->activated(years->currentIndex());
    ASSERT_TRUE(QTest::qWaitFor([&] { return list().shown_count() == 2; }));
    press("select_all");
    answer({{scratch("Auswahl.zip")}, {"ok", "PDF zu RE-1"}});
    press("export_selection");
    EXPECT_TRUE(std::filesystem::exists(scratch("Auswahl.zip")));

    press("toggle_selection");
    // The year picked above still limits this export after the selection has been toggled again,
    // and the window has to say so.
    answer({{scratch("")}, {"ok", "Nur aus der Dokumentauswahl: Jahr 2026"}});
    choose("audit_menu", "GoBD-Export Paket");
}

TEST_F(Exports, MakeACompletePackageOfAnotherPeriod)
{
    ExportRunner runner(window_, &tab_);
    // The dialogs must use the period they are given and not the global one of April.
    const PeriodTexts year{"2026-01-01", "2026-12-31"};
    answer({{"start_export", "Übergabe"}, {scratch("Jahr.zip")}, {"ok", "Rechnung RE-2"}});
    open_steuerberater_komplettpaket_dialog(runner, year, &tab_);
    EXPECT_TRUE(std::filesystem::exists(scratch("Jahr.zip")));
    answer({{"cancel_export", "Nachweiszwecke"}});
    open_pruefungs_komplettpaket_dialog(runner, year, &tab_);

    // The period passed below lacks its beginning. Its end is then not taken over either, and the
    // dialog ends with today.
    QTimer::singleShot(50, &window_, [] {
        auto* dialog = QApplication::activeModalWidget();
        EXPECT_EQ(child<QLineEdit>(*dialog, "dialog_to")->text(), to_iso(today()).c_str());
        child<QPushButton>(*dialog, "cancel_export")->click();
    });
    open_pruefungs_komplettpaket_dialog(runner, {"", "2026-12-31"}, &tab_);
}

TEST_F(Exports, ShowMoneyForTheCustomerBelowZero)
{
    save("GS-1", "2026-04-22", "FINAL", "EUR", "CREDIT_NOTE");
    const auto found = read_selection_rows(
        *window_.repositories().repo(), *window_.repositories().sales_repo(), "INVOICE", {.search = "GS-1"});
    ASSERT_EQ(found.rows.size(), 1U);
    EXPECT_EQ(found.rows[0]["amount"], "-119.00 EUR");
    EXPECT_EQ(found.rows[0]["amount_raw"], -119.0);
}

TEST_F(Exports, NameACancelledInvoiceAsOtherListsDo)
{
    save("ST-1", "2026-04-22", "FINAL", "EUR", "CANCELLATION_INVOICE", "RE-1");
    // RE-1 itself is still stored as FINAL; only the preceding number of ST-1 cancels it. It has
    // to be found under its stored status as well as the cancelled one, and be named the same each
    // time.
    for (const auto* status : {"", "FINAL", "CANCELED"}) {
        const auto found = read_selection_rows(*window_.repositories().repo(),
            *window_.repositories().sales_repo(), "INVOICE", {.status = {status}, .search = "RE-1"});
        ASSERT_EQ(found.rows.size(), 1U) << status;
        EXPECT_EQ(found.rows[0]["status"], "Storniert");
    }
}

// Two labels for each of them would freeze the window.
TEST_F(Exports, NameAHundredOfTheMissingFiles)
{
    ExportRunner runner(window_, &tab_);
    const ExportAction action{"Probe", {}, [](const exports::ExportJob&, bool) {
                                  return exports::ExportOutcome{
                                      .missing = std::vector<std::string>(10000, "Rechnung")};
                              }};
    // Of the 10000 entries 100 are named, and the other 9900 appear only as a number.
    answer({{scratch("")}, {"ok", "und 9900 weitere Einträge"}});
    runner.run_export_action(action, {}, &tab_);
    EXPECT_EQ(answered_, 2);
}

TEST_F(Exports, AskForThePeriodOfAList)
{
    answer({{"start_export"}, {scratch("")}, {"message_ok", "Datensätze: 1"}});
    choose("list_menu", "Offene-Posten-Export");
}

TEST_F(Exports, SayWhoseInvoicesAListHolds)
{
    parties::Companies companies(*window_.repositories().repo());
    for (const auto* name : {"Alpha GmbH", "Beta GmbH"})
        companies.upsert_company({.name = name});
    answer({{"start_export", "Alle Firmen zusammen"}, {scratch("")}, {"message_ok", "Datensätze: 1"}});
    choose("list_menu", "Offene-Posten-Export");
    press("datev_bookings");
    child<QComboBox>(tab_, "datev_company")->setCurrentText("Alpha GmbH");
    // save() names no company of ours, so the invoice counted for all companies together is
    // missing from the list of Alpha GmbH.
    answer({{"start_export", "Firma: Alpha GmbH"}, {scratch("")}, {"message_ok", "Datensätze: 0"}});
    choose("list_menu", "Offene-Posten-Export");
    EXPECT_EQ(answered_, 6);
}

}

TEST(HistoryFiles, LeadToWhatWasExported)
{
    const orvedo::test::TemporaryAppData data;
    const auto package = data.scratch() / "April.zip";
    const auto protocol = data.scratch() / "protokoll/log.txt";
    for (const auto& file : {package, protocol})
        orvedo::test::write_text(file, "x");
    exports::ExportRun run;
    run.export_log_txt_path = protocol.string();
    // A protocol alone is not an exported file; without a target path there is nothing to lead to.
    EXPECT_EQ(exported_files(run), "");
    run.target_path = package.string();
    EXPECT_EQ(exported_files(run), package);
    EXPECT_EQ(readable_protocol(run), protocol);
    EXPECT_EQ(text_at(history_row(run, 0), "path"), "April.zip (" + data.scratch().string() + ")");
}

// The program has run since the last day of a month.
TEST_F(Exports, CountTheDaysOfAPresetUntilToday)
{
    auto& global = dynamic_cast<PeriodFields&>(*tab_.findChild<QObject*>("global_period"));
    const auto first_of_month = today().year() / today().month() / 1;
    // Winds the period back as if the program had last counted its days on the given date: the
    // preset is shown for today, then its end is moved to that date.
    const auto let_time_pass = [&](Date since) {
        global.show_preset("Monat");
        global.show_texts(preset_to_range("Monat"));
        global.follow_day(since);
        ASSERT_EQ(global.texts().last, to_iso(since));
    };
    press("datev_bookings");
    let_time_pass(add_days(today(), -1));
    dynamic_cast<ExportTab&>(tab_).on_tab_activated();
    EXPECT_EQ(global.texts(), preset_to_range("Monat"));
    EXPECT_EQ(child<QLineEdit>(tab_, "datev_to")->text(), to_iso(today()).c_str());

    // The end still lies in the current month, so the export goes on without a question and only
    // moves the end to today.
    let_time_pass(first_of_month);
    answer({{scratch("Monat.zip")}, {"ok"}});
    press("adviser_package");
    EXPECT_EQ(global.texts(), preset_to_range("Monat"));

    // Now the period ended with the month before. On 15 May it would end on 30 April, and a start
    // has to stop, report the new period from 1 May and show 1 to 15 May instead of exporting.
    for (const auto* start : {"adviser_package", "datev_start"}) {
        let_time_pass(add_days(first_of_month, -1));
        answer({{"message_ok", "neuer Zeitraum begonnen: " + to_iso(first_of_month)}});
        press(start);
        EXPECT_EQ(global.texts(), preset_to_range("Monat")) << start;
    }

    // A typed date ends the preset, so activating the tab must leave it alone.
    type("global_to", "2026-04-30");
    dynamic_cast<ExportTab&>(tab_).on_tab_activated();
    EXPECT_EQ(global.texts().last, "2026-04-30");
}

TEST(PeriodPresets, EndToday)
{
    const auto day = *parse_date("2026-05-15");
    // Each preset starts at the beginning of its span but ends on the given day: 15 May lies in
    // the quarter that starts on 1 April.
    EXPECT_EQ(preset_to_range("Monat", day), (PeriodTexts{"2026-05-01", "2026-05-15"}));
    EXPECT_EQ(preset_to_range("Quartal", day), (PeriodTexts{"2026-04-01", "2026-05-15"}));
    EXPECT_EQ(preset_to_range("Jahr", day), (PeriodTexts{"2026-01-01", "2026-05-15"}));
    EXPECT_FALSE(preset_to_range("Custom", day).is_complete());
}
