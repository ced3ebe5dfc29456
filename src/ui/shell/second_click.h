#pragma once

#include <QObject>
#include <QPoint>

namespace orvedo::ui {

// Made when a click has opened another page. People who double-click mean that one click: the second would
// hit what now lies below the pointer. It is swallowed, and the object goes by itself.
class SecondClick final : public QObject {
public:
    explicit SecondClick(QObject* parent);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QPoint place_;
    bool is_held_ = false; // the button that went down here
};

}
