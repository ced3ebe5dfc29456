/*
 * Drives the modal dialogs, form fields and message questions through their real widgets. A modal
 * dialog blocks its caller, so a test first queues what shall happen inside it, with when_open or
 * a timer, and then makes the blocking call and checks its result. The later tests type while a
 * save is running or a question is about to open, and check where the keys end up. They send those
 * keys to the window and not to a field, so that focus and whatever holds keys back take part as
 * for a user.
 */
#include "application.h"

#include "database/store.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "ui/widgets/dialogs/amount_field.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/eula_dialog.h"
#include "ui/widgets/dialogs/info_icon.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_fields.h"
#include "ui/widgets/dialogs/party_tables.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/dialogs/save_as_dialogs.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>
#include <atomic>
#include <thread>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class Dialogs : public orvedo::ui::test::WidgetTest {
protected:
    // Must be called before the dialog is opened: the zero timer fires in the dialog's own event
    // loop, when it is the active modal widget. The act is copied into the timer, as this call
    // returns before it runs. An act can call it again for a dialog that opens over the first.
    template <class Act>
    void when_open(Act act)
    {
        QTimer::singleShot(0, [act] { act(*QApplication::activeModalWidget()); });
    }
    static void press(QWidget& dialog, const char* button) { child<QPushButton>(dialog, button)->click(); }
    // "\x13" is Ctrl+S, "\177" deletes.
    static void type(QWidget& window, QChar key)
    {
        // A control character becomes its letter by adding 64: \x13 is 19, and with '@' (64) gives
        // 83, the key code of S. Tab and Return lie below the space too but are keys of their own,
        // and \177 lies above it, so these three go without Ctrl.
        const bool is_control = key < ' ' && key != '\t' && key != '\r';
        QTest::sendKeyEvent(QTest::Click, window.windowHandle(),
            key == '\t'         ? Qt::Key_Tab
                : key == '\r'   ? Qt::Key_Return
                : key == '\177' ? Qt::Key_Delete
                                : Qt::Key(is_control ? key.unicode() + '@' : key.toUpper().unicode()),
            key, is_control ? Qt::ControlModifier : Qt::NoModifier);
    }
    static void choose(QWidget& dialog, const char* box, const char* entry)
    {
        // Setting the text moves the current index but does not emit activated, which Qt keeps for
        // a choice made by the user, so it is emitted by hand.
        auto* choices = child<QComboBox>(dialog, box);
        choices->setCurrentText(QString::fromUtf8(entry));
        emit choices->activated(choices->currentIndex());
    }
};

}

TEST_F(Dialogs, ADatePickerKnowsItsMonths)
{
    // A day that the new month does not have becomes its last one: 31 January turns into 29
    // February in 2024, a leap year, and into 28 February in 2025. The initial date may be in
    // German or ISO form, the result is ISO.
    const struct {
        const char* initial;
        const char* month;
        const char* picked;
    } cases[] = {{"31.01.2024", "02", "2024-02-29"}, {"2025-01-31", "02", "2025-02-28"},
        {"2025-01-05", "12", "2025-12-05"}};
    for (const auto& [initial, month, picked] : cases) {
        when_open([month = month](QWidget& dialog) {
            choose(dialog, "month", month);
            press(dialog, "ok");
        });
        EXPECT_EQ(pick_date(nullptr, QLatin1String(initial)), QLatin1String(picked));
    }
    // Clearing and closing differ: the empty string is the choice of no date, nullopt means that
    // nothing was chosen.
    when_open([](QWidget& dialog) { press(dialog, "clear"); });
    EXPECT_EQ(pick_date(nullptr), QString());
    when_open([](QWidget& dialog) { dialog.close(); });
    EXPECT_EQ(pick_date(nullptr), std::nullopt);
}

