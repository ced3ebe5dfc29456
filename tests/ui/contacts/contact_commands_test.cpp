/*
 * Checks that starting an invoice for a selected contact first asks the editor for a new document
 * and then sets the customer, and that an archived customer leaves the editor untouched. The
 * editor used here only records its calls in order, so the test compares a list of strings.
 */
#include "ui/contacts/contact_commands.h"

#include "ui/shell/idle_editor.h"
#include "ui/shell/main_window.h"
#include "ui/shell/window_test.h"

#include <QLabel>
#include <QPushButton>
#include <QTimer>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;

namespace {

class Editor final : public ui::test::IdleEditor {
public:
    using IdleEditor::IdleEditor;
    void new_document(const QString&) override { calls << "new"; }
    bool choose_customer(const QString& number) override
    {
        calls << number;
        return true;
    }
    QStringList calls;
};

class ContactCommandsTest : public ui::test::WindowTest {
protected:
    App window_{{{"Dokumenteditor", [](AppContext&, QWidget* parent) { return new Editor(parent); }}}};
    Editor& editor_ = dynamic_cast<Editor&>(*window_.document_editor());
};

}

TEST_F(ContactCommandsTest, NoDocumentMakesRoomForAnInvoiceThatItsCustomerCannotGet)
{
    const auto store = window_.repositories().repo();
    parties::Customers customers(*store);
    customers.upsert_customer({.customer_number = "K1", .name = "Adler"});
    ContactCommands commands(window_, &window_, [] { return NavigationPayload(); });
    commands.on_status = [](const QString&) {};
    commands.select(Contact{.record = *customers.find_customer("K1")});
    commands.start_invoice();
    EXPECT_EQ(editor_.calls, QStringList({"new", "K1"}));

    // The contact given to select() was read before this and is not selected again, so the refusal
    // has to come from the state in the store.
    customers.archive_customer("K1");
    bool was_told = false;
    // Queued before start_invoice(), because the modal message blocks that call; the timer fires
    // in the message's own event loop and closes it.
    QTimer::singleShot(0, &window_, [&] {
        auto* message = QApplication::activeModalWidget();
        ASSERT_TRUE(message);
        was_told = child<QLabel>(*message, "message_text")
                       ->text()
                       .contains("archiviert. Wiederherstellen können Sie ihn im Tab „Stammdaten“");
        child<QPushButton>(*message, "message_ok")->click();
    });
    commands.start_invoice();
    EXPECT_TRUE(was_told);
    EXPECT_EQ(editor_.calls.size(), 2);
}
