/*
 * Lays out the payment section as three groups: the means, the details that belong to it, and the
 * terms. The detail panels for all kinds are built and bound at the start, and refresh shows the
 * one that fits the record's payment code. Choosing another means first settles the record, then
 * lets the payment rules adjust the form, and reports the change. The constructor does not call
 * refresh, so the owner must do so before the panels match the code, and again after each change
 * of the record.
 */
#include "ui/einvoice/cards/payment_card.h"

#include "ui/einvoice/cards/section_help.h"

#include "sales/form/form_fields.h"
#include "sales/form/form_rules.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

using einvoice::PaymentKind;

namespace {

QVBoxLayout* make_rows(QWidget* parent)
{
    auto* rows = new QVBoxLayout(parent);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(GAP_ROW);
    return rows;
}

QLabel* make_hint(const char* text)
{
    auto* hint = make_label(QString::fromUtf8(text), TextRole::caption);
    hint->setWordWrap(true);
    return hint;
}

}

// The groups sit in a plain QBoxLayout because set_wide turns its direction later, which a fixed
// horizontal or vertical layout is not meant for.
PaymentCard::PaymentCard(const FormSection& section)
    : Card("4. Zahlung (BG-16)"), section_(section), groups_(new QBoxLayout(QBoxLayout::LeftToRight))
{
    make_foldable("einvoice.payment");
    head()->addWidget(make_section_help("Zahlung",
        {"Zahlungsart (BT-81)", "IBAN (BT-84)", "BIC (BT-86)", "Kontoinhaber (BT-85)", "IBAN (BT-91)",
            "SEPA Mandatsreferenz (BT-89)", "SEPA Gläubiger-ID (BT-90)", "Kartennummer (BT-87)",
            "Karteninhaber (BT-88)", "Verwendungszweck (BT-83)", "Fälligkeitsdatum (BT-9)",
            "Zahlungsbedingungen (BT-20)"}));
    groups_->setSpacing(GAP_PAGE);
    // The order in this list is the order on screen, and the equal stretch gives the groups like
    // shares of the width.
    for (QWidget* group : {make_means(), make_details(), make_terms()})
        groups_->addWidget(group, 1);
    body()->addLayout(groups_);
}

QWidget* PaymentCard::make_means()
{
    auto* box = new QWidget;
    auto* rows = make_rows(box);
    auto* column = new FormColumn;
    means_ = section_.fields.add_codes(column, {"payment_meansCode", "Zahlungsart (BT-81)", "BT-81"},
        payment_means(), section_.record.payment_code);
    all_means_ = named(new QCheckBox("Erweiterte Zahlungsarten anzeigen"), "payment_show_advanced");
    // An unusual one that is chosen stays in the list.
    connect(all_means_, &QCheckBox::toggled, this, guarded("einvoice.all_means", [this](bool all) {
        // The box may refuse to shorten its list, so the tick is read back from it. Unticking with
        // an unusual code chosen runs show_all(false), finds shows_all() still true and ticks
        // again; that calls this once more with true, where nothing changes and it ends.
        means_->show_all(all);
        all_means_->setChecked(means_->shows_all());
    }));
    // Whoever chooses a transfer gets the company's account.
    connect(means_, &CodeBox::code_chosen, this, guarded("einvoice.means", [this] {
        auto& record = section_.record;
        // At this point the new code stands only in payment_code, while the form still has the old
        // method. settle brings it over; without that, follow_payment_means would work from the
        // means chosen before.
        settle(record);
        sales::follow_payment_means(record.form, record.parties.company);
        // A folded card opens, so that the fields the new means asks for can be seen.
        set_open(true);
        section_.changed();
    }));
    rows->addWidget(column);
    rows->addWidget(all_means_);
    rows->addWidget(make_hint("Hinweis: Standard-Zahlungsarten zeigen passende Zusatzfelder (BG-17/18/19). "
                              "Erweiterte Codes benötigen i.d.R. keine Zusatzfelder."));
    rows->addStretch();
    return box;
}

// Heading and fields share one panel, so refresh can show or hide them together. A panel that is
// not entered in details_ would stay visible for every kind.
void PaymentCard::add_details(QBoxLayout* column, PaymentKind kind, const char* title, FormColumn* fields)
{
    auto* panel = new QWidget;
    auto* rows = make_rows(panel);
    auto* heading = make_label(QString::fromUtf8(title), TextRole::section_title);
    heading->setProperty("mark", "warning");
    rows->addWidget(heading);
    rows->addWidget(fields);
    column->addWidget(panel);
    details_.push_back({kind, panel});
}

