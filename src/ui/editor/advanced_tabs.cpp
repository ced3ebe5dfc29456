/*
 * Lays out the further fields of the document editor as pages under a bar of tabs. The constructor
 * builds each page once, mostly from tables that tie a caption to a member of the form, and the
 * fields share the form and binding of one FormContext. Afterwards refresh adapts what depends on
 * the form's state, such as enabled fields and the guidance text, while show_record has the
 * prepayments and attachments pages show their content. Some fields are looked up by object name,
 * so the names in the tables matter to the code as well.
 */
#include "ui/editor/advanced_tabs.h"

#include "parties/countries.h"
#include "sales/document/lifecycle.h"
#include "sales/form/form_rules.h"
#include "ui/editor/dialogs/attachments.h"
#include "ui/editor/payment_tab.h"
#include "ui/editor/prepayments.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/line_text_edit.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_color.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QScrollArea>
#include <QStackedWidget>
#include <QTabBar>

#include <span>

namespace orvedo::ui {

namespace {

using Form = sales::EditorForm;

constexpr int CARD_HEIGHT = 420;
constexpr int FORM_WIDTH = 560;
constexpr int SHORT_FIELD = 100;
constexpr int CAPTION_WIDTH = 160;
constexpr int WARRANTY_HEIGHT = 60;

// Each entry gives the caption, the form member, the placeholder and the object name. The order
// decides the place on the page: the first entry goes to the left column, the second beside it on
// the right, the third below the first. The names "preceding_number" and "preceding_date" are
// looked up by references and refresh and must be changed there too.
constexpr TextField REFERENCE_FIELDS[] = {
    {"Käuferreferenz (BT-10):", &Form::buyer_ref, "", "buyer_ref"},
    {"Projekt-Ref:", &Form::project_ref, "", "project_ref"},
    {"Vertrag-Ref:", &Form::contract_ref, "", "contract_ref"},
    {"PO-Nummer:", &Form::po_ref, "", "po_ref"},
    {"SO-Nummer:", &Form::so_ref, "", "so_ref"},
    {"Tool-Nummer:", &Form::tool_number, "", "tool_number"},
    {"Verkäuferreferenz (intern):", &Form::reference, "", "reference_internal"},
    {"Quelle Angebot:", &Form::source_offer, "", "source_offer"},
    {"Quelle AB:", &Form::source_oc, "", "source_oc"},
    {"Quelle Rechnung:", &Form::source_invoice, "", "source_invoice"},
    {"Vorl. RE-Nr:", &Form::invoice_preceding_number, "", "preceding_number"},
    {"Vorl. RE-Datum:", &Form::invoice_preceding_date, "", "preceding_date"},
};

// The name "tax_rep_vat_id" is looked up by tax_representative, which completes the number typed
// there.
constexpr TextField TAX_REPRESENTATIVE_FIELDS[] = {
    {"Name:", &Form::tax_rep_name, "Name des Steuervertreters", "tax_rep_name"},
    {"Steuer-ID:", &Form::tax_rep_tax_id, "Tax ID", "tax_rep_tax_id"},
    {"USt-IdNr:", &Form::tax_rep_vat_id, "z. B. DE123456789", "tax_rep_vat_id"},
    {"Straße:", &Form::tax_rep_street, "z. B. Musterstraße 1", "tax_rep_street"},
    {"PLZ:", &Form::tax_rep_zip, "z. B. 12345", "tax_rep_zip"},
    {"Ort:", &Form::tax_rep_city, "z. B. Musterstadt", "tax_rep_city"},
    {"Land:", &Form::tax_rep_country, "DE", "tax_rep_country"},
};

// Eleven entries, so the left column gets six and the right one five.
constexpr TextField DELIVERY_FIELDS[] = {
    {"Liefer-Ort ID:", &Form::del_loc_id, "", "del_loc_id"},
    {"Ort ID Schema:", &Form::del_location_id_scheme, "", "del_location_id_scheme"},
    {"Name:", &Form::del_name, "", "del_name"},
    {"Straße:", &Form::del_street, "", "del_street"},
    {"Hausnummer:", &Form::del_house_no, "", "del_house_no"},
    {"PLZ:", &Form::del_zip, "", "del_zip"},
    {"Stadt:", &Form::del_city, "", "del_city"},
    {"Land:", &Form::del_country, "", "del_country"},
    {"Lieferdatum:", &Form::del_date, "", "del_date"},
    {"Spedition:", &Form::del_carrier_name, "", "del_carrier_name"},
    {"Tracking-Nr:", &Form::del_tracking_no, "", "del_tracking_no"},
};

// The tables hold no type for a field, so dates are known by their member. A further date field
// has to be added here, or make_any_field gives it another kind of input.
bool is_date(const TextField& field)
{
    return field.member == &Form::del_date || field.member == &Form::invoice_preceding_date;
}

// Chooses the input by the form member: a date field, a list of countries, a list of identifier
// schemes, or else a plain text field. An entry in a table thus needs no type of its own, but a
// member with special input needs a case here.
QWidget* make_any_field(const FormContext& context, const TextField& field)
{
    if (is_date(field))
        return make_date_field(context, field);
    // This is a copy, so allowing an empty choice affects just the country fields made here.
    auto countries = country_list();
    countries.may_be_empty = true;
    return field.member == &Form::del_country || field.member == &Form::tax_rep_country
        ? make_code_field(context, field, std::move(countries))
        : field.member == &Form::del_location_id_scheme ? make_code_field(context, field, party_id_schemes())
                                                        : static_cast<QWidget*>(make_field(context, field));
}

// Fields in two columns, read from left to right.
QWidget* two_columns(const FormContext& context, std::span<const TextField> fields)
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_PAGE);
    FormColumn* columns[] = {new FormColumn, new FormColumn};
    // Aligned to the top, the column with fewer fields is not stretched to the height of the
    // other.
    for (auto* column : columns)
        row->addWidget(column, 1, Qt::AlignTop);
    size_t index = 0;
    for (const auto& field : fields) {
        columns[index++ % 2]->add(QString::fromUtf8(field.caption), make_any_field(context, field));
    }
    return box;
}

