/*
 * Shows a modal dialog with the fields of the extended search and turns them into a
 * WorkflowFilter. The widgets themselves hold the state: filter() reads them directly, and the
 * same small parsers serve both it and the check in accept(). That check has to pass first,
 * because filter() cannot report a value it failed to read. Cancelling yields no filter, whereas
 * accepting an untouched dialog yields one without limits.
 */
#include "ui/workflow/extended_search.h"

#include "foundation/money_input.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// Lives for one question on the stack of ask_extended_search(). Its fields are created by the
// member initializers below, so they already exist when the constructor body starts placing them.
class ExtendedSearch final : public QDialog {
public:
    explicit ExtendedSearch(QWidget* parent) : QDialog(parent)
    {
        setObjectName("extended_search");
        setWindowTitle("Erweiterte Suche");
        setMinimumWidth(500);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        column->addWidget(build_form());
        column->addWidget(build_range("Zeitraum", date_from_, date_to_));
        column->addWidget(build_range("Betragsbereich", amount_from_, amount_to_));
        column->addStretch();
        column->addLayout(build_buttons());
    }

    // Blank and unreadable limits look the same in the result: a date becomes an empty string, an
    // amount stays without a value. Call this only once accept() has ruled out the unreadable
    // ones.
    WorkflowFilter filter() const
    {
        WorkflowFilter filter;
        filter.doc_type = from_qt(type_->currentData().toString());
        // The entry "Alle" carries an empty code. It leaves the status list at its default instead
        // of asking for a status without a name.
        if (const auto status = from_qt(status_->currentData().toString()); !status.empty())
            filter.archive.status = {status};
        filter.archive.search = text(search_);
        filter.archive.customer = text(customer_);
        filter.date_from = day(date_from_);
        filter.date_to = day(date_to_);
        filter.amount_from = amount(amount_from_);
        filter.amount_to = amount(amount_to_);
        return filter;
    }

private:
    static std::string text(const QLineEdit* field) { return trimmed(from_qt(field->text())); }
    // Gives an empty string for a blank field as well as for text that is no date; accept() looks
    // at the text again to tell the two apart.
    static std::string day(const QLineEdit* field)
    {
        const auto date = parse_date(text(field));
        return date ? to_iso(*date) : std::string();
    }
    static std::optional<double> amount(const QLineEdit* field) { return parse_money(text(field)); }

    // A mistyped limit would silently widen the search.
    void accept() override
    {
        bool is_valid = true;
        // A field is wrong only when it holds text that cannot be read. With "abc" as a date,
        // day() is empty but the text is not, so the field is marked; a blank one passes as no
        // limit. Fields that are right again go through set_invalid() too, which takes back an
        // earlier mark.
        const auto check = [&](QLineEdit* field, bool can_read) {
            const bool is_wrong = !can_read && !text(field).empty();
            set_invalid(field, is_wrong);
            // Collected over all four fields rather than stopping at the first, so that one
            // attempt marks every mistake.
            is_valid = is_valid && !is_wrong;
        };
        for (auto* field : {date_from_, date_to_})
            check(field, !day(field).empty());
        for (auto* field : {amount_from_, amount_to_})
            check(field, amount(field).has_value());
        // Without the base call the dialog does not close, and the user can correct the marked
        // fields.
        if (is_valid)
            QDialog::accept();
    }

    static QLineEdit* make_field(const char* name, const char* placeholder)
    {
        auto* field = named(new QLineEdit, name);
        field->setPlaceholderText(placeholder);
        return field;
    }

    QWidget* build_form()
    {
        // "Alle" has to stay the first entry of both lists, since the reset button goes back to
        // index 0.
        type_->addItem("Alle", "");
        for (const auto& type : sales::get_all_document_types())
            type_->addItem(to_qt(sales::get_doc_type_label(type)), to_qt(type));
        status_->addItem("Alle", "");
        for (const auto& status : sales::get_all_statuses())
            status_->addItem(to_qt(sales::get_status_label(status)), to_qt(status));
        auto* form = new FormColumn;
        form->add("Textsuche:", search_);
        form->add("Dokumenttyp:", type_);
        form->add("Status:", status_);
        form->add("Kunde:", customer_);
        return form;
    }

    static QWidget* build_range(const QString& title, QLineEdit* from, QLineEdit* to)
    {
        auto* section = new Section(title);
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addWidget(captioned("Von:", from));
        row->addWidget(captioned("Bis:", to));
        section->body()->addLayout(row);
        return section;
    }

    QLayout* build_buttons()
    {
        auto* reset = make_button("search_reset", "Zurücksetzen", Tone::quiet, Emphasis::soft, Place::dialog);
        auto* search = make_button("search_ok", "Suchen", Tone::info, Emphasis::filled, Place::dialog);
        auto* cancel = make_button("search_cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        search->setDefault(true);
        // Only empties the form. The dialog stays open, and the caller learns of nothing until the
        // user searches or cancels.
        connect(reset, &QPushButton::clicked, this, [this] {
            for (auto* field : findChildren<QLineEdit*>())
                field->clear();
            for (auto* list : {type_, status_})
                list->setCurrentIndex(0);
        });
        // Leads to the accept() above and not straight to QDialog, so the default button cannot
        // get past the check.
        connect(search, &QPushButton::clicked, this, &ExtendedSearch::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addWidget(reset);
        row->addStretch();
        row->addWidget(search);
        row->addWidget(cancel);
        return row;
    }

    // Created without a parent; the layouts filled in the constructor hand them to the dialog,
    // which then deletes them.
    QLineEdit* search_ = make_field("search_text", "Nummer oder Kunde...");
    QComboBox* type_ = named(new QComboBox, "search_type");
    QComboBox* status_ = named(new QComboBox, "search_status");
    QLineEdit* customer_ = make_field("search_customer", "Name oder Nummer...");
    QLineEdit* date_from_ = make_field("search_date_from", "YYYY-MM-DD");
    QLineEdit* date_to_ = make_field("search_date_to", "YYYY-MM-DD");
    QLineEdit* amount_from_ = make_field("search_amount_from", "0.00");
    QLineEdit* amount_to_ = make_field("search_amount_to", "999999.99");
};

}

std::optional<WorkflowFilter> ask_extended_search(QWidget* parent)
{
    // The filter is read after exec() returns, while the dialog and its fields are still alive.
    ExtendedSearch dialog(parent);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.filter()) : std::nullopt;
}

}
