/*
 * A line edit for dates that brings typed and picked days into one form. Both ways end in
 * editingFinished, which runs normalize() to rewrite the text and set or clear the mark.
 */
#include "ui/widgets/dialogs/date_field.h"

#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/form/form_rules.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/symbol_icon.h"

#include <QAction>

namespace orvedo::ui {

// A form label can serve as the name: "Datum:" gives the title "Datum wählen".
DateField::DateField(const QString& name, QWidget* parent)
    : QLineEdit(parent), title_(QString(name).remove(':') + " wählen")
{
    auto* calendar = addAction(symbol_icon("📅"), QLineEdit::TrailingPosition);
    calendar->setText(title_);
    calendar->setShortcut(Qt::ALT | Qt::Key_Down);
    // The key works only in the field that has the focus; several date fields in one window would
    // otherwise compete for it.
    calendar->setShortcutContext(Qt::WidgetShortcut);
    connect(calendar, &QAction::triggered, this, guarded("date.pick", [this] { pick(); }));
    connect(this, &QLineEdit::editingFinished, this, guarded("date.typed", [this] { normalize(); }));
    connect(this, &QLineEdit::textChanged, this, [this](const QString& text) {
        // Covers text set from outside; a date still being typed is not marked.
        if (!hasFocus())
            set_invalid(this, !text.trimmed().isEmpty() && !parse_date(from_qt(text.trimmed())));
    });
}

void DateField::normalize()
{
    const auto typed = from_qt(text());
    const auto date = sales::normalize_date_input(typed);
    if (date != typed)
        setText(to_qt(date));
    set_invalid(this, !trimmed(date).empty() && !parse_date(trimmed(date)));
}

void DateField::pick()
{
    const auto picked = pick_date(this, text().trimmed(), title_);
    if (picked && *picked != text().trimmed())
        setText(*picked);
    // Sent even when the same day was picked, so listeners see a pick like finished typing. A
    // cancelled calendar sends nothing.
    if (picked)
        emit editingFinished();
}

}
