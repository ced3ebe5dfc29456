/*
 * Builds the bar with the document's main choices: type, number, status, preset, customer, company
 * and adjustments. User input goes from a widget's signal to the document or the form, and the
 * refresh methods carry the form's state back into the widgets. refresh_lists fills the presets
 * and parties, refresh sets type, status and parties and decides which boxes are visible. The
 * lists react to activated, which Qt sends for a user's choice and not for one set by code, so
 * refreshing does not set off another change.
 */
#include "ui/editor/document_bar.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_export.h"
#include "sales/form/form_rules.h"
#include "sales/parties/present_parties.h"
#include "ui/editor/customer_card.h"
#include "ui/editor/document_number.h"
#include "ui/editor/party_sync.h"
#include "ui/editor/presets.h"
#include "ui/editor/save.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"
#include "ui/widgets/positions/allowance_dialog.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>

#include <span>

namespace orvedo::ui {

namespace {

using Form = sales::EditorForm;

constexpr std::array DOC_TYPES{
    sales::DocumentType::INVOICE, sales::DocumentType::OFFER, sales::DocumentType::OC};
constexpr int CAPTION_HEIGHT = 16;
// Shares of the spare width: of 16 parts the outer columns get 3 each and the two in the middle 5
// each.
constexpr int COLUMN_STRETCH[] = {3, 5, 5, 3};

// Field and buttons below their caption; what belongs to the caption stands beside it.
QWidget* cell(const QString& caption, QWidget* field, std::initializer_list<QWidget*> buttons = {},
    QWidget* beside_caption = nullptr)
{
    auto* box = new QWidget;
    auto* column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP_SMALL);
    auto* head = new QHBoxLayout;
    head->setSpacing(GAP);
    auto* label = make_label(caption, TextRole::caption);
    // Ties caption and field together for the keyboard and for screen readers; the accessible name
    // drops the colon, so "Kunde:" is read as "Kunde".
    label->setBuddy(field);
    field->setAccessibleName(QString(caption).remove(':'));
    head->addWidget(label);
    if (beside_caption)
        head->addWidget(beside_caption);
    head->addStretch();
    column->addLayout(head);
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    set_place(field, Place::bar);
    // The field takes the row's spare width, and the buttons keep their own size.
    row->addWidget(field, 1);
    for (auto* button : buttons)
        row->addWidget(button);
    column->addLayout(row);
    return box;
}

QComboBox* make_list(const char* name, int least_width)
{
    auto* list = named(new QComboBox, name);
    list->setMinimumWidth(least_width);
    // Keeps the list's width from following its longest entry, so a long name can't push the other
    // columns aside.
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    return list;
}

// A party without a name is shown as NO_CUSTOMER, the same text that refresh_lists hands to
// fill_parties.
QString shown_customer(const sales::PartyForms& parties)
{
    const auto name = customer_key(parties).name;
    return name.empty() ? QString(NO_CUSTOMER) : to_qt(name);
}

}

// The add methods place their cells in rows 0 to 2 of the four columns; the customer card spans
// the whole of row 3 and stays hidden until it is toggled. Presets, customers and companies are
// still empty afterwards, until refresh_lists runs.
DocumentBar::DocumentBar(const FormContext& context) : context_(context), card_(new CustomerCard(context))
{
    setObjectName("document_bar");
    setProperty("role", "bar");
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    grid->setHorizontalSpacing(GAP_PAGE);
    grid->setVerticalSpacing(GAP);
    for (int column = 0; column < int(std::size(COLUMN_STRETCH)); ++column)
        grid->setColumnStretch(column, COLUMN_STRETCH[column]);
    add_type(grid);
    add_number(grid);
    add_status(grid);
    add_storno_mode(grid);
    add_presets(grid);
    add_customer(grid);
    add_company(grid);
    add_adjustments(grid);
    grid->addWidget(card_, 3, 0, 1, 4);
    card_->hide();
}

void DocumentBar::add_type(QGridLayout* grid)
{
    type_ = make_list("doc_type", 150);
    open_before_choosing(type_);
    // The label is what one sees, the type's own text is the entry's data; the slot below and
    // refresh go by the data.
    for (const auto& type : DOC_TYPES)
        type_->addItem(to_qt(sales::get_doc_type_label(type)), to_qt(std::string_view(type)));
    connect(type_, &QComboBox::activated, this, guarded("editor.doc_type", [this] {
        context_.document.change_doc_type(from_qt(selected_entry(type_)));
    }));
    grid->addWidget(cell("Dokumenttyp:", type_), 0, 0);

    variant_ = make_list("invoice_variant", 200);
    for (const auto& variant : sales::INVOICE_VARIANT_LABELS_DE)
        variant_->addItem(QString::fromUtf8(variant.text), variant.key);
    context_.binding.bind(variant_, context_.form.invoice_variant);
    connect(variant_, &QComboBox::activated, this,
        guarded("editor.invoice_variant", [this] { context_.document.named_invoice_changed(); }));
    // The box around caption and list is kept, so that refresh can hide both at once.
    variant_box_ = cell("Rechnungsvariante:", variant_);
    grid->addWidget(variant_box_, 0, 1);
}