// Each kind has values of its own in the form. Switching the means just hides panels, so this card
// clears nothing that was typed for another kind.
QWidget* PaymentCard::make_details()
{
    auto* box = new QWidget;
    auto* rows = make_rows(box);
    auto& fields = section_.fields;
    auto& form = section_.record.form;

    auto* transfer = new FormColumn;
    fields.add_text(
        transfer, {"payment_iban", "IBAN (BT-84) *", "BT-84", "DE89370400440532013000"}, form.iban);
    fields.add_text(transfer, {"payment_bic", "BIC (BT-86)", "BT-86", "COBADEFFXXX"}, form.bic);
    fields.add_text(
        transfer, {"payment_accountName", "Kontoinhaber (BT-85)", "BT-85"}, form.payment_account_holder);
    add_details(rows, PaymentKind::credit_transfer, "📝 BG-17: Credit Transfer - Bankverbindung erforderlich",
        transfer);

    auto* debit = new FormColumn;
    fields.add_text(debit, {"payment_debitIban", "IBAN (BT-91) *", "BT-91", "DE89370400440532013000"},
        form.payment_debit_iban);
    fields.add_text(debit,
        {"payment_mandateId", "SEPA Mandatsreferenz (BT-89) *", "BT-89", "MAND-2024-12345"},
        form.payment_mandate_id);
    fields.add_text(debit, {"payment_creditorId", "SEPA Gläubiger-ID", "BT-90", "DE98ZZZ09999999999"},
        form.payment_creditor_id);
    add_details(rows, PaymentKind::direct_debit, "📝 BG-19: Direct Debit - SEPA-Lastschrift", debit);

    auto* card = new FormColumn;
    auto* number = fields.add_text(card,
        {"payment_cardPan", "Kartennummer (letzte 4 Ziffern, BT-87) *", "BT-87", "****1234"},
        form.payment_card_pan);
    // Shortened when the field is left or Enter is pressed, not at each key, as cutting while
    // typing would disturb the entry.
    connect(number, &QLineEdit::editingFinished, this, guarded("einvoice.card_number", [number] {
        number->setText(to_qt(sales::last_four_digits(from_qt(number->text()))));
    }));
    fields.add_text(card, {"payment_cardHolder", "Karteninhaber (BT-88)", "BT-88"}, form.payment_card_holder);
    add_details(rows, PaymentKind::card, "📝 BG-18: Payment Card - Kartendaten", card);

    no_details_ = make_hint("ℹ️ Für diese Zahlungsart sind keine zusätzlichen Bank-/SEPA-/Kartenfelder "
                            "erforderlich. Es werden nur BT-81 und die allgemeinen Felder unten verwendet.");
    rows->addWidget(no_details_);
    rows->addStretch();
    return box;
}

QWidget* PaymentCard::make_terms()
{
    auto* box = new QWidget;
    auto* rows = make_rows(box);
    auto* column = new FormColumn;
    auto& form = section_.record.form;
    section_.fields.add_text(column,
        {"payment_remittanceInfo", "Verwendungszweck (BT-83)", "BT-83", "Rechnung INV-2025-001"},
        form.payment_remittance_info);
    section_.fields.add_date(column, {"payment_dueDate", "Fälligkeitsdatum (BT-9)", "BT-9"}, form.due_date);
    section_.fields.add_text(column,
        {"payment_termsNote", "Zahlungsbedingungen (Freitext)", "BT-20",
            "Zahlbar innerhalb 14 Tagen ohne Abzug"},
        form.payment_terms_text);
    // The text can be selected with the mouse, so it can be copied from the label.
    discount_hint_ = named(make_hint(""), "payment_discountHint");
    discount_hint_->setTextInteractionFlags(Qt::TextSelectableByMouse);
    column->add_wide(discount_hint_);
    rows->addWidget(column);
    rows->addStretch();
    return box;
}

void PaymentCard::refresh()
{
    const auto& code = section_.record.payment_code;
    // The record may have brought an unusual code, for which the box opened its full list; the
    // tick has to follow.
    all_means_->setChecked(means_->shows_all());
    const auto kind = einvoice::payment_kind(code);
    // An empty code hides all panels and the note on missing details. A direct debit shows the
    // BG-19 panel alone, and kind `other` shows just the note.
    for (const auto& details : details_)
        details.panel->setVisible(!code.empty() && details.kind == kind);
    no_details_->setVisible(!code.empty() && kind == PaymentKind::other);
    // Derived from the free text of the terms on each refresh; where no hint comes out, the label
    // is hidden and leaves no empty row.
    const auto hint = to_qt(sales::cash_discount_hint(section_.record.form.payment_terms_text));
    discount_hint_->setText(hint);
    discount_hint_->setVisible(!hint.isEmpty());
}

// Only the direction changes: side by side when wide, stacked otherwise. The widgets and their
// contents stay the same.
void PaymentCard::set_wide(bool wide)
{
    groups_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
}

}
