/*
 * Lets the user edit the allowances and charges of a document or of one position as a column of
 * cards. Records become entries, each card shows one entry in its fields, and OK reads the fields
 * back, checks all cards and writes new records. `cards_` lists the cards that count, so it has to
 * change along with the layout. The result is set only when no card has a fault, so a caller gets
 * a complete set or nothing. For a position, cancelling gives back what was there before.
 */
#include "ui/widgets/positions/allowance_dialog.h"

#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>

namespace orvedo::ui {

namespace {

QLineEdit* make_field(const char* name, const QString& placeholder)
{
    auto* field = named(new QLineEdit, name);
    field->setPlaceholderText(placeholder);
    field->setAccessibleName(placeholder);
    return field;
}

// Each entry carries its bare code as data beside the text that is shown, and `select_code` finds
// it by that.
QComboBox* make_code_box(const char* name, std::span<const CodeLabel> codes)
{
    auto* box = named(new QComboBox, name);
    for (const auto& [code, label] : codes)
        box->addItem(QStringLiteral("%1 - %2").arg(QLatin1String(code), QString::fromUtf8(label)),
            QLatin1String(code));
    return box;
}

void select_code(QComboBox* box, const std::string& code)
{
    // A code that is not on the list is added as it stands; otherwise opening and saving a record
    // could change its category.
    if (box->findData(to_qt(code)) < 0)
        box->addItem(to_qt(code), to_qt(code));
    select_entry(box, to_qt(code));
}

// The row has no parent yet; the layout it is added to takes it over.
QHBoxLayout* make_row()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    return row;
}

}

// One allowance or charge with its fields.
class AdjustmentCard final : public QFrame {
public:
    explicit AdjustmentCard(AdjustmentEntry entry) : entry_(std::move(entry))
    {
        const bool allowance = entry_.kind == AdjustmentKind::allowance;
        setProperty("role", "section");
        setProperty("tone", allowance ? "success" : "warning");
        // The fields must exist before the rows place them, and they are filled last, when all
        // connections are in place.
        build_fields(allowance);

        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
        column->setSpacing(GAP_ROW);
        column->addLayout(amount_row(allowance ? "💚 Rabatt" : "💸 Zuschlag"));
        column->addLayout(reason_row());
        column->addLayout(code_row());
        show_entry();
    }

    AdjustmentEntry entry() const
    {
        // Starts from the entry the card was opened with, so its kind and the further members of
        // its record come along. The fields then replace the rest, as typed and unchecked.
        AdjustmentEntry entry = entry_;
        entry.amount = from_qt(amount_->text());
        entry.percent = from_qt(percent_->text());
        entry.reason = from_qt(reason_->text());
        entry.reason_code = code_->code();
        entry.tax_category = from_qt(selected_entry(category_));
        entry.tax_rate = from_qt(rate_->currentText());
        return entry;
    }

    // Called for cards without faults too, which takes away the marks of an earlier try.
    void mark(const EntryFaults& faults)
    {
        set_invalid(amount_, faults.amount);
        set_invalid(percent_, faults.percent);
        set_invalid(reason_, faults.reason);
        // Marked together with the text, since filling in either of them mends the fault.
        set_invalid(code_, faults.reason);
        set_invalid(rate_, faults.rate);
    }

