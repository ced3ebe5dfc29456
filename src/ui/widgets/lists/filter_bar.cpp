/*
 * Builds a captioned drop-down or check box for each filter definition and translates between
 * these widgets and filter values. The constructor keeps every control together with its
 * definition. `read` and `show_value` rely on that pairing, because entry i of a drop-down stands
 * for `values[i]`. When the user moves a control, `changed` goes out and the receiver can fetch
 * the whole state with `read`.
 */
#include "ui/widgets/lists/filter_bar.h"

#include "ui/widgets/lists/sort_key.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QSignalBlocker>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int LEAST_WIDTH = 64; // of a list beside a panel that needs the room

}

FilterBar::FilterBar(std::vector<FilterDef> filters, QWidget* parent) : QWidget(parent)
{
    auto* lines = new FlowLayout(this, GAP_CARD);
    for (FilterDef& filter : filters) {
        Control control{std::move(filter)};
        auto* box = new QWidget; // a caption stays with its field
        auto* row = new QHBoxLayout(box);
        row->setContentsMargins(0, 0, 0, 0);
        row->setSpacing(GAP_SMALL);
        if (!control.filter.label.empty() && control.filter.kind != FilterDef::Kind::checkbox)
            row->addWidget(make_label(to_qt(control.filter.label), TextRole::muted));
        row->addWidget(make_control(control));
        lines->addWidget(box);
        // Moved only now, because `make_control` writes the widget pointer into `control`, and
        // also the entry "Alle" when the filter has no values.
        controls_.push_back(std::move(control));
    }
}

QWidget* FilterBar::make_control(Control& control)
{
    const QString id = to_qt(control.filter.id);
    const QString description = to_qt(control.filter.label).remove(':');
    if (control.filter.kind == FilterDef::Kind::checkbox) {
        control.box = new QCheckBox(description);
        control.box->setObjectName(id);
        // `toggled` also fires when code sets the box, so `show_value` has to block it;
        // `activated` of a drop-down fires for the user alone. A box reports an empty id.
        connect(control.box, &QCheckBox::toggled, this, [this] { emit changed({}); });
        return control.box;
    }
    if (control.filter.values.empty())
        control.filter.values.push_back({"", "Alle"});
    control.choices = new QComboBox;
    control.choices->setMinimumWidth(LEAST_WIDTH);
    control.choices->setObjectName(id);
    control.choices->setAccessibleName(description);
    for (const FilterChoice& choice : control.filter.values)
        control.choices->addItem(to_qt(choice.label.empty() ? list_text(choice.value) : choice.label));
    connect(control.choices, &QComboBox::activated, this, [this, id] { emit changed(id); });
    return control.choices;
}

// Without a current entry the index is -1 and the first value counts; `make_control` sees to it
// that there is one.
FilterState FilterBar::read() const
{
    FilterState state;
    for (const Control& control : controls_) {
        if (control.box)
            state[control.filter.id] = control.box->isChecked();
        else
            state[control.filter.id]
                = control.filter.values[std::max(0, control.choices->currentIndex())].value;
    }
    return state;
}

// An unknown id changes nothing, and a drop-down keeps its entry when it does not offer the value.
void FilterBar::show_value(const std::string& id, const Json& value)
{
    for (const Control& control : controls_) {
        if (control.filter.id != id)
            continue;
        if (control.box) {
            const QSignalBlocker quiet(control.box);
            control.box->setChecked(value == true);
            return;
        }
        for (size_t i = 0; i < control.filter.values.size(); ++i) {
            if (control.filter.values[i].value == value)
                control.choices->setCurrentIndex(static_cast<int>(i));
        }
    }
}

}
