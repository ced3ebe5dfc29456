/*
 * Fills a two-column grid with captions and values, building all labels anew with each call, so no
 * pointer to a label may be kept.
 */
#include "ui/widgets/look/info_grid.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QGridLayout>

namespace orvedo::ui {

namespace {

QLabel* make_value(const std::string& text, TextRole role)
{
    auto* label = make_label(to_qt(text), role);
    label->setWordWrap(true);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

}

InfoGrid::InfoGrid(QWidget* parent) : QWidget(parent), grid_(new QGridLayout(this))
{
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setHorizontalSpacing(GAP_CARD);
    grid_->setVerticalSpacing(GAP_ROW);
    grid_->setColumnStretch(1, 1);
}

void InfoGrid::show_lines(std::span<const InfoLine> lines, std::string_view stressed)
{
    // Deleting an item does not delete its widget, so both go here; a widget left behind would
    // still show.
    while (auto* item = grid_->takeAt(0)) {
        delete item->widget();
        delete item;
    }
    int row = 0;
    for (const auto& [caption, value] : lines) {
        grid_->addWidget(make_label(to_qt(caption), TextRole::muted), row, 0, Qt::AlignTop);
        // `stressed` is empty by default; without the first test, lines with no caption would
        // stand out.
        grid_->addWidget(
            make_value(value, !caption.empty() && caption == stressed ? TextRole::total : TextRole::body),
            row++, 1);
    }
}

}