    QPushButton* remove_button() { return remove_; }
    void focus() { amount_->setFocus(); }

private:
    void build_fields(bool allowance)
    {
        amount_ = make_field("amount", QStringLiteral("Betrag (z.B. 100.00)"));
        percent_ = make_field("percent", QStringLiteral("Prozent (z.B. 10)"));
        reason_ = make_field("reason",
            allowance ? QStringLiteral("z.B. Mengenrabatt 10%") : QStringLiteral("z.B. Versandkosten"));
        // Allowances and charges have different lists of reasons, so the kind has to be known by
        // now.
        code_ = named(new CodeBox(reason_codes(entry_.kind)), "reason_code");
        category_ = make_code_box("tax_category", tax_categories());
        rate_ = named(new QComboBox, "tax_rate");
        rate_->setMinimumWidth(70);
        remove_ = make_icon_button("remove", QStringLiteral("❌"), QStringLiteral("Entfernen"), Tone::quiet);
        for (QLineEdit* number : {amount_, percent_})
            number->setAlignment(Qt::AlignRight);
        // Amount or percentage: an old amount would win over a percentage entered now.
        connect(amount_, &QLineEdit::textEdited, percent_, &QLineEdit::clear);
        // `textEdited` comes from the user's typing only. Neither `clear` nor the `setText` in
        // `show_entry` sends it, so the two fields do not empty each other in turn.
        connect(percent_, &QLineEdit::textEdited, amount_, &QLineEdit::clear);
        // `activated` comes only when the user chooses, so filling the card does not replace the
        // stored rate. With no rate given the first one is taken, which is 19 for S.
        connect(category_, &QComboBox::activated, this,
            [this] { offer_rates(from_qt(selected_entry(category_)), {}); });
        // `textChanged` is needed here, because an amount being typed clears this field without an
        // edit by the user. Watching the percentage is enough: typing an amount always empties it.
        connect(percent_, &QLineEdit::textChanged, this, [this] { show_whose_tax(); });
    }

    QHBoxLayout* amount_row(const char* title)
    {
        auto* row = make_row();
        auto* label = make_label(QString::fromUtf8(title), TextRole::section_title);
        // The same width as in `caption`, so that the fields of the three rows start below one
        // another.
        label->setMinimumWidth(110);
        row->addWidget(label);
        row->addWidget(amount_, 1);
        row->addWidget(make_label(QStringLiteral("ODER"), TextRole::muted));
        row->addWidget(percent_, 1);
        row->addWidget(make_label(QStringLiteral("%"), TextRole::muted));
        row->addWidget(remove_);
        return row;
    }

    QHBoxLayout* reason_row()
    {
        auto* row = make_row();
        row->addWidget(caption("Grund:", reason_));
        row->addWidget(reason_, 1);
        return row;
    }

    QHBoxLayout* code_row()
    {
        auto* row = make_row();
        row->addWidget(caption("Grund-Code:", code_));
        row->addWidget(code_, 1);
        row->addSpacing(GAP);
        auto* tax = make_label(QStringLiteral("MwSt:"), TextRole::muted);
        tax->setBuddy(category_);
        row->addWidget(tax);
        row->addWidget(category_, 1);
        row->addWidget(rate_);
        row->addWidget(make_label(QStringLiteral("%"), TextRole::muted));
        return row;
    }

    static QLabel* caption(const char* text, QWidget* field)
    {
        auto* label = make_label(QLatin1String(text), TextRole::muted);
        label->setMinimumWidth(110);
        label->setBuddy(field);
        return label;
    }

    // Setting the percentage already calls `show_whose_tax`, which reads all fields, so none of
    // them may be missing by now. The rates come last, as they depend on the category.
    void show_entry()
    {
        amount_->setText(to_qt(entry_.amount));
        percent_->setText(to_qt(entry_.percent));
        reason_->setText(to_qt(entry_.reason));
        code_->show_code(entry_.reason_code);
        select_code(category_, entry_.tax_category);
        offer_rates(entry_.tax_category, entry_.tax_rate);
    }

    void offer_rates(const std::string& category, const std::string& chosen)
    {
        rate_->clear();
        for (const std::string& rate : tax_rates(category))
            rate_->addItem(to_qt(rate));
        // A stored rate that the category does not offer is added and kept: S with "16" offers 19,
        // 7 and 16, with 16 chosen.
        if (!chosen.empty() && rate_->findText(to_qt(chosen)) < 0)
            rate_->addItem(to_qt(chosen));
        if (!chosen.empty())
            rate_->setCurrentText(to_qt(chosen));
        // The number of rates may have changed, and with it whether there is anything to choose.
        show_whose_tax();
    }

