/*
 * Builds small invoices and checks how a discount on the whole document is taxed. A draft's
 * percentage is spread over the tax rates of its positions, while a final document keeps the
 * amounts and the rate stored in it. document_of saves a form as a snapshot and load_form reads it
 * back, so totals can be compared before and after that trip.
 */
#include "sales/form/adjustments.h"

#include "foundation/json_access.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/snapshot_builder.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

namespace {

PositionRow position(double price, double rate, const char* category = "S")
{
    PositionRow row;
    row.unit_price = price;
    row.tax_rate = rate;
    row.vat_category = category;
    return row;
}

EditorForm form_with(std::vector<PositionRow> positions, const Json& allowance)
{
    EditorForm form;
    form.positions = std::move(positions);
    form.allowances = Json::array({allowance});
    return form;
}

const Json TEN_PERCENT = {{"reason", "Treue"}, {"amount", 0.0}, {"percent", 10.0}, {"tax_rate", 19.0}};

Json document_of(const EditorForm& form)
{
    const PartyForms parties;
    const FormSource source(form, parties, [] { return Json::object(); });
    return SnapshotService(source).build_snapshot_from_ui("INVOICE").snapshot;
}

}

TEST(DocumentAdjustments, APercentageHasTheTaxOfThePositions)
{
    // The 19 % written in TEN_PERCENT must have no effect. 100 at 7 % less 10 is 90, and with 6.30
    // tax 96.30. With 1000 at 7 % and 1000 at 19 % the discount becomes two entries of 100, so 963
    // + 1071 = 2034; the row with price 0 gets no entry of its own. A lone empty row still gives
    // one.
    const struct {
        std::vector<PositionRow> positions;
        size_t items;
        double gross;
    } cases[] = {
        {{position(100, 7)}, 1, 96.30},
        {{position(100, 0, "AE")}, 1, 90.0},
        {{position(1000, 7), position(1000, 19), position(0, 0)}, 2, 2034.0},
        {{PositionRow()}, 1, 0.0},
    };
    for (const auto& [positions, items, gross] : cases) {
        const auto form = form_with(positions, TEN_PERCENT);
        EXPECT_EQ(document_adjustments(form).allowances.size(), items);
        EXPECT_EQ(form_totals(form).tax_inclusive, gross);
        const auto document = document_of(form);
        EXPECT_EQ(number_at(document, "amounts.total_gross"), gross);
        const auto opened = load_form(document).form;
        ASSERT_EQ(opened.allowances.size(), 1) << "it is one entry again";
        EXPECT_EQ(opened.allowances[0]["percent"], 10.0);
        EXPECT_EQ(opened.allowances[0]["reason"], "Treue");
        EXPECT_EQ(form_totals(opened).tax_inclusive, gross);
    }
}

// The tax of the discount was taken back at 19 %.
const Json OF_AN_OLDER_VERSION = {{"doc", {{"type", "INVOICE"}, {"status", "FINAL"}}},
    {"lines",
        {{{"name", "Buch"}, {"quantity", 1}, {"unit_price", 100}, {"tax_rate", 7},
            {"line_allowances", {{{"percent", 50}, {"amount", 1}}}}}}},
    {"allowances", {{{"amount", 10.0}, {"percent", 10.0}, {"base_amount", 100.0}, {"tax_rate", 19.0}}}},
    {"amounts", {{"total_gross", 94.03}}}};

TEST(DocumentAdjustments, AFinalDocumentKeepsItsAmounts)
{
    // The line's own discount counts with its amount of 1, not with its 50 %, so 100 − 1 = 99.
    const auto totals = form_totals(load_form(OF_AN_OLDER_VERSION).form);
    EXPECT_EQ(totals.line_net, 99.0);
    EXPECT_EQ(totals.allowance_total, 10.0);
    EXPECT_EQ(totals.tax_amount, 5.03); // 6.93 − 1.90
}

TEST(DocumentAdjustments, ACancellationComesToWhatItCancels)
{
    auto copy = OF_AN_OLDER_VERSION;
    // As a draft the same data is taxed by its positions, which puts the discount under 7 %.
    // keep_printed_adjustments brings the stored 19 % back: 99 − 10 + 5.03 = 94.03. A repeated
    // call returns false.
    copy["doc"]["status"] = "DRAFT";
    auto form = load_form(copy).form;
    EXPECT_NE(form_totals(form).tax_inclusive, 94.03) << "a new invoice has the tax of its positions";
    EXPECT_TRUE(keep_printed_adjustments(form, OF_AN_OLDER_VERSION));
    EXPECT_EQ(form_totals(form).tax_inclusive, 94.03);
    EXPECT_EQ(form_totals(load_form(document_of(form)).form).tax_inclusive, 94.03) << "opened again";
    EXPECT_FALSE(keep_printed_adjustments(form, OF_AN_OLDER_VERSION));
}

TEST(DocumentAdjustments, WhatIsNoNumberSurvivesARescue)
{
    auto form = form_with({position(0, 19)}, {{"reason", "Treue"}, {UNREADABLE_AMOUNT, "95,-"}});
    form.positions[0].unreadable_price = "95 EUR";
    const auto opened = load_form(document_of(form)).form;
    EXPECT_EQ(opened.positions[0].unreadable_price, "95 EUR");
    // One is the price of the position, the other the amount of the discount; both must come back
    // as the text that was typed.
    EXPECT_EQ(unreadable_fields(opened).size(), 2);
}

}
