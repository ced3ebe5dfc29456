/*
 * Turns invoice plans, trees of XML elements with their sources, into XML text and checks what
 * comes out. Plans come from JSON, from code, from a folder with an index or from a compiled
 * target list, and write_by_plan then fills them from a JSON record. Most tests check two results
 * together: the text itself and the list of skipped blocks, because optional parts without content
 * end up in that list while missing required ones throw. Tests that need files write them to the
 * scratch folder of their own TemporaryAppData.
 */
#include "einvoice/xrechnung/plan_store.h"

#include "einvoice/bundles/contract.h"
#include "einvoice/xrechnung/namespaces.h"
#include "einvoice/xrechnung/plan_checks.h"
#include "foundation/json_access.h"
#include "support/app_data.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

using testing::HasSubstr;

TEST(InvoicePlan, WritesWhatTheRecordHolds)
{
    // The three elements take different paths: a required value, a block with an empty static
    // value and one child, and a repeat over "lines" that binds the current entry as $line.
    const auto plan = parse_plan(Json::parse(R"({"description": "Probe", "elements": [
        {"qname": "cbc:ID", "source_pointer": "invoice.Invoicenumber", "occurs": "1..1", "bt_reference": "BT-1"},
        {"qname": "cac:OrderReference", "source_type": "static", "static_value": "", "children": [
            {"qname": "cbc:ID", "source_pointer": "orderReference.Purchaseorderreference"}]},
        {"qname": "cac:InvoiceLine", "repeat": {"source": "lines", "item_var": "line"}, "occurs": "1..n", "children": [
            {"qname": "cbc:InvoicedQuantity", "source_pointer": "$line.Invoicedquantity", "attributes": [
                {"name": "unitCode", "source_type": "jsonpath", "source": "$line.unit", "default_value": "C62"}]}]}]})"));
    // Parsing and writing must be inverse to each other, or a saved plan would change when it is
    // loaded again.
    EXPECT_EQ(parse_plan(to_json(plan)), plan);
    EXPECT_EQ(text_at(to_json(plan), "description"), "Probe");

    // The record says "invoicenumber" where the plan asks for "Invoicenumber", so the lookup has
    // to ignore case. The quantity 0 is a value and must not count as empty. The line has no unit,
    // so unitCode falls back to its default C62.
    Json record = {{"invoice", {{"invoicenumber", "RE-1"}}}, {"lines", {{{"Invoicedquantity", 0}}}}};
    std::vector<SkippedOptional> skipped;
    const auto xml = write_by_plan(plan, record, &skipped);
    // The record has no orderReference, so the block has no content and is reported instead of
    // being written as an empty element.
    ASSERT_EQ(skipped.size(), 1u);
    EXPECT_EQ(skipped[0].qname, "cac:OrderReference");
    EXPECT_EQ(skipped[0].reason, "empty_optional_aggregate");
    EXPECT_THAT(xml, HasSubstr("<cbc:ID>RE-1</cbc:ID>"));
    EXPECT_THAT(xml, HasSubstr("<cbc:InvoicedQuantity unitCode=\"C62\">0</cbc:InvoicedQuantity>"));
    EXPECT_THAT(xml, testing::Not(HasSubstr("OrderReference")));

    // The object stays but loses its number. With occurs 1..1 that is an exception which carries
    // enough to name the field: the BT reference, the pointer and the cardinality.
    record["invoice"].clear();
    try {
        write_by_plan(plan, record);
        FAIL();
    } catch (const RequiredElementMissingError& missing) {
        EXPECT_EQ(missing.bt_reference, "BT-1");
        EXPECT_EQ(missing.source_pointer, "invoice.Invoicenumber");
        EXPECT_EQ(missing.to_dict()["occurs"], "1..1");
    }
    // The list is present but empty. Under occurs 1..n zero entries are too few, and this has its
    // own exception type that names the array.
    record = {{"invoice", {{"Invoicenumber", "RE-1"}}}, {"lines", Json::array()}};
    try {
        write_by_plan(plan, record);
        FAIL();
    } catch (const RepeatArrayMissingError& missing) {
        EXPECT_EQ(missing.array_source, "lines");
    }
    // A plan needs "elements", and an element with neither a source nor children is refused while
    // parsing, before a record is involved.
    EXPECT_THROW(parse_plan({{"a", 1}}), std::runtime_error);
    EXPECT_THROW(parse_plan({{"elements", {{{"qname", "cbc:ID"}}}}}), std::runtime_error);
}