TEST_F(Dialogs, TheHelpOfAFieldOpensWithoutAMouse)
{
    const std::string country;
    std::string id;
    std::string tax_no;
    PartyFields fields(country, [] {});
    FormColumn form;
    fields.add(&form,
        {{"endpoint", "Endpoint-ID *:", id, "endpoint_id"}, {"tax_no", "Steuernr.:", tax_no, "tax_no"}});
    QStringList names;
    for (const auto* icon : form.findChildren<InfoIcon*>())
        names << icon->accessibleName();
    // The star and the colon at the end of a label do not get into the name that a screen reader
    // speaks.
    EXPECT_EQ(names, QStringList({"Hilfe: Endpoint-ID", "Hilfe: Steuernr."}));

    form.show();
    form.activateWindow();
    // The shortcut needs an active window, and the field with the focus decides whose help is
    // opened.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    child<QLineEdit>(form, "tax_no")->setFocus();
    QString help;
    when_open([&help](QWidget& dialog) {
        for (const auto* label : dialog.findChildren<QLabel*>())
            help += label->text();
        dialog.close();
    });
    QTest::keyClick(&form, Qt::Key_F1, Qt::ShiftModifier);
    EXPECT_TRUE(help.contains("Vom Finanzamt vergeben")) << help.toStdString();
}

TEST_F(Dialogs, AContactIsFoundByItsMailAddress)
{
    const auto store = std::make_shared<database::SQLiteStore>(data_.scratch() / "orvedo.db");
    parties::Customers customers(*store);
    customers.upsert_customer(
        {.customer_number = "K-2", .name = "Zimmerei Ahrens", .email = "post@ahrens.example"});
    customers.upsert_customer({.customer_number = "K-1", .name = "Bäckerei Müller"});
    parties::Vendors(*store).upsert_vendor({.vendor_number = "L-1", .name = "Ahrens Holz"});
    // L-1 was stored last and has the highest number, yet it has to come first.
    EXPECT_EQ(load_contacts(store.get(), ContactTypes::both).front().number, "L-1");
    EXPECT_EQ(load_contacts(store.get(), ContactTypes::vendors).size(), 1);

    when_open([](QWidget& dialog) {
        press(dialog, "take"); // nothing is selected
        EXPECT_TRUE(dialog.isVisible());
        // The search ignores case and has to be in force at once, as the button is pressed without
        // waiting.
        child<QLineEdit>(dialog, "search")->setText(QStringLiteral("POST@"));
        press(dialog, "take"); // the only one that is left
    });
    const auto pick = open_contact_picker(nullptr, store, ContactTypes::customers);
    ASSERT_TRUE(pick);
    EXPECT_EQ(pick->number, "K-2");
    EXPECT_EQ(pick->contact_type, "customer");
}

TEST_F(Dialogs, OneOptionNeedsNoQuestion)
{
    // No act is queued here, so a dialog that opened would block the test. The single option is
    // trimmed, and the empty one beside it does not count as a choice.
    EXPECT_EQ(ask_option_dialog(nullptr, {.options = {QStringLiteral(" BASIC "), QString()}}),
        QStringLiteral("BASIC"));
    EXPECT_EQ(ask_option_dialog(nullptr, {}), std::nullopt);
    when_open([](QWidget& dialog) { press(dialog, "ok"); });
    EXPECT_EQ(ask_option_dialog(nullptr,
                  {.options = {QStringLiteral("BASIC"), QStringLiteral("EXTENDED")},
                      .initial = QStringLiteral("EXTENDED")}),
        QStringLiteral("EXTENDED"));
}

TEST_F(Dialogs, APresetIsNeverReplacedUnasked)
{
    PresetSaveDialog dialog(QStringLiteral("Preset"), {QStringLiteral("Standard")});
    // The question is opened by the press on save, so its answer is queued just before that.
    // Trimmed and without regard to case, the typed name is that of the listed preset, and the
    // listed spelling is what comes back.
    when_open([this](QWidget& opened) {
        child<QLineEdit>(opened, "new_name")->setText(QStringLiteral(" standard "));
        when_open([](QWidget& question) { press(question, "message_ok"); });
        press(opened, "save");
    });
    const auto choice = dialog.ask();
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->name, QStringLiteral("Standard"));
    EXPECT_TRUE(choice->overwrite);
}

TEST_F(Dialogs, APresetNeedsAName)
{
    PresetSaveDialog dialog(
        QStringLiteral("Preset"), {QStringLiteral("Standard")}, QStringLiteral("Standard"));
    when_open([this](QWidget& opened) {
        child<QComboBox>(opened, "names")->setEditText(QString());
        // The press on save returns only after the warning is closed, so opened is still alive
        // when this act cancels it.
        when_open([&](QWidget& warning) {
            press(warning, "message_ok");
            press(opened, "cancel");
        });
        press(opened, "save");
    });
    EXPECT_FALSE(dialog.ask());
}

