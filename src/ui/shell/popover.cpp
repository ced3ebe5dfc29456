/*
 * Builds a frameless popup with its rows stacked in one frame and shows it just below an anchor
 * widget. Rows appear in the order in which they were added. Callers may hide single buttons; with
 * all of them hidden the panel does not open.
 */
#include "ui/shell/popover.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/slots.h"

#include <QFrame>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>

namespace orvedo::ui {

Popover::Popover(const char* name, QWidget* parent)
    : QWidget(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint)
{
    setObjectName(name);
    setAttribute(Qt::WA_TranslucentBackground); // for the round corners; the frame inside paints the ground
    auto* frame = new QFrame;
    frame->setProperty("role", "popover");
    auto* outer = new QVBoxLayout(this);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->setSizeConstraint(QLayout::SetFixedSize); // the heading may get longer
    outer->addWidget(frame);
    rows_ = new QVBoxLayout(frame);
    // The click on the chip that closes the panel must not open it again.
    setAttribute(Qt::WA_NoMouseReplay);
    rows_->setContentsMargins(GAP, GAP, GAP, GAP);
    rows_->setSpacing(GAP_ROW);
}

QPushButton* Popover::add_action(const char* name, const QString& text, std::function<void()> run)
{
    auto* button = make_button(name, text, Tone::quiet);
    // The panel hides before the action runs, so it is out of the way of whatever the action
    // opens.
    connect(button, &QPushButton::clicked, this, guarded("popover", [this, run = std::move(run)] {
        hide();
        run();
    }));
    button->setProperty("leading", true);
    rows_->addWidget(button);
    return button;
}

QLabel* Popover::add_heading(const QString& text)
{
    auto* heading = make_label(text, TextRole::caption);
    heading->setWordWrap(true);
    rows_->addWidget(heading);
    return heading;
}

bool Popover::has_visible_actions() const
{
    const auto buttons = findChildren<QPushButton*>();
    // Until the panel is shown isVisible() is false for all its children; isHidden() tells only
    // what was hidden on purpose.
    return std::ranges::any_of(buttons, [](const QPushButton* button) { return !button->isHidden(); });
}

void Popover::open_below(const QWidget* anchor)
{
    if (!has_visible_actions())
        return;
    adjustSize();
    // An anchor 30 high puts the panel 32 below the anchor's top edge.
    move(anchor->mapToGlobal(QPoint(0, anchor->height() + 2)));
    show();
    setFocus(Qt::PopupFocusReason);
}

}
