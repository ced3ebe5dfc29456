/*
 * Checks that a number stored in a document means the same to each part that reads it. normalized
 * turns German and plain number texts into numbers, and the position row, the calculator, the
 * archive row and the settlement then work from that one document. Texts it can't read stay in
 * place, so that unreadable_numbers can quote them to the user.
 */
#include "sales/document/normalized.h"

#include "foundation/json_access.h"
#include "sales/document/invoice_calculator.h"
#include "sales/document/position_row.h"
#include "sales/worth/archive_row.h"
#include "sales/worth/settlement.h"

#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Normalized, OnePriceIsOneNumberEverywhere)
{
    struct {
        // The dot has two meanings: in "12.50" it separates the decimals, in "1.234,50" the
        // thousands.
        Json stored;
        double price;
    } cases[] = {{"12,50", 12.5}, {"12.50", 12.5}, {12.5, 12.5}, {"1.234,50", 1234.5}, {"12,50 €", 12.5}};
    for (const auto& [stored, price] : cases) {
        const auto document = normalized({{"lines",
                                              {{{"unit_price", stored}, {"net_amount", stored},
                                                  {"line_extension_amount_per_unit", stored}}}},
            {"amounts", {{"total_gross", stored}}}});
        const auto& line = document["lines"][0];
        EXPECT_EQ(line["unit_price"], price) << stored;
        EXPECT_EQ(position_from_line(line).unit_price, price) << stored;
        EXPECT_EQ(InvoiceCalculator().calculate_totals(document["lines"]).line_net, price) << stored;
        EXPECT_EQ(extract_archive_row(document, "INVOICE").gross, price) << stored;
        EXPECT_EQ(settle(document).amount_due().to_double(), price) << stored;
        EXPECT_THAT(unreadable_numbers(document), IsEmpty());
        // Normalizing again must change nothing, so a stored document may pass through it
        // repeatedly.
        EXPECT_EQ(normalized(document), document);
    }
}

TEST(Normalized, NamesWhatIsNoNumber)
{
    const auto document = normalized({{"lines", {{{"unit_price", 1}}, {{"unit_price", "nach Aufwand"}}}},
        {"amounts", {{"total_gross", "viel"}, {"currency", "EUR"}}}});
    // Positions count from 1 and come before the totals. The currency is a text by nature and is
    // not reported.
    EXPECT_THAT(unreadable_numbers(document),
        ElementsAre("Position 2, Einzelpreis: „nach Aufwand“ ist keine Zahl.",
            "Summen, Gesamtbetrag: „viel“ ist keine Zahl."));
    // Calculating with the text left in the line throws; it is not taken as zero.
    EXPECT_THROW(InvoiceCalculator::line_amounts(document["lines"][1]), std::invalid_argument);
}

}