TEST_F(Dialogs, ARecordOfThatNameIsNoPreset)
{
    // Unlike with presets, the name comes back as it was given, in lower case, and not in the
    // listed spelling.
    DbSaveDialog dialog(QStringLiteral("Speichern"), {QStringLiteral("Müller")}, QStringLiteral("müller"));
    when_open([](QWidget& opened) { press(opened, "save"); });
    EXPECT_EQ(dialog.ask()->name, QStringLiteral("müller"));
}

TEST_F(Dialogs, AnUnknownRecordNameIsOfferedAsNew)
{
    DbSaveDialog dialog(QStringLiteral("Speichern"), {QStringLiteral("A")}, QStringLiteral("Müller"));
    // No answer is queued for a further question, so a new name has to be saved without one.
    when_open([](QWidget& opened) { press(opened, "save"); });
    const auto choice = dialog.ask();
    ASSERT_TRUE(choice);
    EXPECT_EQ(choice->name, QStringLiteral("Müller"));
    EXPECT_FALSE(choice->overwrite);
}

TEST_F(Dialogs, TheLicenceNeedsItsTick)
{
    when_open([this](QWidget& dialog) {
        when_open([](QWidget& warning) { press(warning, "message_ok"); });
        // Without the tick this press opens the warning and returns once that is closed, with the
        // licence still on the screen.
        press(dialog, "accept");
        EXPECT_TRUE(dialog.isVisible());
        child<QCheckBox>(dialog, "accepted")->setChecked(true);
        press(dialog, "accept");
    });
    EXPECT_TRUE(show_eula_dialog(QStringLiteral("Text"), nullptr));
}

TEST_F(Dialogs, APromptStaysUntilTheAnswerWillDo)
{
    when_open([](QWidget& dialog) {
        auto* answer = child<QLineEdit>(dialog, "answer");
        EXPECT_EQ(answer->text(), "RE-1");
        press(dialog, "ok");
        EXPECT_EQ(child<QLabel>(dialog, "problem")->text(), "RE-1 ist vergeben.");
        answer->setText("  RE-2 ");
        press(dialog, "ok");
    });
    // The check returns the text of the problem, or an empty text when the answer will do. The
    // accepted answer comes back without the blanks around it.
    const auto taken = [](const QString& answer) { return answer == "RE-1" ? "RE-1 ist vergeben." : ""; };
    EXPECT_EQ(ask_text(nullptr, {"Nummer", "Neue Nummer:", "RE-1", taken}), "RE-2");
}

