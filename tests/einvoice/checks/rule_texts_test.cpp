/*
 * Checks how explain rewrites a finding in place: the official English or technical message
 * becomes a German sentence, the original moves to the official field, and the business term is
 * filled in where one can be found. The rule's ID, the message and the place in the document all
 * serve as sources.
 */
#include "einvoice/checks/rule_texts.h"

#include <gtest/gtest.h>

namespace orvedo::einvoice {
namespace {

TEST(RuleTexts, SayInGermanWhatARuleMeans)
{
    // A rule ID in brackets within the message counts as well: FX-SCH-A-000122 is explained as
    // BR-CO-15. Where a sentence names several terms, one is kept, such as BT-31 for BR-IC-02.
    // Schema errors have no rule of this kind; their element is named without its prefix in
    // braces.
    const struct {
        const char* rule;
        const char* official;
        const char* message;
        const char* term;
    } cases[] = {
        {"BR-02", "[BR-02]-An Invoice shall have an Invoice number (BT-1).", "Rechnungsnummer (BT-1) fehlt.",
            "BT-1"},
        {"FX-SCH-A-000122", "[BR-CO-15]-Invoice total amount with VAT (BT-112) = …",
            "Der Rechnungsbetrag mit Umsatzsteuer (BT-112) muss der Summe aus Nettobetrag (BT-109) und "
            "Umsatzsteuer (BT-110) entsprechen.",
            "BT-112"},
        {"BR-IC-02", "An Invoice that contains …",
            "Steuerkategorie „Innergemeinschaftliche Lieferung“: Die USt-IdNr. des Verkäufers (BT-31) oder "
            "des Käufers (BT-48) fehlt.",
            "BT-31"},
        {"BR-DEC-23", "The allowed maximum number of decimals for the Invoice line net amount (BT-131) is 2.",
            "Nettobetrag der Position (BT-131): Höchstens zwei Nachkommastellen sind erlaubt.", "BT-131"},
        {"CII-SR-465", "[CII-SR-465] - Only one BT-41 element is allowed on an invoice.",
            "Ansprechpartner des Verkäufers (BT-41) darf nur einmal angegeben sein.", "BT-41"},
        {"UBL-CR-646", "A UBL invoice should not include the InvoiceLine SubInvoiceLine",
            "„InvoiceLine SubInvoiceLine“ gehört nicht in eine E-Rechnung.", ""},
        {"", "Element 'ram:SellerTradeParty' must occur exactly 1 times.",
            "„ram:SellerTradeParty“ muss genau 1-mal vorkommen.", ""},
        {"", "Element '{urn:oasis:names}DueDate': This element is not expected. Expected is ( {urn}ID ).",
            "„DueDate“ steht an falscher Stelle oder gehört nicht in die Rechnung.", ""},
        {"cvc-complex-type.2.4.a",
            R"(cvc-complex-type.2.4.a: Invalid content was found starting with element '{"urn:a":DueDate}'. One of …)",
            "„DueDate“ steht an falscher Stelle oder gehört nicht in die Rechnung.", ""},
    };
    for (const auto& [rule, official, message, term] : cases) {
        Finding finding{.rule = rule, .message = official};
        explain(finding);
        EXPECT_EQ(finding.message, message);
        EXPECT_EQ(finding.term, term) << official;
        // The original text must be kept, but without the rule ID in brackets at its start.
        EXPECT_FALSE(finding.official.empty() || finding.official.starts_with('[')) << official;
    }
    // The message speaks of a CountryID, which several addresses have. Only the path, through
    // ShipToTradeParty, tells that it is the delivery address, BT-80.
    Finding placed{.rule = "FX-SCH-A-000036",
        .place
        = "/*:CrossIndustryInvoice[namespace-uri()='urn:a:b'][1]/*:SupplyChainTradeTransaction[1]"
          "/*:ApplicableHeaderTradeDelivery[1]/*:ShipToTradeParty[1]/*:PostalTradeAddress[1]/*:CountryID[1]",
        .message = "Value of 'ram:CountryID' is not allowed."};
    explain(placed);
    EXPECT_EQ(placed.term, "BT-80");
    EXPECT_EQ(placed.message, "Der Wert von „Land der Lieferadresse“ ist nicht erlaubt.");
    // Without a known rule or pattern the message stays as it is, apart from repeated spaces, and
    // no official text is set beside it.
    Finding unknown{.rule = "X-1", .message = "Something  else"};
    explain(unknown);
    EXPECT_EQ(unknown.message, "Something else");
    EXPECT_EQ(unknown.official, "");
}

}
}