// Collects the rows of one page. The widget has no parent until the result of finish is handed to
// add_page, whose scroll area takes ownership. The member widget must be declared before rows,
// because the layout is created on it.
struct Page {
    QWidget* widget = new QWidget;
    QVBoxLayout* rows = new QVBoxLayout(widget);

    Page()
    {
        rows->setContentsMargins(0, 0, 0, 0);
        rows->setSpacing(GAP_CARD);
    }
    QWidget* finish()
    {
        // The stretch takes up the spare height below the rows, so finish comes after the last row
        // has been added.
        rows->addStretch();
        return widget;
    }
};

QLabel* hint(const QString& text)
{
    auto* label = make_label(text, TextRole::caption);
    label->setWordWrap(true);
    return label;
}

}

AdvancedTabs::AdvancedTabs(const FormContext& context)
    : Card("Erweiterte Informationen"), context_(context), tabs_(named(new QTabBar, "advanced_tabs")),
      pages_(new QStackedWidget), payment_(new PaymentTab(context)),
      prepayments_(new PrepaymentsTab(context)), attachments_(new AttachmentsTab(context.document))
{
    // The height is fixed whatever page is open; longer pages scroll inside their own area.
    setFixedHeight(CARD_HEIGHT);
    set_tab_look(tabs_, TabLook::sub);
    body()->addWidget(tabs_);
    body()->addWidget(pages_, 1);
    add_page("Referenzen", "references", references());
    add_page("Zahlung", "payment", payment_);
    add_page("Steuervertreter", "tax_representative", tax_representative());
    add_page("Lieferung", "delivery", delivery());
    add_page("Konditionen", "terms", terms());
    add_page("Abschläge", "prepayments", prepayments_);
    add_page("Anhänge", "attachments", attachments_);
    add_page("Metadaten", "metadata", metadata());
    // Connected after the pages are in place, so the signal sent for the first tab is missed. That
    // does no harm, as the stack shows its first page by itself and both sides start at index 0.
    connect(tabs_, &QTabBar::currentChanged, pages_, &QStackedWidget::setCurrentIndex);
}