    void show_whose_tax()
    {
        // A percentage takes its tax from the positions, so both boxes are locked and the tip says
        // why. They keep their values, which count again once an amount is entered.
        const bool is_own = !entry().is_percentage();
        category_->setEnabled(is_own);
        // A single rate is no choice: for AE only 0 is offered and the box stays locked, while S
        // with 19 and 7 opens it.
        rate_->setEnabled(is_own && rate_->count() > 1);
        for (QComboBox* box : {category_, rate_})
            box->setToolTip(is_own ? QString() : QString::fromUtf8(TAX_OF_POSITIONS));
    }

    // The entry as it was handed in. Typing does not change it; `entry` puts the two together.
    AdjustmentEntry entry_;
    QLineEdit* amount_;
    QLineEdit* percent_;
    QLineEdit* reason_;
    CodeBox* code_;
    QComboBox* category_;
    QComboBox* rate_;
    QPushButton* remove_;
};

// The cards are added last, when the list they go into has its place. Allowances come before
// charges, and later additions go to the end whatever their kind.
RabatteZuschlaegeDialog::RabatteZuschlaegeDialog(
    const Adjustments& initial_data, const sales::TaxChoice& tax, QWidget* parent, const QString& header_text)
    : QDialog(parent), tax_(tax), error_(named(make_label({}), "error")), list_(new QVBoxLayout)
{
    setObjectName(QStringLiteral("adjustments"));
    setWindowTitle(QStringLiteral("Rabatte & Zuschläge (Document-Level)"));
    resize(900, 490);
    set_invalid(error_, true);
    error_->hide();

    auto* entries = new QWidget;
    auto* entries_column = new QVBoxLayout(entries);
    entries_column->setContentsMargins(0, 0, GAP_SMALL, 0);
    list_->setSpacing(GAP);
    entries_column->addLayout(list_);
    // Takes up the space that is left, so a few cards stay at the top instead of spreading over
    // the height.
    entries_column->addStretch();
    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setFocusPolicy(Qt::NoFocus); // the fields have it
    scroll->setWidget(entries);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label(
        header_text.isEmpty() ? QStringLiteral("💰 Rabatte/Zuschläge (Dokumenten-Level)") : header_text,
        TextRole::card_title));
    column->addWidget(error_);
    column->addLayout(build_add_buttons());
    column->addWidget(scroll, 1);
    column->addLayout(build_end_buttons());
    // The kind comes from the list that holds a record, not from the `type` in it.
    for (const Json& item : initial_data.allowances)
        add_entry(read_adjustment(item, AdjustmentKind::allowance));
    for (const Json& item : initial_data.charges)
        add_entry(read_adjustment(item, AdjustmentKind::charge));
}

QLayout* RabatteZuschlaegeDialog::build_add_buttons()
{
    auto* row = make_row();
    const auto add_button = [&](const char* name, const char* text, AdjustmentKind kind, Tone tone) {
        auto* button = make_button(name, QString::fromUtf8(text), tone, Emphasis::soft, Place::bar);
        button->setMinimumWidth(160);
        // The kind is copied, since the click comes long after this function has returned. A new
        // card gets the tax handed to the dialog, and the cursor goes into its amount.
        connect(button, &QPushButton::clicked, this,
            [this, kind] { add_entry(new_adjustment(kind, tax_))->focus(); });
        row->addWidget(button);
    };
    add_button("add_allowance", "➕ Rabatt hinzufügen", AdjustmentKind::allowance, Tone::success);
    add_button("add_charge", "➕ Zuschlag hinzufügen", AdjustmentKind::charge, Tone::warning);
    row->addStretch();
    return row;
}

QLayout* RabatteZuschlaegeDialog::build_end_buttons()
{
    auto* ok = make_button("ok", QStringLiteral("✓ OK"), Tone::info, Emphasis::filled, Place::bar);
    auto* cancel
        = make_button("cancel", QStringLiteral("✗ Abbrechen"), Tone::quiet, Emphasis::soft, Place::bar);
    // Enter in one of the line fields presses this button.
    ok->setDefault(true);
    ok->setFocusPolicy(Qt::TabFocus); // a click finds the user still in his field
    connect(ok, &QPushButton::clicked, this, guarded("adjustments.ok", [this] { take_over(); }));
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* row = make_row();
    row->addStretch();
    for (QPushButton* button : {ok, cancel}) {
        button->setMinimumWidth(140);
        row->addWidget(button);
    }
    return row;
}

