#pragma once

#include <QAbstractItemView>
#include <QComboBox>

namespace orvedo::ui {

// Its list is as wide as the entries, which the narrow field would cut.
class NarrowList final : public QComboBox {
public:
    using QComboBox::QComboBox;

    void showPopup() override
    {
        constexpr int MARGIN = 32; // scroll bar and border
        view()->setMinimumWidth(view()->sizeHintForColumn(0) + MARGIN);
        QComboBox::showPopup();
    }
};

}
