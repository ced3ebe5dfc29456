/*
 * Lays items out in lines that break where the width ends. `heightForWidth` and `setGeometry` both
 * go through `arrange`, the one to measure and the other to place, so both break at the same
 * items. `arrange` chooses the breaks, and `place_line` shares out one line's spare width. The
 * layout owns its items and deletes them at its end.
 */
#include "ui/widgets/look/flow_layout.h"

#include <QWidget>
#include <algorithm>

namespace orvedo::ui {

FlowLayout::FlowLayout(QWidget* parent, int gap) : QLayout(parent), gap_(gap)
{
    setContentsMargins(0, 0, 0, 0);
}

FlowLayout::~FlowLayout()
{
    qDeleteAll(items_);
}

QLayoutItem* FlowLayout::itemAt(int index) const
{
    return index >= 0 && index < items_.size() ? items_[index] : nullptr;
}

QLayoutItem* FlowLayout::takeAt(int index)
{
    return index >= 0 && index < items_.size() ? items_.takeAt(index) : nullptr;
}

int FlowLayout::heightForWidth(int width) const
{
    const auto margins = contentsMargins();
    const QRect area(0, 0, width - margins.left() - margins.right(), 0);
    return arrange(area, true) + margins.top() + margins.bottom();
}

// All in one line.
QSize FlowLayout::sizeHint() const
{
    QSize size;
    for (const auto* item : items_)
        if (!item->isEmpty())
            size = {size.width() + item->sizeHint().width() + (size.isEmpty() ? 0 : gap_),
                std::max(size.height(), item->sizeHint().height())};
    const auto margins = contentsMargins();
    return size + QSize(margins.left() + margins.right(), margins.top() + margins.bottom());
}

QSize FlowLayout::minimumSize() const
{
    QSize size;
    for (const auto* item : items_)
        size = size.expandedTo(item->minimumSize());
    const auto margins = contentsMargins();
    return size + QSize(margins.left() + margins.right(), margins.top() + margins.bottom());
}

void FlowLayout::setGeometry(const QRect& area)
{
    // Must come first: `contentsRect` reads the geometry that this stores.
    QLayout::setGeometry(area);
    arrange(contentsRect(), false);
}

int FlowLayout::arrange(const QRect& area, bool only_measure) const
{
    QList<QLayoutItem*> line;
    int used = 0;
    int top = area.top();
    const auto end_line = [&] {
        if (!line.isEmpty())
            top += place_line(line, area, top, only_measure) + gap_;
        line.clear();
        used = 0;
    };
    for (auto* item : items_) {
        if (item->isEmpty())
            continue;
        const int width = item->sizeHint().width();
        // With 200 px and a gap of 8, widths of 90, 90 and 60 give 188, which fits, then 256, so
        // the third item begins a new line. An item wider than the area still gets its place, as
        // an empty line is never ended.
        if (!line.isEmpty() && used + gap_ + width > area.width())
            end_line();
        used += width + (line.isEmpty() ? 0 : gap_);
        line << item;
    }
    end_line();
    // Takes off the gap behind the last line; without items the result would be negative, hence
    // the 0.
    return std::max(0, top - gap_ - area.top());
}

int FlowLayout::place_line(
    const QList<QLayoutItem*>& line, const QRect& area, int top, bool only_measure) const
{
    const auto grows
        = [](const QLayoutItem* item) { return item->expandingDirections().testFlag(Qt::Horizontal); };
    int height = 0;
    int left_over = area.width() - gap_ * static_cast<int>(line.size() - 1);
    for (const auto* item : line) {
        height = std::max(height, item->sizeHint().height());
        left_over -= item->sizeHint().width();
    }
    if (only_measure)
        return height;
    auto growing = std::ranges::count_if(line, grows);
    int x = area.left();
    for (auto* item : line) {
        int width = item->sizeHint().width();
        // Only an item alone on its line can be too wide, since `arrange` breaks before a second
        // one that does not fit.
        if (left_over < 0)
            width = std::min(width, area.width());
        else if (grows(item)) {
            // Dividing anew by the growers still to come hands on what one could not take: of 100
            // px for two, a first that can take only 20 leaves 80 to the second.
            const int share = left_over / static_cast<int>(growing--);
            const int most = item->maximumSize().width();
            const int wider = std::min(width + share, most);
            left_over -= wider - width;
            width = wider;
        }
        const int own = std::min(height, item->maximumSize().height());
        item->setGeometry({x, top + (height - own) / 2, width, own});
        x += width + gap_;
    }
    return height;
}

void begin_title_row(FlowLayout* row, QWidget* title, int margin)
{
    constexpr int ABOVE = 10; // with controls of 32 the row is 52 high
    row->setContentsMargins(margin, ABOVE, margin, ABOVE);
    // Expanding makes the title take the spare width of its line, which pushes the buttons to the
    // right edge.
    title->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    row->addWidget(title);
}

}
