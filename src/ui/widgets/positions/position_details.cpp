/*
 * Builds the panel for the secondary values of a position and keeps its widgets in step with one
 * sales::PositionRow. The constructor places two halves side by side and the exemption block below
 * them, then show_row fills the widgets from the row. Text and date fields go through binding_,
 * whose callback emits edited. The tax category is taken separately by take_vat_category, which
 * refreshes the panel and has a signal of its own. The build methods must run before show_row,
 * which uses the labels and the box they create.
 */
#include "ui/widgets/positions/position_details.h"

#include "sales/document/doc_vocabulary.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/line_text_edit.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/positions/narrow_list.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

QLineEdit* make_line(const char* name, const char* placeholder = "")
{
    auto* line = named(new QLineEdit, name);
    line->setPlaceholderText(QString::fromUtf8(placeholder));
    return line;
}

QLineEdit* make_date(const char* name, const char* caption, const char* placeholder)
{
    auto* field = named(new DateField(QLatin1String(caption)), name);
    field->setPlaceholderText(QLatin1String(placeholder));
    return field;
}

// The widgets have no parent yet; they get one when the row ends up in a layout that is set on a
// widget.
QHBoxLayout* make_row(std::initializer_list<QWidget*> widgets)
{
    auto* row = new QHBoxLayout;
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    for (QWidget* widget : widgets)
        row->addWidget(widget);
    return row;
}

QWidget* boxed(QLayout* layout)
{
    auto* box = new QWidget;
    box->setLayout(layout);
    return box;
}

}

PositionDetails::PositionDetails(sales::PositionRow& row, bool compact, QWidget* parent)
    : QFrame(parent), row_(row), binding_([this] { emit edited(); })
{
    setProperty("role", "inset");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP_CARD);
    // The braces guarantee that build_left runs before build_right. That order matters: build_left
    // assigns fields_, build_right appends to it, and the other way round the right half would be
    // lost from the list.
    auto* halves = make_row({build_left(), build_right(compact)});
    halves->setSpacing(GAP_PAGE + GAP);
    halves->setStretch(0, 1);
    halves->setStretch(1, 1);
    column->addLayout(halves);
    column->addWidget(build_exemption());
    show_row();
}

QWidget* PositionDetails::build_left()
{
    auto* project = make_line("project_ref");
    auto* adjust = make_button("line_adjustments", QStringLiteral("Rabatte/Zuschläge"));
    adjust->setMinimumWidth(170);
    connect(adjust, &QPushButton::clicked, this, &PositionDetails::adjustments_requested);
    allowances_ = make_label({});
    charges_ = make_label({});
    auto* from = make_date("period_start", "Zeitraum von", "Von");
    auto* to = make_date("period_end", "Zeitraum bis", "Bis");
    binding_.bind(project, row_.project_ref);
    binding_.bind(from, row_.period_start);
    binding_.bind(to, row_.period_end);
    fields_ = {project, adjust, from, to};

    auto* button_row = make_row({adjust});
    button_row->addStretch();
    auto* summary = make_row({make_label(QStringLiteral("Rabatt:"), TextRole::muted), allowances_,
        make_label(QStringLiteral("Zuschlag:"), TextRole::muted), charges_});
    // Index 2 lies between the allowance text and the caption "Zuschlag:", so the gap separates
    // the two pairs.
    summary->insertSpacing(2, GAP);
    summary->addStretch();
    auto* form = new FormColumn;
    form->add(QStringLiteral("Projekt:"), project);
    form->add({}, boxed(button_row));
    form->add({}, boxed(summary));
    form->add(QStringLiteral("Zeitraum:"), boxed(make_row({from, to})));
    return form;
}

QWidget* PositionDetails::build_right(bool compact)
{
    auto* code = make_line("product_code");
    auto* notes = named(new LineTextEdit, "notes");
    notes->setFixedHeight(compact ? 62 : 78);
    vat_category_ = named(new NarrowList, "vat_category");
    vat_category_->setMinimumWidth(70);
    // The size hint then ignores the long entries, which would otherwise widen the whole form;
    // NarrowList widens the entries when the list opens.
    vat_category_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    // The text is for reading, the item data holds the bare code, and only the data goes back to
    // the row.
    for (const auto& [code, use] : sales::VAT_CATEGORY_LABELS_DE)
        vat_category_->addItem(QString("%1 - %2").arg(code, use), code);
    // Qt sends activated for a choice by the user, not for an index set by code, so showing a row
    // does not write to it.
    connect(vat_category_, &QComboBox::activated, this,
        guarded("positions.vat", [this] { take_vat_category(); }));
    binding_.bind(code, row_.product_code);
    binding_.bind(notes, row_.notes);
    fields_.insert(fields_.end(), {code, notes, vat_category_});

    auto* form = new FormColumn;
    form->add(QStringLiteral("Produktcode:"), code);
    form->add(QStringLiteral("Notizen:"), notes);
    form->add(QStringLiteral("VAT-Kategorie:"), vat_category_);
    return form;
}

QWidget* PositionDetails::build_exemption()
{
    auto* reason = make_line("exempt_reason", "z.B. Steuerbefreit nach §4 Nr. 21 UStG");
    auto* code = make_line("exempt_code", "z.B. VATEX-EU-79-C");
    binding_.bind(reason, row_.exempt_reason);
    binding_.bind(code, row_.exempt_code);
    fields_.insert(fields_.end(), {reason, code});
    exemption_title_ = make_label({}, TextRole::section_title);

    auto* form = new FormColumn;
    form->add(QStringLiteral("Grund (Text):"), reason);
    form->add(QStringLiteral("Grund-Code:"), code);
    exemption_ = new QWidget;
    auto* column = new QVBoxLayout(exemption_);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    // Qualified, because the local make_line creates a QLineEdit and needs a name.
    column->addWidget(ui::make_line());
    column->addWidget(exemption_title_);
    column->addWidget(form);
    return exemption_;
}

// Brings the row's current state into the widgets. PositionLine also calls this when a number
// changes, since the summaries may depend on it.
void PositionDetails::show_row()
{
    const auto summary
        = [](const std::string& text) { return text.empty() ? QStringLiteral("—") : to_qt(text); };
    binding_.show_record();
    allowances_->setText(summary(sales::allowance_summary(row_)));
    charges_->setText(summary(sales::charge_summary(row_)));
    // An empty category is only displayed as "S"; the row itself stays empty.
    const QString category = to_qt(row_.vat_category.empty() ? "S" : row_.vat_category);
    // A code outside the known list becomes an entry of its own, so the box can show what the row
    // holds. The check keeps later calls from adding it twice.
    if (vat_category_->findData(category) < 0)
        vat_category_->addItem(category, category);
    select_entry(vat_category_, category);
    show_exemption();
}

// Showing or hiding the block changes the panel's size hint, which is why PositionLine answers
// vat_category_changed with height_changed.
void PositionDetails::show_exemption()
{
    exemption_->setVisible(sales::is_exempt_category(row_.vat_category));
    exemption_title_->setText(
        QStringLiteral("🛈 Steuerbefreiung (VAT-Kategorie: %1)").arg(to_qt(row_.vat_category)));
}

// The row is written first and shown again as a whole, and the signal comes last, so receivers
// find the row and the panel already up to date.
void PositionDetails::take_vat_category()
{
    sales::set_vat_category(row_, from_qt(vat_category_->currentData().toString()));
    show_row();
    emit vat_category_changed();
}

}
