/*
 * Edits the allowances and charges of the whole invoice as lines of a grid. Each Row works on its
 * own copy of an entry, and a change in one of its fields ends in take_over(), which rebuilds both
 * lists of the form from all lines, marks faults and reports the change. show_record() goes the
 * other way, but rebuilds the lines only if the form differs from what they would write. Lines
 * that are still blank thus stay on screen without being in the form.
 */
#include "ui/einvoice/cards/adjustments_card.h"

#include "ui/einvoice/cards/section_help.h"

#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

namespace {

// One heading for each grid column. The length of this array sets COLUMNS, and Row::cells must
// hold as many widgets in the same order, since add_row() reads them by column number.
constexpr const char* HEADINGS[] = {"", "Betrag", "", "Prozent", "", "Grund", "Grund-Code", "MwSt", "", ""};
constexpr int REASON_COLUMN = 5;
constexpr int COLUMNS = int(std::size(HEADINGS));

std::vector<CodeChoice> to_codes(std::span<const CodeLabel> labels)
{
    std::vector<CodeChoice> codes;
    for (const auto& label : labels)
        codes.push_back({label.code, label.label});
    return codes;
}

QLineEdit* make_number(const char* name, const char* placeholder, int width)
{
    auto* field = named(new QLineEdit, name);
    field->setPlaceholderText(placeholder);
    field->setAlignment(Qt::AlignRight);
    field->setMinimumWidth(width);
    return field;
}

QComboBox* make_codes(const char* name, const std::vector<CodeChoice>& codes)
{
    auto* box = named(new QComboBox, name);
    // The width follows the minimum contents length and not the longest entry, so that long code
    // labels do not widen the column.
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setMinimumContentsLength(15);
    box->setMinimumWidth(96);
    for (const auto& choice : codes)
        box->addItem(to_qt(choice.label()), to_qt(choice.code));
    return box;
}

}

// Its fields edit the entry; the widgets stand in the card's grid.
struct AdjustmentsCard::Row {
    // Builds the widgets, then fills the rate box, then binds, and shows the entry last: the rate
    // can only be selected once its items exist.
    Row(const AdjustmentEntry& given, std::function<void()> on_change)
        : entry(given), binding(std::move(on_change))
    {
        const bool is_charge = entry.kind == AdjustmentKind::charge;
        auto codes = reason_codes(entry.kind).choices;
        // An empty choice comes first, so that a line can go without a reason code.
        codes.insert(codes.begin(), {"", ""});
        amount = make_number("amount", "Betrag (z.B. 100.00)", 88);
        percent = make_number("percent", "Prozent (z.B. 10)", 72);
        reason = named(new QLineEdit, "reason");
        reason->setMinimumWidth(140);
        reason->setPlaceholderText(is_charge ? "z.B. Versandkosten" : "z.B. Mengenrabatt 10%");
        code = make_codes("reason_code", codes);
        category = make_codes("tax_category", to_codes(tax_categories()));
        rate = make_codes("tax_rate", {});
        rate->setMinimumContentsLength(2);
        rate->setMinimumWidth(56);
        remove = make_icon_button("remove", "✕", "Zeile löschen", Tone::danger);
        // Both the order of the columns and the list of what the destructor removes; a widget left
        // out here would neither be shown in the grid nor be deleted with the line.
        cells = {make_label(is_charge ? "💸 Zuschlag" : "💚 Rabatt", TextRole::section_title), amount,
            make_label("ODER", TextRole::caption), percent, make_label("%", TextRole::muted), reason, code,
            category, rate, remove};
        // The later one counts, as in the editor's dialog.
        QObject::connect(amount, &QLineEdit::textEdited, percent, &QLineEdit::clear);
        // textEdited comes from typing and not from clear(), so the two fields cannot set each
        // other off.
        QObject::connect(percent, &QLineEdit::textEdited, amount, &QLineEdit::clear);
        offer_rates();
        binding.bind(amount, entry.amount);
        binding.bind(percent, entry.percent);
        binding.bind(reason, entry.reason);
        binding.bind(code, entry.reason_code);
        binding.bind(category, entry.tax_category);
        binding.bind(rate, entry.tax_rate);
        binding.show_record();
    }
    // The cells belong to the card's list widget and would outlive the line. They are deleted
    // later and not at once, because the line may be removed from within the click of its own
    // button.
    ~Row()
    {
        for (auto* cell : cells)
            cell->deleteLater();
    }