TEST(InvoicePlan, ListsMayStandInListsOfTheSameName)
{
    // Neither list names its variable, so both use $item. The inner one must hide the outer while
    // prices are written, and the outer must be back for cbc:ID, which comes after the prices.
    const InvoicePlan plan{
        .elements = {{.qname = "cac:InvoiceLine",
            .repeat_source = "lines",
            .children
            = {{.qname = "cac:Price",
                   .repeat_source = "$item.prices",
                   .children
                   = {{.qname = "cbc:PriceAmount", .source_pointer = "$item.amount", .occurs = "1..1"}}},
                {.qname = "cbc:ID", .source_pointer = "$item.id"}}}}};
    std::vector<SkippedOptional> skipped;
    const auto xml = write_by_plan(plan,
        {{"lines", {{{"id", "A"}, {"prices", {{{"amount", 5}}, {{"other", 1}}}}}, Json::object()}}},
        &skipped);
    EXPECT_THAT(xml, HasSubstr("<cbc:PriceAmount>5</cbc:PriceAmount>"));
    EXPECT_THAT(xml, HasSubstr("<cbc:ID>A</cbc:ID>"));
    // Both skipped entries have index 1: the second price of line A, which has no amount, and the
    // second line, which is an empty object.
    ASSERT_EQ(skipped.size(), 2u);
    for (const auto& block : skipped) {
        EXPECT_EQ(block.reason, "missing_required_children_in_repeat_item");
        EXPECT_EQ(block.item_index, 1u);
    }
}

TEST(InvoicePlan, HalfABlockIsNoBlock)
{
    const PlanElement party{.qname = "cac:Party",
        .source_type = SourceType::static_value,
        .children = {{.qname = "cbc:Name", .source_pointer = "name", .occurs = "1..1"},
            {.qname = "cbc:Note", .source_pointer = "note"}}};
    const Json half = {{"note", "x"}};
    // The note alone does not make a party, as the required name is missing. As a root element,
    // written without a skip list, the block throws. Inside another block and with a list it is
    // dropped whole, note included.
    EXPECT_THROW(write_by_plan({.elements = {party}}, half), RequiredElementMissingError);
    std::vector<SkippedOptional> skipped;
    const PlanElement outer{
        .qname = "cac:PayeeParty", .source_type = SourceType::static_value, .children = {party}};
    EXPECT_THAT(write_by_plan({.elements = {outer}}, half, &skipped), testing::Not(HasSubstr("cbc:Note")));
    ASSERT_EQ(skipped.size(), 1u);
    // More text follows the colon, so just the beginning is compared.
    EXPECT_TRUE(skipped[0].reason.starts_with("missing_required_in_optional_aggregate: "))
        << skipped[0].reason;
}

TEST(Namespaces, BelongToTheirPrefixes)
{
    EXPECT_EQ(get_prefix_for_namespace(get_namespace_for_prefix("cac")), "cac");
    // A name without a prefix belongs to the namespace registered under "Invoice". In the other
    // direction create_qname leaves that prefix out, so the two joined names below read "cbc:ID"
    // and "ID".
    EXPECT_EQ(parse_qname("ID"), std::pair(get_namespace_for_prefix("Invoice"), std::string("ID")));
    EXPECT_EQ(create_qname("cbc", "ID") + create_qname("Invoice", "ID"), "cbc:IDID");
    EXPECT_TRUE(validate_qname("ds:Signature"));
    // An unknown prefix gives false from the check but an exception from the parser.
    EXPECT_FALSE(validate_qname("foo:Bar"));
    EXPECT_THROW(parse_qname("foo:Bar"), std::out_of_range);
}

TEST(InvoicePlan, IsFoundByItsNameInTheIndex)
{
    const test::TemporaryAppData data;
    const auto folder = data.scratch();
    const InvoicePlan plan{
        .elements = {{.qname = "cbc:Note", .source_pointer = "notes", .occurs = "0..n"},
            {.qname = "cbc:DocumentCurrencyCode", .source_pointer = "invoice.Invoicecurrencycode"}}};
    save_plan(plan, folder / "small.json");
    // "kurz" differs from its file name, so it can be found through the index alone. "fremd" leads
    // out of the folder and must be refused.
    test::write_text(folder / "index.json", R"({"plans": {"kurz": "small.json", "fremd": "../x.json"}})");
    const PlanLoader plans(folder);
    EXPECT_EQ(plans.load_plan("kurz"), plan);
    // The index has no "small"; the name of the file without its extension is enough.
    EXPECT_EQ(plans.load_plan("small"), plan);
    EXPECT_THROW(plans.load_plan("fremd"), std::runtime_error);

    // A plain element with a list as its value is written once per entry, and the empty string in
    // the middle leaves no element. The currency is stored as "currency" although the plan asks
    // for Invoicecurrencycode, so the lookup must know both names.
    const auto xml = write_by_plan(plan, {{"notes", {"a", "", "b"}}, {"invoice", {{"currency", "EUR"}}}});
    EXPECT_THAT(xml, HasSubstr("<cbc:Note>a</cbc:Note>\n  <cbc:Note>b</cbc:Note>"));
    EXPECT_THAT(xml, HasSubstr("<cbc:DocumentCurrencyCode>EUR</cbc:DocumentCurrencyCode>"));
}

