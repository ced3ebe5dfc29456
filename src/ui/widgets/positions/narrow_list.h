#pragma once

#include "ui/widgets/look/widget_habits.h"

#include <QComboBox>
#include <QKeyEvent>

namespace orvedo::ui {

// For a field that is narrower than its entries.
class NarrowList final : public QComboBox {
public:
    using QComboBox::QComboBox;

    void showPopup() override
    {
        widen_entries(this);
        QComboBox::showPopup();
    }

protected:
    // A letter that is an entry itself means that one: "m" is no "Monat".
    void keyPressEvent(QKeyEvent* event) override
    {
        const int before = currentIndex();
        QComboBox::keyPressEvent(event);
        const QString letter = event->text();
        const int meant = letter.isEmpty() ? -1 : findText(letter, Qt::MatchFixedString);
        const bool is_first_letter = currentText().startsWith(letter, Qt::CaseInsensitive);
        if (meant < 0 || meant == before || currentIndex() == before || !is_first_letter)
            return;
        setCurrentIndex(meant);
        emit activated(meant);
    }
};

}
