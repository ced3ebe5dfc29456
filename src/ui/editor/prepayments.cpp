#include "ui/editor/prepayments.h"

#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/form/prepayments.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

#include <algorithm>

namespace orvedo::ui {

namespace {

using Row = sales::PrepaymentRow;
using sales::PrepaymentField;

constexpr int NUMBER_WIDTH = 100;
constexpr int SHORT_WIDTH = 64;
constexpr int CURRENCY_WIDTH = 80;

QWidget* pair(QLabel* caption, QWidget* field)
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_SMALL);
    caption->setBuddy(field);
    field->setAccessibleName(caption->text().remove(':'));
    row->addWidget(caption);
    row->addWidget(field, 1);
    return box;
}

QLabel* caption(const char* text)
{
    return make_label(QString::fromUtf8(text), TextRole::caption);
}

}

PrepaymentLine::PrepaymentLine(Row row) : row_(std::move(row)), binding_([this] { emit edited(); })
{
    setProperty("role", "inset");
    auto* outer = new QHBoxLayout(this);
    outer->setContentsMargins(GAP_CARD, GAP, GAP, GAP);
    outer->setSpacing(GAP);
    auto* rows = new QVBoxLayout;
    rows->setSpacing(GAP_ROW);
    outer->addLayout(rows, 1);

    auto* first = new QHBoxLayout;
    first->setSpacing(GAP_CARD);
    date_caption_ = caption("Datum:");
    reference_caption_ = caption("Referenz:");
    first->addWidget(
        pair(caption("Abschlags-Nr.:"), add_text(&Row::invoice_reference, "invoice_reference")), 2);
    first->addWidget(pair(caption("Beschreibung:"), add_text(&Row::description, "description")), 4);
    first->addWidget(pair(date_caption_, add_text(&Row::date, "date")), 2);
    first->addWidget(pair(reference_caption_, add_text(&Row::reference, "reference")), 3);
    rows->addLayout(first);

    auto* second = new QHBoxLayout;
    second->setSpacing(GAP_CARD);
    auto* rate = add_number(&Row::tax_rate, "tax_rate", PrepaymentField::tax_rate);
    rate->setFixedWidth(SHORT_WIDTH);
    second->addWidget(pair(caption("Steuer %:"), rate));
    second->addWidget(pair(caption("Netto:"), add_number(&Row::amount_net, "net", PrepaymentField::net)));
    second->addWidget(pair(caption("MwSt:"), add_number(&Row::amount_tax, "tax", PrepaymentField::tax)));
    second->addWidget(
        pair(caption("Brutto:"), add_number(&Row::amount_gross, "gross", PrepaymentField::gross)));
    auto currencies = code_list(einvoice::CodeList::currencies);
    currencies.may_be_empty = true;
    auto* currency = named(new CodeBox(std::move(currencies), CodeBox::Shows::code), "currency");
    currency->setContextMenuPolicy(Qt::NoContextMenu);
    binding_.bind(currency, row_.currency);
    currency->setFixedWidth(CURRENCY_WIDTH);
    second->addWidget(pair(caption("Währung:"), currency));
    second->addStretch(1);
    rows->addLayout(second);

    auto* remove = make_icon_button("delete_prepayment", "×", "Eintrag löschen", Tone::danger);
    outer->addWidget(remove, 0, Qt::AlignTop);
    connect(remove, &QPushButton::clicked, this, &PrepaymentLine::delete_requested);
    binding_.show_record();
}

QLineEdit* PrepaymentLine::add_text(std::string Row::*member, const char* name)
{
    auto* edit = named(new QLineEdit, name);
    edit->setContextMenuPolicy(Qt::NoContextMenu); // the row's own menu
    binding_.bind(edit, row_.*member);
    return edit;
}