TEST(InvoicePlan, IsCheckedBeforeItIsRun)
{
    auto plan = create_minimal_plan();
    EXPECT_THAT(validate(plan), testing::IsEmpty());
    // The record holds no version, so 2.1 has to come from the plan.
    EXPECT_THAT(write_by_plan(plan, {{"invoice", {{"id", "RE-1"}, {"customizationID", "urn:x"}}}}),
        HasSubstr("<cbc:UBLVersionID>2.1</cbc:UBLVersionID>"));
    // The child has a name and nothing else, which leaves it at the default source type without a
    // pointer. The message gives the path through the parent.
    plan.elements.push_back(
        {.qname = "cac:Party", .source_type = SourceType::static_value, .children = {{"cbc:Name"}}});
    EXPECT_THAT(validate(plan),
        testing::ElementsAre("/cac:Party/cbc:Name: source_pointer fehlt bei SourceType.JSON_PATH"));
}

TEST(CompiledPlans, BecomeATreeOfTheirTargets)
{
    const test::TemporaryAppData data;
    const auto path = data.scratch() / "plan_compiled_UBL.json";
    // Targets come as a list or as an object keyed by syntax. The last item has a blank key and
    // does not count, so requiring 3 items passes and 4 throws. Its targets add up to 1 + 1 + 2 =
    // 4.
    test::write_text(path, R"({"meta": {"created_at_utc": "2026-01-31", "bundle_id": "b"}, "items": [
        {"key": "Sellername", "group_id": "SELLER", "cardinality": "1..1", "spec_ref": {"bt": "BT-27"},
            "targets": ["/Invoice/cac:AccountingSupplierParty/cac:Party/cbc:Name"]},
        {"key": "totals.vat", "type": "amount", "aliases": ["mwst", null, 7], "targets": {"ubl": ["cbc:TaxAmount"]}},
        {"key": "invoice.currency", "targets": ["cbc:TaxAmount/@currencyID", "cbc:Unknown/@a"]}, {"key": " "}]})");
    // A plan for another syntax or another bundle must be refused on loading.
    EXPECT_THROW(load_compiled_plan(path, {.syntax = "cii"}), AutogenContractError);
    EXPECT_THROW(load_compiled_plan(path, {.bundle_id = "other"}), AutogenContractError);
    const auto plan = load_compiled_plan(path, {"b", "ubl"});
    EXPECT_NO_THROW(require_targets(plan, "UBL", 3));
    EXPECT_THROW(require_targets(plan, "UBL", 4), AutogenContractError);
    EXPECT_EQ(compiled_plan_target_stats(plan).targets_total, 4u);
    EXPECT_EQ(plan.items[1].value_type, "amount");
    // The null is dropped and the number 7 becomes text.
    EXPECT_THAT(plan.items[1].aliases, testing::ElementsAre("mwst", "7"));

    // Sellername has no path, just the group SELLER, yet it is found under "supplier". The
    // currency target is an attribute and must join the cbc:TaxAmount element that another item
    // creates.
    const auto xml = write_by_plan(to_invoice_plan(plan),
        {{"supplier", {{"Sellername", "Lang"}}}, {"totals", {{"vat", 19}}},
            {"invoice", {{"currency", "EUR"}}}});
    EXPECT_THAT(xml, HasSubstr("<cbc:Name>Lang</cbc:Name>"));
    EXPECT_THAT(xml, HasSubstr("<cbc:TaxAmount currencyID=\"EUR\">19</cbc:TaxAmount>"));

    // No item gives cbc:Unknown a value, there is just an attribute for it. By default it is left
    // out; with_element creates the element for it.
    EXPECT_EQ(get_element_by_qname(to_invoice_plan(plan), "cbc:Unknown"), nullptr);
    EXPECT_TRUE(get_element_by_qname(
        to_invoice_plan(plan, Syntax::UBL, LoneAttributes::with_element), "cbc:Unknown"));
}

}