// Adds one page and one tab in the same step, because switching relies on both having the same
// index. Inserting or removing on one side alone would open the wrong page.
void AdvancedTabs::add_page(const QString& title, const char* name, QWidget* content)
{
    auto* area = named(new QScrollArea, name);
    area->setWidgetResizable(true);
    // The area itself is no stop for the keyboard; the focus goes to the fields within.
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidget(content);
    pages_->addWidget(area);
    tabs_->addTab(title);
}

QWidget* AdvancedTabs::references()
{
    Page page;
    // Built without text; refresh fills it and hides the whole frame while there is no message.
    guidance_ = named(new QFrame, "invoice_guidance");
    guidance_->setProperty("role", "inset");
    auto* column = new QVBoxLayout(guidance_);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
    column->setSpacing(GAP_SMALL);
    guidance_text_ = named(make_label({}), "invoice_guidance_text");
    guidance_text_->setWordWrap(true);
    column->addWidget(make_label("Hinweise zur Rechnungsvariante:", TextRole::card_title));
    column->addWidget(guidance_text_);
    auto* fields = two_columns(context_, REFERENCE_FIELDS);
    // Waits for the end of the entry, by the return key or loss of focus, so the document does not
    // react to each half-typed number. The lookup needs a plain line edit of this name among the
    // fields just built.
    connect(fields->findChild<QLineEdit*>("preceding_number"), &QLineEdit::editingFinished, this,
        guarded("editor.preceding_number", [this] { context_.document.named_invoice_changed(); }));
    page.rows->addWidget(fields);
    page.rows->addWidget(guidance_);
    return page.finish();
}

QWidget* AdvancedTabs::tax_representative()
{
    Page page;
    auto* column = new FormColumn;
    column->setMaximumWidth(FORM_WIDTH);
    for (const auto& field : TAX_REPRESENTATIVE_FIELDS)
        column->add(QString::fromUtf8(field.caption), make_any_field(context_, field));
    auto* vat_id = column->findChild<QLineEdit*>("tax_rep_vat_id");
    // Completes the number once the entry ends, using the country held in the form at that moment.
    // Changing only the country afterwards does not run this again. Setting the text does not send
    // editingFinished, so the handler does not call itself.
    connect(vat_id, &QLineEdit::editingFinished, this, guarded("editor.vat_id", [this, vat_id] {
        vat_id->setText(
            to_qt(parties::complete_vat_id(from_qt(vat_id->text()), context_.form.tax_rep_country)));
    }));
    page.rows->addWidget(column);
    page.rows->addWidget(
        hint("Hinweis: Diese Angaben sind optional und werden nur ausgegeben, wenn mindestens ein "
             "Feld ausgefüllt ist."));
    return page.finish();
}

QWidget* AdvancedTabs::delivery()
{
    Page page;
    page.rows->addWidget(two_columns(context_, DELIVERY_FIELDS));
    return page.finish();
}