QLineEdit* PrepaymentLine::add_number(std::string Row::*member, const char* name, PrepaymentField field)
{
    auto* edit = add_text(member, name);
    edit->setMinimumWidth(SHORT_WIDTH);
    edit->setMaximumWidth(NUMBER_WIDTH);
    edit->setAlignment(Qt::AlignRight);
    connect(edit, &QLineEdit::textEdited, this,
        guarded("editor.prepayment", [this, edit, member, field](const QString& text) {
            row_.*member = from_qt(text);
            sales::synchronize_amounts(row_, field);
            binding_.show_record();
            const auto number = field == PrepaymentField::tax_rate ? parse_amount(from_qt(text))
                                                                   : parse_money(from_qt(text));
            set_invalid(edit, !text.trimmed().isEmpty() && !number);
            emit edited();
        }));
    return edit;
}

void PrepaymentLine::set_offer(bool is_offer)
{
    date_caption_->setText(is_offer ? "Fälligkeit:" : "Datum:");
    reference_caption_->setText(is_offer ? "Meilenstein:" : "Referenz:");
    // Exports and the e-invoice look the down payment up by it.
    findChild<QLineEdit*>("invoice_reference")->setPlaceholderText(is_offer ? "" : "Rechnungsnummer");
}

void PrepaymentLine::contextMenuEvent(QContextMenuEvent* event)
{
    QMenu menu(this);
    menu.addAction("Eintrag kopieren", this, &PrepaymentLine::copy_requested);
    menu.exec(event->globalPos());
}

PrepaymentsTab::PrepaymentsTab(const FormContext& context)
    : context_(context), title_(named(make_label("Abschläge", TextRole::card_title), "prepayments_title")),
      add_(make_button("add_prepayment", "+ Abschlag hinzufügen")), rows_(new QVBoxLayout)
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(title_);
    column->addLayout(rows_);
    column->addWidget(add_, 0, Qt::AlignLeft);
    column->addStretch();
    rows_->setSpacing(GAP);
    connect(add_, &QPushButton::clicked, this, guarded("editor.add_prepayment", [this] {
        Row row;
        row.currency = trimmed(context_.form.currency);
        add_row(row);
    }));
}

void PrepaymentsTab::refresh()
{
    const bool is_offer = context_.form.current_doc_type == sales::DocumentType::OFFER;
    title_->setText(is_offer ? "Zahlungsplan" : "Abschläge");
    add_->setText(is_offer ? "+ Zahlungsplanzeile hinzufügen" : "+ Abschlag hinzufügen");
    for (auto* line : lines_)
        line->set_offer(is_offer);
}

void PrepaymentsTab::show_rows()
{
    const auto shown = [](const PrepaymentLine* line, const Row& row) { return line->row() == row; };
    if (std::ranges::equal(lines_, context_.form.prepay_rows, shown))
        return;
    for (auto* line : lines_)
        line->deleteLater();
    lines_.clear();
    for (const auto& row : context_.form.prepay_rows)
        add_line(row);
}

void PrepaymentsTab::add_row(const Row& row)
{
    add_line(row);
    lines_.back()->findChild<QLineEdit*>("invoice_reference")->setFocus();
    take_rows();
}

void PrepaymentsTab::add_line(const Row& row)
{
    auto* line = new PrepaymentLine(row);
    lines_.push_back(line);
    rows_->addWidget(line);
    connect(line, &PrepaymentLine::edited, this, guarded("editor.prepayments", [this] { take_rows(); }));
    connect(line, &PrepaymentLine::copy_requested, this,
        guarded("editor.copy_prepayment", [this, line] { add_row(line->row()); }));
    connect(line, &PrepaymentLine::delete_requested, this,
        guarded("editor.delete_prepayment", [this, line] { remove_line(line); }));
}

void PrepaymentsTab::remove_line(PrepaymentLine* line)
{
    std::erase(lines_, line);
    line->hide();
    line->deleteLater();
    take_rows();
}

void PrepaymentsTab::take_rows()
{
    auto& rows = context_.form.prepay_rows;
    rows.clear();
    for (const auto* line : lines_)
        rows.push_back(line->row());
    context_.document.mark_dirty();
}

}
