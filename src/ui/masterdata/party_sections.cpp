/*
 * Describes the customer form and the company form as lists of field rows, which a PartyPanel is
 * given section by section. A row holds a name, a caption, the member of the record it belongs to
 * and, where needed, a further text and a kind. Both functions go through the same six headings in
 * the same order, but name their fields differently. Further contact data forms a group inside the
 * contact section. The small-business check box is the one field that is made and bound by hand.
 */
#include "ui/masterdata/party_sections.h"

#include "ui/masterdata/party_panel.h"
#include "ui/widgets/dialogs/info_icon.h"
#include "ui/widgets/dialogs/party_tables.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>

namespace orvedo::ui {

using Kind = FieldKind;

void add_customer_sections(PartyPanel& panel, parties::Customer& buyer)
{
    // The kind is the fifth item of a row, so a row that sets one must also fill the fourth, if
    // only with an empty text. The city has no caption of its own, because "PLZ / Ort *:" in the
    // row before names both.
    panel.add_section("Basisadresse",
        {
            {"customer_number", "Kundennummer:", buyer.customer_number},
            {"buyer_name", "Firmenname *:", buyer.name},
            {"buyer_street", "Straße *:", buyer.street},
            {"buyer_house_no", "Hausnr.:", buyer.house_no, "", Kind::number},
            {"buyer_zip", "PLZ / Ort *:", buyer.postcode, "", Kind::postcode},
            {"buyer_city", "", buyer.city, "", Kind::city},
            {"buyer_country", "Land *:", buyer.country_code, "", Kind::country},
        });
    // BT-49 is the buyer's electronic address in EN 16931. The company form has BT-34, the
    // seller's, in the same place.
    panel.add_section("Identifikation",
        {
            {"buyer_global_id", "Leitweg-ID:", buyer.global_id, "global_id"},
            {"buyer_global_id_scheme", "ID-Schema:", buyer.global_id_scheme, "global_id_scheme",
                Kind::id_scheme},
            {"buyer_endpoint_id", "Endpoint-ID (BT-49) *:", buyer.endpoint_id, "endpoint_id"},
            {"buyer_endpoint_scheme", "Endpoint-Schema *:", buyer.endpoint_scheme, "endpoint_scheme",
                Kind::endpoint_scheme},
        });
    // Kept because the contact person's group goes into this section.
    auto* contact = panel.add_section("Kontakt",
        {
            {"buyer_email", "E-Mail (Firma):", buyer.email},
            {"buyer_phone", "Telefon (Firma):", buyer.phone},
            {"buyer_fax", "Fax:", buyer.fax},
            {"buyer_website", "Website:", buyer.website},
        });
    // The person's own e-mail and phone, apart from those of the firm above: buyer.contact_email
    // here, buyer.email there.
    panel.add_group(contact, "Ansprechpartner:",
        {
            {"buyer_contact_name", "Name:", buyer.contact_name},
            {"buyer_contact_email", "E-Mail:", buyer.contact_email},
            {"buyer_contact_phone", "Telefon:", buyer.contact_phone},
        });
    panel.add_section("Steuer",
        {
            {"buyer_vat_id", "USt-IdNr:", buyer.vat_id, "vat_id", Kind::vat_id},
            {"buyer_tax_no", "Steuernr.:", buyer.tax_no, "tax_no"},
        });
    panel.add_section("Bank",
        {
            {"buyer_bank_account_holder", "Kontoinhaber:", buyer.bank_account_holder, "bank_account_holder"},
            {"buyer_bank_iban", "IBAN:", buyer.bank_iban},
            {"buyer_bank_bic", "BIC:", buyer.bank_bic},
        });
    // A customer has a DATEV debtor number where a company has a creditor number.
    panel.add_section("Erweitert",
        {
            {"buyer_address_addition", "Adresszusatz:", buyer.address_addition, "address_addition"},
            {"buyer_department", "Abteilung:", buyer.department, "department"},
            {"buyer_datev_debtor_number", "DATEV Debitor:", buyer.datev_debtor_number, "datev_debtor"},
        });
}

FormColumn* add_company_sections(PartyPanel& panel, parties::Company& company)
{
    panel.add_section("Basisadresse",
        {
            {"f_name", "Firmenname *:", company.name},
            {"f_street", "Straße *:", company.street},
            {"f_house_no", "Hausnr.:", company.house_no, "", Kind::number},
            {"f_zip", "PLZ / Ort *:", company.postcode, "", Kind::postcode},
            {"f_city", "", company.city, "", Kind::city},
            {"f_country_code", "Land *:", company.country_code, "", Kind::country},
        });
    // The first four rows match the customer form; legal form, commercial register and
    // registration ID are asked of companies only.
    panel.add_section("Identifikation",
        {
            {"f_global_id", "Leitweg-ID:", company.global_id, "global_id"},
            {"f_global_id_scheme", "ID-Schema:", company.global_id_scheme, "global_id_scheme",
                Kind::id_scheme},
            {"f_endpoint_id", "Endpoint-ID (BT-34) *:", company.endpoint_id, "endpoint_id"},
            {"f_endpoint_scheme", "Endpoint-Schema *:", company.endpoint_scheme, "endpoint_scheme",
                Kind::endpoint_scheme},
            {"f_legal_form", "Rechtsform:", company.legal_form, "legal_form", Kind::legal_form},
            {"f_hr_no", "HRB-Nr.:", company.hr_no, "hr_no"},
            {"f_register", "Handelsreg.:", company.commercial_register, "register"},
            {"f_legal_registration_id", "Reg.-ID:", company.legal_registration_id},
        });
    auto* contact = panel.add_section("Kontakt",
        {
            {"f_email", "E-Mail:", company.email},
            {"f_phone", "Telefon:", company.phone},
            {"f_fax", "Fax:", company.fax},
            {"f_website", "Website:", company.website},
        });
    panel.add_group(contact, "Weitere Kontaktdaten:",
        {
            {"f_contact_person", "Kontaktperson:", company.contact_person, "contact_person"},
            {"f_department", "Abteilung:", company.department, "department"},
        });
    auto* tax = panel.add_section("Steuer",
        {
            {"f_vat", "USt-IdNr:", company.vat_id, "vat_id", Kind::vat_id},
            {"f_taxnr", "Steuernr.:", company.tax_no, "tax_no"},
        });
    // The check box is no row of the lists, so it is named and bound here before it goes into the
    // tax section.
    auto* small_business = named(new QCheckBox("Kleinunternehmer §19 UStG"), "f_small_business");
    panel.binding().bind(small_business, company.small_business);
    // The box carries its own text, so the caption stays empty. The icon is given that same text,
    // so the two cannot differ.
    tax->add("", small_business,
        new InfoIcon(small_business, small_business->text(), to_qt(info_text("small_business"))));
    panel.add_section("Bank",
        {
            {"f_bank_name", "Bankname:", company.bank_name},
            {"f_bank_account_holder", "Kontoinhaber:", company.bank_account_holder, "bank_account_holder"},
            {"f_iban", "IBAN:", company.iban},
            {"f_bic", "BIC:", company.bic},
        });
    // The caller gets this section for the logo, so a new section belongs above it and leaves the
    // returned one as it is.
    return panel.add_section("Erweitert",
        {
            {"f_address_addition", "Adresszusatz:", company.address_addition, "address_addition"},
            {"f_datev_creditor_number", "DATEV Kreditor:", company.datev_creditor_number, "datev_creditor"},
        });
}

}
