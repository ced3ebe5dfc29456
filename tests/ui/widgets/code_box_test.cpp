/*
 * Checks how typed text becomes a listed code, first in the lists alone and then in a CodeBox with
 * focus, completer and save key. While someone types, the bound value keeps its former code.
 * Leaving the field or pressing Enter takes the new code, and text that fits none brings the
 * former one back. The tests with real key presses and focus need an active window and wait for
 * it.
 */
#include "application.h"

#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"

#include <QAbstractItemView>
#include <QCompleter>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

using CodeBoxes = orvedo::ui::test::WidgetTest;

// Sets the text and reports the end of the entry by hand, so no window or focus is needed.
void leave_with(const CodeBox& box, const char* text)
{
    box.lineEdit()->setText(text);
    emit box.lineEdit()->editingFinished();
}

}

TEST(CodeList, TakesWhatMeansAListedCode)
{
    auto optional_country = country_list();
    optional_country.may_be_empty = true;
    const auto currencies = code_list(einvoice::CodeList::currencies);
    const struct {
        const CodeList& list;
        const char* typed;
        const char* code; // null: the former one stays
    } cases[] = {
        {currencies, "eur", "EUR"},
        {currencies, "EUR - Eur", "EUR"},
        {currencies, "Schweizer Franken", "CHF"},
        {currencies, "EU", nullptr},
        {currencies, "", nullptr},
        {country_list(), "Österreich", "AT"},
        {country_list(), "Atlantis", nullptr},
        {country_list(), "", nullptr},
        {optional_country, " ", ""},
        {address_schemes(), "0088", "0088"}, // not among the usual ones
        {party_id_schemes(), "EM", nullptr}, // no register of numbers
        {payment_means(), "bar", "10"},
        {payment_means(), "PayPal", "68"},
        {payment_means(), "5", nullptr},
    };
    // No value and an empty code are different results: nothing typed gives none for a list that
    // needs a code, but a blank gives the empty code where may_be_empty is set.
    for (const auto& [list, typed, code] : cases)
        EXPECT_EQ(list.code_of(typed), code ? std::optional<std::string>(code) : std::nullopt) << typed;
    // The comparison expects true for A, C and Schwe and false only for DE - Deu, which already
    // opens with a whole code.
    for (const auto* half : {"A", "C", "Schwe", "DE - Deu"})
        EXPECT_EQ(country_list().is_begun(half), half[0] != 'D') << half;
    for (const auto* whole : {"AT", "at", "Österreich", "Atlantis", ""})
        EXPECT_FALSE(country_list().is_begun(whole)) << whole;
}

TEST_F(CodeBoxes, CountsWhenItIsLeft)
{
    std::string currency = "EUR";
    int changes = 0;
    CodeBox box(code_list(einvoice::CodeList::currencies));
    FormBinding binding([&] { ++changes; });
    binding.bind(&box, currency);
    binding.show_record();
    EXPECT_EQ(box.currentText(), "EUR - Euro");

    // Puts the cursor at the end without a selection, so Backspace takes one letter and the field
    // reads EUR - Eurxyz. The bound value must not follow yet.
    box.lineEdit()->end(false);
    QTest::keyClick(box.lineEdit(), Qt::Key_Backspace);
    QTest::keyClicks(box.lineEdit(), "xyz");
    EXPECT_EQ(currency, "EUR");
    leave_with(box, "Taler");
    EXPECT_EQ(currency, "EUR");
    EXPECT_EQ(box.currentText(), "EUR - Euro");
    // Bringing the former text back is no change, so the callback has not run.
    EXPECT_EQ(changes, 0);

    leave_with(box, "chf");
    EXPECT_EQ(currency, "CHF");
    EXPECT_EQ(box.currentText(), "CHF - Schweizer Franken");
    EXPECT_EQ(changes, 1);
}

