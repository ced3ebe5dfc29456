#pragma once

#include <QSplitter>

namespace orvedo::ui {

// A list and, at its right, the panel that tells of the selected row. The panel keeps the room for its
// buttons until the list has only as much as a list needs; then it gives way, too.
class ListPanes final : public QSplitter {
public:
    ListPanes(QWidget* list, QWidget* panel, QWidget* parent = nullptr);

    // The panel begins at this width, and all else belongs to the list.
    void prefer_list(int panel_width);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    double list_share_;
    int panel_width_;
};

}
