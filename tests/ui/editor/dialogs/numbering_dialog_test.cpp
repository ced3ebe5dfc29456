/*
 * Drives the numbering dialog as a user would: type a template or click a button found by object
 * name, then look at the message, the preview or the stored template. Saved templates are read
 * back through a fresh sales::Numbering, so a text that merely stands in the dialog does not
 * count. Counters that a preview shall show have to be on disk before the dialog is built.
 */
#include "ui/editor/answers.h"

#include "foundation/paths.h"
#include "support/app_data.h"
#include "ui/editor/dialogs/numbering_dialog.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using orvedo::ui::test::child;
using testing::HasSubstr;
using testing::Not;

namespace {

class NumberingDialog : public ui::test::WidgetTest {
protected:
    static std::string press(QWidget& dialog, const char* button)
    {
        // The click runs inside accept_messages because a message blocks until it is answered; the
        // texts come back for the check.
        return ui::test::accept_messages([&] { child<QPushButton>(dialog, button)->click(); });
    }

    static std::string stored(const char* doc_type) { return sales::Numbering().get_template(doc_type); }
};

}

TEST_F(NumberingDialog, SavesWhatWasEditedOnEitherTab)
{
    NumberingConfigDialog dialog({});
    child<QLineEdit>(dialog, "template_offer")->setText("AN-{YYYY}-{COUNTER}");
    EXPECT_THAT(press(dialog, "save"), HasSubstr("gespeichert"));
    EXPECT_EQ(stored("offer"), "AN-{YYYY}-{COUNTER}") << "the builder had another text of its own";

    child<QPushButton>(dialog, "clear_builder")->click();
    for (const char* variable : {"add_YY", "add_COUNTER"})
        child<QPushButton>(dialog, variable)->click();
    press(dialog, "save");
    EXPECT_EQ(stored("offer"), "{YY}{COUNTER}");

    // oc refuses {ORDER}, so the template that was valid before stays stored.
    child<QLineEdit>(dialog, "template_oc")->setText("CO-{ORDER}");
    EXPECT_THAT(press(dialog, "save"), HasSubstr("Ungültiges Template für oc"));
    EXPECT_EQ(stored("oc"), "CO-{YYYY}-{CUSTOMER}-T{TOOL}-{COUNTER}");
}

TEST_F(NumberingDialog, ReportsAFileThatCannotBeWritten)
{
    NumberingConfigDialog dialog({});
    // A directory with something in it takes the file's name, so no file can be written there.
    std::filesystem::create_directories(get_data_dir() / "numbering_config.json" / "in the way");
    child<QLineEdit>(dialog, "template_oc")->setText("CO-{COUNTER}");
    EXPECT_THAT(press(dialog, "save"), HasSubstr("Speichern fehlgeschlagen"));
}

TEST_F(NumberingDialog, ShowsTheNextNumbersOfTheOpenDocument)
{
    // "K 7" becomes K7 in the key and an empty tool NOTOOL. The stored 4 makes the next offer 5;
    // invoices have no entry and begin at 01.
    orvedo::test::write_text(get_data_dir() / "sales_counters.json", R"({"offer-2025-K7-NOTOOL": 4})");
    sales::NumberingContext samples;
    samples.customer_number = "K 7";
    samples.date_issue = "2025-03-01";
    NumberingConfigDialog dialog(samples);
    child<QLineEdit>(dialog, "tool_number")->clear();
    const auto numbers = child<QPlainTextEdit>(dialog, "numbers")->toPlainText().toStdString();
    EXPECT_THAT(numbers, HasSubstr("Resultat: AN-2025-K7-5"));
    EXPECT_THAT(numbers, HasSubstr("Resultat: RE-2025-K7-01"));
    EXPECT_THAT(child<QPlainTextEdit>(dialog, "statistics")->toPlainText().toStdString(),
        testing::AllOf(HasSubstr("K7: 4"), Not(HasSubstr("NOTOOL"))));

    press(dialog, "reset_counters");
    EXPECT_THAT(child<QPlainTextEdit>(dialog, "numbers")->toPlainText().toStdString(),
        HasSubstr("Resultat: AN-2025-K7-1"));
}
