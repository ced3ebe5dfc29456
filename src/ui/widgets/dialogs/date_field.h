#pragma once

#include <QLineEdit>

namespace orvedo::ui {

// A date typed as 2026-01-31 or 31.1.2026, or picked from the calendar in the field. A text that is no
// existing day stays and is marked.
class DateField final : public QLineEdit {
public:
    explicit DateField(const QString& name, QWidget* parent = nullptr);

private:
    void normalize();
    void pick();

    QString title_;
};

}
