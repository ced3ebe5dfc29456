/*
 * A line edit for money whose text is the only state: amount() parses it afresh at each call, and
 * set_amount() writes a value back in formatted form.
 */
#include "ui/widgets/dialogs/amount_field.h"

#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

namespace orvedo::ui {

AmountField::AmountField(QWidget* parent) : QLineEdit(parent)
{
    setAlignment(Qt::AlignRight);
    connect(this, &QLineEdit::editingFinished, this, guarded("amount.typed", [this] {
        // Skipped for a text that is no amount, because set_amount() with nothing would clear what
        // the user typed.
        if (const auto typed = amount())
            set_amount(typed);
        show_mark();
    }));
    connect(this, &QLineEdit::textChanged, this, [this] {
        // While the user is typing, the mark waits for editingFinished.
        if (!hasFocus())
            show_mark();
    });
}

std::optional<Decimal> AmountField::amount() const
{
    const auto typed = parse_money(from_qt(text()));
    return typed ? std::optional(Decimal::from_double(*typed)) : std::nullopt;
}

void AmountField::set_amount(const std::optional<Decimal>& amount)
{
    const auto shown = amount ? to_qt(format_money(amount->to_double())) : QString();
    if (shown != text())
        setText(shown);
}

void AmountField::show_mark()
{
    set_invalid(this, !is_blank() && !amount());
}

}
