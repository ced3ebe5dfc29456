/*
 * Builds a modal window with one card for each conflict and turns the clicks in it into a list of
 * sides. A card shows the team's value and the local one for each difference, and its two radio
 * buttons form a group whose ids are the numeric values of `Side`. Confirming is possible only
 * when each group has a checked button, so an accepted dialog has an answer for each conflict. The
 * ids are then read back in the order of the conflicts passed in.
 */
#include "ui/multiuser/conflict_dialog.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"

#include <QButtonGroup>
#include <QDialog>
#include <QGridLayout>
#include <QPushButton>
#include <QRadioButton>
#include <QVBoxLayout>
#include <algorithm>

namespace orvedo::ui {

namespace {

using team_checkout::OpenConflict;
using team_checkout::Side;

constexpr int WIDTH = 680;
constexpr int GREATEST_HEIGHT = 640;
constexpr int CAPTION_WIDTH = 130;

// One version in the card. The member pointer lets one loop read `there` for the team and `here`
// for this PC from the same difference.
struct Column {
    Side side;
    const char* name;
    const char* caption;
    std::string team_checkout::Difference::*value;
};
constexpr Column COLUMNS[] = {{Side::team, "side_team", "In der Firma", &team_checkout::Difference::there},
    {Side::here, "side_here", "Hier", &team_checkout::Difference::here}};

QLabel* wrapped(const std::string& text, TextRole role = TextRole::body)
{
    auto* label = make_label(to_qt(text), role);
    label->setWordWrap(true);
    label->setAlignment(Qt::AlignTop | Qt::AlignLeft);
    return label;
}

// Both versions side by side, each below the button that takes it.
Card* conflict_card(const OpenConflict& conflict, QButtonGroup* sides)
{
    auto* card = new Card(to_qt(conflict.name));
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(GAP_CARD);
    grid->setVerticalSpacing(GAP_ROW);
    grid->setColumnMinimumWidth(0, CAPTION_WIDTH);
    int column = 1;
    for (const auto& [side, name, caption, value] : COLUMNS) {
        auto* button = named(new QRadioButton(caption), name);
        // The side itself is the button's id, and `ask_sides` casts it back. Its value must not be
        // negative: `checkedId()` answers -1 when nothing is checked, and `QButtonGroup` replaces
        // a given -1 by an id of its own.
        sides->addButton(button, int(side));
        grid->addWidget(button, 0, column);
        grid->setColumnStretch(column, 1);
        // Row 0 holds the radio buttons. Both versions and the captions below count from 1 over
        // the same differences, which keeps each difference on one line across the card.
        int row = 1;
        for (const auto& difference : conflict.differences)
            grid->addWidget(wrapped(difference.*value), row++, column);
        ++column;
    }
    int row = 1;
    for (const auto& difference : conflict.differences)
        grid->addWidget(wrapped(difference.what, TextRole::muted), row++, 0);
    card->body()->addLayout(grid);
    return card;
}

}

std::optional<std::vector<Side>> ask_sides(QWidget* parent, const std::vector<OpenConflict>& conflicts)
{
    QDialog dialog(parent);
    dialog.setObjectName("checkout_conflicts");
    dialog.setWindowTitle("Team Checkout");
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(0, GAP_PAGE, 0, GAP_PAGE); // the page has its own at the sides
    column->setSpacing(GAP_CARD);
    auto* head = new QVBoxLayout;
    head->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, 0);
    head->setSpacing(GAP_CARD);
    column->addLayout(head);
    head->addWidget(make_label("Was soll gelten?", TextRole::total));
    head->addWidget(
        wrapped("Dies wurde in der Firma und hier geändert. Alles andere ist zurückgeschrieben. Die "
                "Fassung, die Sie nicht wählen, bleibt im Protokoll erhalten.",
            TextRole::muted));

    auto* page = new ScrollPage;
    std::vector<QButtonGroup*> choices;
    for (const auto& conflict : conflicts) {
        // A group of its own for each conflict: the buttons exclude each other only within it, and
        // the ids repeat from card to card. The dialog owns the groups.
        choices.push_back(new QButtonGroup(&dialog));
        page->column()->addWidget(conflict_card(conflict, choices.back()));
    }
    page->column()->addStretch();
    column->addWidget(page, 1);

    auto* confirm = make_button("confirm", "Übernehmen", Tone::normal, Emphasis::filled, Place::dialog);
    auto* later = make_button("later", "Später entscheiden", Tone::quiet, Emphasis::soft, Place::dialog);
    confirm->setEnabled(false);
    // The handlers refer to `choices` and `confirm` on the stack. That holds because `exec()`
    // returns before they go out of scope.
    for (auto* choice : choices)
        QObject::connect(choice, &QButtonGroup::idClicked, &dialog, [&] {
            confirm->setEnabled(std::ranges::all_of(
                choices, [](const QButtonGroup* each) { return each->checkedId() >= 0; }));
        });
    QObject::connect(confirm, &QPushButton::clicked, &dialog, &QDialog::accept);
    QObject::connect(later, &QPushButton::clicked, &dialog, &QDialog::reject);
    auto* row = new QHBoxLayout;
    row->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, 0);
    row->setSpacing(GAP);
    row->addStretch();
    row->addWidget(confirm);
    row->addWidget(later);
    column->addLayout(row);

    // The height is the cards' full height plus all that surrounds the page, so the page's own
    // size hint is taken out first. With 250 around it and cards of 300 the window gets 550; with
    // cards of 500 it stops at 640.
    const int cards = page->column()->totalHeightForWidth(WIDTH - 2 * GAP_PAGE);
    const int rest = column->totalHeightForWidth(WIDTH) - page->sizeHint().height();
    dialog.resize(WIDTH, std::min(GREATEST_HEIGHT, rest + cards));
    if (dialog.exec() != QDialog::Accepted)
        return std::nullopt;
    // The answer has the order of `conflicts`: the side at index 2 belongs to the third conflict.
    // Callers match them by position.
    std::vector<Side> sides;
    for (const auto* choice : choices)
        sides.push_back(static_cast<Side>(choice->checkedId()));
    return sides;
}

}
