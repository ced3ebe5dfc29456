/*
 * Opens real messages and toasts above a root window and checks what the callers get back. A
 * message holds up its caller until it is closed, so a test first plans the answer with
 * when_open() and then makes the call that opens the message. The fixture registers its window as
 * the notification root, where the toast is looked up as a child. One test covers guarded slots,
 * whose exceptions go to a failure handler.
 */
#include "application.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/slots.h"

#include <QDialog>
#include <QLabel>
#include <QPushButton>
#include <QTimer>

using namespace orvedo::ui;

namespace {

class Notifications : public orvedo::ui::test::WidgetTest {
protected:
    Notifications()
    {
        root_.setObjectName(QStringLiteral("root"));
        root_.resize(900, 600);
        root_.show();
        set_notification_root(&root_);
    }

    // Does that with the message once it is open.
    template <class Act>
    void when_open(Act act)
    {
        // The timer fires only when an event loop runs, which is the one the open message waits
        // in. ASSERT_TRUE returns from this lambda alone, so act never gets a null dialog.
        QTimer::singleShot(0, &root_, [act] {
            QWidget* dialog = QApplication::activeModalWidget();
            ASSERT_TRUE(dialog);
            act(dialog);
        });
    }

    QWidget root_;
};

}

TEST_F(Notifications, OnlyTheFirstButtonConfirms)
{
    const auto ask = [] { return notify_confirm(QStringLiteral("Neu"), QStringLiteral("Verwerfen?")); };
    when_open([](QWidget* dialog) { QTest::keyClick(dialog, Qt::Key_Return); });
    EXPECT_TRUE(ask());
    // Escape, closing the window and the cancel button all have to count as a refusal.
    when_open([](QWidget* dialog) { QTest::keyClick(dialog, Qt::Key_Escape); });
    EXPECT_FALSE(ask());
    when_open([](QWidget* dialog) { dialog->close(); });
    EXPECT_FALSE(ask());
    when_open(
        [](QWidget* dialog) { orvedo::ui::test::child<QPushButton>(*dialog, "message_cancel")->click(); });
    EXPECT_FALSE(ask());
}

TEST_F(Notifications, AQuestionTellsNoFromCancel)
{
    const std::pair<const char*, Answer> cases[]
        = {{"message_ok", Answer::yes}, {"message_no", Answer::no}, {"message_cancel", Answer::cancel}};
    for (const auto& [button, answer] : cases) {
        // The name is copied into the lambda because it runs later, from the timer. It points to a
        // string literal, so it stays valid.
        when_open([name = button](
                      QWidget* dialog) { orvedo::ui::test::child<QPushButton>(*dialog, name)->click(); });
        EXPECT_EQ(notify_question(QStringLiteral("Speichern"), QStringLiteral("Speichern?")), answer)
            << button;
    }
}

TEST_F(Notifications, AMessageLooksTheSameOverAFullScreen)
{
    QDialog other;
    other.setModal(true);
    other.show();
    root_.showFullScreen();
    when_open([&other](QWidget* dialog) {
        // The message belongs to the modal dialog on top, even though root_ is the registered
        // root.
        EXPECT_EQ(dialog->parentWidget(), &other) << "it must not lie behind the dialog that is open";
        EXPECT_TRUE(dialog->findChild<QLabel*>("message_text"));
        dialog->close();
    });
    EXPECT_FALSE(notify_confirm(QStringLiteral("Neu"), QStringLiteral("Verwerfen?")));
}

TEST_F(Notifications, TextIsNeverMarkup)
{
    when_open([](QWidget* dialog) {
        // By default a QLabel guesses the format and would show the <b> in this text as bold type.
        EXPECT_EQ(orvedo::ui::test::child<QLabel>(*dialog, "message_text")->textFormat(), Qt::PlainText);
        dialog->close();
    });
    notify_error(QStringLiteral("Fehler"), QStringLiteral("<b>Müller</b> & Sohn"));
}

TEST_F(Notifications, AToastGoesByItself)
{
    toast(QStringLiteral("Gespeichert"), NoticeKind::success, nullptr, 10);
    QApplication::processEvents();
    EXPECT_TRUE(root_.findChild<QWidget*>(QStringLiteral("toast")));
    // qWaitFor keeps handling events, so the toast can go while the test waits, and it returns as
    // soon as the condition holds.
    EXPECT_TRUE(
        QTest::qWaitFor([this] { return !root_.findChild<QWidget*>(QStringLiteral("toast")); }, 3000));
}

TEST_F(Notifications, NoExceptionLeavesASlot)
{
    std::string heard;
    set_slot_failure_handler(
        [&](const std::string& slot, const std::string& what) { heard = slot + ": " + what; });
    QPushButton button;
    // Qt does not support exceptions that pass from a slot through the signal, so the wrapper has
    // to catch this one. It reports the given slot name together with what().
    QObject::connect(&button, &QPushButton::clicked, &button,
        guarded("test.click", [](bool) { throw std::runtime_error("no database"); }));
    button.click();
    // The handler refers to the local heard, so it must be replaced before the test ends.
    set_slot_failure_handler({});
    EXPECT_EQ(heard, "test.click: no database");
}

TEST_F(Notifications, EnterNeverLosesAnything)
{
    const auto press_enter = [](QWidget* dialog) { QTest::keyClick(dialog, Qt::Key_Return); };
    when_open(press_enter);
    // Return confirms an ordinary question, but with loses_data it must answer no.
    EXPECT_FALSE(notify_confirm("Löschen", "Endgültig löschen?", nullptr, {.loses_data = true}));
    when_open(press_enter);
    // Here Return may say yes, because saving keeps the changes.
    EXPECT_EQ(ask_to_save("Beenden", "Änderungen speichern?"), Answer::yes);
}

TEST_F(Notifications, ALongMessageLeavesItsButtonsInReach)
{
    when_open([](QWidget* dialog) {
        EXPECT_TRUE(dialog->findChild<QWidget*>("message_scroll"));
        // A hundred lines of text must scroll inside the message instead of making it taller than
        // the window of 600.
        EXPECT_LT(dialog->height(), 560);
        dialog->close();
    });
    notify_warning("Es fehlt", QString("Position ohne Steuersatz\n").repeated(100));
}
