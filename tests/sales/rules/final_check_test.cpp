/*
 * Checks which gaps keep an invoice from becoming final, told as a list of German sentences in
 * which an empty list means that it is complete. The tests start from a complete sample, change
 * one spot and expect the sentence for it. For lines without tax, the outcome depends on the
 * category, on a stated reason and on the note about reverse charge, which positions_without_tax
 * and taxed_beside_reverse_charge take into account as well.
 */
#include "sales/rules/final_check.h"

#include "foundation/json_access.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(FinalCheck, NamesWhatTheLawDemandsOfAnInvoice)
{
    // The control for the table below: a gap in the sample itself would add a second sentence to
    // its cases.
    EXPECT_THAT(missing_for_final(test::sample_invoice()), IsEmpty());
    // At a rate of 0 the category decides what is asked for: E wants a reason, K the customer's
    // VAT number, and without a category the rate or a reason is missing.
    struct {
        const char* path;
        Json value;
        const char* missing;
    } cases[] = {
        {"seller.vat_id", "", "Es fehlt: Steuernummer oder USt-IdNr. der eigenen Firma"},
        {"buyer", {{"name", "Meier"}}, "Es fehlt: Anschrift des Kunden"},
        {"buyer.postcode", "", "Es fehlt: Postleitzahl des Kunden"},
        {"invoice.service_date", "", "Es fehlt: Datum oder Zeitraum der Leistung"},
        {"invoice.service_period_end", "2020-12-10",
            "Die Leistung endet am 10.12.2020, vor ihrem Beginn am "},
        {"lines", {{{"unit_price", 5}, {"tax_rate", 19}}}, "Es fehlt: Beschreibung der Position 1"},
        {"lines", {{{"name", "Reise"}, {"tax_rate", 0}, {"tax_category_code", "E"}}},
            "Es fehlt: Grund der Steuerbefreiung für Position 1"},
        {"lines", {{{"name", "Reise"}, {"tax_rate", 0}}},
            "Es fehlt: MwSt-Satz der Position 1, oder bei 0 % der Grund dafür (in ihren Details: "
            "„VAT-Kategorie“)"},
        {"lines", {{{"name", "Reise"}, {"tax_rate", 0}, {"tax_category_code", "K"}}},
            "Es fehlt: USt-IdNr. des Kunden, der die Steuer in seinem Land schuldet"},
        {"prepayments", {{{"amount_gross", 119}}}, "Es fehlt: MwSt-Satz des Abschlags 1"},
        {"lines", {{{"name", "Reise"}, {"tax_rate", "viel"}, {"exempt_reason", "-"}}},
            "Position 1, MwSt-Satz: „viel“ ist keine Zahl."},
    };
    for (const auto& [path, value, missing] : cases) {
        auto invoice = test::sample_invoice();
        set_path(invoice, path, value);
        // One matcher means exactly one sentence. A buyer with nothing but a name must therefore
        // be told once that the address is missing, not again for its street, postcode and city.
        EXPECT_THAT(missing_for_final(invoice), ElementsAre(HasSubstr(missing)));
    }
    auto abroad = test::sample_invoice();
    set_path(abroad, "buyer.country_code", "AE");
    set_path(abroad, "buyer.postcode", "");
    EXPECT_THAT(missing_for_final(abroad), IsEmpty()) << "Dubai has no postcodes";
    auto solar = test::sample_invoice();
    solar["lines"] = {{{"name", "Solaranlage"}, {"tax_rate", 0}, {"tax_category_code", "Z"}}};
    EXPECT_THAT(missing_for_final(solar), IsEmpty()) << "a rate of zero is no exemption";
    solar["lines"] = {{{"name", "Solaranlage"}, {"vat_rate", 19}}};
    EXPECT_THAT(missing_for_final(solar), IsEmpty()) << "its other name";
    // Only the type is given, so the empty list shows that an offer is not measured by the demands
    // on an invoice.
    EXPECT_THAT(missing_for_final({{"meta", {{"doc_type", "OFFER"}}}}), IsEmpty());
}

TEST(FinalCheck, TakesTheSentenceForReverseChargeAsReason)
{
    auto invoice = test::sample_invoice();
    // Position 1 has no tax and no reason for it, position 2 is taxed at 19 %. Positions are
    // counted from 1, as the user sees them.
    invoice["lines"] = {{{"name", "Estrich"}, {"tax_rate", 0}, {"tax_category_code", "S"}},
        {{"name", "Anfahrt"}, {"tax_rate", 19}, {"tax_category_code", "S"}}};
    EXPECT_THAT(positions_without_tax(invoice), ElementsAre(1u));
    EXPECT_EQ(taxed_beside_reverse_charge(invoice), "");

    // The note turns both answers round: it is the reason position 1 lacked, and it now
    // contradicts the tax on position 2. That contradiction is reported separately and does not
    // appear among the missing entries.
    set_path(invoice, "texts.reverse_charge_note", "Steuerschuldnerschaft des Leistungsempfängers");
    EXPECT_THAT(missing_for_final(invoice), IsEmpty());
    EXPECT_THAT(positions_without_tax(invoice), IsEmpty());
    EXPECT_THAT(taxed_beside_reverse_charge(invoice), HasSubstr("Position 2."));

    set_path(invoice, "buyer.country_code", "AT");
    EXPECT_THAT(missing_for_final(invoice),
        ElementsAre("Es fehlt: USt-IdNr. des Kunden, der die Steuer in seinem Land schuldet"));
    set_path(invoice, "buyer.vat_id", "ATU12345675");
    // With a customer abroad, the seller's tax number cannot stand in for the VAT number. Back in
    // Germany the same invoice is complete with the tax number alone.
    set_path(invoice, "seller.tax_no", "22/123/45678");
    set_path(invoice, "seller.vat_id", "");
    EXPECT_THAT(missing_for_final(invoice), ElementsAre(HasSubstr("USt-IdNr. der eigenen Firma")));
    set_path(invoice, "buyer.country_code", "DE");
    EXPECT_THAT(missing_for_final(invoice), IsEmpty()) << "§ 13b within Germany";
}

}
