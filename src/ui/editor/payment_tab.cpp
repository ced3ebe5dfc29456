/*
 * Builds the payment page of the editor: the choice of means, one panel of fields for each group
 * of means, and the general terms. The fields are bound to the record when they are made. A chosen
 * means is worked into the form through the document, and refresh then reads the record to decide
 * which panel, note and discount hint are seen. It relies on the widgets that the constructor has
 * made.
 */
#include "ui/editor/payment_tab.h"

#include "sales/document/doc_vocabulary.h"
#include "sales/form/form_fields.h"
#include "sales/form/form_rules.h"
#include "sales/worth/payment_means.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QLineEdit>

#include <algorithm>

namespace orvedo::ui {

namespace {

using Form = sales::EditorForm;

constexpr int FORM_WIDTH = 640;
constexpr int CAPTION_WIDTH = 180;
// The rows of a panel start further right than those outside it. Their captions are made narrower
// by this much, so that the fields line up.
constexpr int PANEL_INSET = GAP_CARD + 1;

// A group of means that need the same fields. No code stands in two groups, so at most one panel
// is visible.
struct MeansDetails {
    std::vector<std::string> codes;
    const char* title;
    std::vector<TextField> fields;
};

const std::vector<MeansDetails>& means_details()
{
    // Built once and then shared. The order here is the order of the panels on the page.
    static const std::vector<MeansDetails> details = {
        {{"30", "58"}, "📝 BG-17: Überweisung / Credit Transfer",
            {{"IBAN (BT-84) *:", &Form::iban, "z. B. DE89370400440532013000", "iban"},
                {"BIC (BT-86):", &Form::bic, "z. B. COBADEFFXXX", "bic"},
                {"Kontoinhaber (BT-85):", &Form::payment_account_holder, "z. B. Firmenname GmbH",
                    "payment_account_holder"}}},
        {{"49", "59"}, "📝 BG-19: Lastschrift / Direct Debit",
            {{"Lastschrift-IBAN (BT-91) *:", &Form::payment_debit_iban, "z. B. DE89370400440532013000",
                 "payment_debit_iban"},
                {"Mandatsreferenz (BT-89) *:", &Form::payment_mandate_id, "z. B. MAND-2024-12345",
                    "payment_mandate_id"},
                {"Gläubiger-ID (BT-90):", &Form::payment_creditor_id, "z. B. DE98ZZZ09999999999",
                    "payment_creditor_id"}}},
        {{"48", "54", "55"}, "📝 BG-18: Kartenzahlung / Payment Card",
            {{"Kartennr. (letzte 4, BT-87):", &Form::payment_card_pan, "z. B. ****1234", "payment_card_pan"},
                {"Karteninhaber (BT-88):", &Form::payment_card_holder, "z. B. Erika Beispiel",
                    "payment_card_holder"}}},
    };
    return details;
}

// The document names a means by its code and label.
CodeList stored_means()
{
    auto means = code_list(einvoice::CodeList::payment_means);
    // Lets a text be understood by its code, so a bare code and a code with its label lead to the
    // same entry.
    means.meaning
        = [](std::string_view text) { return sales::payment_means_display(sales::payment_means_code(text)); };
    // The stored text becomes the code of the entry, and the name is emptied because the label is
    // already in that text. An entry whose display is just its code stays as it was.
    for (auto& choice : means.choices)
        if (auto stored = sales::payment_means_display(choice.code); stored != choice.code)
            choice = {.code = std::move(stored), .name = {}};
    return means;
}

}

PaymentTab::PaymentTab(const FormContext& context) : context_(context)
{
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_CARD);
    // Means and panels are added first because the column shows its parts in the order in which
    // they are added.
    add_means(column);
    add_details(column);