TEST_F(Dialogs, WorkTellsHowFarItIsAndCanBeStopped)
{
    // The work runs in a thread of its own beside the event loop, hence the atomic flag.
    std::atomic<bool> reported = false;
    QTimer look;
    // Polls, since the dialog may come up after the work has begun and a report may reach the bar
    // later still. A maximum of 0 is Qt's busy bar, which shows no share yet; 0.25 is then shown
    // as the value 250.
    QObject::connect(&look, &QTimer::timeout, [&] {
        auto* dialog = QApplication::activeModalWidget();
        if (!dialog || !reported || dialog->findChild<QProgressBar*>()->maximum() == 0)
            return;
        EXPECT_EQ(dialog->findChild<QProgressBar*>()->value(), 250);
        press(*dialog, "cancel");
        look.stop();
    });
    look.start(10);
    const auto work = [&](const Progress& progress) {
        progress.report("Datei 1 von 4", 0.25);
        reported = true;
        // Ends only when it is cancelled, so a run that returns proves that the request got
        // through to the work.
        while (!progress.is_cancelled())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    EXPECT_FALSE(run_with_progress(nullptr, "Import", work));
    // Closing the dialog from outside has to count as a cancel, or the work would go on for ever.
    QTimer::singleShot(300, [] { qobject_cast<QDialog*>(QApplication::activeModalWidget())->done(0); });
    EXPECT_FALSE(run_with_progress(nullptr, "Import", work)) << "the program ends, which closes its dialogs";
    // An exception in the work has to come out of the call that started it.
    EXPECT_THROW(
        run_with_progress(nullptr, "Import", [] { throw std::runtime_error("kaputt"); }), std::runtime_error);
}

TEST_F(Dialogs, TheWindowGoesOnDuringShortWork)
{
    QWidget window;
    window.show();
    std::atomic<bool> went_on = false;
    // Fires during the work only if the event loop keeps running. The close it tries has to be
    // refused.
    QTimer::singleShot(0, &window, [&] {
        window.close();
        went_on = true;
    });
    bool seen = false;
    run_with_progress(&window, "Import", [&] {
        // Bounded to 100 rounds, so a window that stands still makes the test fail and not hang.
        for (int i = 0; i < 100 && !seen; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            seen = went_on;
        }
    });
    EXPECT_TRUE(seen);
    EXPECT_TRUE(window.isVisible()) << "nobody closes it under the work";
}

TEST_F(Dialogs, WhoTypesOnWhileHeSavesIsInHisField)
{
    // Runs seen whenever it becomes the active window. The zero timer lets the activation be dealt
    // with first, so the keys arrive right after the dialog has come up, before anybody could have
    // read it.
    struct Question : QDialog {
        using QDialog::QDialog;
        std::function<void()> seen;
        bool event(QEvent* event) override
        {
            if (event->type() == QEvent::WindowActivate)
                QTimer::singleShot(0, this, seen);
            return QDialog::event(event);
        }
    };
    // Neither key may press the button, although a space does so on a focused one. Both belong to
    // the name field and reach it after the question is gone, which turns Bahnhof into "Bahnhofs
    // ". Until then the name is still Bah.
    const auto ask = [&](QLineEdit& name) {
        Question question(name.window());
        QPushButton yes(&question);
        QObject::connect(&yes, &QPushButton::clicked, &question, &QDialog::accept);
        question.seen = [&] {
            type(question, 's');
            type(question, ' ');
            question.reject();
        };
        EXPECT_EQ(question.exec(), QDialog::Rejected) << "nobody has read it";
        EXPECT_EQ(name.text(), "Bah") << "what is saved would be something else";
    };
    // An empty field takes keys at once, as they can overwrite nothing: x and y go into the
    // password and do not turn up in the name.
    const auto ask_password = [&](QLineEdit& name) {
        Question login(name.window());
        QLineEdit password(&login);
        login.seen = [&] {
            for (const char key : {'x', 'y'})
                type(login, key);
            login.reject();
        };
        login.exec();
        EXPECT_EQ(password.text(), "xy");
    };
    // The proposed name is selected, so an early key would wipe it out. The s goes to the name
    // field instead, while the x typed 1600 ms later replaces Neumann.
    const auto ask_name = [&](QLineEdit& name) {
        Question save_as(name.window());
        QLineEdit proposed("Neumann", &save_as);
        proposed.selectAll();
        save_as.seen = [&] {
            type(save_as, 's');
            EXPECT_EQ(proposed.text(), "Neumann") << "nobody had read it";
            QTimer::singleShot(1600, &save_as, [&] { // after the longest pause
                type(save_as, 'x');
                save_as.reject();
            });
        };
        save_as.exec();
        EXPECT_EQ(proposed.text(), "x");
    };
    // In the first case "nhaus ß" and "!" end up behind Bah, the Ctrl+S between them starts no
    // second save, and Tab carries Ulm into the town. After a click into the next field the rest
    // is dropped, so the town stays empty. Delete at the end of the text removes nothing. If
    // follow clears the name or moves the focus, all the typed keys are dropped.
    const struct {
        const char* typed; // "|" is a click into the next field
        std::function<void(QLineEdit& name)> follow;
        const char* name;
        const char* town;
    } cases[] = {{"nhaus ß\x13!\tUlm", {}, "Bahnhaus ß!", "Ulm"}, {"nhof|Ulm", {}, "Bahnhof", ""},
        {"nho\177f", {}, "Bahnhof", ""}, {"nhof", [](QLineEdit& name) { name.clear(); }, "", ""},
        {"nhof", [](QLineEdit& name) { name.nextInFocusChain()->setFocus(); }, "Bah", ""},
        {"nhof", ask, "Bahnhofs ", ""}, {"nhof", ask_password, "Bahnhof", ""},
        {"nhof", ask_name, "Bahnhofs", ""}};
    for (const auto& [typed, follow, name_after, town_after] : cases) {
        QWidget window;
        auto* column = new QVBoxLayout(&window);
        auto* name = new QLineEdit("Bah");
        auto* town = new QLineEdit;
        auto* save = new QPushButton;
        // The order also makes the focus chain, so Tab and nextInFocusChain lead from the name to
        // the town.
        for (QWidget* each : std::initializer_list<QWidget*>{name, town, save})
            column->addWidget(each);
        press_on_save_key(save, &window);
        int saved = 0;
        // Holds the work back until the keys have been typed. The wait ends once the value is no
        // longer true, and the notify is needed to wake it.
        std::atomic<bool> is_slow = true;
        // Runs 200 ms after the click, while the work is still waiting, and lets it go 20 ms after
        // the last key. In between, the window has to refuse to close.
        const auto go_on = [&, keys = QString(typed)] {
            EXPECT_FALSE(window.close());
            for (const auto key : keys)
                if (key == '|')
                    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, town->geometry().center());
                else
                    type(window, key);
            QTimer::singleShot(20, &window, [&] {
                is_slow = false;
                is_slow.notify_all();
            });
        };
        QObject::connect(save, &QPushButton::clicked, [&, &follow = follow] {
            QTimer::singleShot(200, &window, go_on);
            run_with_progress(&window, "Wird gespeichert …", [&] { is_slow.wait(true); });
            // Runs before the held keys are handed on, which is why ask still finds Bah in the
            // name.
            if (follow)
                follow(*name);
            ++saved;
        });
        window.show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
        name->setFocus();
        type(window, '\x13');
        ASSERT_TRUE(QTest::qWaitFor([&] { return saved > 0; }));
        // Leaves time for the held keys to arrive and for a second save to show up in the count.
        QTest::qWait(50);
        EXPECT_EQ(name->text(), name_after) << typed;
        EXPECT_EQ(town->text(), town_after) << typed;
        EXPECT_EQ(saved, 1);
    }
}

