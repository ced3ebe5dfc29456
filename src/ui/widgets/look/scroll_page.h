#pragma once

#include <QScrollArea>

class QVBoxLayout;

namespace orvedo::ui {

// A tab's page of cards: it scrolls as a whole and never sideways.
class ScrollPage final : public QScrollArea {
public:
    explicit ScrollPage(QWidget* parent = nullptr);

    QVBoxLayout* column() const { return column_; }

private:
    void show_focus();

    QVBoxLayout* column_;
};

}
