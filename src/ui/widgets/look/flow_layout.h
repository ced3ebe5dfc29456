#pragma once

#include <QLayout>

namespace orvedo::ui {

// Controls in a row as long as there is room: what does not fit moves whole to the next line. Widgets that
// like to grow share what is left of their line.
class FlowLayout final : public QLayout {
public:
    explicit FlowLayout(QWidget* parent = nullptr, int gap = 8);
    ~FlowLayout() override;

    void addItem(QLayoutItem* item) override { items_.push_back(item); }
    int count() const override { return static_cast<int>(items_.size()); }
    QLayoutItem* itemAt(int index) const override;
    QLayoutItem* takeAt(int index) override;

    Qt::Orientations expandingDirections() const override { return {}; }
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize sizeHint() const override;
    QSize minimumSize() const override;
    void setGeometry(const QRect& area) override;

private:
    // Lays the items out inside the area, or only measures; answers the height.
    int arrange(const QRect& area, bool only_measure) const;
    int place_line(const QList<QLayoutItem*>& line, const QRect& area, int top, bool only_measure) const;

    QList<QLayoutItem*> items_;
    int gap_;
};

// Begins the row at the head of a page: the title keeps its width, and buttons that do not fit beside it move
// below.
void begin_title_row(FlowLayout* row, QWidget* title, int margin);

}
