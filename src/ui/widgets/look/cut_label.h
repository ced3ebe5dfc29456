#pragma once

#include <QLabel>

namespace orvedo::ui {

// One line that ends in "…" where it has no room; its tool tip tells all of it.
class CutLabel final : public QLabel {
public:
    explicit CutLabel(const char* role, const QString& text = {});

    void show_text(const QString& text);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void cut();

    QString whole_;
};

}