TEST_F(Dialogs, WhoKnowsTheQuestionAnswersItBeforeItIsThere)
{
    QWidget window;
    auto* column = new QVBoxLayout(&window);
    auto* line = new QLineEdit;
    auto* lines = new QPlainTextEdit;
    auto* save = new QPushButton;
    for (QWidget* each : std::initializer_list<QWidget*>{line, lines, save})
        column->addWidget(each);
    press_on_save_key(save, &window);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    // Keys typed ahead answer only a foreseen question, and only if Return comes first. In the
    // single line "\rhof" says yes and leaves hof for the text, while "ho\rf" is text as a whole.
    // In the field of several lines Return with letters after it is a line break, so just a Return
    // alone is an answer there.
    const struct {
        QWidget* field;
        const char* typed;
        bool is_foreseen;
        Answer answer; // cancelled when it stays
        const char* text;
    } cases[] = {{line, "\r", true, Answer::yes, "Bahn"}, {line, "\rhof", true, Answer::yes, "Bahnhof"},
        {line, "ho\rf", true, Answer::cancel, "Bahnhof"}, {line, "\rhof", false, Answer::cancel, "Bahnhof"},
        {lines, "\r", true, Answer::yes, "Bahn"}, {lines, "\rhof", true, Answer::cancel, "Bahn\nhof"}};
    for (const auto& [field, typed, is_foreseen, expected, text] : cases) {
        window.activateWindow(); // again, after a question
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
        line->setText("Bahn");
        lines->setPlainText("Bahn");
        // setPlainText leaves the cursor at the start, where the typed keys would land in front of
        // Bahn.
        lines->moveCursor(QTextCursor::End);
        field->setFocus();
        auto answer = Answer::no;
        // Made anew for each case and cut again below, since save outlives the case while the
        // handler refers to its variables.
        const auto saving = QObject::connect(
            save, &QPushButton::clicked, [&, keys = QString(typed), is_foreseen = is_foreseen] {
                for (const auto key : keys)
                    type(window, key);
                answer = notify_question("Überschreiben?", "", &window, {.is_foreseen = is_foreseen});
            });
        // Cancels a question that stays open, so cancel as the result means that the typed keys
        // did not answer it.
        QTimer look;
        QObject::connect(&look, &QTimer::timeout, [] {
            if (auto* question = QApplication::activeModalWidget())
                press(*question, "message_cancel");
        });
        look.start(1);
        type(window, '\x13');
        QObject::disconnect(saving);
        EXPECT_EQ(answer, expected) << typed;
        EXPECT_EQ(field == line ? line->text() : lines->toPlainText(), QString(text)) << typed;
    }
}