void DocumentBar::add_number(QGridLayout* grid)
{
    auto* number = make_field(context_, {"", &Form::doc_number, "", "doc_number"});
    auto* generate = make_button("generate_number", "Generieren", Tone::normal, Emphasis::soft, Place::bar);
    connect(generate, &QPushButton::clicked, this,
        guarded("editor.generate_number", [this] { generate_number(context_.document); }));
    grid->addWidget(cell("Nummer:", number, {generate}), 0, 2);
}

void DocumentBar::add_status(QGridLayout* grid)
{
    status_ = make_list("status", 120);
    open_before_choosing(status_);
    // Refreshed after the attempt, so the list shows the status that the form then holds, whether
    // or not it is the one picked.
    connect(status_, &QComboBox::activated, this, guarded("editor.status", [this] {
        change_open_status(context_.document, from_qt(selected_entry(status_)));
        refresh_status();
    }));
    grid->addWidget(cell("Status:", status_), 0, 3);
}

void DocumentBar::add_storno_mode(QGridLayout* grid)
{
    auto* mode = make_list("storno_mode", 260);
    for (const auto& entry : sales::STORNO_MODE_LABELS_DE)
        mode->addItem(QString::fromUtf8(entry.text), entry.key);
    context_.binding.bind(mode, context_.form.invoice_storno_mode);
    // Only the box is kept as a member: the binding ties the list to the form, and refresh needs
    // just the visibility.
    storno_box_ = cell("Storno-Modus:", mode);
    grid->addWidget(storno_box_, 1, 1);
}

void DocumentBar::add_presets(QGridLayout* grid)
{
    presets_ = make_list("preset", 130);
    open_before_choosing(presets_);
    auto* save = make_icon_button("save_preset", "💾", "Preset speichern", Tone::normal, Place::bar);
    connect(presets_, &QComboBox::activated, this,
        guarded("editor.load_preset", [this] { load_preset(context_.document, presets_->currentText()); }));
    // Saving may add a name, so the lists are filled anew afterwards.
    connect(save, &QPushButton::clicked, this, guarded("editor.save_preset", [this] {
        save_preset(context_.document);
        refresh_lists();
    }));
    grid->addWidget(cell("Preset:", presets_, {save}), 2, 0);
}

void DocumentBar::add_customer(QGridLayout* grid)
{
    // A reference to the document itself, so the lambdas below may still use it when this method
    // has returned. The document must outlive the bar.
    auto& shown = context_.document;
    customer_ = named(new PartyBox(PartyBox::Shows::entry), "customer");
    customer_->setMinimumWidth(150);
    auto* pick = make_icon_button("pick_customer", "…", "Kunden suchen", Tone::normal, Place::bar);
    toggle_ = named(new QPushButton("▼"), "toggle_customer_card");
    toggle_->setProperty("mini", true);
    toggle_->setFixedHeight(CAPTION_HEIGHT);
    toggle_->setAccessibleName("Kundendaten zeigen");
    connect(customer_, &PartyBox::party_chosen, this,
        guarded("editor.customer", [this, &shown](const parties::PartyKey& customer) {
            // A typed name that matched no customer gives way to the one now chosen; left in
            // place, refresh_parties would still pass it on to the box.
            context_.form.unknown_customer.clear();
            select_customer(shown, customer);
            refresh_parties();
        }));
    connect(customer_, &PartyBox::unknown_typed, this,
        guarded("editor.unknown_customer", [this, &shown](const QString& name) {
            // The form is changed only when the name differs, so the same text reported again does
            // not count as another edit.
            if (const auto typed = from_qt(name); typed != context_.form.unknown_customer)
                shown.change_form([&](Form& form) { form.unknown_customer = typed; });
            refresh_parties();
        }));
    connect(pick, &QPushButton::clicked, this,
        guarded("editor.pick_customer", [&shown] { pick_customer(shown); }));
    connect(toggle_, &QPushButton::clicked, this,
        guarded("editor.customer_card", [this] { toggle_customer_card(); }));
    grid->addWidget(cell("Kunde:", customer_, {pick}, toggle_), 2, 1);
}

