/*
 * Ties the values of an invoice to their numbers in EN 16931, their keys in the record, their
 * German labels, their members in the structures and their places in the two XML syntaxes, UBL and
 * CII. The rows are written relative to their group. On first use all_terms flattens the groups
 * into one list with full keys and paths, by way of add, joined and full_path. The searches by
 * number and by XPath run on that list and take the first match, so the order in which the groups
 * are added counts.
 */
#include "einvoice/model/terms.h"

#include <algorithm>
#include <array>
#include <unordered_map>

namespace orvedo::einvoice {

namespace {

using enum Kind;
// Short names for the last column of the tables, which gives the lowest profile that has the term.
constexpr auto MINIMUM = Profile::minimum;
constexpr auto BASIC_WL = Profile::basic_wl;
constexpr auto BASIC = Profile::basic;
constexpr auto EN16931 = Profile::en16931;

// A short first step for CII paths, with the elements that it stands for.
struct Area {
    std::string_view name;
    std::string_view path;
};

// The paths start below the root element, which is left out. Agreement, delivery and settlement
// lie within the transaction, yet each is spelled out in full, because full_path replaces a short
// name once and does not look at the result again. The names have no colon, so they can't be
// mistaken for an element with a prefix.
constexpr Area AREAS[] = {
    {"context", "rsm:ExchangedDocumentContext"},
    {"document", "rsm:ExchangedDocument"},
    {"transaction", "rsm:SupplyChainTradeTransaction"},
    {"agreement", "rsm:SupplyChainTradeTransaction/ram:ApplicableHeaderTradeAgreement"},
    {"delivery", "rsm:SupplyChainTradeTransaction/ram:ApplicableHeaderTradeDelivery"},
    {"settlement", "rsm:SupplyChainTradeTransaction/ram:ApplicableHeaderTradeSettlement"},
};

// clang-format off
constexpr Term<EInvoice> INVOICE[] = {
    {"BT-1", "invoice.Invoicenumber", "Rechnungsnummer", &EInvoice::number, text,
        "cbc:ID", "document/ram:ID", MINIMUM},
    {"BT-2", "invoice.Invoiceissuedate", "Rechnungsdatum", &EInvoice::issue_date, date,
        "cbc:IssueDate", "document/ram:IssueDateTime/udt:DateTimeString", MINIMUM},
    {"BT-3", "invoice.Invoicetypecode", "Rechnungsart", &EInvoice::type_code, text,
        "cbc:InvoiceTypeCode", "document/ram:TypeCode", MINIMUM},
    {"BT-5", "invoice.Invoicecurrencycode", "Währung", &EInvoice::currency, text,
        "cbc:DocumentCurrencyCode", "settlement/ram:InvoiceCurrencyCode", MINIMUM},
    {"BT-10", "invoice.Buyerreference", "Käuferreferenz / Leitweg-ID", &EInvoice::buyer_reference, text,
        "cbc:BuyerReference", "agreement/ram:BuyerReference", MINIMUM},
    {"BT-23", "invoice.Businessprocesstype", "Geschäftsprozess", &EInvoice::process, text,
        "cbc:ProfileID", "context/ram:BusinessProcessSpecifiedDocumentContextParameter/ram:ID", MINIMUM},
    {"BT-24", "invoice.Specificationidentifier", "Spezifikation", &EInvoice::specification, text,
        "cbc:CustomizationID", "context/ram:GuidelineSpecifiedDocumentContextParameter/ram:ID", MINIMUM},
    {"BT-6", "invoice.VATaccountingcurrencycode", "Währung der Steuerbuchung", &EInvoice::accounting_currency, text,
        "cbc:TaxCurrencyCode", "settlement/ram:TaxCurrencyCode", BASIC_WL},
    {"BT-7", "invoice.Valueaddedtaxpointdate", "Datum der Steuerfälligkeit", &EInvoice::tax_point_date, date,
        "cbc:TaxPointDate", "settlement/ram:ApplicableTradeTax/ram:TaxPointDate/udt:DateString", EN16931},
    {"BT-8", "invoice.Valueaddedtaxpointdatecode", "Code der Steuerfälligkeit", &EInvoice::tax_point_code, text,
        "cac:InvoicePeriod/cbc:DescriptionCode", "settlement/ram:ApplicableTradeTax/ram:DueDateTypeCode", BASIC_WL},
    {"BT-9", "invoice.Paymentduedate", "Fälligkeitsdatum", &EInvoice::due_date, date,
        "cbc:DueDate", "settlement/ram:SpecifiedTradePaymentTerms/ram:DueDateDateTime/udt:DateTimeString", BASIC_WL},
    {"BT-20", "invoice.Paymentterms", "Zahlungsbedingungen", &EInvoice::payment_terms, text,
        "cac:PaymentTerms/cbc:Note", "settlement/ram:SpecifiedTradePaymentTerms/ram:Description", BASIC_WL},
    {"BT-11", "invoice.Projectreference", "Projektnummer", &EInvoice::project, text,
        "cac:ProjectReference/cbc:ID",
        "agreement/ram:SpecifiedProcuringProject[ram:Name='Project reference']/ram:ID", EN16931},
    {"BT-15", "invoice.Receivingadvicereference", "Nummer des Wareneingangs", &EInvoice::receiving_advice, text,
        "cac:ReceiptDocumentReference/cbc:ID",
        "delivery/ram:ReceivingAdviceReferencedDocument/ram:IssuerAssignedID", EN16931},
    {"BT-16", "invoice.Despatchadvicereference", "Lieferscheinnummer", &EInvoice::despatch_advice, text,
        "cac:DespatchDocumentReference/cbc:ID",
        "delivery/ram:DespatchAdviceReferencedDocument/ram:IssuerAssignedID", BASIC_WL},
    {"BT-17", "invoice.Tenderorlotreference", "Vergabenummer", &EInvoice::tender, text,
        "cac:OriginatorDocumentReference/cbc:ID",
        "agreement/ram:AdditionalReferencedDocument[ram:TypeCode='50']/ram:IssuerAssignedID", EN16931},
    {"BT-18", "invoice.Invoicedobjectidentifier", "Objektkennung", &EInvoice::object_identifier, text,
        "cac:AdditionalDocumentReference[cbc:DocumentTypeCode='130']/cbc:ID",
        "agreement/ram:AdditionalReferencedDocument[ram:TypeCode='130']/ram:IssuerAssignedID", EN16931},
    {"BT-21", "invoice.Invoicenotesubjectcode", "Betreff der Bemerkung", &EInvoice::note_subject, text,
        nullptr, "document/ram:IncludedNote/ram:SubjectCode", BASIC_WL},
    {"BT-22", "invoice.Invoicenote", "Bemerkung", &EInvoice::note, text,
        "cbc:Note", "document/ram:IncludedNote/ram:Content", BASIC_WL},
    {"BT-13", "orderReference.Purchaseorderreference", "Bestellnummer", &EInvoice::purchase_order, text,
        "cac:OrderReference/cbc:ID", "agreement/ram:BuyerOrderReferencedDocument/ram:IssuerAssignedID", MINIMUM},
    {"BT-14", "orderReference.Salesorderreference", "Auftragsnummer", &EInvoice::sales_order, text,
        "cac:OrderReference/cbc:SalesOrderID",
        "agreement/ram:SellerOrderReferencedDocument/ram:IssuerAssignedID", EN16931},
    {"BT-12", "contractReference.Contractreference", "Vertragsnummer", &EInvoice::contract, text,
        "cac:ContractDocumentReference/cbc:ID",
        "agreement/ram:ContractReferencedDocument/ram:IssuerAssignedID", BASIC_WL},
    {"BT-73", "period.Invoicingperiodstartdate", "Beginn des Leistungszeitraums", &EInvoice::period_start, date,
        "cac:InvoicePeriod/cbc:StartDate",
        "settlement/ram:BillingSpecifiedPeriod/ram:StartDateTime/udt:DateTimeString", BASIC_WL},
    {"BT-74", "period.Invoicingperiodenddate", "Ende des Leistungszeitraums", &EInvoice::period_end, date,
        "cac:InvoicePeriod/cbc:EndDate",
        "settlement/ram:BillingSpecifiedPeriod/ram:EndDateTime/udt:DateTimeString", BASIC_WL},
};

// Places are relative to the party element that SELLER_TERMS names. The VAT number (BT-31) and the
// tax number (BT-32) lie in elements of the same name and differ only in the condition in
// brackets: VAT or FC in UBL, VA or FC in CII. As element_names drops conditions, find_term_at
// answers BT-31 for both.
constexpr Term<Seller> SELLER[] = {
    {"BT-27", "Sellername", "Name des Verkäufers", &Seller::name, text,
        "cac:PartyLegalEntity/cbc:RegistrationName", "ram:Name", MINIMUM},
    {"BT-28", "Sellertradingname", "Handelsname des Verkäufers", &Seller::trading_name, text,
        "cac:PartyName/cbc:Name", "ram:SpecifiedLegalOrganization/ram:TradingBusinessName", BASIC_WL},
    {"BT-29", "Selleridentifier", "Kennung des Verkäufers", &Seller::identifier, text,
        "cac:PartyIdentification/cbc:ID", "ram:ID", BASIC_WL},
    {"BT-30", "Sellerlegalregistrationidentifier", "Registernummer des Verkäufers", &Seller::legal_registration,
        text, "cac:PartyLegalEntity/cbc:CompanyID", "ram:SpecifiedLegalOrganization/ram:ID", MINIMUM},
    {"BT-31", "SellerVATidentifier", "USt-IdNr. des Verkäufers", &Seller::vat_id, text,
        "cac:PartyTaxScheme[cac:TaxScheme/cbc:ID='VAT']/cbc:CompanyID",
        "ram:SpecifiedTaxRegistration[ram:ID/@schemeID='VA']/ram:ID", MINIMUM},
    {"BT-32", "Sellertaxregistrationidentifier", "Steuernummer des Verkäufers", &Seller::tax_registration, text,
        "cac:PartyTaxScheme[cac:TaxScheme/cbc:ID='FC']/cbc:CompanyID",
        "ram:SpecifiedTaxRegistration[ram:ID/@schemeID='FC']/ram:ID", MINIMUM},
    {"BT-33", "Selleradditionallegalinformation", "Rechtliche Angaben des Verkäufers", &Seller::legal_information,
        text, "cac:PartyLegalEntity/cbc:CompanyLegalForm", "ram:Description", EN16931},
    {"BT-34", "Sellerelectronicaddress", "Elektronische Adresse des Verkäufers", &Seller::endpoint, text,
        "cbc:EndpointID", "ram:URIUniversalCommunication/ram:URIID", BASIC_WL},
    {"BT-34-1", "Sellerelectronicaddressschemeidentifier", "Art der elektronischen Adresse des Verkäufers",
        &Seller::endpoint_scheme, text,
        "cbc:EndpointID/@schemeID", "ram:URIUniversalCommunication/ram:URIID/@schemeID", BASIC_WL},
    {"BT-35", "Selleraddressline1", "Straße des Verkäufers", &Seller::line1, text,
        "cac:PostalAddress/cbc:StreetName", "ram:PostalTradeAddress/ram:LineOne", BASIC_WL},
    {"BT-36", "Selleraddressline2", "Adresszusatz des Verkäufers", &Seller::line2, text,
        "cac:PostalAddress/cbc:AdditionalStreetName", "ram:PostalTradeAddress/ram:LineTwo", BASIC_WL},
    {"BT-162", "Selleraddressline3", "Adresszeile 3 des Verkäufers", &Seller::line3, text,
        "cac:PostalAddress/cac:AddressLine/cbc:Line", "ram:PostalTradeAddress/ram:LineThree", BASIC_WL},
    {"BT-37", "Sellercity", "Ort des Verkäufers", &Seller::city, text,
        "cac:PostalAddress/cbc:CityName", "ram:PostalTradeAddress/ram:CityName", BASIC_WL},
    {"BT-38", "Sellerpostcode", "Postleitzahl des Verkäufers", &Seller::postcode, text,
        "cac:PostalAddress/cbc:PostalZone", "ram:PostalTradeAddress/ram:PostcodeCode", BASIC_WL},
    {"BT-39", "Sellercountrysubdivision", "Bundesland des Verkäufers", &Seller::subdivision, text,
        "cac:PostalAddress/cbc:CountrySubentity", "ram:PostalTradeAddress/ram:CountrySubDivisionName", BASIC_WL},
    {"BT-40", "Sellercountrycode", "Land des Verkäufers", &Seller::country_code, text,
        "cac:PostalAddress/cac:Country/cbc:IdentificationCode", "ram:PostalTradeAddress/ram:CountryID", MINIMUM},
    {"BT-41", "Sellercontactpoint", "Ansprechpartner des Verkäufers", &Seller::contact_name, text,
        "cac:Contact/cbc:Name", "ram:DefinedTradeContact/ram:PersonName", EN16931},
    {"BT-42", "Sellercontacttelephonenumber", "Telefon des Verkäufers", &Seller::phone, text,
        "cac:Contact/cbc:Telephone",
        "ram:DefinedTradeContact/ram:TelephoneUniversalCommunication/ram:CompleteNumber", EN16931},
    {"BT-43", "Sellercontactemailaddress", "E-Mail des Verkäufers", &Seller::email, text,
        "cac:Contact/cbc:ElectronicMail",
        "ram:DefinedTradeContact/ram:EmailURIUniversalCommunication/ram:URIID", EN16931},
};

// UBL keeps the representative's name in cac:PartyName, where the seller has the trading name
// (BT-28). The keys go into the same object of the record as the seller's, so a key must not occur
// in both tables; that is why they spell out whose name or street they mean.
constexpr Term<TaxRepresentative> TAX_REPRESENTATIVE[] = {
    {"BT-62", "Sellertaxrepresentativename", "Name des Steuervertreters", &TaxRepresentative::name, text,
        "cac:PartyName/cbc:Name", "ram:Name", BASIC_WL},
    {"BT-63", "SellertaxrepresentativeVATidentifier", "USt-IdNr. des Steuervertreters", &TaxRepresentative::vat_id,
        text, "cac:PartyTaxScheme[cac:TaxScheme/cbc:ID='VAT']/cbc:CompanyID",
        "ram:SpecifiedTaxRegistration[ram:ID/@schemeID='VA']/ram:ID", BASIC_WL},
    {"BT-64", "Taxrepresentativeaddressline1", "Straße des Steuervertreters", &TaxRepresentative::line1, text,
        "cac:PostalAddress/cbc:StreetName", "ram:PostalTradeAddress/ram:LineOne", BASIC_WL},
    {"BT-65", "Taxrepresentativeaddressline2", "Adresszusatz des Steuervertreters", &TaxRepresentative::line2, text,
        "cac:PostalAddress/cbc:AdditionalStreetName", "ram:PostalTradeAddress/ram:LineTwo", BASIC_WL},
    {"BT-164", "Taxrepresentativeaddressline3", "Adresszeile 3 des Steuervertreters", &TaxRepresentative::line3,
        text, "cac:PostalAddress/cac:AddressLine/cbc:Line", "ram:PostalTradeAddress/ram:LineThree", BASIC_WL},
    {"BT-66", "Taxrepresentativecity", "Ort des Steuervertreters", &TaxRepresentative::city, text,
        "cac:PostalAddress/cbc:CityName", "ram:PostalTradeAddress/ram:CityName", BASIC_WL},
    {"BT-67", "Taxrepresentativepostcode", "Postleitzahl des Steuervertreters", &TaxRepresentative::postcode, text,
        "cac:PostalAddress/cbc:PostalZone", "ram:PostalTradeAddress/ram:PostcodeCode", BASIC_WL},
    {"BT-68", "Taxrepresentativecountrysubdivision", "Bundesland des Steuervertreters",
        &TaxRepresentative::subdivision, text,
        "cac:PostalAddress/cbc:CountrySubentity", "ram:PostalTradeAddress/ram:CountrySubDivisionName", BASIC_WL},
    {"BT-69", "Taxrepresentativecountrycode", "Land des Steuervertreters", &TaxRepresentative::country_code, text,
        "cac:PostalAddress/cac:Country/cbc:IdentificationCode", "ram:PostalTradeAddress/ram:CountryID", BASIC_WL},
};

// BT-19 is kept with the buyer in the record but not in the files: its leading slash makes joined
// ignore the party and start below the root element. The buyer's tax number has neither a number
// nor a place. It is still listed by all_terms, with empty paths, but neither find_term nor
// find_term_at can reach it.
constexpr Term<Buyer> BUYER[] = {
    {"BT-19", "Buyeraccountingreference", "Buchungsreferenz des Käufers", &Buyer::accounting_reference, text,
        "/cbc:AccountingCost", "/settlement/ram:ReceivableSpecifiedTradeAccountingAccount/ram:ID", BASIC_WL},
    {"BT-44", "Buyername", "Name des Käufers", &Buyer::name, text,
        "cac:PartyLegalEntity/cbc:RegistrationName", "ram:Name", MINIMUM},
    {"BT-45", "Buyertradingname", "Handelsname des Käufers", &Buyer::trading_name, text,
        "cac:PartyName/cbc:Name", "ram:SpecifiedLegalOrganization/ram:TradingBusinessName", EN16931},
    {"BT-46", "Buyeridentifier", "Kennung des Käufers", &Buyer::identifier, text,
        "cac:PartyIdentification/cbc:ID", "ram:ID", BASIC_WL},
    {"BT-47", "Buyerlegalregistrationidentifier", "Registernummer des Käufers", &Buyer::legal_registration, text,
        "cac:PartyLegalEntity/cbc:CompanyID", "ram:SpecifiedLegalOrganization/ram:ID", MINIMUM},
    {"BT-48", "BuyerVATidentifier", "USt-IdNr. des Käufers", &Buyer::vat_id, text,
        "cac:PartyTaxScheme[cac:TaxScheme/cbc:ID='VAT']/cbc:CompanyID",
        "ram:SpecifiedTaxRegistration[ram:ID/@schemeID='VA']/ram:ID", BASIC_WL},
    {"", "Buyertaxregistrationidentifier", "Steuernummer des Käufers", &Buyer::tax_registration, text,
        nullptr, nullptr, EN16931},
    {"BT-49", "Buyerelectronicaddress", "Elektronische Adresse des Käufers", &Buyer::endpoint, text,
        "cbc:EndpointID", "ram:URIUniversalCommunication/ram:URIID", BASIC_WL},
    {"BT-49-1", "Buyerelectronicaddressschemeidentifier", "Art der elektronischen Adresse des Käufers",
        &Buyer::endpoint_scheme, text,
        "cbc:EndpointID/@schemeID", "ram:URIUniversalCommunication/ram:URIID/@schemeID", BASIC_WL},
    {"BT-50", "Buyeraddressline1", "Straße des Käufers", &Buyer::line1, text,
        "cac:PostalAddress/cbc:StreetName", "ram:PostalTradeAddress/ram:LineOne", BASIC_WL},
    {"BT-51", "Buyeraddressline2", "Adresszusatz des Käufers", &Buyer::line2, text,
        "cac:PostalAddress/cbc:AdditionalStreetName", "ram:PostalTradeAddress/ram:LineTwo", BASIC_WL},
    {"BT-163", "Buyeraddressline3", "Adresszeile 3 des Käufers", &Buyer::line3, text,
        "cac:PostalAddress/cac:AddressLine/cbc:Line", "ram:PostalTradeAddress/ram:LineThree", BASIC_WL},
    {"BT-52", "Buyercity", "Ort des Käufers", &Buyer::city, text,
        "cac:PostalAddress/cbc:CityName", "ram:PostalTradeAddress/ram:CityName", BASIC_WL},
    {"BT-53", "Buyerpostcode", "Postleitzahl des Käufers", &Buyer::postcode, text,
        "cac:PostalAddress/cbc:PostalZone", "ram:PostalTradeAddress/ram:PostcodeCode", BASIC_WL},
    {"BT-54", "Buyercountrysubdivision", "Bundesland des Käufers", &Buyer::subdivision, text,
        "cac:PostalAddress/cbc:CountrySubentity", "ram:PostalTradeAddress/ram:CountrySubDivisionName", BASIC_WL},
    {"BT-55", "Buyercountrycode", "Land des Käufers", &Buyer::country_code, text,
        "cac:PostalAddress/cac:Country/cbc:IdentificationCode", "ram:PostalTradeAddress/ram:CountryID", BASIC_WL},
    {"BT-56", "Buyercontactpoint", "Ansprechpartner des Käufers", &Buyer::contact_name, text,
        "cac:Contact/cbc:Name", "ram:DefinedTradeContact/ram:PersonName", EN16931},
    {"BT-57", "Buyercontacttelephonenumber", "Telefon des Käufers", &Buyer::phone, text,
        "cac:Contact/cbc:Telephone",
        "ram:DefinedTradeContact/ram:TelephoneUniversalCommunication/ram:CompleteNumber", EN16931},
    {"BT-58", "Buyercontactemailaddress", "E-Mail des Käufers", &Buyer::email, text,
        "cac:Contact/cbc:ElectronicMail",
        "ram:DefinedTradeContact/ram:EmailURIUniversalCommunication/ram:URIID", EN16931},
};

// As for the tax representative, UBL has the name in cac:PartyName and not in
// cac:PartyLegalEntity, which holds the registration number here. There are no rows for an address
// or a contact.
constexpr Term<Payee> PAYEE[] = {
    {"BT-59", "Payeename", "Name des Zahlungsempfängers", &Payee::name, text,
        "cac:PartyName/cbc:Name", "ram:Name", BASIC_WL},
    {"BT-60", "Payeeidentifier", "Kennung des Zahlungsempfängers", &Payee::identifier, text,
        "cac:PartyIdentification/cbc:ID", "ram:ID", BASIC_WL},
    {"BT-61", "Payeelegalregistrationidentifier", "Registernummer des Zahlungsempfängers",
        &Payee::legal_registration, text,
        "cac:PartyLegalEntity/cbc:CompanyID", "ram:SpecifiedLegalOrganization/ram:ID", BASIC_WL},
};

// The CII place of this group is the whole delivery area and not the party. Each row of the
// address therefore names ram:ShipToTradeParty itself, and the date (BT-72) can lie beside the
// party in an event of its own. UBL is similar: party, location and date are neighbours below
// cac:Delivery.
constexpr Term<Delivery> DELIVERY[] = {
    {"BT-70", "Delivertopartyname", "Name des Lieferempfängers", &Delivery::name, text,
        "cac:DeliveryParty/cac:PartyName/cbc:Name", "ram:ShipToTradeParty/ram:Name", BASIC_WL},
    {"BT-71", "Delivertolocationidentifier", "Kennung des Lieferorts", &Delivery::location, text,
        "cac:DeliveryLocation/cbc:ID", "ram:ShipToTradeParty/ram:ID", BASIC_WL},
    {"BT-72", "Actualdeliverydate", "Lieferdatum", &Delivery::date, date,
        "cbc:ActualDeliveryDate",
        "ram:ActualDeliverySupplyChainEvent/ram:OccurrenceDateTime/udt:DateTimeString", BASIC_WL},
    {"BT-75", "Delivertoaddressline1", "Straße der Lieferadresse", &Delivery::line1, text,
        "cac:DeliveryLocation/cac:Address/cbc:StreetName",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:LineOne", BASIC_WL},
    {"BT-76", "Delivertoaddressline2", "Zusatz der Lieferadresse", &Delivery::line2, text,
        "cac:DeliveryLocation/cac:Address/cbc:AdditionalStreetName",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:LineTwo", BASIC_WL},
    {"BT-165", "Delivertoaddressline3", "Zeile 3 der Lieferadresse", &Delivery::line3, text,
        "cac:DeliveryLocation/cac:Address/cac:AddressLine/cbc:Line",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:LineThree", BASIC_WL},
    {"BT-77", "Delivertocity", "Ort der Lieferadresse", &Delivery::city, text,
        "cac:DeliveryLocation/cac:Address/cbc:CityName",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:CityName", BASIC_WL},
    {"BT-78", "Delivertopostcode", "Postleitzahl der Lieferadresse", &Delivery::postcode, text,
        "cac:DeliveryLocation/cac:Address/cbc:PostalZone",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:PostcodeCode", BASIC_WL},
    {"BT-79", "Delivertocountrysubdivision", "Bundesland der Lieferadresse", &Delivery::subdivision, text,
        "cac:DeliveryLocation/cac:Address/cbc:CountrySubentity",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:CountrySubDivisionName", BASIC_WL},
    {"BT-80", "Delivertocountrycode", "Land der Lieferadresse", &Delivery::country_code, text,
        "cac:DeliveryLocation/cac:Address/cac:Country/cbc:IdentificationCode",
        "ram:ShipToTradeParty/ram:PostalTradeAddress/ram:CountryID", BASIC_WL},
};

// A leading slash takes a row out of the payment means. BT-83 and BT-89 need this in CII alone,
// BT-90 in both: UBL has the creditor among the seller's identifiers, marked by the scheme SEPA.
// Without that condition its UBL path is the same as that of BT-29, which stands earlier in the
// list, so find_term_at answers BT-29 there.
constexpr Term<Payment> PAYMENT[] = {
    {"BT-81", "Paymentmeanstypecode", "Zahlungsart", &Payment::means_code, text,
        "cbc:PaymentMeansCode", "ram:TypeCode", BASIC_WL},
    {"BT-82", "Paymentmeanstext", "Zahlungsart in Worten", &Payment::means_text, text,
        "cbc:PaymentMeansCode/@name", "ram:Information", EN16931},
    {"BT-83", "Remittanceinformation", "Verwendungszweck", &Payment::remittance, text,
        "cbc:PaymentID", "/settlement/ram:PaymentReference", BASIC_WL},
    {"BT-84", "Paymentaccountidentifier", "IBAN", &Payment::account, text,
        "cac:PayeeFinancialAccount/cbc:ID", "ram:PayeePartyCreditorFinancialAccount/ram:IBANID", BASIC_WL},
    {"BT-85", "Paymentaccountname", "Kontoinhaber", &Payment::account_name, text,
        "cac:PayeeFinancialAccount/cbc:Name", "ram:PayeePartyCreditorFinancialAccount/ram:AccountName", EN16931},
    {"BT-86", "Paymentserviceprovideridentifier", "BIC", &Payment::bic, text,
        "cac:PayeeFinancialAccount/cac:FinancialInstitutionBranch/cbc:ID",
        "ram:PayeeSpecifiedCreditorFinancialInstitution/ram:BICID", EN16931},
    {"BT-87", "Paymentcardprimaryaccountnumber", "Kartennummer", &Payment::card_number, text,
        "cac:CardAccount[cbc:NetworkID='NA']/cbc:PrimaryAccountNumberID",
        "ram:ApplicableTradeSettlementFinancialCard/ram:ID", EN16931},
    {"BT-88", "Paymentcardholdername", "Karteninhaber", &Payment::card_holder, text,
        "cac:CardAccount[cbc:NetworkID='NA']/cbc:HolderName",
        "ram:ApplicableTradeSettlementFinancialCard/ram:CardholderName", EN16931},
    {"BT-89", "Mandatereferenceidentifier", "Mandatsreferenz", &Payment::mandate, text,
        "cac:PaymentMandate/cbc:ID", "/settlement/ram:SpecifiedTradePaymentTerms/ram:DirectDebitMandateID", BASIC_WL},
    {"BT-90", "Bankassignedcreditoridentifier", "Gläubiger-ID", &Payment::creditor_id, text,
        "/cac:AccountingSupplierParty/cac:Party/cac:PartyIdentification[cbc:ID/@schemeID='SEPA']/cbc:ID",
        "/settlement/ram:CreditorReferenceID", BASIC_WL},
    {"BT-91", "Debitedaccountidentifier", "IBAN des Zahlers", &Payment::debited_account, text,
        "cac:PaymentMandate/cac:PayerFinancialAccount/cbc:ID",
        "ram:PayerPartyDebtorFinancialAccount/ram:IBANID", BASIC_WL},
};

// UBL spreads these sums over cac:LegalMonetaryTotal and cac:TaxTotal, so each row names its
// parent and the group has no UBL place. In CII they all lie in one summation. BT-111 is told from
// BT-110 only by the position [2]. Positions are dropped when a path is looked up, so find_term_at
// answers BT-110 for either.
constexpr Term<Totals> TOTALS[] = {
    {"BT-106", "SumofInvoicelinenetamount", "Summe der Positionen", &Totals::lines, amount,
        "cac:LegalMonetaryTotal/cbc:LineExtensionAmount", "ram:LineTotalAmount", BASIC_WL},
    {"BT-107", "Sumofallowancesondocumentlevel", "Summe der Rabatte", &Totals::allowances, amount,
        "cac:LegalMonetaryTotal/cbc:AllowanceTotalAmount", "ram:AllowanceTotalAmount", BASIC_WL},
    {"BT-108", "Sumofchargesondocumentlevel", "Summe der Zuschläge", &Totals::charges, amount,
        "cac:LegalMonetaryTotal/cbc:ChargeTotalAmount", "ram:ChargeTotalAmount", BASIC_WL},
    {"BT-109", "InvoicetotalamountwithoutVAT", "Nettobetrag", &Totals::net, amount,
        "cac:LegalMonetaryTotal/cbc:TaxExclusiveAmount", "ram:TaxBasisTotalAmount", MINIMUM},
    {"BT-110", "InvoicetotalVATamount", "Umsatzsteuer", &Totals::vat, amount,
        "cac:TaxTotal/cbc:TaxAmount", "ram:TaxTotalAmount", MINIMUM},
    {"BT-111", "InvoicetotalVATamountinaccountingcurrency", "Umsatzsteuer in Buchungswährung",
        &Totals::vat_in_accounting_currency, amount, "cac:TaxTotal[2]/cbc:TaxAmount", "ram:TaxTotalAmount[2]",
        BASIC_WL},
    {"BT-112", "InvoicetotalamountwithVAT", "Bruttobetrag", &Totals::gross, amount,
        "cac:LegalMonetaryTotal/cbc:TaxInclusiveAmount", "ram:GrandTotalAmount", MINIMUM},
    {"BT-113", "Paidamount", "Bereits gezahlt", &Totals::paid, amount,
        "cac:LegalMonetaryTotal/cbc:PrepaidAmount", "ram:TotalPrepaidAmount", BASIC_WL},
    {"BT-114", "Roundingamount", "Rundungsbetrag", &Totals::rounding, amount,
        "cac:LegalMonetaryTotal/cbc:PayableRoundingAmount", "ram:RoundingAmount", EN16931},
    {"BT-115", "Amountdueforpayment", "Zahlbetrag", &Totals::due, amount,
        "cac:LegalMonetaryTotal/cbc:PayableAmount", "ram:DuePayableAmount", MINIMUM},
};

// BT-26 is the one date in these tables whose CII element has the prefix qdt instead of udt. The
// lookup by path does not notice, since element_names removes prefixes, but the full path in the
// list keeps it.
constexpr Term<PrecedingInvoice> PRECEDING_INVOICE[] = {
    {"BT-25", "PrecedingInvoicereference", "Nummer der vorausgegangenen Rechnung", &PrecedingInvoice::number, text,
        "cac:InvoiceDocumentReference/cbc:ID", "ram:IssuerAssignedID", BASIC_WL},
    {"BT-26", "PrecedingInvoiceissuedate", "Datum der vorausgegangenen Rechnung", &PrecedingInvoice::issue_date,
        date, "cac:InvoiceDocumentReference/cbc:IssueDate",
        "ram:FormattedIssueDateTime/qdt:DateTimeString", BASIC_WL},
};

// The last three rows describe one element: BT-125 is its content, while the type and the file
// name are attributes of it, marked by @. That sign stays in the path when names are compared, so
// content and attributes are found separately.
constexpr Term<SupportingDocument> DOCUMENT[] = {
    {"BT-122", "Supportingdocumentreference", "Bezeichnung des Anhangs", &SupportingDocument::reference, text,
        "cbc:ID", "ram:IssuerAssignedID", EN16931},
    {"BT-123", "Supportingdocumentdescription", "Beschreibung des Anhangs", &SupportingDocument::description, text,
        "cbc:DocumentDescription", "ram:Name", EN16931},
    {"BT-124", "Externaldocumentlocation", "Adresse des Anhangs im Netz", &SupportingDocument::location, text,
        "cac:Attachment/cac:ExternalReference/cbc:URI", "ram:URIID", EN16931},
    {"BT-125", "Attacheddocument", "Eingebetteter Anhang", &SupportingDocument::content, text,
        "cac:Attachment/cbc:EmbeddedDocumentBinaryObject", "ram:AttachmentBinaryObject", EN16931},
    {"BT-125-1", "mimeCode", "Dateityp des Anhangs", &SupportingDocument::mime_code, text,
        "cac:Attachment/cbc:EmbeddedDocumentBinaryObject/@mimeCode", "ram:AttachmentBinaryObject/@mimeCode", EN16931},
    {"BT-125-2", "filename", "Dateiname des Anhangs", &SupportingDocument::filename, text,
        "cac:Attachment/cbc:EmbeddedDocumentBinaryObject/@filename", "ram:AttachmentBinaryObject/@filename", EN16931},
};

// Allowances and charges share one structure and the same places within their element. What tells
// them apart is the condition on the charge indicator, which stands in the group and not in the
// rows. A place that is changed here needs the same change in CHARGE.
constexpr Term<AllowanceCharge> ALLOWANCE[] = {
    {"BT-92", "Documentlevelallowanceamount", "Rabatt", &AllowanceCharge::amount, amount,
        "cbc:Amount", "ram:ActualAmount", BASIC_WL},
    {"BT-93", "Documentlevelallowancebaseamount", "Grundbetrag des Rabatts", &AllowanceCharge::base_amount, amount,
        "cbc:BaseAmount", "ram:BasisAmount", BASIC_WL},
    {"BT-94", "Documentlevelallowancepercentage", "Rabatt in Prozent", &AllowanceCharge::percentage, Kind::number,
        "cbc:MultiplierFactorNumeric", "ram:CalculationPercent", BASIC_WL},
    {"BT-95", "DocumentlevelallowanceVATcategorycode", "Steuerkategorie des Rabatts",
        &AllowanceCharge::vat_category, text, "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:ID",
        "ram:CategoryTradeTax[ram:TypeCode='VAT']/ram:CategoryCode", BASIC_WL},
    {"BT-96", "DocumentlevelallowanceVATrate", "Steuersatz des Rabatts", &AllowanceCharge::vat_rate, Kind::number,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:Percent",
        "ram:CategoryTradeTax[ram:TypeCode='VAT']/ram:RateApplicablePercent", BASIC_WL},
    {"BT-97", "Documentlevelallowancereason", "Grund des Rabatts", &AllowanceCharge::reason, text,
        "cbc:AllowanceChargeReason", "ram:Reason", BASIC_WL},
    {"BT-98", "Documentlevelallowancereasoncode", "Code für den Grund des Rabatts", &AllowanceCharge::reason_code,
        text, "cbc:AllowanceChargeReasonCode", "ram:ReasonCode", BASIC_WL},
};

// The counterpart of ALLOWANCE row by row, with numbers seven higher: BT-92 answers to BT-99,
// BT-98 to BT-105. Since the indicator is a condition and allowances are added first, find_term_at
// gives the number of the allowance for either path.
constexpr Term<AllowanceCharge> CHARGE[] = {
    {"BT-99", "Documentlevelchargeamount", "Zuschlag", &AllowanceCharge::amount, amount,
        "cbc:Amount", "ram:ActualAmount", BASIC_WL},
    {"BT-100", "Documentlevelchargebaseamount", "Grundbetrag des Zuschlags", &AllowanceCharge::base_amount, amount,
        "cbc:BaseAmount", "ram:BasisAmount", BASIC_WL},
    {"BT-101", "Documentlevelchargepercentage", "Zuschlag in Prozent", &AllowanceCharge::percentage, Kind::number,
        "cbc:MultiplierFactorNumeric", "ram:CalculationPercent", BASIC_WL},
    {"BT-102", "DocumentlevelchargeVATcategorycode", "Steuerkategorie des Zuschlags",
        &AllowanceCharge::vat_category, text, "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:ID",
        "ram:CategoryTradeTax[ram:TypeCode='VAT']/ram:CategoryCode", BASIC_WL},
    {"BT-103", "DocumentlevelchargeVATrate", "Steuersatz des Zuschlags", &AllowanceCharge::vat_rate, Kind::number,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:Percent",
        "ram:CategoryTradeTax[ram:TypeCode='VAT']/ram:RateApplicablePercent", BASIC_WL},
    {"BT-104", "Documentlevelchargereason", "Grund des Zuschlags", &AllowanceCharge::reason, text,
        "cbc:AllowanceChargeReason", "ram:Reason", BASIC_WL},
    {"BT-105", "Documentlevelchargereasoncode", "Code für den Grund des Zuschlags", &AllowanceCharge::reason_code,
        text, "cbc:AllowanceChargeReasonCode", "ram:ReasonCode", BASIC_WL},
};

// In UBL the category, the rate and the exemption lie one level below the amounts, in
// cac:TaxCategory; in CII all six are neighbours. The two sums are of the kind amount, the rate is
// a plain number.
constexpr Term<VatRow> VAT_ROW[] = {
    {"BT-116", "VATcategorytaxableamount", "Nettobetrag des Steuersatzes", &VatRow::taxable_amount, amount,
        "cbc:TaxableAmount", "ram:BasisAmount", BASIC_WL},
    {"BT-117", "VATcategorytaxamount", "Steuerbetrag des Steuersatzes", &VatRow::tax_amount, amount,
        "cbc:TaxAmount", "ram:CalculatedAmount", BASIC_WL},
    {"BT-118", "VATcategorycode", "Steuerkategorie", &VatRow::category, text,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:ID", "ram:CategoryCode", BASIC_WL},
    {"BT-119", "VATcategoryrate", "Steuersatz", &VatRow::rate, Kind::number,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:Percent", "ram:RateApplicablePercent", BASIC_WL},
    {"BT-120", "VATexemptionreasontext", "Grund der Steuerbefreiung", &VatRow::exemption_reason, text,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:TaxExemptionReason", "ram:ExemptionReason", BASIC_WL},
    {"BT-121", "VATexemptionreasoncode", "Code der Steuerbefreiung", &VatRow::exemption_code, text,
        "cac:TaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:TaxExemptionReasonCode", "ram:ExemptionReasonCode",
        BASIC_WL},
};

// Of these rows only the net amount (BT-131) is of the kind amount; prices, quantities and the
// rate are plain numbers. The units BT-130 and BT-150 are attributes of their quantities and have
// no element of their own. The exemption code and reason have no number and no place, so no search
// finds them. The key of BT-130 is also written out in record_schema.cpp, where its type is
// relaxed, so the two must be renamed together.
constexpr Term<Line> LINE[] = {
    {"BT-126", "Invoicelineidentifier", "Positionsnummer", &Line::id, text,
        "cbc:ID", "ram:AssociatedDocumentLineDocument/ram:LineID", BASIC},
    {"BT-127", "Invoicelinenote", "Bemerkung zur Position", &Line::note, text,
        "cbc:Note", "ram:AssociatedDocumentLineDocument/ram:IncludedNote/ram:Content", BASIC},
    {"BT-128", "Invoicelineobjectidentifier", "Objektkennung der Position", &Line::object_identifier, text,
        "cac:DocumentReference[cbc:DocumentTypeCode='130']/cbc:ID",
        "ram:SpecifiedLineTradeSettlement/ram:AdditionalReferencedDocument[ram:TypeCode='130']/ram:IssuerAssignedID",
        EN16931},
    {"BT-129", "Invoicedquantity", "Menge", &Line::quantity, Kind::number,
        "cbc:InvoicedQuantity", "ram:SpecifiedLineTradeDelivery/ram:BilledQuantity", BASIC},
    {"BT-130", "Invoicedquantityunitofmeasurecode", "Einheit", &Line::unit_code, text,
        "cbc:InvoicedQuantity/@unitCode", "ram:SpecifiedLineTradeDelivery/ram:BilledQuantity/@unitCode", BASIC},
    {"BT-131", "Invoicelinenetamount", "Nettobetrag der Position", &Line::net_amount, amount,
        "cbc:LineExtensionAmount",
        "ram:SpecifiedLineTradeSettlement/ram:SpecifiedTradeSettlementLineMonetarySummation/ram:LineTotalAmount",
        BASIC},
    {"BT-132", "Referencedpurchaseorderlinereference", "Bestellposition", &Line::order_line, text,
        "cac:OrderLineReference/cbc:LineID",
        "ram:SpecifiedLineTradeAgreement/ram:BuyerOrderReferencedDocument/ram:LineID", EN16931},
    {"BT-133", "InvoicelineBuyeraccountingreference", "Buchungsreferenz der Position", &Line::accounting_reference,
        text, "cbc:AccountingCost",
        "ram:SpecifiedLineTradeSettlement/ram:ReceivableSpecifiedTradeAccountingAccount/ram:ID", EN16931},
    {"BT-134", "Invoicelineperiodstartdate", "Beginn des Zeitraums der Position", &Line::period_start, date,
        "cac:InvoicePeriod/cbc:StartDate",
        "ram:SpecifiedLineTradeSettlement/ram:BillingSpecifiedPeriod/ram:StartDateTime/udt:DateTimeString", BASIC},
    {"BT-135", "Invoicelineperiodenddate", "Ende des Zeitraums der Position", &Line::period_end, date,
        "cac:InvoicePeriod/cbc:EndDate",
        "ram:SpecifiedLineTradeSettlement/ram:BillingSpecifiedPeriod/ram:EndDateTime/udt:DateTimeString", BASIC},
    {"BT-146", "Itemnetprice", "Preis pro Einheit", &Line::net_price, Kind::number,
        "cac:Price/cbc:PriceAmount",
        "ram:SpecifiedLineTradeAgreement/ram:NetPriceProductTradePrice/ram:ChargeAmount", BASIC},
    {"BT-147", "Itempricediscount", "Preisnachlass", &Line::price_discount, Kind::number,
        "cac:Price/cac:AllowanceCharge[cbc:ChargeIndicator='false']/cbc:Amount",
        "ram:SpecifiedLineTradeAgreement/ram:GrossPriceProductTradePrice"
        "/ram:AppliedTradeAllowanceCharge[ram:ChargeIndicator/udt:Indicator='false']/ram:ActualAmount", BASIC},
    {"BT-148", "Itemgrossprice", "Preis vor Nachlass", &Line::gross_price, Kind::number,
        "cac:Price/cac:AllowanceCharge[cbc:ChargeIndicator='false']/cbc:BaseAmount",
        "ram:SpecifiedLineTradeAgreement/ram:GrossPriceProductTradePrice/ram:ChargeAmount", BASIC},
    {"BT-149", "Itempricebasequantity", "Menge zum Preis", &Line::price_base_quantity, Kind::number,
        "cac:Price/cbc:BaseQuantity",
        "ram:SpecifiedLineTradeAgreement/ram:NetPriceProductTradePrice/ram:BasisQuantity", BASIC},
    {"BT-150", "Itempricebasequantityunitofmeasurecode", "Einheit der Menge zum Preis", &Line::price_base_unit,
        text, "cac:Price/cbc:BaseQuantity/@unitCode",
        "ram:SpecifiedLineTradeAgreement/ram:NetPriceProductTradePrice/ram:BasisQuantity/@unitCode", BASIC},
    {"BT-151", "InvoiceditemVATcategorycode", "Steuerkategorie der Position", &Line::vat_category, text,
        "cac:Item/cac:ClassifiedTaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:ID",
        "ram:SpecifiedLineTradeSettlement/ram:ApplicableTradeTax[ram:TypeCode='VAT']/ram:CategoryCode", BASIC},
    {"BT-152", "InvoiceditemVATrate", "Steuersatz der Position", &Line::vat_rate, Kind::number,
        "cac:Item/cac:ClassifiedTaxCategory[cac:TaxScheme/cbc:ID='VAT']/cbc:Percent",
        "ram:SpecifiedLineTradeSettlement/ram:ApplicableTradeTax[ram:TypeCode='VAT']/ram:RateApplicablePercent",
        BASIC},
    {"", "InvoiceditemVATexemptionreasoncode", "Code der Steuerbefreiung der Position", &Line::exemption_code, text,
        nullptr, nullptr, EN16931},
    {"", "InvoiceditemVATexemptionreasontext", "Grund der Steuerbefreiung der Position", &Line::exemption_reason,
        text, nullptr, nullptr, EN16931},
    {"BT-153", "Itemname", "Artikelbezeichnung", &Line::name, text,
        "cac:Item/cbc:Name", "ram:SpecifiedTradeProduct/ram:Name", BASIC},
    {"BT-154", "Itemdescription", "Artikelbeschreibung", &Line::description, text,
        "cac:Item/cbc:Description", "ram:SpecifiedTradeProduct/ram:Description", EN16931},
    {"BT-155", "ItemSellersidentifier", "Artikelnummer", &Line::seller_item_id, text,
        "cac:Item/cac:SellersItemIdentification/cbc:ID", "ram:SpecifiedTradeProduct/ram:SellerAssignedID", EN16931},
    {"BT-156", "ItemBuyersidentifier", "Artikelnummer des Käufers", &Line::buyer_item_id, text,
        "cac:Item/cac:BuyersItemIdentification/cbc:ID", "ram:SpecifiedTradeProduct/ram:BuyerAssignedID", EN16931},
    {"BT-157", "Itemstandardidentifier", "GTIN", &Line::standard_item_id, text,
        "cac:Item/cac:StandardItemIdentification/cbc:ID[@schemeID='0160']",
        "ram:SpecifiedTradeProduct/ram:GlobalID[@schemeID='0160']", BASIC},
    {"BT-159", "Itemcountryoforigin", "Ursprungsland", &Line::origin_country, text,
        "cac:Item/cac:OriginCountry/cbc:IdentificationCode",
        "ram:SpecifiedTradeProduct/ram:OriginTradeCountry/ram:ID", EN16931},
};

// Five rows where the document level has seven: there is no VAT category and no rate. The profiles
// differ as well. The amount and the reasons begin at BASIC, the base amount and the percentage at
// EN16931, while at document level all seven begin at BASIC_WL.
constexpr Term<AllowanceCharge> LINE_ALLOWANCE[] = {
    {"BT-136", "Invoicelineallowanceamount", "Rabatt der Position", &AllowanceCharge::amount, amount,
        "cbc:Amount", "ram:ActualAmount", BASIC},
    {"BT-137", "Invoicelineallowancebaseamount", "Grundbetrag des Rabatts der Position",
        &AllowanceCharge::base_amount, amount, "cbc:BaseAmount", "ram:BasisAmount", EN16931},
    {"BT-138", "Invoicelineallowancepercentage", "Rabatt der Position in Prozent", &AllowanceCharge::percentage,
        Kind::number, "cbc:MultiplierFactorNumeric", "ram:CalculationPercent", EN16931},
    {"BT-139", "Invoicelineallowancereason", "Grund des Rabatts der Position", &AllowanceCharge::reason, text,
        "cbc:AllowanceChargeReason", "ram:Reason", BASIC},
    {"BT-140", "Invoicelineallowancereasoncode", "Code für den Grund des Rabatts der Position",
        &AllowanceCharge::reason_code, text, "cbc:AllowanceChargeReasonCode", "ram:ReasonCode", BASIC},
};

// The same places as in LINE_ALLOWANCE, with numbers five higher: BT-136 answers to BT-141, BT-140
// to BT-145. The group's condition on the charge indicator tells the two apart, as it does at
// document level.
constexpr Term<AllowanceCharge> LINE_CHARGE[] = {
    {"BT-141", "Invoicelinechargeamount", "Zuschlag der Position", &AllowanceCharge::amount, amount,
        "cbc:Amount", "ram:ActualAmount", BASIC},
    {"BT-142", "Invoicelinechargebaseamount", "Grundbetrag des Zuschlags der Position",
        &AllowanceCharge::base_amount, amount, "cbc:BaseAmount", "ram:BasisAmount", EN16931},
    {"BT-143", "Invoicelinechargepercentage", "Zuschlag der Position in Prozent", &AllowanceCharge::percentage,
        Kind::number, "cbc:MultiplierFactorNumeric", "ram:CalculationPercent", EN16931},
    {"BT-144", "Invoicelinechargereason", "Grund des Zuschlags der Position", &AllowanceCharge::reason, text,
        "cbc:AllowanceChargeReason", "ram:Reason", BASIC},
    {"BT-145", "Invoicelinechargereasoncode", "Code für den Grund des Zuschlags der Position",
        &AllowanceCharge::reason_code, text, "cbc:AllowanceChargeReasonCode", "ram:ReasonCode", BASIC},
};

// Three terms from one element: the code is its content, the system and its edition are
// attributes. The last two keys say little by themselves and become clear with the prefix that add
// puts in front: lines[].classifications[].schemeID.
constexpr Term<Classification> CLASSIFICATION[] = {
    {"BT-158", "Itemclassificationidentifier", "Warengruppe", &Classification::code, text,
        "cbc:ItemClassificationCode", "ram:ClassCode", EN16931},
    {"BT-158-1", "schemeID", "System der Warengruppe", &Classification::scheme, text,
        "cbc:ItemClassificationCode/@listID", "ram:ClassCode/@listID", EN16931},
    {"BT-158-2", "schemeVersionID", "Ausgabe des Systems der Warengruppe", &Classification::scheme_version, text,
        "cbc:ItemClassificationCode/@listVersionID", "ram:ClassCode/@listVersionID", EN16931},
};

// CII has the name of an attribute in ram:Description. The description of the item itself (BT-154)
// ends in the same element name, but one level higher, so their full paths differ.
constexpr Term<ItemAttribute> ATTRIBUTE[] = {
    {"BT-160", "Itemattributename", "Name der Eigenschaft", &ItemAttribute::name, text,
        "cbc:Name", "ram:Description", EN16931},
    {"BT-161", "Itemattributevalue", "Wert der Eigenschaft", &ItemAttribute::value, text,
        "cbc:Value", "ram:Value", EN16931},
};
// clang-format on

// "/Invoice/ID": the names alone, without what tells elements of one name apart.
std::string element_names(std::string_view path)
{
    std::string names;
    // Above zero while the loop is inside brackets. Of "ram:ID[@schemeID='VA']" only "ram:ID"
    // counts. Braces are treated alike, so that a namespace written out, as in "{urn:x}Invoice",
    // disappears too.
    int brackets = 0;
    // The path gets exactly one leading slash, whether it came with one or not. The paths of the
    // tables have none and those that are searched for usually do, and both must come out in the
    // same form.
    for (const char letter : "/" + std::string(path.substr(path.starts_with('/') ? 1 : 0))) {
        // The count goes up before the letter is looked at and down after it, so neither the
        // opening nor the closing bracket gets into the names.
        brackets += letter == '[' || letter == '{';
        // For "cac:Party" the names have grown to "/cac" when the colon comes; they are cut back
        // to "/", and "Party" follows. A colon within brackets has no such effect.
        if (brackets == 0 && letter == ':') // ends a prefix
            names.erase(names.rfind('/') + 1);
        else if (brackets == 0)
            names += letter;
        brackets -= letter == ']' || letter == '}';
    }
    return names;
}

}

// These terms belong to the invoice itself, so the group has no key, number or place. Their keys
// bring their own first part instead, such as "invoice." or "period.", and add uses them as they
// are. Being constinit, this group and those below are ready before any code runs, so other static
// data may be built from them.
constinit const TermGroup<EInvoice> INVOICE_TERMS{"", "", "", "", INVOICE};
// The values in front of the rows are the key in the record, the number of the group, the UBL
// place and the CII place. BT-27 thus becomes supplier.Sellername, and its UBL path is
// cac:AccountingSupplierParty/cac:Party/cac:PartyLegalEntity/cbc:RegistrationName.
constinit const TermGroup<Seller> SELLER_TERMS{
    "supplier", "BG-4", "cac:AccountingSupplierParty/cac:Party", "agreement/ram:SellerTradeParty", SELLER};
// BT-44 has the same row places as BT-27; only the party element given here makes them different
// paths.
constinit const TermGroup<Buyer> BUYER_TERMS{
    "customer", "BG-7", "cac:AccountingCustomerParty/cac:Party", "agreement/ram:BuyerTradeParty", BUYER};
// In CII the payee lies in the settlement, unlike the seller, the buyer and the tax
// representative, which lie in the agreement.
constinit const TermGroup<Payee> PAYEE_TERMS{
    "payee", "BG-10", "cac:PayeeParty", "settlement/ram:PayeeTradeParty", PAYEE};
// The key is that of the seller on purpose of the record's layout: the representative has a
// structure and a group number of its own, but its values are stored among the seller's.
constinit const TermGroup<TaxRepresentative> TAX_REPRESENTATIVE_TERMS{"supplier", "BG-11",
    "cac:TaxRepresentativeParty", "agreement/ram:SellerTaxRepresentativeTradeParty", TAX_REPRESENTATIVE};
// The word delivery stands here for two things: first for the key in the record, last for the
// short name of an area, which full_path replaces. Renaming one does not require renaming the
// other.
constinit const TermGroup<Delivery> DELIVERY_TERMS{"delivery", "BG-13", "cac:Delivery", "delivery", DELIVERY};
// The places given here do not hold for rows with a leading slash. BT-84 lies within them and ends
// up in cac:PaymentMeans/cac:PayeeFinancialAccount/cbc:ID, while BT-83 leaves the CII place and
// ends up directly in the settlement.
constinit const TermGroup<Payment> PAYMENT_TERMS{
    "payment", "BG-16", "cac:PaymentMeans", "settlement/ram:SpecifiedTradeSettlementPaymentMeans", PAYMENT};
// With the empty UBL place, joined takes the path of a row as it is and puts no slash in front.
constinit const TermGroup<Totals> TOTALS_TERMS{
    "totals", "BG-22", "", "settlement/ram:SpecifiedTradeSettlementHeaderMonetarySummation", TOTALS};
// The key has no "[]" although there may be several of these. The brackets are added by add for
// groups that all_terms passes as repeating.
constinit const TermGroup<PrecedingInvoice> PRECEDING_INVOICE_TERMS{"precedingInvoices", "BG-3",
    "cac:BillingReference", "settlement/ram:InvoiceReferencedDocument", PRECEDING_INVOICE};
// CII uses one element for several kinds of document. The type code 916 separates these from BT-17
// with 50 and BT-18 with 130. The UBL place has no such condition; there BT-18 carries its own in
// its row.
constinit const TermGroup<SupportingDocument> DOCUMENT_TERMS{"supportingDocuments", "BG-24",
    "cac:AdditionalDocumentReference", "agreement/ram:AdditionalReferencedDocument[ram:TypeCode='916']",
    DOCUMENT};
// The indicator is the text of the element itself in UBL, but in CII it is wrapped in
// udt:Indicator, so the two conditions are not written alike.
constinit const TermGroup<AllowanceCharge> ALLOWANCE_TERMS{"allowances", "BG-20",
    "cac:AllowanceCharge[cbc:ChargeIndicator='false']",
    "settlement/ram:SpecifiedTradeAllowanceCharge[ram:ChargeIndicator/udt:Indicator='false']", ALLOWANCE};
constinit const TermGroup<AllowanceCharge> CHARGE_TERMS{"charges", "BG-21",
    "cac:AllowanceCharge[cbc:ChargeIndicator='true']",
    "settlement/ram:SpecifiedTradeAllowanceCharge[ram:ChargeIndicator/udt:Indicator='true']", CHARGE};
// The CII element ram:ApplicableTradeTax also holds BT-7 and BT-8. Those stand once for the whole
// invoice in the table INVOICE, while the rows of this group repeat with each tax rate.
constinit const TermGroup<VatRow> VAT_ROW_TERMS{"taxBreakdown", "BG-23", "cac:TaxTotal/cac:TaxSubtotal",
    "settlement/ram:ApplicableTradeTax[ram:TypeCode='VAT']", VAT_ROW};
// The key and both places serve twice: for the rows of LINE and, by way of add, as the front part
// of the four groups below. A change here changes their keys and paths as well.
constinit const TermGroup<Line> LINE_TERMS{
    "lines", "BG-25", "cac:InvoiceLine", "transaction/ram:IncludedSupplyChainTradeLineItem", LINE};
// The places from here on start within a line and are incomplete by themselves; all_terms has to
// pass LINE_TERMS along with these groups. The key is the same as at document level, and the
// line's key in front keeps the two apart: allowances[] and lines[].allowances[].
constinit const TermGroup<AllowanceCharge> LINE_ALLOWANCE_TERMS{"allowances", "BG-27",
    "cac:AllowanceCharge[cbc:ChargeIndicator='false']",
    "ram:SpecifiedLineTradeSettlement"
    "/ram:SpecifiedTradeAllowanceCharge[ram:ChargeIndicator/udt:Indicator='false']",
    LINE_ALLOWANCE};
constinit const TermGroup<AllowanceCharge> LINE_CHARGE_TERMS{"charges", "BG-28",
    "cac:AllowanceCharge[cbc:ChargeIndicator='true']",
    "ram:SpecifiedLineTradeSettlement"
    "/ram:SpecifiedTradeAllowanceCharge[ram:ChargeIndicator/udt:Indicator='true']",
    LINE_CHARGE};
// In UBL the rows name one element below the group's place, cbc:ItemClassificationCode, whose
// content and attributes are the three terms. BT-158 thus comes out at
// cac:InvoiceLine/cac:Item/cac:CommodityClassification/cbc:ItemClassificationCode.
constinit const TermGroup<Classification> CLASSIFICATION_TERMS{"classifications", "BG-31",
    "cac:Item/cac:CommodityClassification", "ram:SpecifiedTradeProduct/ram:DesignatedProductClassification",
    CLASSIFICATION};
// In the record the key is properties, although the structure is called ItemAttribute. BT-160
// becomes lines[].properties[].Itemattributename.
constinit const TermGroup<ItemAttribute> ATTRIBUTE_TERMS{"properties", "BG-32",
    "cac:Item/cac:AdditionalItemProperty", "ram:SpecifiedTradeProduct/ram:ApplicableProductCharacteristic",
    ATTRIBUTE};

// Replaces a short area name at the front by its elements: "document/ram:ID" becomes
// "rsm:ExchangedDocument/ram:ID". UBL paths pass through here as well and come out unchanged,
// since their first step has a prefix and no area name does.
std::string full_path(std::string_view path)
{
    const auto slash = path.find('/');
    // Without a slash this is the whole path. The whole step is compared, so a name that merely
    // begins like an area does not match.
    const auto first = path.substr(0, slash);
    // An area name without anything behind it gives the area's path alone. This needs its own
    // case, because substr throws when it is to start at npos.
    for (const auto& area : AREAS)
        if (first == area.name)
            return std::string(area.path)
                + std::string(slash == std::string_view::npos ? std::string_view() : path.substr(slash));
    // An unknown first step is no error; the path is taken as already complete.
    return std::string(path);
}

namespace {

// Tells add whether a group is a list in the record, which shows as "[]" behind its key.
enum class Repeats { no, yes };

// Puts the place of a row behind that of its group. "cbc:ID" in "cac:PayeeParty" gives
// "cac:PayeeParty/cbc:ID"; "/cbc:AccountingCost" gives "cbc:AccountingCost" whatever the group; no
// place gives an empty text.
std::string joined(std::string_view group, const char* place)
{
    // The syntax has no place for this term, as UBL has none for BT-21. The result must be empty
    // and not the path of the group, or find_term_at would take the group's element for the term.
    if (!place)
        return {};
    const std::string_view path = place;
    // The slash is removed before the area name is replaced, since full_path expects that name at
    // the very front. For a row within a line, a leading slash would leave the line as well.
    if (path.starts_with('/'))
        return full_path(path.substr(1));
    // The terms of the invoice have an empty group. A slash in front of their paths would give
    // full_path an empty first step, and "document/ram:ID" would keep its short name.
    return full_path(group.empty() ? std::string(path) : std::string(group) + "/" + std::string(path));
}

// Appends the rows of a group to the list with complete keys and paths. If a line is given, the
// group lies within it and gets its key and place in front. BT-136 becomes
// lines[].allowances[].Invoicelineallowanceamount, at
// cac:InvoiceLine/cac:AllowanceCharge[cbc:ChargeIndicator='false']/cbc:Amount.
template <class Group>
void add(std::vector<TermInfo>& terms, const TermGroup<Group>& group, Repeats repeats = Repeats::no,
    const TermGroup<Line>* line = nullptr)
{
    auto prefix = std::string(group.key);
    // These brackets belong to the group itself and must be there before the key of the line comes
    // in front. The line has its own in the step below, since a group within a line is in a list
    // in any case.
    if (repeats == Repeats::yes)
        prefix += "[]";
    if (line)
        prefix = std::string(line->key) + "[]." + prefix;
    // Gives the place of the group in one syntax, with that of the line in front if there is one.
    // This happens before joined runs, so that the area name "transaction", with which the CII
    // place of a line begins, is at the front when full_path looks for it.
    const auto within = [&](Syntax syntax) {
        const std::string own = group.place(syntax);
        return line ? std::string(line->place(syntax)) + "/" + own : own;
    };
    // The fields are filled by position: number, number of the group, key, label, UBL path, CII
    // path, kind and lowest profile. Number, label and paths are partly text of the same type, so
    // a swap would not be noticed by the compiler. An empty prefix adds no dot, which would
    // otherwise begin the keys of the invoice's own terms.
    for (const auto& term : group.terms)
        terms.push_back({term.number, group.number, prefix.empty() ? term.key : prefix + "." + term.key,
            term.name, joined(within(Syntax::UBL), term.ubl), joined(within(Syntax::CII), term.cii),
            term.kind, term.lowest});
}

}

// The list of all terms, made at the first call and not changed afterwards. The pointers that
// find_term and find_term_at hand out lead into it and rely on that.
const std::vector<TermInfo>& all_terms()
{
    static const auto TERMS = [] {
        std::vector<TermInfo> terms;
        // The order decides which term answers for a path that several share once conditions are
        // dropped. BT-18 and BT-122 both come down to "/AdditionalDocumentReference/ID" in UBL;
        // BT-18 answers because the invoice's own terms come before the supporting documents.
        add(terms, INVOICE_TERMS);
        add(terms, SELLER_TERMS);
        add(terms, TAX_REPRESENTATIVE_TERMS);
        add(terms, BUYER_TERMS);
        add(terms, PAYEE_TERMS);
        add(terms, DELIVERY_TERMS);
        add(terms, PAYMENT_TERMS);
        add(terms, TOTALS_TERMS);
        // From here on the groups are lists in the record, and their keys get "[]":
        // precedingInvoices[].PrecedingInvoicereference.
        add(terms, PRECEDING_INVOICE_TERMS, Repeats::yes);
        add(terms, DOCUMENT_TERMS, Repeats::yes);
        add(terms, ALLOWANCE_TERMS, Repeats::yes);
        add(terms, CHARGE_TERMS, Repeats::yes);
        add(terms, VAT_ROW_TERMS, Repeats::yes);
        add(terms, LINE_TERMS, Repeats::yes);
        // Without the last argument these groups would get the keys and UBL paths of their
        // namesakes at document level, or paths that begin in the middle of a line.
        add(terms, LINE_ALLOWANCE_TERMS, Repeats::yes, &LINE_TERMS);
        add(terms, LINE_CHARGE_TERMS, Repeats::yes, &LINE_TERMS);
        add(terms, CLASSIFICATION_TERMS, Repeats::yes, &LINE_TERMS);
        add(terms, ATTRIBUTE_TERMS, Repeats::yes, &LINE_TERMS);
        return terms;
    }();
    return TERMS;
}

// Goes through the list from the front and gives null for an unknown number. Numbers of groups,
// such as "BG-4", are unknown too, as only the numbers of the terms are compared.
const TermInfo* find_term(std::string_view number)
{
    const auto found = std::ranges::find(all_terms(), number, &TermInfo::number);
    // Some entries have no number. Without the test for an empty one, an empty search would find
    // the first of them, the buyer's tax number.
    return number.empty() || found == all_terms().end() ? nullptr : &*found;
}

// Finds the term at a path that starts at the root element.
// "/rsm:CrossIndustryInvoice/rsm:ExchangedDocument/ram:ID[1]" comes down to
// "/ExchangedDocument/ID" and gives BT-1. The names must agree completely: the path of an element
// above or below that of a term gives null.
const TermInfo* find_term_at(std::string_view xpath)
{
    // Made once, from both syntaxes together. They can share one map because their names hardly
    // meet, and the caller need not say which syntax a path is from.
    static const auto places = [] {
        // emplace leaves an entry that is already there, so the earlier term of all_terms keeps a
        // shared path. Terms without a place are left out, or they would all meet under "/".
        std::unordered_map<std::string, const TermInfo*> places;
        for (const auto& term : all_terms())
            for (const auto& path : {term.ubl, term.cii})
                if (!path.empty())
                    places.emplace(element_names(path), &term);
        return places;
    }();
    const auto names = element_names(xpath);
    // The search starts behind the leading slash and so finds the end of the root's name. The root
    // is cut off because the tables do not have it. If there is no second slash, the path means
    // the root alone, and no term belongs to it.
    const auto below_root = names.find('/', 1);
    const auto place = below_root == std::string::npos ? places.end() : places.find(names.substr(below_root));
    return place == places.end() ? nullptr : place->second;
}

// The label for a number, or the number itself if no term has it: "BT-1" gives "Rechnungsnummer",
// while "BG-4" stays "BG-4". The result is thus empty only for an empty number.
std::string term_name(std::string_view number)
{
    const auto* term = find_term(number);
    return term ? term->name : std::string(number);
}

}
