/*
 * Sends keys, clicks, tool tip requests and pastes to real widgets and checks how they react once
 * the application-wide habits are installed. Each test installs them first, then builds its
 * widgets, shows them where focus or popups matter, and reads the outcome from signal spies or
 * from the widgets. Two habits are set per widget on top: a combo box that must open before it
 * changes, and a button that counts both presses of a double click.
 */
#include "application.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/widget_habits.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QDialog>
#include <QHelpEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QSignalSpy>
#include <QTableWidget>
#include <QTextDocument>
#include <QToolTip>
#include <QVBoxLayout>

using namespace orvedo::ui;

class WidgetHabits : public test::WidgetTest { };

TEST_F(WidgetHabits, AChoiceWithConsequencesIsNeverMadeInPassing)
{
    install_widget_habits();
    QComboBox status;
    status.addItems({"Entwurf", "Final", "Archiviert"});
    open_before_choosing(&status);
    // activated fires for a choice made by the user, so the spy tells a real choice from mere
    // movement in the list.
    const QSignalSpy chosen(&status, &QComboBox::activated);
    status.show();
    // On a plain closed combo box, Down would move to the next entry and F would jump to "Final".
    // Here both may only open the list.
    for (const auto key : {Qt::Key_Down, Qt::Key_F}) {
        QTest::keyClick(&status, key);
        EXPECT_TRUE(status.view()->isVisible());
        EXPECT_EQ(chosen.count(), 0);
        EXPECT_EQ(status.currentText(), "Entwurf");
        status.hidePopup();
    }
    // With the list open, Down moves from "Entwurf" to "Final" and Return makes the choice, which
    // counts once.
    status.showPopup();
    QTest::keyClick(status.view(), Qt::Key_Down);
    QTest::keyClick(status.view(), Qt::Key_Return);
    EXPECT_EQ(chosen.count(), 1);
    EXPECT_EQ(status.currentText(), "Final");
}

TEST_F(WidgetHabits, AListShortensWhatItHasNoRoomFor)
{
    install_widget_habits();
    // The painted text can't be read back from the widget, so entries are compared as pictures of
    // the same width.
    const auto picture = [](const QString& entry) {
        QComboBox list;
        list.addItem(entry);
        list.setFixedWidth(120);
        return list.grab().toImage();
    };
    const auto shortened = picture("Malermeister Wiesenkamp & Söhne GmbH");
    bool ends_with_dots = false;
    // Where the text is cut depends on the font, so ever shorter beginnings with dots are tried
    // until one gives the same picture.
    for (QString text = "Malermeister Wiesenkamp"; !text.isEmpty(); text.chop(1))
        ends_with_dots |= picture(text + "…") == shortened;
    EXPECT_TRUE(ends_with_dots);
}

TEST_F(WidgetHabits, ToolTipsShowTheirTextAsItStands)
{
    install_widget_habits();
    const auto ask = [](QWidget& widget, const QPoint& place) {
        QHelpEvent event(QEvent::ToolTip, place, widget.mapToGlobal(place));
        QApplication::sendEvent(&widget, &event);
        QTextDocument shown;
        // The tip is read the way rich text would show it. The result equals the original only if
        // markup was escaped and line breaks were kept; an unescaped <b> would vanish here.
        shown.setHtml(QToolTip::text());
        return shown.toPlainText();
    };
    QLabel field;
    const QString text
        = "Müller & Sohn <b>GmbH</b>\nLange Straße 12, hinter der alten Druckerei, dritter Hof links, "
          "bitte am Tor klingeln";
    field.setToolTip(text);
    field.show();
    EXPECT_EQ(ask(field, {}), text);

    QTableWidget list(1, 1);
    auto* cell = new QTableWidgetItem("BR-CO-16");
    cell->setToolTip("<img src='file:///x'>");
    list.setItem(0, 0, cell);
    list.show();
    // An item view gets its tool tip events on the viewport, and visualItemRect is in the
    // viewport's coordinates.
    EXPECT_EQ(ask(*list.viewport(), list.visualItemRect(cell).center()), cell->toolTip());
}

