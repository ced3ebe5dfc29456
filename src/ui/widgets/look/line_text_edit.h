#pragma once

#include <QPlainTextEdit>
#include <QWheelEvent>

namespace orvedo::ui {

// A text box inside a scrolling form: Tab leaves it and the wheel scrolls the form.
class LineTextEdit final : public QPlainTextEdit {
public:
    explicit LineTextEdit(QWidget* parent = nullptr) : QPlainTextEdit(parent)
    {
        setTabChangesFocus(true);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff); // the text follows the cursor
    }

protected:
    void wheelEvent(QWheelEvent* event) override { event->ignore(); }
};

}