// The layout makes the card a child of the dialog, which then owns it; `cards_` only points to it.
// The card is returned so that the caller can put the cursor there.
AdjustmentCard* RabatteZuschlaegeDialog::add_entry(const AdjustmentEntry& entry)
{
    auto* card = new AdjustmentCard(entry);
    cards_.push_back(card);
    list_->addWidget(card);
    connect(card->remove_button(), &QPushButton::clicked, this, [this, card] {
        // Taken off the list first, so that OK no longer reads a card that is about to go.
        std::erase(cards_, card);
        findChild<QPushButton*>("ok")->setFocus(); // else Enter would add another one
        // Hidden at once, because the card lives on until the event loop deletes it.
        card->hide();
        // Put off, because the button that sent this click is part of the card and must outlive
        // its own signal.
        card->deleteLater();
    });
    return card;
}

void RabatteZuschlaegeDialog::take_over()
{
    // On a no the dialog stays open, and nothing has been checked or taken over yet.
    if (!confirm_codes(*this))
        return;
    Adjustments result;
    bool faulty = false;
    bool incomplete = false;
    // Goes through all cards even after a fault, so the user sees every mark at once and not one
    // per try.
    for (AdjustmentCard* card : cards_) {
        const AdjustmentEntry entry = card->entry();
        const EntryFaults faults = check_adjustment(entry);
        card->mark(faults);
        faulty |= faults.any();
        incomplete |= faults.reason || faults.rate;
        // A blank card is passed over in silence, as if it had been removed.
        if (!faults.any() && !entry.is_blank())
            (entry.kind == AdjustmentKind::allowance ? result.allowances : result.charges)
                .push_back(write_adjustment(entry));
    }
    // Missing details are named before unreadable numbers: with one card lacking a reason and
    // another holding "12x", both are marked but the text speaks of the first kind. Without a
    // fault the text is set too, but stays hidden.
    error_->setText(incomplete
            ? QStringLiteral("❌ Bitte fehlende Pflichtangaben ergänzen (Grund/Grund-Code, Steuersatz).")
            : QStringLiteral("❌ Die markierte Angabe ist keine Zahl."));
    error_->setVisible(faulty);
    if (faulty)
        return;
    // Set before `accept`, which ends `exec`; `show_and_get_result` reads it right after.
    result_ = std::move(result);
    accept();
}

// Blocks until the dialog is closed. Nothing comes back after a cancel, whereas two empty lists
// mean that the user has removed all entries.
std::optional<Adjustments> RabatteZuschlaegeDialog::show_and_get_result()
{
    if (exec() != Accepted)
        return {};
    return result_;
}

Adjustments LineAllowanceChargeDialog::edit_line_allowances_charges(
    int line_index, std::span<const sales::PositionRow> positions_data)
{
    // The index counts from 0 and has to lie within the rows, since a span does not check it. The
    // titles add 1, so row 0 is shown as position 1.
    const sales::PositionRow& row = positions_data[line_index];
    // A copy, which serves both to fill the dialog and as the answer when the user cancels. The
    // rows themselves are not changed; the caller has to store what comes back.
    const Adjustments existing{row.line_allowances, row.line_charges};
    // The usual tax is worked out from this one row, not from the whole document.
    RabatteZuschlaegeDialog dialog(existing, sales::usual_tax({&row, 1}),
        parent_ ? parent_ : QApplication::activeWindow(),
        QStringLiteral("💰 Rabatte/Zuschläge (Position %1)").arg(line_index + 1));
    // Replaces the title for the whole document that the constructor has set.
    dialog.setWindowTitle(QStringLiteral("Rabatte & Zuschläge (Position %1)").arg(line_index + 1));
    return dialog.show_and_get_result().value_or(existing);
}

}