TEST_F(WidgetHabits, ADialogOpensInItsFirstFieldAndEnterTakesTheNextStep)
{
    install_widget_habits();
    QDialog dialog;
    auto* column = new QVBoxLayout(&dialog);
    auto* area = new QScrollArea;
    auto* name = new QLineEdit;
    area->setWidget(name);
    auto* save = make_button("save", "Speichern", Tone::normal, Emphasis::filled, Place::dialog);
    column->addWidget(area);
    // Cancel stands before Save, so Enter reaching Save shows that the position in the column
    // doesn't decide.
    column->addWidget(make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog));
    column->addWidget(save);
    const QSignalSpy saved(save, &QPushButton::clicked);
    // Larger than a usual screen on purpose: showing the dialog must bring it back within the
    // screen's bounds.
    dialog.resize(9000, 9000);
    dialog.show();
    // Keyboard focus is settled only in an active window, so the test waits before it types.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    EXPECT_TRUE(dialog.screen()->geometry().contains(dialog.geometry()));
    // The keys go to whatever has the focus, which must be the line edit inside the scroll area.
    QTest::keyClicks(dialog.focusWidget(), "Ada");
    EXPECT_EQ(name->text(), "Ada");
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_EQ(saved.count(), 1);
}

TEST_F(WidgetHabits, AKeyThatIsHeldAnswersOneQuestion)
{
    install_widget_habits();
    const auto hold_enter = [](QWidget& widget) {
        // The last argument marks the event as an automatic repeat, as sent while a key is held
        // down.
        QKeyEvent again(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
        QApplication::sendEvent(&widget, &again);
    };
    QDialog dialog;
    auto* column = new QVBoxLayout(&dialog);
    auto* name = new QLineEdit;
    auto* notes = new QPlainTextEdit;
    auto* yes = make_button("yes", "Ja", Tone::normal, Emphasis::filled, Place::dialog);
    yes->setAutoDefault(true);
    // The list type is spelled out because three different pointer types give no common one to
    // deduce.
    for (QWidget* widget : std::initializer_list<QWidget*>{name, notes, yes})
        column->addWidget(widget);
    const QSignalSpy answered(yes, &QPushButton::clicked);
    dialog.show();
    // Return could reach the button from the line edit as the dialog's default, or directly when
    // the button has the event. Neither may count as an answer, but the text box still takes its
    // line break.
    for (QWidget* widget : std::initializer_list<QWidget*>{name, notes, yes})
        hold_enter(*widget);
    EXPECT_EQ(answered.count(), 0);
    EXPECT_EQ(notes->toPlainText(), "\n") << "there it makes lines";
}

TEST_F(WidgetHabits, ADoubleClickPressesAButtonOnceUnlessItTakesSteps)
{
    install_widget_habits();
    const std::unique_ptr<QPushButton> skip(make_button("skip_series", "Überspringen"));
    const std::unique_ptr<QPushButton> zoom(make_button("zoom_in", "+"));
    count_each_click(zoom.get());
    // Both buttons get the same press, release, second press and release; only the one marked with
    // count_each_click reports two clicks.
    for (const auto& [button, clicks] : {std::pair(skip.get(), 1), std::pair(zoom.get(), 2)}) {
        const QSignalSpy clicked(button, &QPushButton::clicked);
        button->show();
        QTest::mouseClick(button, Qt::LeftButton);
        QTest::mouseDClick(button, Qt::LeftButton); // the second press alone
        QTest::mouseRelease(button, Qt::LeftButton);
        EXPECT_EQ(clicked.count(), clicks) << button->objectName().toStdString();
    }
}

TEST_F(WidgetHabits, FindLeadsToTheNearestSearchField)
{
    install_widget_habits();
    QWidget window;
    auto* column = new QVBoxLayout(&window);
    auto* near = new QWidget;
    auto* near_column = new QVBoxLayout(near);
    auto* button = new QPushButton;
    const auto add_search = [](QVBoxLayout* to) {
        auto* search = make_search_field("search");
        to->addWidget(search);
        return search;
    };
    // The outer field is created first and has the same name, so a search that simply took the
    // first match would end up there.
    add_search(column);
    column->addWidget(near);
    near_column->addWidget(button);
    auto* nearest = add_search(near_column);
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    button->setFocus();
    QTest::keySequence(button, QKeySequence::Find);
    EXPECT_TRUE(nearest->hasFocus());
}

TEST_F(WidgetHabits, WhatIsPastedIntoAFieldOfOneLineHasOneLine)
{
    install_widget_habits();
    QLineEdit name;
    QString stored;
    QObject::connect(&name, &QLineEdit::textChanged, [&](const QString& text) { stored = text; });
    name.show();
    // insert() goes the way of a paste: the line break becomes a space, and listeners of
    // textChanged must end up with that cleaned text too.
    name.insert("Franz Groß\nBauunternehmung");
    EXPECT_EQ(name.text(), "Franz Groß Bauunternehmung");
    EXPECT_EQ(stored, name.text());
    // Text set by the program keeps its break, so merely showing a stored value doesn't change it.
    name.setText("as\nstored");
    EXPECT_EQ(name.text(), "as\nstored");
}