    // The rate follows from the category; the standard one has two.
    void offer_rates()
    {
        // Refilling drops the selection, so callers run binding.show_record() afterwards.
        rate->clear();
        auto rates = tax_rates(entry.tax_category);
        // A record may carry a standard rate that is not on offer. If the list lacks "16" and the
        // entry holds it, "16" is added at the end, so that the box can show it. For other
        // categories an unlisted rate is not added.
        if (std::ranges::count(rates, entry.tax_rate) == 0 && entry.tax_category == "S")
            rates.push_back(entry.tax_rate);
        for (const auto& text : rates)
            rate->addItem(to_qt(text));
        show_whose_tax();
    }

    // A percentage takes its tax from the positions, so both boxes are locked and a tooltip tells
    // why. Otherwise the rate opens only if there is more than one to choose from. Typing can turn
    // an amount into a percentage, hence take_over() calls this for each line.
    void show_whose_tax()
    {
        const bool is_own = !entry.is_percentage();
        category->setEnabled(is_own);
        rate->setEnabled(is_own && rate->count() > 1);
        for (auto* box : {category, rate})
            box->setToolTip(is_own ? QString() : QString::fromUtf8(TAX_OF_POSITIONS));
    }

    // A missing reason marks both the text and the code, as either of them would do.
    void show_faults() const
    {
        const auto faults = check_adjustment(entry);
        set_invalid(amount, faults.amount);
        set_invalid(percent, faults.percent);
        set_invalid(reason, faults.reason);
        set_invalid(code, faults.reason);
        set_invalid(rate, faults.rate);
    }

    // Declared before the binding, which refers to its members and is therefore destroyed first.
    AdjustmentEntry entry;
    FormBinding binding;
    QLineEdit* amount;
    QLineEdit* percent;
    QLineEdit* reason;
    QComboBox* code;
    QComboBox* category;
    QComboBox* rate;
    QPushButton* remove;
    std::vector<QWidget*> cells;
};

AdjustmentsCard::AdjustmentsCard(const FormSection& section)
    : Card("9. Rabatte/Zuschläge (BG-20/21)"), section_(section),
      add_allowance_(make_button("add_allowance", "➕ Rabatt hinzufügen", Tone::success)),
      add_charge_(make_button("add_charge", "➕ Zuschlag hinzufügen", Tone::warning)), grid_(nullptr),
      list_(new QWidget)
{
    make_foldable("einvoice.adjustments", false);
    head()->addWidget(add_allowance_);
    head()->addWidget(add_charge_);
    head()->addWidget(make_section_help("Rabatte/Zuschläge",
        {"Rabatt/Zuschlag Art", "Betrag (Rabatt)", "Prozentsatz (Rabatt)", "Grund (Rabatt)",
            "Grund-Code (Rabatt)", "Betrag (Zuschlag)", "Prozentsatz (Zuschlag)", "Grund (Zuschlag)",
            "Grund-Code (Zuschlag)", "Steuerkategorie", "Steuersatz"}));
    // grid_ is declared before list_ and so initialised before it; the layout can only be made
    // here, once list_ exists.
    grid_ = new QGridLayout(list_);
    grid_->setContentsMargins(0, 0, 0, 0);
    grid_->setHorizontalSpacing(GAP);
    grid_->setVerticalSpacing(GAP_ROW);
    grid_->setColumnStretch(REASON_COLUMN, 1);
    // The headings take row 0, so the first entry lands in row 1.
    for (int column = 0; column < COLUMNS; ++column)
        grid_->addWidget(make_label(HEADINGS[column], TextRole::heading), 0, column);
    body()->addWidget(list_);
    connect(add_allowance_, &QPushButton::clicked, this,
        guarded("einvoice.add_allowance", [this] { add(AdjustmentKind::allowance); }));
    connect(add_charge_, &QPushButton::clicked, this,
        guarded("einvoice.add_charge", [this] { add(AdjustmentKind::charge); }));
}

// Stands here because destroying the unique_ptrs needs the complete Row.
AdjustmentsCard::~AdjustmentsCard() = default;