QWidget* AdvancedTabs::terms()
{
    Page page;
    // Adds a titled block of fields and returns its column, so that the caller can append a field
    // that does not fit the table, as is done with the warranty text.
    const auto add_fields = [&](const QString& title, std::span<const TextField> fields) {
        auto* column = new FormColumn;
        column->setMaximumWidth(FORM_WIDTH);
        page.rows->addWidget(make_label(title, TextRole::card_title));
        page.rows->addWidget(column);
        for (const auto& field : fields) {
            // Made directly as a text field, since none of these members is a date or comes from a
            // code list, and the alignment below needs a line edit.
            auto* edit = make_field(context_, field);
            if (field.member == &Form::terms_payment_days
                || field.member == &Form::terms_payment_advance_percent) {
                edit->setFixedWidth(SHORT_FIELD);
                edit->setAlignment(Qt::AlignRight);
            }
            // The two blocks are separate columns; an equal least width of the captions lets their
            // fields start at the same place.
            column->add(QString::fromUtf8(field.caption), edit)->setMinimumWidth(CAPTION_WIDTH);
        }
        return column;
    };
    constexpr TextField DELIVERY_TERMS[]
        = {{"Lieferbedingungen:", &Form::terms_delivery, "z.B. Frei Haus", "terms_delivery"},
            {"Incoterms Code:", &Form::terms_incoterms, "z.B. DDP, EXW, FCA", "terms_incoterms"}};
    constexpr TextField PAYMENT_TERMS[]
        = {{"Zahlungsziel (Tage):", &Form::terms_payment_days, "z.B. 14", "terms_payment_days"},
            {"Zahlungsart:", &Form::terms_payment_method, "z.B. Vorkasse, Sofort bei Erhalt",
                "terms_payment_method"},
            {"Anzahlung (%):", &Form::terms_payment_advance_percent, "z.B. 30.0",
                "terms_payment_advance_percent"}};
    // A text of several lines does not fit the table of single-line fields, so it is created and
    // bound to the form by hand.
    auto* warranty = named(new LineTextEdit, "terms_warranty");
    warranty->setFixedHeight(WARRANTY_HEIGHT);
    context_.binding.bind(warranty, context_.form.terms_warranty);
    add_fields("📦 Lieferbedingungen", DELIVERY_TERMS)->add("Garantie/Gewährleistung:", warranty);
    add_fields("💳 Zahlungsbedingungen", PAYMENT_TERMS);
    page.rows->addWidget(
        hint("Hinweis: Diese Bedingungen sind optional und werden in der Rechnung bzw. im Angebot "
             "ausgewiesen."));
    return page.finish();
}

QWidget* AdvancedTabs::metadata()
{
    Page page;
    auto* column = new FormColumn;
    column->setMaximumWidth(FORM_WIDTH);
    // The caption goes straight to the column, so the one in the field's entry stays empty.
    column->add("Thread-ID:",
        make_field(context_, {"", &Form::doc_thread_id, "z.B. THREAD-2025-001", "doc_thread_id"}));
    page.rows->addWidget(make_label("🔖 Dokument-Metadaten", TextRole::card_title));
    page.rows->addWidget(column);
    page.rows->addWidget(hint("Thread-ID zur Gruppierung zusammengehöriger Dokumente (optional)."));
    return page.finish();
}

// Has to run after a change of the document type or of anything else the guidance depends on, as
// nothing here watches the form.
void AdvancedTabs::refresh()
{
    // Looked up as plain widgets because the number is a text field and the date is a date field.
    // Both names must exist in REFERENCE_FIELDS, since the result is used at once.
    for (const auto* name : {"preceding_number", "preceding_date"}) // other documents do not keep them
        findChild<QWidget*>(name)->setEnabled(context_.form.current_doc_type == sales::DocumentType::INVOICE);
    const auto guidance = sales::special_invoice_guidance(context_.form);
    guidance_->setVisible(!guidance.message.empty());
    guidance_text_->setText(to_qt(guidance.message));
    // The colour comes with the message and is adapted to the theme's background, so it is worked
    // out again at each refresh.
    const auto color = readable_on(guidance.color, from_qt(theme_color("content_bg").name()),
        is_dark(from_qt(theme_color("card").name())));
    guidance_text_->setStyleSheet("color: " + to_qt(color));
    payment_->refresh();
    prepayments_->refresh();
}

// Reaches only these two pages. It does not call refresh, so the enabled fields and the guidance
// need that call of their own.
void AdvancedTabs::show_record()
{
    prepayments_->show_rows();
    attachments_->show_record(context_.form);
}

}
