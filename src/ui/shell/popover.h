#pragma once

#include <QWidget>
#include <functional>

class QPushButton;
class QVBoxLayout;

class QLabel;

namespace orvedo::ui {

// A small panel of actions below a chip of the header. It closes by itself when the user turns elsewhere.
class Popover final : public QWidget {
public:
    explicit Popover(const char* name, QWidget* parent);

    QPushButton* add_action(const char* name, const QString& text, std::function<void()> run);
    QLabel* add_heading(const QString& text);
    // Does nothing while no action is shown.
    void open_below(const QWidget* anchor);

private:
    bool has_visible_actions() const;

    QVBoxLayout* rows_ = nullptr;
};

}