void AdjustmentsCard::add(AdjustmentKind kind)
{
    // The new line starts with the tax that is usual among the positions of the invoice.
    add_row(new_adjustment(kind, sales::usual_tax(section_.record.form.positions)));
    // The card may be folded; it opens first so that the focused field is in view.
    set_open(true);
    rows_.back()->amount->setFocus();
}

void AdjustmentsCard::add_row(const AdjustmentEntry& entry)
{
    auto* row = rows_.emplace_back(std::make_unique<Row>(entry, [this] { take_over(); })).get();
    // rowCount() does not shrink when lines go, so a new line comes below the others.
    const int line = grid_->rowCount();
    for (int column = 0; column < COLUMNS; ++column)
        grid_->addWidget(row->cells[column], line, column);
    // The old rate need not exist in the new category, so the first one offered is taken. The
    // entry must already hold the new category, and tax_rates() must return at least one rate, as
    // front() needs one. The rate is set before offer_rates(), which would otherwise add the old
    // one for category S.
    connect(row->category, &QComboBox::activated, this, guarded("einvoice.tax_category", [this, row] {
        row->entry.tax_rate = tax_rates(row->entry.tax_category).front();
        row->offer_rates();
        row->binding.show_record();
        take_over();
    }));
    connect(row->remove, &QPushButton::clicked, this,
        guarded("einvoice.remove_adjustment", [this, row] { remove(row); }));
}

// Erasing destroys the Row, so the pointer must not be used after that; take_over() then writes
// the remaining lines.
void AdjustmentsCard::remove(const Row* row)
{
    std::erase_if(rows_, [&](const auto& each) { return each.get() == row; });
    take_over();
}

// Splits the lines by kind and keeps their order within each kind: allowance A, charge B,
// allowance C give the allowances A, C and the charge B. Blank lines are left out.
Adjustments AdjustmentsCard::typed() const
{
    Adjustments items;
    for (const auto& row : rows_)
        if (!row->entry.is_blank())
            (row->entry.kind == AdjustmentKind::charge ? items.charges : items.allowances)
                .push_back(write_adjustment(row->entry));
    return items;
}

void AdjustmentsCard::take_over()
{
    auto items = typed();
    for (const auto& row : rows_) {
        row->show_whose_tax();
        row->show_faults();
    }
    // Both lists are replaced before changed() is called, so whoever reacts finds the new state.
    // From here on the form equals typed(), and a show_record() that follows leaves the lines and
    // the cursor alone.
    section_.record.form.allowances = std::move(items.allowances);
    section_.record.form.charges = std::move(items.charges);
    section_.changed();
}

void AdjustmentsCard::show_record()
{
    const auto& form = section_.record.form;
    const auto shown = typed();
    // Compares what the lines would write, not what they show, so blank lines do not force a
    // rebuild. If one is needed, they are lost, and allowances come before charges.
    if (shown.allowances == form.allowances && shown.charges == form.charges)
        return;
    rows_.clear();
    for (const auto& item : form.allowances)
        add_row(read_adjustment(item, AdjustmentKind::allowance));
    for (const auto& item : form.charges)
        add_row(read_adjustment(item, AdjustmentKind::charge));
}

void AdjustmentsCard::set_editable(bool editable)
{
    add_allowance_->setEnabled(editable);
    add_charge_->setEnabled(editable);
    // Disabling the parent leaves each field's own state as it was, so boxes locked by
    // show_whose_tax() are still locked when the list is enabled again.
    list_->setEnabled(editable);
}

einvoice::Findings AdjustmentsCard::faults() const
{
    einvoice::Findings findings;
    // Blank lines count too, so the number is the position on screen: a missing reason in the
    // third line is reported for number 3 even if the second is blank. One line can yield two
    // findings.
    int number = 0;
    for (const auto& row : rows_) {
        ++number;
        const auto faults = check_adjustment(row->entry);
        const std::pair<bool, const char*> messages[] = {
            {faults.reason, "Grund oder Grund-Code erforderlich"},
            {faults.rate, "Steuersatz erforderlich (MwSt S)"},
        };
        for (const auto& [is_fault, message] : messages)
            if (is_fault)
                findings.push_back(
                    {.message = fmt::format("Dokumenten-Rabatt/Zuschlag {}: {}", number, message)});
    }
    return findings;
}

}
