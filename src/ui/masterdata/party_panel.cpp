/*
 * Builds one foldable card with rows of stored records on top and a grid of field sections below,
 * and fits both to the available width. Lists and sections are added after construction, and each
 * is remembered so that it can be placed again later. The two parts adapt separately: arrange gets
 * its column count from outside, while the card itself turns the lists when it is resized or its
 * contents ask for a new layout. Folding hides the form but leaves the lists in view.
 */
#include "ui/masterdata/party_panel.h"

#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/symbol_icon.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// The largest result of layout_columns, and the number of grid columns whose stretch arrange has
// to reset.
constexpr int MOST_COLUMNS = 3;
constexpr int LEAST_LIST_WIDTH = 190;
constexpr int MOST_LIST_WIDTH = 320;

QHBoxLayout* bare_row(QWidget* parent = nullptr)
{
    auto* row = new QHBoxLayout(parent);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_ROW);
    return row;
}

}

int layout_columns(int width)
{
    // The limits belong to the wider layout: 899 gives one column, 900 and 1249 give two, 1250
    // gives three.
    return width < 900 ? 1 : width < 1250 ? 2 : MOST_COLUMNS;
}

PartyPanel::PartyPanel(const char* name, const QString& title, const std::string& country_code,
    std::function<void()> on_typed, QWidget* parent)
    : QFrame(parent), fields_(country_code, std::move(on_typed)), arrow_(named(new QPushButton, "arrow")),
      lists_(new QBoxLayout(QBoxLayout::LeftToRight)), form_(named(new QWidget, "form"))
{
    setObjectName(QLatin1String(name));
    setProperty("role", "card");
    // Maximum height keeps the card from growing beyond its contents, so spare room on the page
    // falls below it.
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    arrow_->setProperty("fold", true);
    arrow_->setText(title);
    arrow_->setIconSize({16, 16});
    arrow_->setAutoDefault(false);
    // A mouse click does not give the button focus this way, which lets the handler below take
    // focus as a sign of the keyboard.
    arrow_->setFocusPolicy(Qt::TabFocus);
    connect(arrow_, &QPushButton::clicked, this, guarded("fold", [this] {
        if (!is_open_ && arrow_->hasFocus()) // by keyboard: past the lists, to what is to be filled in
            enter();
        else
            set_open(!is_open_);
    }));
    lists_->setSpacing(GAP);

    auto* head = new QVBoxLayout;
    head->setContentsMargins(GAP_CARD, GAP_SMALL, GAP_CARD, GAP_CARD);
    head->setSpacing(GAP_SMALL);
    head->addWidget(arrow_, 0, Qt::AlignLeft);
    head->addLayout(lists_);

    grid_ = new QGridLayout;
    grid_->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    grid_->setSpacing(GAP);
    auto* form = new QVBoxLayout(form_);
    form->setContentsMargins(0, 0, 0, 0);
    form->setSpacing(0);
    form->addWidget(make_line());
    form->addLayout(grid_);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addLayout(head);
    column->addWidget(form_);
    // Comes last because it needs the arrow and the form in place. It also sets the first icon;
    // opened() is not emitted for closing.
    set_open(false);
}

QComboBox* PartyPanel::add_list(
    const char* name, const QString& caption, const std::vector<PanelAction>& actions, QWidget* beside)
{
    auto* box = new QWidget;
    auto* row = bare_row(box);
    auto* list = named(new QComboBox, name);
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon); // it may hold thousands
    list->setMinimumWidth(LEAST_LIST_WIDTH);
    list->setMaximumWidth(MOST_LIST_WIDTH);
    // Screen readers hear the card's title as well, since both cards may have lists with like
    // captions: "Preset:" on a card titled "Kunde" is read as "Preset: Kunde".
    list->setAccessibleName(QString(caption).remove(':') + ": " + arrow_->text());
    auto* label = make_label(caption, TextRole::muted);
    label->setBuddy(list);
    // The first list keeps to the left, with the stretch after it, and later ones to the right,
    // with the stretch before them. This has to be read before the box is added to list_boxes_.
    const bool is_first = list_boxes_.empty();
    if (!is_first)
        row->addStretch();
    row->addWidget(label);
    row->addWidget(list, 1);
    for (const auto& action : actions) {
        auto* button = make_icon_button(action.name, action.symbol, action.description, action.tone);
        // An empty label, the default, leaves a square button with a symbol only. A button with
        // text is also the one tied to the save key.
        if (*action.label) {
            button->setText(QChar(0x2009) + QString(action.label)); // clear of the symbol
            button->setProperty("square", false);
            press_on_save_key(button, this);
        }
        connect(button, &QPushButton::clicked, this, guarded(action.name, action.run));
        row->addWidget(button);
    }
    if (beside) {
        row->addSpacing(GAP);
        row->addWidget(beside);
    }
    if (is_first)
        row->addStretch();
    lists_->addWidget(box, 1);
    list_boxes_.push_back(box);
    return list;
}

FormColumn* PartyPanel::add_section(const QString& title, const std::vector<PartyFieldRow>& rows)
{
    auto* section = new Section(title);
    auto* column = new FormColumn;
    section->body()->addWidget(column);
    section->body()->addStretch();
    // One below the other for now: the row is the number of sections so far, so none shares a
    // cell.
    grid_->addWidget(section, int(sections_.size()), 0); // until the page knows its width
    sections_.push_back(section);
    fields_.add(column, rows);
    return column;
}

void PartyPanel::add_group(FormColumn* column, const QString& heading, const std::vector<PartyFieldRow>& rows)
{
    column->add_wide(make_line());
    column->add_wide(make_label(heading, TextRole::section_title));
    fields_.add(column, rows);
}

void PartyPanel::show_record()
{
    fields_.show_record();
}

void PartyPanel::enter()
{
    // Unfolded first, so that the field is visible when it takes the cursor. The form must hold at
    // least one line edit by then.
    set_open(true);
    form_->findChild<QLineEdit*>()->setFocus();
}

void PartyPanel::set_open(bool open)
{
    is_open_ = open;
    arrow_->setIcon(symbol_icon(open ? "▼" : "►"));
    form_->setVisible(open);
    if (open)
        emit opened();
}

// Sections are taken out of the grid, not deleted, and put back row by row: with two columns the
// fourth, index 3, lands in row 1, column 1. The count must be at least 1, as it is divided by.
void PartyPanel::arrange(int columns)
{
    for (auto* section : sections_)
        grid_->removeWidget(section);
    // Runs over the columns no longer used too; otherwise, going from three to one, the empty two
    // would still claim their share of the width.
    for (int column = 0; column < MOST_COLUMNS; ++column)
        grid_->setColumnStretch(column, column < columns);
    for (int i = 0; i < int(sections_.size()); ++i)
        grid_->addWidget(sections_[i], i / columns, i % columns);
}

bool PartyPanel::event(QEvent* event)
{
    // A layout request matters as well as a resize, because a list or button can change its wanted
    // width while the card keeps its size.
    if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest)
        arrange_lists();
    return QFrame::event(event);
}

// Side by side where there is room for both.
void PartyPanel::arrange_lists()
{
    // Starts with the card's side margins and some spare room for the gap. The boxes' own size
    // hints do not depend on the direction chosen, so the result does not flip back and forth.
    int needed = 2 * GAP_CARD + GAP_PAGE;
    for (const auto* box : list_boxes_)
        needed += box->sizeHint().width();
    lists_->setDirection(needed > width() ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

}