TEST_F(Dialogs, WhoPressesAButtonAgainAndAgainIsHeard)
{
    QWidget window;
    QLineEdit name("Bahn", &window);
    QPushButton save(&window);
    press_on_save_key(&save, &window);
    auto answer = Answer::cancel;
    QObject::connect(&save, &QPushButton::clicked, [&] { answer = notify_question("Frage", "", &window); });
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    name.setFocus();
    int presses = 0;
    QTimer again;
    // Presses space every 200 ms, up to 19 times, and then gives up with cancel. A question may
    // ignore a key that comes too early, but one of the later ones has to get through, and none
    // may land in the name.
    QObject::connect(&again, &QTimer::timeout, [&] {
        auto* question = QApplication::activeModalWidget();
        if (question && ++presses < 20)
            type(*question, ' ');
        else if (question)
            press(*question, "message_cancel");
    });
    again.start(200);
    type(window, '\x13');
    EXPECT_EQ(answer, Answer::yes);
    EXPECT_EQ(name.text(), "Bahn");
}

TEST_F(Dialogs, AnAmountIsWrittenAsMoneyOrMarked)
{
    // One field goes through all the cases, so its mark has to vanish with the next good or empty
    // text. Three decimals as in 1,005 are refused and not rounded, and the text stays as typed.
    const struct {
        const char* typed;
        const char* shown;
        std::optional<Decimal> amount;
    } cases[] = {{"1234,5", "1.234,50", Decimal::parse("1234.5")}, {"-3", "-3,00", Decimal(-3)},
        {"zwölf", "zwölf", {}}, {"1,005", "1,005", {}}, {"", "", {}}};
    AmountField field;
    for (const auto& [typed, shown, amount] : cases) {
        field.setText(typed);
        emit field.editingFinished();
        EXPECT_EQ(field.text(), QString(shown));
        EXPECT_EQ(field.amount(), amount) << typed;
        // For the empty text *typed is zero: it has no amount, but that is no error.
        EXPECT_EQ(is_invalid(&field), !amount && *typed) << typed;
    }
}

TEST_F(Dialogs, AFoldedCardStaysFoldedWhenItIsBuiltAnew)
{
    // The cards have nothing in common but the key test.paper, so the folded state has to be kept
    // outside of them.
    const auto make_card = [] {
        auto card = std::make_unique<Card>("Briefpapier & Logo");
        card->make_foldable("test.paper");
        return card;
    };
    auto card = make_card();
    EXPECT_TRUE(card->is_open());
    child<QPushButton>(*card, "fold")->click();
    EXPECT_FALSE(make_card()->is_open());
}

TEST_F(Dialogs, ABindingReportsOnlyTheUser)
{
    struct {
        std::string name;
        std::string type = "INVOICE";
    } record;
    int changes = 0;
    QLineEdit name;
    QComboBox type;
    // The record holds the data of an item, INVOICE or OFFER, and not the text that is shown.
    type.addItem(QStringLiteral("Rechnung"), QStringLiteral("INVOICE"));
    type.addItem(QStringLiteral("Angebot"), QStringLiteral("OFFER"));
    FormBinding binding([&] { ++changes; });
    binding.bind(&name, record.name);
    binding.bind(&type, record.type);
    // The binding works on these very members, so the record has to live as long as it does. New
    // values reach the widgets with show_record, which must not count as a change; a key of the
    // user is written back and counts once.
    record = {"Müller", "OFFER"};
    binding.show_record();
    EXPECT_EQ(name.text(), QStringLiteral("Müller"));
    EXPECT_EQ(type.currentText(), QStringLiteral("Angebot"));
    EXPECT_EQ(changes, 0);
    QTest::keyClicks(&name, QStringLiteral("!"));
    EXPECT_EQ(record.name, "Müller!");
    EXPECT_EQ(changes, 1);
}
