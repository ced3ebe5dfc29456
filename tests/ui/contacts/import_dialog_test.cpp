/*
 * Drives the modal import of contacts as a user would, with CSV files and a database in a scratch
 * folder. import_contacts comes back only when its dialogs are closed, so each test first queues
 * its answers as timers and then makes the call; they fire in the event loop of the dialogs. An
 * answer in turn queues the next one before it presses the button that brings up another message.
 */
#include "ui/contacts/import_dialog.h"

#include "platform/file.h"
#include "ui/widgets/application.h"

#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class ImportDialog : public ui::test::WidgetTest {
protected:
    // Runs once the dialog with that child is on display.
    void when_shown(const char* name, std::function<void(QWidget& dialog)> answer)
    {
        // Tries again with each turn of the event loop until the active modal widget has that
        // child. The name is kept as a bare pointer and has to outlive the wait, as a literal
        // does. Being bound to context_, a waiting timer dies with the fixture.
        QTimer::singleShot(0, &context_, [this, name, answer] {
            auto* dialog = QApplication::activeModalWidget();
            if (dialog && dialog->findChild<QWidget*>(name))
                answer(*dialog);
            else
                when_shown(name, answer);
        });
    }
    void press_when_shown(
        const char* button, const char* expected, std::function<void()> then = [] {})
    {
        when_shown(button, [button, expected, then](QWidget& message) {
            EXPECT_TRUE(child<QLabel>(message, "message_text")->text().contains(expected));
            child<QPushButton>(message, button)->click();
            // Comes after the click, since a second wait for the same button, queued at once with
            // the first, could meet this very message.
            then();
        });
    }

    std::shared_ptr<database::SQLiteStore> store_
        = std::make_shared<database::SQLiteStore>(data_.scratch() / "orvedo.db");
    parties::Customers customers_{*store_};
    QObject context_;
};

}

TEST_F(ImportDialog, ImportsWhatTheUserHasSeen)
{
    customers_.upsert_customer({.customer_number = "K1", .name = "Alt"});
    const auto file = data_.scratch() / "kunden.csv";
    // K1 is known, K2 is new and K3 lacks a name. With the first strategy only K2 counts; with the
    // one at index 1 K1 is updated too, which makes 2, and K3 stays the blocker.
    platform::write_file_atomic(file, "Kundennummer;Name\nK1;Neu\nK2;Zwei\nK3;\n");

    when_shown("start", [&](QWidget& dialog) {
        auto* status = child<QLabel>(dialog, "import_status");
        EXPECT_TRUE(status->text().contains("Importierbar: 1"));
        auto* strategy = child<QComboBox>(dialog, "duplicate_strategy");
        strategy->setCurrentIndex(1);
        // Qt sends activated only for a choice by the user, so setCurrentIndex alone would not
        // reach what listens to it.
        emit strategy->activated(1);
        EXPECT_TRUE(status->text().contains("Importierbar: 2"));
        press_when_shown(
            "message_ok", "Es gibt Blocker", [this] { press_when_shown("message_ok", "Aktualisiert: 1"); });
        child<QPushButton>(dialog, "start")->click();
    });
    const auto result = import_contacts(nullptr, parties::ContactsImportService(store_),
        {.file_path = file.string()}, "Kunden – reduziert CSV");
    ASSERT_TRUE(result);
    EXPECT_EQ(result->created, 1);
    EXPECT_EQ(result->failed, 1);
    EXPECT_EQ(customers_.find_customer("K1")->name, "Neu");
}

TEST_F(ImportDialog, AsksBeforeACustomerBecomesSomebodyElse)
{
    customers_.upsert_customer({.customer_number = "1",
        .name = "Eva Löb",
        .street = "Tor 1",
        .postcode = "01067",
        .city = "Dresden"});
    const auto file = data_.scratch() / "kunden.csv";
    platform::write_file_atomic(
        file, "Kundennummer;Name;Straße;PLZ;Ort\n1;Otto Berger;Waldweg 3;04109;Leipzig\n");

    when_shown("start", [&](QWidget& dialog) {
        auto* strategy = child<QComboBox>(dialog, "duplicate_strategy");
        strategy->setCurrentIndex(1);
        emit strategy->activated(1);
        // The cancelled question leads back to the import dialog, which has to be cancelled as
        // well before import_contacts can return.
        press_when_shown("message_cancel", "1: Eva Löb, in der Liste Otto Berger", [&] {
            when_shown("start", [](QWidget& import) { child<QPushButton>(import, "cancel")->click(); });
        });
        child<QPushButton>(dialog, "start")->click();
    });
    EXPECT_FALSE(import_contacts(nullptr, parties::ContactsImportService(store_),
        {.file_path = file.string()}, "Kunden – reduziert CSV"));
    EXPECT_EQ(customers_.find_customer("1")->name, "Eva Löb");
}