void DocumentBar::add_company(QGridLayout* grid)
{
    auto& shown = context_.document;
    company_ = make_list("company", 100);
    auto* edit = make_icon_button("edit_company", "⚙", "Firmendaten bearbeiten", Tone::normal, Place::bar);
    connect(company_, &QComboBox::activated, this, guarded("editor.company", [this, &shown] {
        select_company(shown, chosen_party(company_));
        refresh_parties();
    }));
    connect(
        edit, &QPushButton::clicked, this, guarded("editor.edit_company", [&shown] { edit_company(shown); }));
    grid->addWidget(cell("Firma:", company_, {edit}), 2, 2);
}

// Opens the dialog with the form's present allowances and charges. Without a result the form stays
// as it is; otherwise both lists are replaced in a single change.
void DocumentBar::add_adjustments(QGridLayout* grid)
{
    auto& shown = context_.document;
    auto* adjustments
        = make_button("document_allowances", "Rabatte/Zuschläge", Tone::warning, Emphasis::soft, Place::bar);
    connect(adjustments, &QPushButton::clicked, this, guarded("editor.allowances", [this, &shown] {
        const auto& form = shown.form();
        RabatteZuschlaegeDialog dialog(
            {form.allowances, form.charges}, sales::usual_tax(form.positions), this);
        if (const auto result = dialog.show_and_get_result())
            shown.change_form([&](Form& changed) {
                changed.allowances = result->allowances;
                changed.charges = result->charges;
            });
    }));
    // This button has no caption above it; aligned to the bottom it stands level with the fields
    // beside it.
    grid->addWidget(adjustments, 2, 3, Qt::AlignBottom);
}

// Brings the bar in line with the form. The variant shows for invoices, the storno mode just for
// invoices whose variant is CANCELLATION_INVOICE; an offer that still carries that variant shows
// neither. Presets and party entries are not loaded here, that is left to refresh_lists.
void DocumentBar::refresh()
{
    const auto& form = context_.form;
    const bool is_invoice = form.current_doc_type == sales::DocumentType::INVOICE;
    select_entry(type_, to_qt(form.current_doc_type));
    variant_box_->setVisible(is_invoice);
    storno_box_->setVisible(is_invoice && form.invoice_variant == "CANCELLATION_INVOICE");
    refresh_status();
    refresh_parties();
}

// The allowed statuses depend on the type of document. The labels in the list are compared with
// the allowed ones, and the entries are rebuilt when they differ, as after a change from offer to
// invoice with other labels.
void DocumentBar::refresh_status()
{
    const auto& form = context_.form;
    QStringList labels;
    for (const auto& label : sales::get_allowed_status_labels(form.current_doc_type))
        labels << to_qt(label);
    QStringList shown;
    for (int i = 0; i < status_->count(); ++i)
        shown << status_->itemText(i);
    if (labels != shown) {
        status_->clear();
        for (const auto& label : labels)
            status_->addItem(label, to_qt(sales::get_status_from_label(from_qt(label))));
    }
    // Comes after the rebuilding, since clear also drops the selection.
    select_entry(status_, to_qt(form.status));
}

// Shows the parties as the document has them now and locks their widgets when it can't be edited.
void DocumentBar::refresh_parties()
{
    const auto parties = context_.document.parties();
    const auto& form = context_.form;
    customer_->show_chosen({customer_key(parties), shown_customer(parties), to_qt(form.unknown_customer),
        to_qt(unknown_customer(form, parties))});
    show_party(company_, company_key(parties), to_qt(parties.seller_profile));
    // Looked up by object name, so these must match the names given in add_customer and
    // add_company: findChild answers null for an unknown name, and the call would then go through
    // a null pointer. Editing the company's data and toggling the card are not locked here.
    for (const auto* name : {"customer", "pick_customer", "company"})
        findChild<QWidget*>(name)->setEnabled(context_.document.can_edit());
    card_->refresh();
}

// Reloads the entries of presets, customers and companies. NO_PRESET comes first and is thus what
// the list shows after filling.
void DocumentBar::refresh_lists()
{
    presets_->clear();
    presets_->addItems(QStringList(NO_PRESET) + preset_names(context_.document));
    fill_parties(customer_, customers(context_.document), NO_CUSTOMER);
    fill_parties(company_, companies(context_.document));
    // Filling replaces the entries, so the document's own customer and company are selected again
    // afterwards.
    refresh_parties();
}

void DocumentBar::focus_customer()
{
    customer_->setFocus();
    // A negative length selects backwards: with 12 characters the selection runs from 12 to 0 and
    // leaves the cursor at the start.
    const int length = customer_->lineEdit()->text().size();
    customer_->lineEdit()->setSelection(length, -length); // a long name shows its beginning
}

void DocumentBar::toggle_customer_card()
{
    // Asks isHidden and not isVisible, which would also be false while the window around the bar
    // is not shown.
    card_->setVisible(card_->isHidden());
    toggle_->setText(card_->isHidden() ? "▼" : "▲");
    // Run after each toggle, so an opened card shows the customer's present data.
    card_->refresh();
}

}
