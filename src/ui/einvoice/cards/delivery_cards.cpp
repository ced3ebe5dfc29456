/*
 * Builds two foldable cards, one for the delivery and one for references and the service period.
 * Both do all their work in the constructor: they lay out two columns, narrow the captions and
 * then hand each field, together with the member of the record it edits, to section.fields. The
 * cards keep nothing themselves, and the order of the calls is the order of the fields within a
 * column.
 */
#include "ui/einvoice/cards/delivery_cards.h"

#include "ui/einvoice/cards/section_help.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>
#include <QScopedValueRollback>

namespace orvedo::ui {

namespace {

// Two columns of fields that share the card; their captions are narrower than elsewhere.
struct TwoColumns {
    FormColumn* left = new FormColumn;
    FormColumn* right = new FormColumn;

    // Only places the columns; once the row is in the body's layout, Qt's parent widget owns them,
    // so this struct may be a local variable. AlignTop keeps the shorter column at the top.
    explicit TwoColumns(QVBoxLayout* body)
    {
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP_PAGE);
        row->addWidget(left, 1, Qt::AlignTop);
        row->addWidget(right, 1, Qt::AlignTop);
        body->addLayout(row);
    }
};

constexpr int NARROW_CAPTION = 148;

}

DeliveryCard::DeliveryCard(const FormSection& section) : Card("5. Lieferung (BG-13)")
{
    make_foldable("einvoice.delivery", false);
    head()->addWidget(make_section_help("Lieferung",
        {"Lieferdatum (BT-72)", "Straße (BT-75)", "PLZ (BT-78)", "Ort (BT-77)", "Land (BT-80)"}));
    auto& fields = section.fields;
    auto& form = section.record.form;
    const TwoColumns columns(body());
    // Has to stand before the first field is added. The former width returns when the constructor
    // ends, even by an exception, so fields added elsewhere later are not narrowed.
    const QScopedValueRollback width(fields.caption_width, NARROW_CAPTION);
    fields.add_date(columns.left, {"delivery_date", "Lieferdatum (BT-72)", "BT-72"}, form.del_date);
    // The street goes to the record itself, while the other delivery fields go to its form.
    fields.add_text(
        columns.left, {"delivery_street", "Straße (BT-75)", "BT-75"}, section.record.delivery_street);
    fields.add_text(columns.left, {"delivery_zip", "PLZ (BT-78)", "BT-78"}, form.del_zip);
    fields.add_text(columns.right, {"delivery_city", "Ort (BT-77)", "BT-77"}, form.del_city);
    // A copy of its own, so allowing an empty choice affects only this field; a delivery country
    // may be left out.
    auto countries = country_list();
    countries.may_be_empty = true;
    fields.add_codes(columns.right, {"delivery_countryCode", "Land (BT-80)", "BT-80"}, std::move(countries),
        form.del_country);
}

ReferencesCard::ReferencesCard(const FormSection& section) : Card("6. Referenzen & Zeiträume")
{
    make_foldable("einvoice.references", false);
    head()->addWidget(make_section_help("Referenzen",
        {"Bestellnummer (BT-13)", "Vertragsnummer (BT-12)", "Projektreferenz (BT-11)", "Von (BT-73)",
            "Bis (BT-74)"}));
    auto& fields = section.fields;
    auto& form = section.record.form;
    const TwoColumns columns(body());
    const QScopedValueRollback width(fields.caption_width, NARROW_CAPTION);
    fields.add_text(
        columns.left, {"ref_orderReference", "Bestellnummer (BT-13)", "BT-13", "PO-2024-12345"}, form.po_ref);
    fields.add_text(columns.left,
        {"ref_contractReference", "Vertragsnummer (BT-12)", "BT-12", "CONTRACT-2024-001"}, form.contract_ref);
    fields.add_text(columns.left, {"ref_projectReference", "Projektreferenz (BT-11)", "BT-11", "PRJ-XR-2024"},
        form.project_ref);
    columns.right->add_wide(make_label("Leistungszeitraum (BT-73, BT-74):", TextRole::section_title));
    // The period starts at the form's service_date; only its end has a member named for the
    // period.
    fields.add_date(columns.right, {"period_startDate", "Von (BT-73)", "BT-73"}, form.service_date);
    fields.add_date(columns.right, {"period_endDate", "Bis (BT-74)", "BT-74"}, form.service_period_end);
}

}
