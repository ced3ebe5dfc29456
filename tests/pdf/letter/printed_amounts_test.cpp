/*
 * Follows amounts from the form to the printed letter and checks that they stay the same on the
 * way. The table in invoices() gives positions and the totals expected on paper; the fixture turns
 * a form into a snapshot, sends it through the repository and builds the German letter from what
 * it reads back. The printed texts are then compared with the table and with the stored numbers,
 * and the amount column is added up again.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/context_mapper.h"
#include "pdf/letter/letter.h"
#include "pdf/letter/render_snapshot.h"
#include "sales/form/form_export.h"
#include "sales/form/snapshot_builder.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::pdf {

using sales::PositionRow;
using testing::ElementsAreArray;

namespace {

PositionRow position(double quantity, double price, double rate, const char* category = "S")
{
    PositionRow row;
    row.description = "Leistung";
    row.quantity = quantity;
    row.unit_price = price;
    row.tax_rate = rate;
    row.vat_category = category;
    return row;
}

// Works on its own copy of the row and replaces both lists, so what they held before is gone.
PositionRow with(PositionRow row, const Json& allowances, const Json& charges = Json::array())
{
    row.line_allowances = allowances;
    row.line_charges = charges;
    return row;
}

// The rate does not limit a percentage of the document to positions of that rate: in "one
// percentage of two rates" the 10 % also comes off the position at 7 %, whose tax is 45 × 0.07 =
// 3,15.
Json percent(double percent, double rate = 19)
{
    return Json::array({{{"percent", percent}, {"tax_rate", rate}}});
}

Json amount(double amount, double rate = 19)
{
    return Json::array({{{"amount", amount}, {"tax_rate", rate}}});
}

struct Invoice {
    const char* name;
    std::vector<PositionRow> positions;
    Json allowances = Json::array();
    Json charges = Json::array();
    // A minus here is the sign U+2212, not a hyphen. With allowances or charges the net is printed
    // again after them: 200,00 − 10,00 + 15,00 = 205,00, and 38,95 tax makes 243,95.
    std::vector<std::string> totals; // as printed, from top to bottom; worked out by hand
    // Drops the tax lines although the positions carry rates: 150,00 less 15,00 is 135,00, which
    // is then the last line.
    bool small_business = false;
};

const std::vector<Invoice>& invoices()
{
    // Some cases depend on where rounding happens. 1.50 at 19 % is 0.285 and has to become 0,29.
    // 200 rows of 0.33 have 12.54 tax on 66.00; rounded row by row, 0.0627 would become 0.06 and
    // the tax 12.00.
    static const std::vector<Invoice> INVOICES = {
        {"two rates", {position(3, 19.99, 19), position(2, 4.5, 7)}, {}, {},
            {"68,97", "11,39", "0,63", "80,99"}},
        {"exempt and reverse charge beside taxed",
            {position(1, 100, 19), position(1, 80, 0, "E"), position(2, 125, 0, "AE")}, {}, {},
            {"430,00", "19,00", "0,00", "0,00", "449,00"}},
        {"allowance and charge of a position", {with(position(10, 12, 19), percent(10), amount(5))}, {}, {},
            {"113,00", "21,47", "134,47"}},
        {"a position given away", {position(1, 100, 19), with(position(1, 50, 19), percent(100))}, {}, {},
            {"100,00", "19,00", "119,00"}},
        {"percentage and amount of the document", {position(4, 50, 19)}, percent(5), amount(15),
            {"200,00", "−10,00", "15,00", "205,00", "38,95", "243,95"}},
        {"one percentage of two rates", {position(1, 100, 19), position(1, 50, 7)}, percent(10), {},
            {"150,00", "−15,00", "135,00", "17,10", "3,15", "155,25"}},
        {"percentage with fractions of a cent", {position(1, 100, 19)}, percent(3.333), {},
            {"100,00", "−3,33", "96,67", "18,37", "115,04"}},
        {"half a cent of tax rounds up", {position(1, 1.5, 19)}, {}, {}, {"1,50", "0,29", "1,79"}},
        {"tax is rounded once for all positions", std::vector(200, position(1, 0.33, 19)), {}, {},
            {"66,00", "12,54", "78,54"}},
        {"small business", {position(2, 50, 19), position(1, 50, 7)}, percent(10), {},
            {"150,00", "−15,00", "135,00"}, true},
    };
    return INVOICES;
}

class PrintedAmounts : public testing::Test {
protected:
    // As the editor does it: the form becomes a snapshot, is stored and read again.
    Json stored(const sales::EditorForm& form, const sales::PartyForms& parties)
    {
        const sales::FormSource source(form, parties, [] { return Json::object(); });
        auto build = sales::SnapshotService(source).build_snapshot_from_ui("INVOICE");
        EXPECT_EQ(build.error, "");
        repository_.save_document_snapshot(build.snapshot);
        return repository_.load_document("INVOICE", form.doc_number).value_or(Json());
    }

    static Json letter_of(const Json& snapshot)
    {
        return build_letter(
            prepare_for_rendering(snapshot, "INVOICE"), LetterKind::invoice, LetterLanguage("de"));
    }

    static std::vector<std::string> printed(const Json& rows)
    {
        // Kept as text, so that decimal comma, minus sign and order are compared too.
        std::vector<std::string> amounts;
        for (const auto& row : rows)
            amounts.push_back(text_at(row, "amount"));
        return amounts;
    }

    // Declared before the repository, which is therefore created after the temporary data and
    // destroyed before it.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
};

}

TEST_F(PrintedAmounts, AreTheStoredOnes)
{
    for (const auto& invoice : invoices()) {
        SCOPED_TRACE(invoice.name);
        sales::EditorForm form;
        // The number is the same in each round, so loading has to return what was saved last;
        // otherwise the totals of an earlier case would be printed.
        form.doc_number = "RE-1";
        form.positions = invoice.positions;
        form.allowances = invoice.allowances;
        form.charges = invoice.charges;
        sales::PartyForms parties;
        parties.company.small_business = invoice.small_business;

        const auto snapshot = stored(form, parties);
        const auto letter = letter_of(snapshot);
        EXPECT_THAT(printed(letter["totals"]), ElementsAreArray(invoice.totals));
        const auto context = PDFContextMapper().snapshot_to_invoice_pdf_context(snapshot);
        for (size_t i = 0; i < invoice.positions.size(); ++i)
            EXPECT_EQ(context["lines"][i]["net_amount"], snapshot["lines"][i]["net_amount"]);

        const LetterLanguage german("de");
        // The last line has to be the stored payable amount, with or without tax.
        EXPECT_EQ(invoice.totals.back(), german.amount(decimal_at(snapshot, "amounts.payable")));

        // A row shows its amount before its own adjustments, so both are added: ten at 12 with 10
        // % off and 5 on top run 120 − 12 + 5 = 113.
        Decimal sum;
        // The letter spreads its rows over two lists, and the column adds up only with both.
        for (const auto* part : {"positions", "last_positions"})
            for (const auto& row : letter[part]) {
                sum += decimal_at(row, "amount");
                // The printed minus becomes a hyphen first, so that the text can be read as a
                // negative number.
                for (const auto& adjustment : row["adjustments"])
                    sum += decimal_at({{"amount", replace_all(adjustment["amount"], "−", "-")}}, "amount");
            }
        EXPECT_EQ(sum, decimal_at(snapshot, "amounts.subtotal_net")) << "the column adds up";
    }
}

// Older versions stored the net amount under another key, or not at all.
TEST_F(PrintedAmounts, OfOlderPositionsAreNotZero)
{
    // Goes to the letter without passing through stored(). Tisch has no net amount, so 2 × 50
    // gives 100,00; for Stuhl the amount_net of 90 wins over the same product.
    const Json older
        = {{"doc", {{"type", "INVOICE"}}}, {"seller", {{"name", "Lang"}}}, {"buyer", {{"name", "Meier"}}},
            {"lines",
                {{{"name", "Tisch"}, {"quantity", 2}, {"unit_price", 50}, {"tax_rate", 19}},
                    {{"name", "Stuhl"}, {"quantity", 2}, {"unit_price", 50}, {"amount_net", 90}}}}};
    EXPECT_THAT(printed(letter_of(older)["last_positions"]), testing::ElementsAre("100,00", "90,00"));
}

}
