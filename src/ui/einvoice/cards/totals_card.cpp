/*
 * Puts totals worked out elsewhere on screen: both cards take a FormTotals and format it, and the
 * one thing they compute is the turned sign of a refund. Figures whose number is fixed get their
 * labels in the constructor and later just new text, found by index. The tax breakdown and the
 * list of prepayments vary in length, so their grids are emptied and filled anew with each call of
 * show_totals.
 */
#include "ui/einvoice/cards/totals_card.h"

#include "foundation/numbers.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QGridLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

struct TotalRow {
    const char* caption;
    double sales::CalculatorTotals::*value; // null: what is still to be paid
    TextRole role = TextRole::body;
};

// values_ is filled in this order and read back by index. The entry without a member has to stay
// last and the only one of its kind: the constructor draws the line above it, and the last label
// gets the name total_payable.
constexpr TotalRow TOTALS[] = {
    {"Summe Positionen (BT-106):", &sales::CalculatorTotals::line_net},
    {"Abzüge Rabatte (BT-107):", &sales::CalculatorTotals::allowance_total},
    {"Aufschläge (BT-108):", &sales::CalculatorTotals::charge_total},
    {"Netto gesamt (BT-109):", &sales::CalculatorTotals::tax_exclusive, TextRole::section_title},
    {"MwSt. gesamt (BT-110):", &sales::CalculatorTotals::tax_amount},
    {"Brutto gesamt (BT-112):", &sales::CalculatorTotals::tax_inclusive, TextRole::section_title},
    {"Zahlbetrag (BT-115):", nullptr, TextRole::total},
};

QString money(const Decimal& amount, const std::string& currency)
{
    return to_qt(amount.to_fixed(2) + " " + currency);
}

QString money(double amount, const std::string& currency)
{
    return to_qt(fixed_text(amount, 2) + " " + currency);
}

QString rate_text(double rate)
{
    return to_qt(fixed_text(rate, 2)) + "%";
}

void clear(QLayout* layout)
{
    // takeAt passes the item to the caller but leaves its widget with the parent, so both are
    // deleted. This suits grids that hold widgets alone: an item for a nested layout has no
    // widget, and the labels in it would stay.
    while (auto* item = layout->takeAt(0)) {
        delete item->widget();
        delete item;
    }
}

}

TotalsCard::TotalsCard() : Card("8. Summen (BG-22) - Automatisch berechnet")
{
    auto* rows = new QGridLayout;
    rows->setHorizontalSpacing(GAP);
    rows->setVerticalSpacing(GAP_SMALL);
    rows->setColumnStretch(0, 1);
    for (const auto& total : TOTALS) {
        // Taken before the line is added. At the last entry the flag counts as 1, so the line gets
        // this row and the caption and amount the next one.
        const int row = rows->rowCount();
        const bool last = !total.value;
        if (last)
            rows->addWidget(make_line(), row, 0, 1, 2);
        auto* value = make_label("0.00 EUR", total.role);
        rows->addWidget(make_label(QString::fromUtf8(total.caption), TextRole::muted), row + last, 0);
        rows->addWidget(value, row + last, 1, Qt::AlignRight);
        values_.push_back(value);
    }
    values_.back()->setObjectName("total_payable");

    auto* box = new QFrame;
    box->setProperty("role", "inset");
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(GAP_CARD, GAP_ROW, GAP_CARD, GAP_ROW);
    column->setSpacing(GAP_SMALL);
    column->addWidget(make_label("Steuer-Aufschlüsselung (BG-23):", TextRole::caption));
    taxes_ = new QGridLayout;
    taxes_->setHorizontalSpacing(GAP);
    taxes_->setColumnStretch(1, 1);
    column->addLayout(taxes_);
    body()->addLayout(rows);
    body()->addWidget(box);
    body()->addStretch();
}

