/*
 * Builds the row of zoom buttons and the label that tells the current zoom. The toolbar keeps no
 * zoom of its own: a click only emits one of its signals, and the label changes only through
 * show_zoom.
 */
#include "ui/widgets/previews/preview_toolbar.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/widget_habits.h"

#include <QPushButton>
#include <algorithm>
#include <cmath>

namespace orvedo::ui {

PreviewToolbar::PreviewToolbar(const QString& fit_text, QWidget* parent)
    : QWidget(parent), row_(new FlowLayout(this, GAP_SMALL)),
      zoom_(named(make_label({}, TextRole::muted), "zoom"))
{
    // The click is connected straight to the signal passed in, so a new button needs no slot of
    // its own.
    const auto add = [&](const char* name, const QString& text, const QString& description, auto signal) {
        auto* button = make_button(name, text, Tone::quiet);
        button->setAccessibleName(description);
        connect(button, &QPushButton::clicked, this, signal);
        row_->addWidget(button);
        return button;
    };
    auto* smaller
        = add("zoom_out", QStringLiteral("–"), QStringLiteral("Verkleinern"), &PreviewToolbar::zoom_out);
    auto* larger
        = add("zoom_in", QStringLiteral("+"), QStringLiteral("Vergrößern"), &PreviewToolbar::zoom_in);
    for (auto* step : {smaller, larger}) {
        step->setProperty("square", true);
        count_each_click(step);
    }
    add("zoom_reset", QStringLiteral("100%"), QStringLiteral("Originalgröße"), &PreviewToolbar::zoom_reset);
    add("zoom_fit", fit_text, QStringLiteral("Einpassen"), &PreviewToolbar::zoom_fit);
    zoom_->setContentsMargins(GAP_SMALL, 0, 0, 0);
    zoom_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    row_->addWidget(zoom_);
    // As fitted, the label starts with "Zoom: Auto" and the 1 is not shown.
    show_zoom(1, true);
}

void PreviewToolbar::show_zoom(double zoom, bool fitted)
{
    // 0.754 becomes 75%. A zoom of 0.004 would round to 0, so the label stops at 1%.
    zoom_->setText(fitted ? QStringLiteral("Zoom: Auto")
                          : QStringLiteral("Zoom: %1%").arg(std::max(1L, std::lrint(zoom * 100))));
}

}
