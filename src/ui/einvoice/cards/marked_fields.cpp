/*
 * Keeps one entry for every field added, pairing its spec with the mark beside it. The add methods
 * create or take a widget, place it with its caption and register it through make_mark; the typed
 * variants also bind it to a value of the record. Everything later runs over these entries:
 * findings are matched by term, enabling follows the spec, and the search for a fault goes in the
 * order in which fields were added.
 */
#include "ui/einvoice/cards/marked_fields.h"

#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <algorithm>

namespace orvedo::ui {

namespace {

QString shown_text(const QWidget* field)
{
    if (const auto* box = qobject_cast<const QComboBox*>(field))
        return box->currentText();
    const auto* edit = qobject_cast<const QLineEdit*>(field);
    // A widget that is neither kind yields an empty text, and show_findings then marks it as
    // empty.
    return edit ? edit->text() : QString();
}

// The worst finding about that term in the head of the invoice; positions have marks of their own.
const einvoice::Finding* worst(const einvoice::Findings& findings, std::string_view term)
{
    // A smaller severity value is the worse one, and among equals the first finding stays. A field
    // with an empty term matches nothing.
    const einvoice::Finding* found = nullptr;
    for (const auto& finding : findings)
        if (!term.empty() && finding.term == term && !finding.place.starts_with("lines[")
            && (!found || finding.severity < found->severity))
            found = &finding;
    return found;
}

}

FieldMark* MarkedFields::make_mark(const FieldSpec& spec, QWidget* field)
{
    auto* mark = new FieldMark(field);
    field->setObjectName(QLatin1String(spec.name));
    // The spec is copied, but its texts are bare pointers, so they must outlive the form, as
    // literals do.
    entries_.push_back({spec, mark});
    return mark;
}

void MarkedFields::add(FormColumn* column, const FieldSpec& spec, QWidget* field)
{
    auto* caption = column->add(QString::fromUtf8(spec.caption), field, make_mark(spec, field));
    caption->setWordWrap(true);
    caption->setFixedWidth(caption_width);
}

void MarkedFields::add_above(QVBoxLayout* rows, const FieldSpec& spec, QWidget* field)
{
    auto* caption = make_label(QString::fromUtf8(spec.caption), TextRole::muted);
    caption->setWordWrap(true);
    caption->setBuddy(field);
    // Screen readers get the caption without the asterisk of a required field.
    field->setAccessibleName(QString::fromUtf8(spec.caption).remove('*').trimmed());
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(field, 1);
    row->addWidget(make_mark(spec, field));
    rows->addWidget(caption);
    rows->addLayout(row);
}

QLineEdit* MarkedFields::add_text(FormColumn* column, const FieldSpec& spec, std::string& value)
{
    auto* field = new QLineEdit;
    if (*spec.example)
        field->setPlaceholderText(QString("z. B. ") + QString::fromUtf8(spec.example));
    binding_.bind(field, value);
    add(column, spec, field);
    return field;
}

DateField* MarkedFields::add_date(FormColumn* column, const FieldSpec& spec, std::string& value)
{
    // The dialog title is the caption up to the term: "Rechnungsdatum (BT-2) *" gives
    // "Rechnungsdatum".
    auto* field = new DateField(QString::fromUtf8(spec.caption).section(" (", 0, 0));
    field->setPlaceholderText("YYYY-MM-DD");
    binding_.bind(field, value);
    add(column, spec, field);
    return field;
}

CodeBox* MarkedFields::add_codes(
    FormColumn* column, const FieldSpec& spec, CodeList codes, std::string& value)
{
    auto* box = new CodeBox(std::move(codes));
    binding_.bind(box, value);
    add(column, spec, box);
    return box;
}

void MarkedFields::show_record()
{
    binding_.show_record();
    for (const auto& entry : entries_)
        show_beginning(entry.mark->field());
}

void MarkedFields::show_findings(const einvoice::Findings& findings)
{
    for (const auto& [spec, mark] : entries_) {
        // The order decides: a finding wins over everything, then a code missing from its list is
        // unusual, and only then does it matter whether the field is filled.
        const auto* finding = worst(findings, spec.term);
        if (finding)
            mark->set(finding->severity == einvoice::Severity::error ? Mark::wrong : Mark::unusual,
                to_qt(finding->message));
        else if (const auto* box = qobject_cast<CodeBox*>(mark->field()); box && !box->is_listed())
            mark->set(Mark::unusual, box->toolTip());
        else
            mark->set(shown_text(mark->field()).trimmed().isEmpty() ? Mark::empty : Mark::ok);
    }
}

void MarkedFields::set_editable(Editable editable)
{
    // With `additions` just the fields with stays_editable are enabled; `none` disables those too.
    for (const auto& [spec, mark] : entries_)
        mark->field()->setEnabled(
            editable == Editable::all || (editable == Editable::additions && spec.stays_editable));
}

bool MarkedFields::focus_first_fault()
{
    // Hidden fields are passed over, since they cannot take the focus; a payment panel of another
    // kind is such a case.
    const auto fault = std::ranges::find_if(entries_, [](const Entry& entry) {
        return entry.mark->mark() == Mark::wrong && entry.mark->field()->isVisible();
    });
    if (fault != entries_.end())
        fault->mark->field()->setFocus();
    return fault != entries_.end();
}

}
