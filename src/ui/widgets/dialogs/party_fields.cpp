/*
 * Turns the rows of a table into input fields, places them in a form column and ties each to a
 * string of the record. add() takes the rows in order and has make_field() build the widget for a
 * row's kind; the widget passes through bound(), which hands it to binding_ together with the
 * row's value. Plain line edits are kept in texts_ as well, so that show_record() can bring their
 * beginning into view after the binding has run. The order of the rows matters, because a city
 * joins the field of the row before it.
 */
#include "ui/widgets/dialogs/party_fields.h"

#include "parties/countries.h"
#include "ui/widgets/dialogs/code_lists.h"
#include "ui/widgets/dialogs/info_icon.h"
#include "ui/widgets/dialogs/party_tables.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>

namespace orvedo::ui {

namespace {

// 0 means no width of its own: add() then puts the field into the column without a box around it.
int fixed_width(FieldKind kind)
{
    switch (kind) {
    case FieldKind::number:
    case FieldKind::country:
        return 100;
    case FieldKind::id_scheme:
        return 120;
    case FieldKind::postcode:
        return 80;
    default:
        return 0;
    }
}

// The field at its own width at the left of the column, with room for another one beside it.
QWidget* at_left(QWidget* field, int width)
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    field->setFixedWidth(width);
    row->addWidget(field);
    row->addStretch();
    // The column gets the box and not the field, so focus given to the box has to be passed on.
    box->setFocusProxy(field);
    return box;
}

void put_beside(QWidget* box, QWidget* field)
{
    auto* row = static_cast<QHBoxLayout*>(box->layout());
    // Works once for a box from at_left(), whose last item is the stretch. takeAt() gives up the
    // item, so it is deleted here.
    delete row->takeAt(row->count() - 1); // the stretch
    row->addWidget(field, 1);
}

}

// The country code is kept as a reference: the string must outlive this object, and later changes
// to it count.
PartyFields::PartyFields(const std::string& country_code, std::function<void()> on_typed, QObject* parent)
    : QObject(parent), country_code_(country_code), binding_(std::move(on_typed))
{
}

void PartyFields::add(FormColumn* column, const std::vector<PartyFieldRow>& rows, int caption_width)
{
    // The widget in the column for the row before. A city needs it to be a box from at_left(), so
    // its row has to follow one with a fixed width, such as the postcode.
    QWidget* last = nullptr;
    for (const auto& row : rows) {
        auto* field = make_field(row);
        if (row.kind == FieldKind::city) {
            field->setAccessibleName("Ort");
            put_beside(last, field);
            continue;
        }
        const auto help = info_text(row.help);
        last = fixed_width(row.kind) ? at_left(field, fixed_width(row.kind)) : field;
        // A caption like "PLZ: *" becomes the name "PLZ".
        const auto name = QString(row.caption).remove(':').remove('*').trimmed();
        field->setAccessibleName(name);
        column->add(row.caption, last, help.empty() ? nullptr : new InfoIcon(field, name, to_qt(help)))
            ->setMinimumWidth(caption_width);
    }
}

void PartyFields::show_record()
{
    // The binding goes first, because show_beginning() has to work on the new text.
    binding_.show_record();
    for (auto* field : texts_)
        show_beginning(field);
}

QWidget* PartyFields::make_field(const PartyFieldRow& row)
{
    switch (row.kind) {
    case FieldKind::country:
        return bound(new CodeBox(country_list(), CodeBox::Shows::code), row);
    case FieldKind::id_scheme:
        return bound(new CodeBox(party_id_schemes(), CodeBox::Shows::code), row);
    case FieldKind::endpoint_scheme: {
        auto* box = new CodeBox(address_schemes());
        box->add_switch();
        return bound(box, row);
    }
    case FieldKind::legal_form:
        return make_legal_form(row);
    case FieldKind::vat_id:
        return make_vat_field(row);
    default:
        return make_text(row);
    }
}

template <class Widget>
Widget* PartyFields::bound(Widget* widget, const PartyFieldRow& row)
{
    binding_.bind(named(widget, row.name), row.value);
    return widget;
}

// The list only helps: any other form can be typed.
QComboBox* PartyFields::make_legal_form(const PartyFieldRow& row)
{
    auto* box = new QComboBox;
    // The items go in before the box is bound, since the first one added to an empty box changes
    // its current text.
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    for (const auto* form : LEGAL_FORMS)
        box->addItem(QString::fromUtf8(form));
    return bound(box, row);
}

QLineEdit* PartyFields::make_text(const PartyFieldRow& row)
{
    auto* field = bound(new QLineEdit, row);
    texts_.push_back(field);
    connect(field, &QLineEdit::editingFinished, this, [field] { show_beginning(field); });
    return field;
}

QLineEdit* PartyFields::make_vat_field(const PartyFieldRow& row)
{
    auto* field = make_text(row);
    // The country is read when editing ends, not when the field is built. setText() does not emit
    // editingFinished, so this cannot call itself, and an unchanged text keeps its undo history.
    connect(field, &QLineEdit::editingFinished, this, guarded("vat_id", [this, field] {
        if (const auto id = to_qt(parties::complete_vat_id(from_qt(field->text()), country_code_));
            id != field->text())
            field->setText(id);
    }));
    return field;
}

}
