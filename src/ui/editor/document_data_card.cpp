/*
 * Builds the card for dates, note, reference and currency, and writes into the form what its quick
 * buttons work out. A table of rows drives the constructor: each row becomes a date field and,
 * where it has an action, a button that ends in set_date. A document date typed by hand and a date
 * set by button both end in renew_number_of_day, so that a proposed number can follow the day.
 * refresh only switches widgets on and off by document type.
 */
#include "ui/editor/document_data_card.h"

#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"
#include "ui/editor/document_number.h"
#include "ui/editor/shown_document.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

using Form = sales::EditorForm;

constexpr int ACTION_WIDTH = 88;
constexpr int SHORT_FIELD = 150;

// from_document_date chooses where the count of days starts: at the document date when true, today
// when false. A row with an empty action gets no button, so these values have no effect there.
struct DateRow {
    TextField field;
    const char* action_name;
    const char* action; // empty: no quick action
    bool from_document_date;
    int days;
};

// The order here is the order of the lines on the card. The constructor and refresh look widgets
// up by these names, so a name changed here has to change there as well.
constexpr DateRow DATE_ROWS[] = {
    {{"Dokumentdatum:", &Form::doc_date, "", "doc_date"}, "doc_date_today", "Heute", false, 0},
    {{"Leistungsdatum:", &Form::service_date, "", "service_date"}, "service_date_today", "Heute", false, 0},
    {{"Fällig am:", &Form::due_date, "", "due_date"}, "due_in_14_days", "14 Tage", true, 14},
    {{"Gültig bis:", &Form::valid_until, "", "valid_until"}, "valid_4_weeks", "4 Wochen", true, 28},
    {{"Leistung bis:", &Form::service_period_end, "TT.MM.JJJJ", "service_period_end"}, "", "", false, 0},
};

}

DocumentDataCard::DocumentDataCard(const FormContext& context) : Card("Dokument-Daten"), context_(context)
{
    auto* column = new FormColumn;
    for (const auto& row : DATE_ROWS)
        add_date(column, row.field, row.action_name, QString::fromUtf8(row.action), row.from_document_date,
            row.days);
    // The field is found by its name, so this stands after the loop that makes it. editingFinished
    // comes on Return or when the focus leaves, so a half-typed date draws no number.
    connect(column->findChild<QLineEdit*>("doc_date"), &QLineEdit::editingFinished, this,
        guarded("editor.number_of_day", [this] { renew_number_of_day(context_.document); }));
    column->add("Notiz:", make_field(context, {"", &Form::invoice_note, "Interne Notiz", "invoice_note"}));
    column->add("Verkäuferreferenz:", make_field(context, {"", &Form::reference, "", "reference"}));

    auto* currency
        = named(new CodeBox(code_list(einvoice::CodeList::currencies), CodeBox::Shows::code), "currency");
    currency->setFixedWidth(SHORT_FIELD);
    context.binding.bind(currency, context.form.currency);
    column->add("Währung:", currency);
    body()->addWidget(column);
}

// What the type does not keep would be typed in vain.
void DocumentDataCard::refresh()
{
    // Each name has to belong to a widget of this card: findChild gives null for an unknown one,
    // and the result is used at once. The button valid_4_weeks is listed beside its field, or it
    // could still fill a field that is switched off.
    constexpr std::pair<const char*, const char*> KEPT_BY_ONE_TYPE[] = {
        {"valid_until", sales::DocumentType::OFFER}, {"valid_4_weeks", sales::DocumentType::OFFER},
        {"service_period_end", sales::DocumentType::INVOICE}, {"invoice_note", sales::DocumentType::INVOICE}};
    for (const auto& [name, type] : KEPT_BY_ONE_TYPE)
        findChild<QWidget*>(name)->setEnabled(context_.form.current_doc_type == type);
}

void DocumentDataCard::add_date(FormColumn* column, const TextField& field, const char* action_name,
    const QString& action, bool from_document_date, int days)
{
    auto* date = make_date_field(context_, field);
    QPushButton* button = nullptr;
    if (!action.isEmpty()) {
        button = make_button(action_name, action);
        button->setFixedWidth(ACTION_WIDTH);
        button->setAccessibleName(QString::fromUtf8(field.caption) + " " + action);
        connect(button, &QPushButton::clicked, this,
            guarded("editor.quick_date", [this, member = field.member, from_document_date, days] {
                set_date(member, from_document_date, days);
            }));
    }
    column->add(QString::fromUtf8(field.caption), date, button);
}

// A document date of 20 January and 14 days give 3 February. An empty document date makes today
// the start; one that cannot be read brings a warning and leaves the form as it is.
void DocumentDataCard::set_date(std::string Form::*member, bool from_document_date, int days)
{
    const auto document_date = from_document_date ? trimmed(context_.form.doc_date) : std::string();
    const auto start = document_date.empty() ? today() : parse_date(document_date);
    if (!start) {
        notify_warning("Datumsaktion", "Bitte zuerst ein gültiges Dokumentdatum setzen.", this);
        return;
    }
    const auto date = to_iso(add_days(*start, days));
    // A date that is already there does not go through change_form, so a second press changes
    // nothing.
    if (context_.form.*member != date)
        context_.document.change_form([&](Form& form) { form.*member = date; });
    if (from_document_date)
        context_.document.count_dates();
    renew_number_of_day(context_.document);
}

}
