#pragma once

#include <QSplitter>
#include <vector>

class QLabel;
class QPushButton;

namespace orvedo::ui {

class DocumentListView;

// Two lists above each other. A low window has room for one: the other is folded to its title and its chosen
// row, and a triangle changes places.
class ListStack final : public QSplitter {
public:
    explicit ListStack(QWidget* parent = nullptr);

    // `views` are the lists of which the widget shows one at a time.
    void add(const QString& title, QWidget* list, const std::vector<DocumentListView*>& views);
    void show_chosen(int place, const QString& row);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    struct Part {
        QWidget* box;
        QWidget* list;
        QWidget* folded;
        QLabel* chosen;
        std::vector<QPushButton*> triangles;
    };

    void open(int place);
    void arrange();

    std::vector<Part> parts_;
    int open_ = 0; // where there is room for one only
    bool is_low_ = false;
};

}