    auto* general = new FormColumn;
    general->setMaximumWidth(FORM_WIDTH);
    general
        ->add("Verwendungszweck (BT-83):",
            make_field(context,
                {"", &Form::payment_remittance_info, "z. B. Rechnung RE-2026-001",
                    "payment_remittance_info"}))
        ->setMinimumWidth(CAPTION_WIDTH);
    // The caption goes to the date field itself, too, while the plain fields around it leave
    // theirs empty.
    general->add("Fälligkeitsdatum (BT-9):",
        make_date_field(context, {"Fälligkeitsdatum", &Form::due_date, "YYYY-MM-DD", "payment_due_date"}));
    general->add("Zahlungsbedingungen:",
        make_field(context,
            {"", &Form::payment_terms_text, "z. B. Zahlbar innerhalb 14 Tagen ohne Abzug",
                "payment_terms_text"}));
    discount_hint_ = named(make_label({}, TextRole::caption), "cash_discount_hint");
    discount_hint_->setWordWrap(true);
    // The hint can be marked and copied with the mouse.
    discount_hint_->setTextInteractionFlags(Qt::TextSelectableByMouse);
    general->add_wide(discount_hint_);
    column->addWidget(make_label("📋 Allgemeine Zahlungsangaben", TextRole::card_title));
    column->addWidget(general);
    column->addStretch();
}

void PaymentTab::add_means(QVBoxLayout* column)
{
    means_ = make_code_field(context_, {"", &Form::payment_method, "", "payment_means"}, stored_means());
    // The binding covers the field's own text; this handler is for what else in the form follows
    // from the choice.
    connect(means_, &CodeBox::code_chosen, this, guarded("editor.payment_means", [this] { means_chosen(); }));

    auto* form = new FormColumn;
    form->setMaximumWidth(FORM_WIDTH);
    form->add("Zahlungsart:", means_)->setMinimumWidth(CAPTION_WIDTH);
    column->addWidget(make_label("💳 Zahlungsart (BT-81)", TextRole::card_title));
    column->addWidget(form);
}

void PaymentTab::add_details(QVBoxLayout* column)
{
    for (const auto& details : means_details()) {
        // Every panel is created now and stays; refresh only shows or hides it, so its bound
        // fields live on while another means is chosen.
        auto* panel = new QFrame;
        panel->setProperty("role", "inset");
        panel->setMaximumWidth(FORM_WIDTH);
        auto* rows = new QVBoxLayout(panel);
        rows->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
        auto* form = new FormColumn;
        for (const auto& field : details.fields) {
            auto* edit = make_field(context_, field);
            form->add(QString::fromUtf8(field.caption), edit)->setMinimumWidth(CAPTION_WIDTH - PANEL_INSET);
            // The card number is shortened when editing ends and not at every key, which would
            // disturb the typing. The field is the sender of the signal, so the pointer is valid
            // whenever this runs.
            if (field.member == &Form::payment_card_pan)
                connect(edit, &QLineEdit::editingFinished, this, guarded("editor.card_number", [edit] {
                    edit->setText(to_qt(sales::last_four_digits(from_qt(edit->text()))));
                }));
        }
        rows->addWidget(make_label(QString::fromUtf8(details.title), TextRole::card_title));
        rows->addWidget(form);
        column->addWidget(panel);
        // refresh finds the panel again by these codes; without this entry its visibility would
        // never change.
        details_.push_back({details.codes, panel});
    }
    no_details_ = make_label(
        "ℹ️ Für diese Zahlungsart sind keine zusätzlichen Bank-/Karten-Felder erforderlich.",
        TextRole::caption);
    column->addWidget(no_details_);
}

void PaymentTab::refresh()
{
    const auto code = sales::payment_means_code(context_.form.payment_method); // that of a new one is a word
    bool has_details = false;
    for (const auto& details : details_) {
        // With 58 the transfer panel appears and the other two are hidden. A code in none of the
        // groups, such as 10, hides all three and brings up the note below.
        const bool fits = std::ranges::count(details.codes, code) > 0;
        details.panel->setVisible(fits);
        has_details = has_details || fits;
    }
    // Without a code there is no means that the note could speak of, so it stays hidden as well.
    no_details_->setVisible(!has_details && !code.empty());
    const auto hint = to_qt(sales::cash_discount_hint(context_.form.payment_terms_text));
    // The text has to be set before the height is measured, because the measure depends on it. Qt
    // answers -1 where height does not depend on width, and the lower bound of 0 keeps that out.
    discount_hint_->setText(hint);
    // The page asks for the height that it would have without the form's greatest width.
    discount_hint_->setMinimumHeight(std::max(0, discount_hint_->heightForWidth(FORM_WIDTH)));
    discount_hint_->setVisible(!hint.isEmpty());
}

void PaymentTab::means_chosen()
{
    // The company is copied into the function before change_form starts, so the change works with
    // the seller as he was at the time of the choice.
    context_.document.change_form([company = context_.document.parties().company](
                                      Form& form) { sales::follow_payment_means(form, company); });
}

}
