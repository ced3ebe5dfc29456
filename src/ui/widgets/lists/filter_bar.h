#pragma once

#include "ui/widgets/lists/list_columns.h"

#include <QWidget>

class QCheckBox;
class QComboBox;

namespace orvedo::ui {

// The drop-downs and check boxes above a list.
class FilterBar final : public QWidget {
    Q_OBJECT

public:
    explicit FilterBar(std::vector<FilterDef> filters, QWidget* parent = nullptr);

    // What every control says.
    FilterState read() const;
    // Moves the control of that filter; `changed` is not emitted.
    void show_value(const std::string& id, const Json& value);

signals:
    void changed(const QString& id);

private:
    struct Control {
        FilterDef filter;
        QComboBox* choices = nullptr;
        QCheckBox* box = nullptr;
    };

    QWidget* make_control(Control& control);

    std::vector<Control> controls_;
};

}
