/*
 * Shows a notice with the number of due series, a button that runs the given callback and one that
 * hides the notice. The owner reports the number through show_count(), which decides on text and
 * visibility together.
 */
#include "ui/workflow/series_banner.h"

#include "foundation/settings/ui_texts.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

SeriesBanner::SeriesBanner(const std::function<void()>& draft, QWidget* parent)
    : QFrame(parent), message_(named(make_label({}), "series_due"))
{
    setObjectName("series_banner");
    setProperty("role", "notice");
    auto* run = make_button("draft_due_series",
        to_qt(ui_texts::t("common.workflow_series_due_btn_dashboard", "Serienrechnung jetzt erzeugen")));
    auto* dismiss = make_button("dismiss_series",
        to_qt(ui_texts::t("common.workflow_series_due_btn_dismiss", "Ausblenden")), Tone::quiet);
    connect(run, &QPushButton::clicked, this, guarded("workflow.series", draft));
    connect(dismiss, &QPushButton::clicked, this, [this] {
        dismissed_ = true;
        hide();
    });
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(GAP_CARD, GAP_ROW, GAP, GAP_ROW);
    row->setSpacing(GAP);
    row->addWidget(message_, 1);
    row->addWidget(run);
    row->addWidget(dismiss);
    // Stays out of sight until show_count() reports something due.
    hide();
}

// One has a sentence of its own, other numbers fill {count}. For 0 the plural text is set too, but
// the banner is hidden.
void SeriesBanner::show_count(int due)
{
    message_->setText(due == 1
            ? to_qt(ui_texts::t("common.workflow_series_due_one", "Eine Serienrechnung ist fällig."))
            : to_qt(ui_texts::t("common.workflow_series_due_message",
                "Es sind {count} Serienrechnungen fällig.", {{"count", std::to_string(due)}})));
    // dismissed_ is not reset, so once hidden by the user, the banner stays away for the life of
    // this widget, whatever number arrives later.
    setVisible(due > 0 && !dismissed_);
}

}
