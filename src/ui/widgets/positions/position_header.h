#pragma once

#include "ui/widgets/positions/position_line.h"

class QLabel;

namespace orvedo::ui {

// The captions above the positions, aligned like the cells below them.
class PositionHeader final : public QWidget {
public:
    explicit PositionHeader(QWidget* parent);
    void set_compact(bool compact);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    std::array<QLabel*, POSITION_COLUMNS> labels_;
};

}
