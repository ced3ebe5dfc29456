#include "ui/editor/positions_card.h"

#include "foundation/numbers.h"
#include "sales/form/form_export.h"
#include "sales/form/form_rules.h"
#include "ui/editor/presets.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"
#include "ui/widgets/positions/allowance_dialog.h"
#include "ui/widgets/positions/positions_table.h"

#include <QComboBox>
#include <QGridLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr int PRESET_WIDTH = 140;

QString amount(double value)
{
    return to_qt(fixed_text(value, 2));
}

}

TotalsPanel::TotalsPanel()
{
    setProperty("role", "inset");
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    grid->setHorizontalSpacing(GAP_PAGE);
    grid->setVerticalSpacing(GAP_SMALL);
    for (int column = 0; column < 4; ++column)
        grid->setColumnStretch(column, 1);

    net_ = add_value("Netto:", "total_net", 0, 0, TextRole::total);
    tax_ = add_value("MwSt:", "total_tax", 0, 1, TextRole::total);
    gross_ = add_value("Brutto:", "total_gross", 0, 2, TextRole::total);
    allowances_ = add_value("Dokumentenrabatt:", "total_allowance", 2, 0, TextRole::body);
    charges_ = add_value("Dokumentenzuschlag:", "total_charge", 2, 1, TextRole::body);
    prepayments_ = add_value("Abschläge (brutto):", "total_prepayment_gross", 2, 2, TextRole::body);

    currency_ = named(make_label("Alle Angaben in EUR", TextRole::caption), "currency_hint");
    due_caption_ = named(make_label("Restbetrag:", TextRole::caption), "total_due_caption");
    due_ = named(make_label("0.00", TextRole::total), "total_due");
    int row = 0;
    for (auto* label : {currency_, due_caption_, due_}) {
        grid->addWidget(label, row, 3, Qt::AlignRight);
        row = row == 0 ? 2 : 3;
    }
}

QLabel* TotalsPanel::add_value(const QString& caption, const char* name, int row, int column, TextRole role)
{
    auto* grid = static_cast<QGridLayout*>(layout());
    auto* value = named(make_label("0.00", role), name);
    grid->addWidget(make_label(caption, TextRole::caption), row, column);
    grid->addWidget(value, row + 1, column);
    return value;
}

void TotalsPanel::show_totals(const sales::EditorForm& form)
{
    const auto totals = sales::display_totals(form);
    net_->setText(amount(totals.net_total));
    tax_->setText(amount(totals.tax_total));
    gross_->setText(amount(totals.gross_total));
    allowances_->setText(amount(totals.allowance_total));
    charges_->setText(amount(totals.charge_total));
    prepayments_->setText(amount(totals.prepayment_gross));
    currency_->setText("Alle Angaben in " + to_qt(form.currency));
    due_caption_->setText(to_qt(totals.due_caption));
    due_->setText(amount(totals.due));
}

PositionsCard::PositionsCard(const FormContext& context)
    : Card("Positionen"), context_(context), presets_(named(new QComboBox, "positions_preset")),
      adjustments_(std::make_unique<LineAllowanceChargeDialog>(this)), totals_(new TotalsPanel),
      table_(new PositionsTable)
{
    table_->set_rabatte_zuschlage_tab(adjustments_.get());
    table_->on_change = [this] {
        if (showing_)
            return;
        is_newer_ = true;
        context_.document.mark_dirty();
    };
    add_presets();
    body()->addWidget(totals_);
    body()->addWidget(table_);
    body()->addStretch(1);
}

void PositionsCard::add_presets()
{
    auto& shown = context_.document;
    presets_->setMinimumWidth(PRESET_WIDTH);
    presets_->setAccessibleName("Preset der Positionen");
    open_before_choosing(presets_);
    auto* save = make_icon_button("save_positions_preset", "💾", "Positionen als Preset speichern");
    head()->addWidget(make_label("Preset:", TextRole::muted));
    head()->addWidget(presets_);
    head()->addWidget(save);
    connect(presets_, &QComboBox::activated, this, guarded("editor.load_positions_preset", [this, &shown] {
        load_positions_preset(shown, presets_->currentText());
    }));
    connect(save, &QPushButton::clicked, this,
        guarded("editor.save_positions_preset", [&shown] { save_positions_preset(shown); }));
}

void PositionsCard::refresh_presets()
{
    presets_->clear();
    presets_->addItems(QStringList(NO_PRESET) + positions_preset_names());
}

PositionsCard::~PositionsCard()
{
    table_->on_change = nullptr;
}

void PositionsCard::show_positions()
{
    if (table_->get_data() == context_.form.positions)
        return;
    showing_ = true;
    table_->set_data(context_.form.positions);
    showing_ = false;
    is_newer_ = false;
}

void PositionsCard::take_positions()
{
    if (is_newer_)
        context_.form.positions = table_->get_data();
    is_newer_ = false;
}

void PositionsCard::show_untaxed()
{
    showing_ = true;
    table_->change_rows(sales::take_tax_away);
    showing_ = false;
}

void PositionsCard::show_totals()
{
    totals_->show_totals(context_.form);
}

void PositionsCard::add_position()
{
    table_->add_row();
}

}