void TotalsCard::show_totals(const FormTotals& totals)
{
    const auto& currency = totals.settlement.currency;
    for (size_t i = 0; i < values_.size(); ++i)
        values_[i]->setText(TOTALS[i].value ? money(totals.sums.*TOTALS[i].value, currency)
                                            : money(totals.settlement.amount_due(), currency));
    clear(taxes_);
    // Counted here, as a QGridLayout keeps its row count when its items are removed; rowCount()
    // would move the entries further down with each call.
    int row = 0;
    for (const auto& tax : totals.sums.tax_breakdown) {
        taxes_->addWidget(make_label(to_qt(tax.category) + " (" + rate_text(tax.rate) + ")"), row, 0);
        taxes_->addWidget(
            make_label("Basis: " + money(tax.taxable_amount, currency), TextRole::muted), row, 1);
        taxes_->addWidget(make_label("MwSt: " + money(tax.tax_amount, currency), TextRole::section_title),
            row, 2, Qt::AlignRight);
        ++row;
    }
    // The hint is an item of the same grid, so the next call clears it.
    if (row == 0)
        taxes_->addWidget(make_label("Noch keine Positionen vorhanden", TextRole::muted), 0, 0, 1, 3);
}

PrepaymentsCard::PrepaymentsCard() : Card("8a. Abschlagszahlungen / Verrechnung")
{
    rows_ = new QGridLayout;
    rows_->setHorizontalSpacing(GAP_PAGE);
    rows_->setVerticalSpacing(GAP);
    rows_->setColumnStretch(1, 1);
    auto* sums = new QGridLayout;
    sums->setVerticalSpacing(GAP);
    sums->setHorizontalSpacing(GAP_PAGE);
    for (const char* caption :
        {"Gesamtbetrag brutto vor Abschlägen:", "Summe Abschläge brutto:", "Restbetrag / Zahlbetrag:"}) {
        // The number of labels made so far is the row: 0, 1 and 2. show_totals relies on the same
        // order.
        const int row = int(sums_.size());
        sums_.push_back(make_label({}, row == 2 ? TextRole::section_title : TextRole::body));
        sums->addWidget(make_label(QString::fromUtf8(caption), TextRole::muted), row, 0);
        sums->addWidget(sums_.back(), row, 1, Qt::AlignRight);
    }
    parts_ = new QBoxLayout(QBoxLayout::LeftToRight);
    parts_->setSpacing(2 * GAP_PAGE);
    parts_->addLayout(rows_, 1);
    parts_->addLayout(sums);
    body()->addLayout(parts_);
    // Stays out of sight until show_totals finds a prepayment.
    hide();
}

void PrepaymentsCard::set_wide(bool wide)
{
    parts_->setDirection(wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
}

void PrepaymentsCard::show_totals(const FormTotals& totals)
{
    const auto& settlement = totals.settlement;
    setVisible(!settlement.prepayments.empty());
    clear(rows_);
    int column = 0;
    for (const char* heading :
        {"Nr.", "Beschreibung", "Ref./Abschlags-Nr.", "Datum", "Netto", "MwSt", "Brutto"}) {
        rows_->addWidget(make_label(QString::fromUtf8(heading), TextRole::heading), 0, column,
            column >= 4 ? Qt::AlignRight : Qt::AlignLeft);
        ++column;
    }
    int row = 0;
    for (const auto& paid : settlement.prepayments) {
        ++row;
        // The invoice reference leads and the plain one follows if it differs: "AR-7" and "A1"
        // give "AR-7 / A1", "A1" alone or twice gives "A1".
        auto reference = paid.invoice_reference.empty() ? paid.reference : paid.invoice_reference;
        if (!paid.reference.empty() && reference != paid.reference)
            reference += " / " + paid.reference;
        const QString texts[] = {QString::number(row), to_qt(paid.description), to_qt(reference),
            to_qt(paid.date), money(paid.paid.net, paid.currency), money(paid.paid.tax, paid.currency),
            money(paid.paid.gross, paid.currency)};
        column = 0;
        for (const auto& text : texts) {
            rows_->addWidget(make_label(text), row, column, column >= 4 ? Qt::AlignRight : Qt::AlignLeft);
            ++column;
        }
    }
    sums_[0]->setText(money(settlement.total, settlement.currency));
    sums_[1]->setText(money(settlement.paid.gross, settlement.currency));
    // A refund is shown as a positive sum with its own word: an amount due of -50 becomes
    // "Erstattungsbetrag: 50.00 EUR".
    sums_[2]->setText(settlement.is_refund()
            ? "Erstattungsbetrag: " + money(-settlement.amount_due(), settlement.currency)
            : money(settlement.amount_due(), settlement.currency));
}

}
