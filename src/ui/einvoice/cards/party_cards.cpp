/*
 * Builds the sections for seller and buyer, whose fields are mostly bound to the record, while the
 * name goes its own way. The name box reports either a party chosen from its list, which is handed
 * to PartyAccess for selection, or a typed name that the list does not know, which take_name files
 * in the record. After either, show_name sets the box from the record again, so it shows what the
 * record holds rather than what was last clicked or typed. refresh_names reloads the list first
 * and then does the same.
 */
#include "ui/einvoice/cards/party_cards.h"

#include "sales/form/form_export.h"
#include "sales/parties/present_parties.h"
#include "ui/contracts/party_access.h"
#include "ui/einvoice/cards/section_help.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/party_box.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// Who is entered here has the name that is typed. One who was chosen keeps his own: all that stands below it
// is his.
void take_name(const std::string& typed, const std::string& chosen, std::string& name, std::string& unknown)
{
    // With "A" chosen, typing "B" leaves the name "A" and notes "B" as unknown. With nobody
    // chosen, "B" becomes the name and the unknown text is cleared. An emptied box does not erase
    // the name.
    unknown = chosen.empty() ? std::string() : typed;
    if (chosen.empty() && !typed.empty())
        name = typed;
}

}

SellerCard::SellerCard(const FormSection& section)
    : Card("2. Verkäufer"), section_(section), name_(new PartyBox(PartyBox::Shows::name))
{
    head()->addWidget(make_section_help("Verkäufer",
        {"Name (BT-27)", "USt-ID (BT-31)", "E-Mail (BT-43)", "Elektronische Adresse / Leitweg-ID (BT-34)",
            "Endpoint-Schema (BT-34-1)", "Kontaktperson Name (BT-41)", "Kontakt Telefon (BT-42)",
            "Straße/Hausnummer (BT-35)", "PLZ (BT-38)", "Ort (BT-37)", "Land (BT-40)"}));
    auto& fields = section_.fields;
    auto& record = section_.record;
    auto& company = record.parties.company;
    auto* column = new FormColumn;
    // Added without a binding: the box gets its caption and mark here, but its text reaches the
    // record only through the two signals connected below.
    fields.add(column, {"supplier_name", "Name (BT-27) *", "BT-27"}, name_);
    fields.add_text(column, {"supplier_vatId", "USt-ID (BT-31) *", "BT-31", "DE123456789"}, company.vat_id);
    fields.add_text(column, {"supplier_email", "E-Mail (BT-43) *", "BT-43", "rechnung@firma.example", true},
        company.email);
    fields.add_text(column,
        {"supplier_endpoint_id", "Elektronische Adresse / Leitweg-ID (BT-34)", "BT-34", "0204:12345678",
            true},
        company.endpoint_id);
    fields
        .add_codes(column, {"supplier_endpoint_scheme", "Endpoint-Schema (BT-34-1)", "BT-34-1", "", true},
            address_schemes(), company.endpoint_scheme)
        ->add_switch();
    fields.add_text(column, {"supplier_contact_name", "Kontaktperson Name (BT-41) *", "BT-41", "", true},
        company.contact_person);
    fields.add_text(
        column, {"supplier_contact_phone", "Kontakt Telefon (BT-42) *", "BT-42", "", true}, company.phone);
    // Bound to the record's joined line, not to the company; settle carries a changed text into
    // street and house number.
    fields.add_text(
        column, {"supplier_street", "Straße/Hausnummer (BT-35) *", "BT-35"}, record.seller_street);
    fields.add_text(column, {"supplier_zip", "PLZ (BT-38) *", "BT-38"}, company.postcode);
    fields.add_text(column, {"supplier_city", "Ort (BT-37) *", "BT-37"}, company.city);
    fields.add_codes(
        column, {"supplier_countryCode", "Land (BT-40) *", "BT-40"}, country_list(), company.country_code);
    body()->addWidget(column);
    body()->addStretch();
    connect(name_, &PartyBox::party_chosen, this,
        guarded("einvoice.seller", [this](const parties::PartyKey& company) {
            // PartyAccess may be absent. Then nothing is selected, and show_name returns the box
            // to the seller in the record.
            if (auto* parties = section_.app.neighbour<PartyAccess>())
                parties->select_company(company);
            show_name();
        }));
    connect(
        name_, &PartyBox::unknown_typed, this, guarded("einvoice.seller_name", [this](const QString& typed) {
            auto& parties = section_.record.parties;
            // The name of the company that filled the form tells whether one was chosen; empty
            // means that the seller was entered by hand.
            take_name(from_qt(typed), parties.filled_company.database.name, parties.company.name,
                section_.record.form.unknown_company);
            // No binding reports this change, so it must be announced here, after the record has
            // been updated.
            section_.changed();
            show_name();
        }));
}

void SellerCard::refresh_names()
{
    const auto* parties = section_.app.neighbour<PartyAccess>();
    // Without PartyAccess the list is emptied instead of keeping old entries.
    fill_parties(name_, parties ? parties->companies() : std::vector<parties::PartyEntry>());
    show_name();
}

