#pragma once

#include <QFrame>
#include <functional>

class QLabel;

namespace orvedo::ui {

// Says above the list how many series are due, until the user hides it.
class SeriesBanner final : public QFrame {
public:
    explicit SeriesBanner(const std::function<void()>& draft, QWidget* parent = nullptr);

    void show_count(int due);

private:
    QLabel* message_;
    bool dismissed_ = false;
};

}
