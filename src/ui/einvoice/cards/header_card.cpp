/*
 * Builds the first section and keeps two things in step with it: the record, through bound fields
 * and refresh, and the form's choices, through show_choices. The boxes for specification and
 * profile write to the choices rather than the record, and then call `changed`. Both are built
 * once, and show_choices decides which row is visible. The constructor calls show_choices itself
 * but not refresh, so the state of the B2G switch comes only with the first refresh.
 */
#include "ui/einvoice/cards/header_card.h"

#include "einvoice/zugferd/profiles.h"
#include "sales/form/form_rules.h"
#include "ui/einvoice/cards/section_help.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

namespace orvedo::ui {

namespace {

// Those of the active pack that make whole invoices. The chosen one stays, whatever the pack offers.
std::vector<std::string> zugferd_profiles(const std::string& chosen)
{
    constexpr std::string_view WHOLE_INVOICES[]
        = {"BASIC", "EN16931", "EXTENDED", einvoice::XRECHNUNG_PROFILE};
    // With a pack that offers "BASIC" and "EN16931" and a chosen "EXTENDED", the result is
    // "EXTENDED", "BASIC", "EN16931". Names are compared exactly, and a profile outside the list
    // above is dropped unless it is the chosen one.
    auto profiles = einvoice::list_profile_options(einvoice::ZugferdPackManager().get_active_pack());
    std::erase_if(
        profiles, [&](const std::string& name) { return std::ranges::count(WHOLE_INVOICES, name) == 0; });
    if (std::ranges::count(profiles, chosen) == 0)
        profiles.insert(profiles.begin(), chosen);
    return profiles;
}

// The codes depend on the variant: a cancellation is offered "381" and "384" only, any other
// invoice four kinds.
CodeList invoice_types(const sales::EditorForm& form)
{
    CodeList types;
    for (const auto& code : type_codes(form))
        types.choices.push_back({code, einvoice::get_code_name(einvoice::CodeList::invoice_types, code)});
    return types;
}

}

HeaderCard::HeaderCard(const FormSection& section) : Card("1. Dokumentkopf"), section_(section)
{
    auto& fields = section_.fields;
    auto& record = section_.record;
    head()->addWidget(make_section_help("Dokumentkopf",
        {"Rechnungsnummer (BT-1)", "Rechnungsdatum (BT-2)", "Rechnungsart (BT-3)", "Währung (BT-5)",
            "BuyerReference (BT-10)", "XRechnung-Profil (BT-24)"}));
    auto* column = new FormColumn;
    fields.add_text(column, {"invoice_id", "Rechnungsnummer (BT-1) *", "BT-1"}, record.form.doc_number);
    fields.add_date(column, {"invoice_issueDate", "Rechnungsdatum (BT-2) *", "BT-2"}, record.form.doc_date);
    type_ = fields.add_codes(column, {"invoice_typeCode", "Rechnungsart (BT-3) *", "BT-3"},
        invoice_types(record.form), record.type_code);
    fields.add_codes(column, {"invoice_currency", "Währung (BT-5) *", "BT-5"},
        code_list(einvoice::CodeList::currencies), record.form.currency);
    body()->addWidget(column);
    body()->addWidget(make_line());
    body()->addWidget(make_buyer_reference());
    body()->addWidget(make_line());
    body()->addWidget(make_profile());
    body()->addStretch();
    // Has to come last: it fills and hides widgets that make_buyer_reference and make_profile
    // create.
    show_choices();
}

void HeaderCard::refresh()
{
    const auto& record = section_.record;
    // Offered anew each time, because a changed variant can change the set of codes.
    type_->offer(invoice_types(record.form));
    authority_->setChecked(sales::is_for_authority(record.form, record.parties.buyer));
}

QWidget* HeaderCard::make_buyer_reference()
{
    auto* box = new QWidget;
    auto* rows = new QVBoxLayout(box);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(GAP_ROW);
    reference_ = new QLineEdit;
    show_usual_reference({});
    // add_above only places and marks the field, so the binding to the record is made here.
    section_.fields.binding().bind(reference_, section_.record.form.buyer_ref);
    section_.fields.add_above(rows,
        {"invoice_Buyerreference", "BuyerReference (BT-10) – B2G: Leitweg-ID, B2B: Endpoint-ID *", "BT-10",
            "", true},
        reference_);

    authority_ = named(new QCheckBox("B2G (öffentlicher Auftraggeber) – Leitweg-ID Pflicht"), "b2g_mode");
    // clicked comes from the user alone. With toggled, the setChecked in refresh would switch the
    // reference as well.
    connect(
        authority_, &QCheckBox::clicked, this, guarded("einvoice.b2g", [this] { take_buyer_reference(); }));
    rows->addWidget(authority_);
    return box;
}

void HeaderCard::show_usual_reference(const std::string& reference)
{
    reference_->setPlaceholderText(reference.empty() ? QString("B2G: Leitweg-ID | B2B: Endpoint-ID")
                                                     : "ohne Eingabe: " + to_qt(reference));
}

// A reference that came from the buyer's data follows the switch; one that was typed stays.
void HeaderCard::take_buyer_reference()
{
    sales::switch_authority(section_.record.form, section_.record.parties.buyer, authority_->isChecked());
    // The switch changes the record behind the fields' backs, so they have to read it again before
    // the change is reported.
    section_.fields.show_record();
    section_.changed();
}

QWidget* HeaderCard::make_profile()
{
    auto* box = new QWidget;
    auto* rows = new QVBoxLayout(box);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(GAP_ROW);

    auto* specifications = new FormColumn;
    specification_ = new QComboBox;
    section_.fields.add(
        specifications, {"invoice_customizationID", "XRechnung-Profil (BT-24) *", "BT-24"}, specification_);
    // activated fires only when the user picks an entry, so clearing and refilling the box in
    // show_choices does not overwrite the choice. The entry shows a label; the id stored as its
    // data is what is kept.
    connect(specification_, &QComboBox::activated, this, guarded("einvoice.specification", [this] {
        section_.choices.specification = from_qt(specification_->currentData().toString());
        section_.changed();
    }));
    specification_row_ = specifications;

    auto* profiles = new FormColumn;
    zugferd_profile_ = new QComboBox;
    section_.fields.add(profiles, {"zugferd_profile", "ZUGFeRD-Profil *", "BT-24"}, zugferd_profile_);
    connect(zugferd_profile_, &QComboBox::activated, this, guarded("einvoice.profile", [this] {
        section_.choices.zugferd_profile = from_qt(zugferd_profile_->currentText());
        section_.changed();
    }));
    zugferd_row_ = profiles;

    hint_ = make_label({}, TextRole::caption);
    hint_->setWordWrap(true);
    for (QWidget* row : {specification_row_, zugferd_row_, static_cast<QWidget*>(hint_)})
        rows->addWidget(row);
    return box;
}

// Another bundle or pack may have become active.
void HeaderCard::show_choices()
{
    const auto& choices = section_.choices;
    // Only the box about to be shown is filled. The hidden one keeps its earlier entries, or none,
    // until the format changes and this runs again.
    if (choices.zugferd) {
        zugferd_profile_->clear();
        for (const auto& profile : zugferd_profiles(choices.zugferd_profile))
            zugferd_profile_->addItem(to_qt(profile));
    } else {
        specification_->clear();
        for (const auto& specification : einvoice::get_specifications())
            specification_->addItem(to_qt(specification.label), to_qt(specification.id));
    }
    authority_->setVisible(!choices.zugferd);
    specification_row_->setVisible(!choices.zugferd);
    zugferd_row_->setVisible(choices.zugferd);
    select_entry(specification_, to_qt(choices.specification));
    // Clearing lost the selection, so it is set again after filling. A box that is not editable
    // ignores a text it does not list, which is why zugferd_profiles puts the chosen one in.
    zugferd_profile_->setCurrentText(to_qt(choices.zugferd_profile));
    hint_->setText(choices.zugferd ? "ℹ️ ZUGFeRD-Profil bestimmt die CII-Guideline"
                                   : "ℹ️ Profile ID (BT-23) wird automatisch gesetzt");
}

// The choices belong to no document: they stay open for a final invoice.
void HeaderCard::set_editable(bool has_invoice)
{
    // Both boxes are also entries of MarkedFields without stays_editable, so its set_editable
    // disables them for a final invoice. This call has to follow that one to open them again.
    for (QWidget* choice : {static_cast<QWidget*>(authority_), static_cast<QWidget*>(specification_),
             static_cast<QWidget*>(zugferd_profile_)})
        choice->setEnabled(has_invoice);
}

}
