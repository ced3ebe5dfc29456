/*
 * Shows the state of a team checkout as a read-only form built from one table, in which each row
 * holds a caption, an object name and a function that turns a summary into text. The constructor
 * makes one label per row and keeps the labels in table order. show_summary later runs the same
 * functions and fills the labels by index, so until its first call the values are blank.
 */
#include "ui/settings/checkout_panel.h"

#include "foundation/safe_path.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/shown_time.h"

#include <QVBoxLayout>

namespace orvedo::ui {

namespace {

QString shown(bool flag)
{
    return flag ? "Ja" : "Nein";
}

// An empty text becomes "-", so that a row without a value can be told from one that hasn't been
// filled yet.
QString shown(const std::string& text)
{
    return text.empty() ? "-" : to_qt(text);
}

struct Line {
    const char* caption;
    const char* name;
    QString (*value)(const CheckoutSummary& summary);
};

// The lambdas capture nothing and so convert to plain function pointers, which lets the table be
// constexpr. A new row needs an entry here and nothing else, as the constructor and show_summary
// both follow the table.
constexpr Line LINES[] = {
    {"Lokale Arbeitskopie:", "working_db_path",
        [](const auto& now) { return shown(from_path(now.working_db_path)); }},
    {"Checkout-Root:", "workspace_root",
        [](const auto& now) { return shown(from_path(now.workspace_root)); }},
    {"Checkout aktiv:", "lock_owned", [](const auto& now) { return shown(now.lock_owned); }},
    {"Lock-Inhaber:", "lock_owner", [](const auto& now) { return shown(now.lock_owner); }},
    {"Lokale Änderungen offen:", "dirty_state", [](const auto& now) { return shown(now.is_dirty()); }},
    {"Anzahl Änderungen:", "dirty_count", [](const auto& now) { return QString::number(now.dirty_count); }},
    {"Recovery erforderlich:", "recovery_required",
        [](const auto& now) { return shown(now.recovery_required); }},
    {"Journalisierung fehlgeschlagen:", "journal_write_failed",
        [](const auto& now) { return shown(now.journal_write_failed); }},
    {"Letzte Inkonsistenz:", "last_inconsistent_at",
        [](const auto& now) { return shown_time(now.last_inconsistent_at); }},
    {"Letzter Commit:", "last_commit_at", [](const auto& now) { return shown_time(now.last_commit_at); }},
    {"Hinweis:", "last_error", [](const auto& now) { return shown(now.last_error); }},
};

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
        auto* value = named(make_label({}), line.name);
        value->setWordWrap(true);
        // Lets a helper mark and copy a path or an error text.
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

void CheckoutPanel::show_summary(const CheckoutSummary& summary)
{
    // values_ has one label for each entry of LINES, in the same order, so i fits both. A label
    // pushed to values_ from elsewhere would break that pairing.
    for (size_t i = 0; i < values_.size(); ++i)
        values_[i]->setText(LINES[i].value(summary));
}

}
