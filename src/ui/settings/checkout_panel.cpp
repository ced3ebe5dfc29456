#include "ui/settings/checkout_panel.h"

#include "foundation/json_access.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/shown_time.h"

#include <QVBoxLayout>

namespace orvedo::ui {

namespace {

enum class Shown { text, yes_or_no, time };

constexpr struct {
    const char* caption;
    const char* field;
    Shown as = Shown::text;
} LINES[] = {
    {"Lokale Arbeitskopie:", "working_db_path"},
    {"Checkout-Root:", "workspace_root"},
    {"Checkout aktiv:", "lock_owned", Shown::yes_or_no},
    {"Lock-Inhaber:", "lock_owner"},
    {"Lokale Änderungen offen:", "dirty_state", Shown::yes_or_no},
    {"Anzahl Änderungen:", "dirty_count"},
    {"Recovery erforderlich:", "recovery_required", Shown::yes_or_no},
    {"Journalisierung fehlgeschlagen:", "journal_write_failed", Shown::yes_or_no},
    {"Letzte Inkonsistenz:", "last_inconsistent_at", Shown::time},
    {"Letzter Commit:", "last_commit_at", Shown::time},
    {"Hinweis:", "last_error"},
};

QString shown_value(const Json& summary, const char* field, Shown as)
{
    if (as == Shown::yes_or_no)
        return flag_at(summary, field) ? "Ja" : "Nein";
    const auto text = as_text(get(summary, field));
    return as == Shown::time ? shown_time(text) : text.empty() ? "-" : to_qt(text);
}

}

CheckoutPanel::CheckoutPanel(QWidget* parent) : QFrame(parent)
{
    setObjectName("checkout_status");
    setProperty("role", "inset");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    column->setSpacing(GAP_ROW);
    column->addWidget(make_label("Team Checkout Status", TextRole::section_title));
    auto* form = new FormColumn;
    for (const auto& line : LINES) {
        auto* value = named(make_label({}), line.field);
        value->setWordWrap(true);
        value->setTextInteractionFlags(Qt::TextSelectableByMouse);
        form->add(line.caption, value);
        values_.push_back(value);
    }
    column->addWidget(form);
    auto* hint = make_label(
        "Operative Team-Checkout-Aktionen finden Sie oben in der globalen Modusleiste.", TextRole::caption);
    hint->setWordWrap(true);
    column->addWidget(hint);
}

void CheckoutPanel::show_summary(const Json& summary)
{
    for (size_t i = 0; i < values_.size(); ++i)
        values_[i]->setText(shown_value(summary, LINES[i].field, LINES[i].as));
}

}