// Reads the record and changes nothing in it, so it can be called after any change of the party.
void SellerCard::show_name()
{
    const auto& form = section_.record.form;
    const auto& parties = section_.record.parties;
    name_->show_chosen({company_key(parties), to_qt(parties.company.name), to_qt(form.unknown_company),
        to_qt(unknown_company(form, parties))});
}

BuyerCard::BuyerCard(const FormSection& section)
    : Card("3. Käufer"), section_(section), name_(new PartyBox(PartyBox::Shows::name)),
      picker_(make_button("customer_picker", "Picker…"))
{
    head()->addWidget(picker_);
    head()->addWidget(make_section_help("Käufer",
        {"Name (BT-44)", "Straße/Hausnummer (BT-50)", "PLZ (BT-53)", "Ort (BT-52)", "USt-ID (BT-48)",
            "E-Mail (BT-58)", "Elektronische Adresse / Leitweg-ID (BT-49)", "Endpoint-Schema (BT-49-1)",
            "Land (BT-55)"}));
    auto& fields = section_.fields;
    auto& record = section_.record;
    auto& buyer = record.parties.buyer;
    auto* column = new FormColumn;
    fields.add(column, {"customer_name", "Name (BT-44) *", "BT-44"}, name_);
    // Street and mail are bound to the record's own texts, since each stands for more than one
    // member of the buyer; settle brings them into the customer.
    fields.add_text(column, {"customer_street", "Straße/Hausnummer (BT-50) *", "BT-50"}, record.buyer_street);
    fields.add_text(column, {"customer_zip", "PLZ (BT-53) *", "BT-53"}, buyer.postcode);
    fields.add_text(column, {"customer_city", "Ort (BT-52) *", "BT-52"}, buyer.city);
    // Kept as a member because set_editable treats this field apart from the others.
    vat_id_ = fields.add_text(
        column, {"customer_vatId", "USt-ID (BT-48)", "BT-48", "DE123456789", true}, buyer.vat_id);
    fields.add_text(column, {"customer_email", "E-Mail (BT-58)", "BT-58", "einkauf@firma.example", true},
        record.buyer_mail);
    fields.add_text(column,
        {"customer_endpoint_id", "Elektronische Adresse / Leitweg-ID (BT-49)", "BT-49", "0204:12345678",
            true},
        buyer.endpoint_id);
    fields
        .add_codes(column, {"customer_endpoint_scheme", "Endpoint-Schema (BT-49-1)", "BT-49-1", "", true},
            address_schemes(), buyer.endpoint_scheme)
        ->add_switch();
    fields.add_codes(
        column, {"customer_countryCode", "Land (BT-55) *", "BT-55"}, country_list(), buyer.country_code);
    body()->addWidget(column);
    body()->addStretch();
    connect(name_, &PartyBox::party_chosen, this,
        guarded("einvoice.buyer", [this](const parties::PartyKey& customer) { choose(customer); }));
    connect(
        name_, &PartyBox::unknown_typed, this, guarded("einvoice.buyer_name", [this](const QString& typed) {
            auto& parties = section_.record.parties;
            // Same rule as for the seller, with the customer that filled the form deciding whether
            // a typed name replaces the buyer's.
            take_name(from_qt(typed), parties.filled_buyer.database.name, parties.buyer.name,
                section_.record.form.unknown_customer);
            section_.changed();
            show_name();
        }));
    connect(picker_, &QPushButton::clicked, this, guarded("einvoice.picker", [this] { pick(); }));
}

void BuyerCard::refresh_names()
{
    const auto* parties = section_.app.neighbour<PartyAccess>();
    fill_parties(name_, parties ? parties->customers() : std::vector<parties::PartyEntry>());
    // The refilled list has to be followed by this, so that the box stands on the record's buyer
    // again.
    show_name();
}

void BuyerCard::show_name()
{
    const auto& form = section_.record.form;
    const auto& parties = section_.record.parties;
    name_->show_chosen({customer_key(parties), to_qt(parties.buyer.name), to_qt(form.unknown_customer),
        to_qt(unknown_customer(form, parties))});
}

// Has to run after MarkedFields::set_editable, which leaves this VAT id open for a final invoice
// because of its stays_editable. With editable false and an id on the paper, it is closed here;
// when the paper lacks one, the state set there is left alone.
void BuyerCard::set_editable(bool editable, bool lacks_vat_id)
{
    picker_->setEnabled(editable);
    if (!lacks_vat_id)
        vat_id_->setEnabled(editable);
}

// Shared by the name box and the picker. An empty key is not passed on, and show_name then puts
// back the buyer of the record, so the box never keeps a choice that did not take effect.
void BuyerCard::choose(const parties::PartyKey& customer)
{
    if (auto* parties = section_.app.neighbour<PartyAccess>(); parties && !customer.empty())
        parties->select_customer(customer);
    show_name();
}

void BuyerCard::pick()
{
    const auto picked
        = open_contact_picker(this, section_.app.repositories().repo(), ContactTypes::customers);
    // No result and an entry without a name both leave the buyer as he is.
    if (picked && !picked->name.empty())
        choose(picked->key);
}

}