TEST_F(CodeBoxes, KeepsAStoredCodeThatIsNotListed)
{
    std::string scheme = "4711";
    CodeBox box(address_schemes());
    FormBinding binding([] {});
    binding.bind(&box, scheme);
    binding.show_record();
    // Leaving the field untouched must not lose a stored code that the list lacks. It stays and is
    // marked as invalid until a listed one replaces it.
    emit box.lineEdit()->editingFinished();
    EXPECT_EQ(scheme, "4711");
    EXPECT_EQ(box.currentText(), "4711");
    EXPECT_TRUE(is_invalid(&box));
    leave_with(box, "47");
    EXPECT_EQ(scheme, "4711");

    leave_with(box, "EM");
    EXPECT_EQ(scheme, "EM");
    EXPECT_FALSE(is_invalid(&box));
}

TEST_F(CodeBoxes, OffersTheUsualCodesFirst)
{
    CodeBox box(address_schemes());
    box.add_switch();
    EXPECT_EQ(box.count(), 6); // with the empty one and the switch
    // The six entries run from 0 to 5, and the switch is the last. Choosing it fills in the whole
    // list and must not become the code itself.
    box.setCurrentIndex(5);
    emit box.activated(5);
    EXPECT_EQ(box.code(), "");
    EXPECT_EQ(box.count(), static_cast<int>(address_schemes().choices.size()) + 2);
    box.hidePopup();
}

// "AT" typed into "DE" would read "DEAT", and Enter would then save "DE".
TEST_F(CodeBoxes, TakesAnotherCodeAfterAClick)
{
    QDialog dialog;
    CodeBox box(country_list(), CodeBox::Shows::code, &dialog);
    QPushButton save("Speichern", &dialog);
    save.setDefault(true);
    int saved = 0;
    QObject::connect(&save, &QPushButton::clicked, &dialog, [&] { ++saved; });
    box.show_code("DE");
    dialog.show();
    dialog.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    save.setFocus();

    QTest::mouseClick(box.lineEdit(), Qt::LeftButton);
    QTest::keyClicks(&box, "Atlantis");
    // Enter on text that fits no code must not reach the default button, or the dialog would save
    // the former DE.
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(box.code(), "DE");
    EXPECT_EQ(saved, 0);

    // Typed without another click: the refused text must give way to the new one and not stand
    // before it.
    QTest::keyClicks(&box, "AT");
    // An open completer list would take the Enter key for itself.
    box.completer()->popup()->hide();
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_EQ(box.code(), "AT");
    EXPECT_EQ(saved, 1);
}

TEST_F(CodeBoxes, HalfACodeIsNone)
{
    QWidget form;
    CodeBox box(country_list(), CodeBox::Shows::code, &form);
    QPushButton save(&form);
    std::string saved;
    // Each save adds its code and a blank, so the text shows how often and with what it was saved.
    QObject::connect(&save, &QPushButton::clicked, &form, [&] { saved += box.code() + " "; });
    press_on_save_key(&save, &form);
    box.show_code("DE");
    form.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&form));
    QWidget other;
    other.show();
    const auto type_and_look_up = [&](const char* text) {
        box.setFocus();
        box.lineEdit()->selectAll();
        QTest::keyClicks(&box, text);
        box.completer()->popup()->hide();
        // Goes to the other window and back, as someone does who looks something up. The
        // half-typed text must outlast this.
        for (auto* window : {&other, &form}) {
            window->activateWindow();
            EXPECT_TRUE(QTest::qWaitForWindowActive(window));
        }
    };

    type_and_look_up("A");
    // A is only the beginning of a code, so both presses have to wait. The T completes AT, and the
    // save then follows without another press.
    for (int i = 0; i < 2; ++i) // in a hurry
        QTest::keyClick(&box, Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(saved, "") << "more may follow";
    QTest::keyClicks(&box, "T");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !saved.empty(); }));
    EXPECT_EQ(saved, "AT ");

    type_and_look_up("B");
    EXPECT_EQ(box.code(), "AT");
    // Leaving for another window has kept AT so far. Moving the focus within the form settles the
    // entry, and B becomes BE.
    save.setFocus();
    EXPECT_EQ(box.code(), "BE");
}
