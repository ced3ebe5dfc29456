/*
 * Stacks two parts in a splitter and folds one of them when the height does not suffice for both.
 * Each part is a box with the list and a small card that stands in for it. Which of them shows
 * follows from two values, whether the stack is low and which place is open; resizing changes the
 * first, the triangles the second, and `arrange` then applies both to all parts.
 */
#include "ui/finance/payments/matching/list_stack.h"

#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QResizeEvent>

namespace orvedo::ui {

namespace {

constexpr int BOTH_NEED = 620; // six rows above, four below, and what stands around them

}

ListStack::ListStack(QWidget* parent) : QSplitter(Qt::Vertical, parent)
{
    setHandleWidth(GAP_CARD);
    setChildrenCollapsible(false);
    install_sash_throttle(this);
}

// Places are numbered in the order of adding, 0 above and 1 below. The triangle on the card opens
// its own place; those in the lists open `1 - place`, the other one, which is why there can be no
// third part.
void ListStack::add(const QString& title, QWidget* list, const std::vector<DocumentListView*>& views)
{
    const int place = int(parts_.size());
    const auto make_triangle = [&](const char* symbol, const QString& description, int opens) {
        auto* triangle = make_icon_button("fold", symbol, description, Tone::quiet);
        connect(triangle, &QPushButton::clicked, this, [this, opens] { open(opens); });
        return triangle;
    };

    auto* folded = new QFrame;
    folded->setProperty("role", "card");
    auto* lines = new QVBoxLayout(folded);
    lines->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    lines->setSpacing(GAP_SMALL);
    auto* head = new QHBoxLayout;
    head->setSpacing(GAP);
    head->addWidget(make_triangle("►", title + " aufklappen", place));
    head->addWidget(make_label(title, TextRole::card_title), 1);
    lines->addLayout(head);
    auto* chosen = make_label({}, TextRole::muted);
    // Ignoring the width hint keeps a long row text from forcing the whole stack wider.
    chosen->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    lines->addWidget(chosen);

    Part part{new QWidget, list, folded, chosen, {}};
    // Each view has a title line of its own, so each needs its own triangle.
    for (auto* view : views) {
        part.triangles.push_back(make_triangle("▼", title + " zuklappen", 1 - place));
        view->head()->insertWidget(0, part.triangles.back());
    }
    auto* column = new QVBoxLayout(part.box);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(folded);
    column->addWidget(list, 1);
    addWidget(part.box);
    parts_.push_back(std::move(part));
    arrange();
}

// The place must have been added before, as the index is not checked. The text is kept while the
// part is unfolded and is ready when it folds.
void ListStack::show_chosen(int place, const QString& row)
{
    parts_[size_t(place)].chosen->setText(row);
}

void ListStack::open(int place)
{
    open_ = place;
    arrange();
}

void ListStack::arrange()
{
    for (size_t place = 0; place < parts_.size(); ++place) {
        const auto& part = parts_[place];
        // With enough height nothing is folded, whatever `open_` says. In a low stack with `open_`
        // at 0, the upper list shows and the lower part is reduced to its card.
        const bool is_folded = is_low_ && int(place) != open_;
        part.folded->setVisible(is_folded);
        part.list->setVisible(!is_folded);
        for (auto* triangle : part.triangles)
            triangle->setVisible(is_low_);
        // Limiting the box to its card leaves the remaining height to the open list; the Qt
        // maximum lifts the limit again.
        part.box->setMaximumHeight(is_folded ? part.folded->sizeHint().height() : QWIDGETSIZE_MAX);
    }
}

void ListStack::resizeEvent(QResizeEvent* event)
{
    // Acts only when the limit is crossed: 619 is low, 620 is not. The split is thus reset on
    // leaving the low state, about 620 to 380 at a height of 1000, while other resizing keeps the
    // division that the user dragged.
    if (const bool is_low = event->size().height() < BOTH_NEED; is_low != is_low_) {
        is_low_ = is_low;
        arrange();
        if (!is_low_)
            setSizes({6200, 3800}); // shares, not pixels
    }
    QSplitter::resizeEvent(event);
}

}
