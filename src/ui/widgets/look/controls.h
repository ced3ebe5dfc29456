#pragma once

#include "ui/widgets/look/tone.h"

#include <QFrame>
#include <QLabel>
#include <QString>

class QComboBox;
class QGridLayout;
class QHBoxLayout;
class QPushButton;
class QTabBar;
class QVBoxLayout;

// The small parts from which every tab and dialog is built, so that all of them look as one.
namespace orvedo::ui {

// Pixels at 100 %. There are no other distances.
inline constexpr int GAP_SMALL = 4; // caption to field
inline constexpr int GAP_ROW = 6; // rows of a form
inline constexpr int GAP = 8; // fields and buttons side by side
inline constexpr int GAP_CARD = 12; // between cards, and inside them
inline constexpr int GAP_PAGE = 16; // the page's margin
inline constexpr int TITLE_ROW_HEIGHT = 52; // at the top of each tab

// Filled is the next step of a view: at most one button.
enum class Emphasis { soft, filled };
// Controls are 28 high in cards, 32 on bars and 30 at the foot of a dialog.
enum class Place { card, bar, dialog };

QPushButton* make_button(const char* name, const QString& text, Tone tone = Tone::normal,
    Emphasis emphasis = Emphasis::soft, Place place = Place::card);
// A square button that shows one symbol or emoji; the description is what a screen reader says.
QPushButton* make_icon_button(const char* name, const QString& symbol, const QString& description,
    Tone tone = Tone::normal, Place place = Place::card);
void set_tone(QPushButton* button, Tone tone, Emphasis emphasis = Emphasis::soft);
// Fields and buttons on a bar are taller than in a card.
void set_place(QWidget* control, Place place);

enum class TextRole { body, muted, caption, heading, section_title, card_title, page_title, total, value };
QLabel* make_label(const QString& text, TextRole role = TextRole::body);

// A rounded 20 px label in a soft colour: a document's status, a marker.
class StatusChip final : public QLabel {
public:
    explicit StatusChip(const QString& text = {}, Tone tone = Tone::quiet, QWidget* parent = nullptr);
    void set(const QString& text, Tone tone);
};
// The tone of a document status: DRAFT, FINAL, SENT, ARCHIVED, CANCELED.
Tone document_status_tone(const QString& status);

// A bordered section. Its title stands on a tinted head line; what belongs right of it goes into `head()`.
class Card : public QFrame {
public:
    explicit Card(const QString& title = {}, QWidget* parent = nullptr);

    void set_title(const QString& title);
    QHBoxLayout* head() { return head_; }
    QVBoxLayout* body() { return body_; }

    // "Ausblenden" at the right of the head line folds the card down to it. The name stands for the card
    // until the program ends: one that is built anew is folded as the former was left.
    void make_foldable(const QString& name, bool open = true);
    void set_open(bool open);
    bool is_open() const;

private:
    QFrame* head_line_;
    QHBoxLayout* head_;
    QLabel* title_;
    QVBoxLayout* body_;
    QPushButton* fold_ = nullptr;
    QString fold_name_;
};

// A group of fields within a card, with its small title.
class Section final : public QFrame {
public:
    explicit Section(const QString& title, QWidget* parent = nullptr);
    QVBoxLayout* body() { return body_; }

private:
    QVBoxLayout* body_;
};

// Called by nothing yet.
// A tinted bar for the controls that steer a view.
class Toolbar final : public QFrame {
public:
    explicit Toolbar(QWidget* parent = nullptr);
    QHBoxLayout* row() { return row_; }
    void add(QWidget* control); // made as tall as a bar wants it

private:
    QHBoxLayout* row_;
};

// A tab's title row, still empty, with that margin at both sides. Its widget is the layout's parent.
QHBoxLayout* make_title_row(int margin = GAP_PAGE);

// One column of a form: captions at the left, fields that share a right edge, an optional control behind.
class FormColumn final : public QWidget {
public:
    explicit FormColumn(QWidget* parent = nullptr);
    // The caption becomes the field's buddy and its accessible name.
    QLabel* add(const QString& caption, QWidget* field, QWidget* behind = nullptr);
    void add_wide(QWidget* widget);

private:
    QGridLayout* grid_;
};

// The caption above its field, as on bars.
QWidget* captioned(const QString& caption, QWidget* field);

// A long list in which an entry is found by typing a part of it.
void make_searchable(QComboBox* list);

enum class TabLook { main, sub, text, segments };
void set_tab_look(QTabBar* tabs, TabLook look);

// A thin line between groups.
QFrame* make_line();

// Marks a field as wrong, or takes the mark away.
void set_invalid(QWidget* field, bool invalid);
bool is_invalid(const QWidget* field);

// Gives the widget its object name in passing: `auto* number = named(new QLineEdit, "number")`.
template <class Widget>
Widget* named(Widget* widget, const char* name)
{
    widget->setObjectName(QLatin1String(name));
    return widget;
}

}
