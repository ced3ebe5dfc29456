/*
 * Runs the schema validator on small JSON records and compares the faults it returns. One test
 * fixes wording and path of each fault in a nested record; the other goes through a table of
 * keywords, each with one value that must pass and one that must fail. In the returned pair, first
 * tells whether the record fits and second holds the fault texts.
 */
#include "einvoice/model/record_schema.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

TEST(RecordSchema, NamesEachFaultWithItsPlace)
{
    // The head is reached through $ref alone, so its two faults below also show that references
    // are followed and that a path names the place in the record, not in the schema.
    const auto schema = Json::parse(R"({
        "type": "object", "required": ["invoice"], "additionalProperties": false,
        "properties": {
            "invoice": {"$ref": "#/$defs/head"},
            "lines": {"type": "array", "items": {"type": "object", "properties": {
                "Itemname": {"type": "string", "minLength": 1},
                "Invoicedquantityunitofmeasurecode": {"type": "string"}}}}},
        "$defs": {"head": {"type": "object", "properties": {
            "Invoicecurrencycode": {"enum": ["EUR", "CHF"]},
            "Invoiceissuedate": {"type": "string", "pattern": "^\\d{4}-\\d\\d-\\d\\d$"}}}}})");
    const auto record = Json::parse(R"({
        "invoice": {"Invoicecurrencycode": "Taler", "Invoiceissuedate": "morgen"},
        "lines": [{"Itemname": 5, "Invoicedquantityunitofmeasurecode": null}], "x": 1})");
    EXPECT_THAT(validate_cdm_against_schema(record, schema).second,
        testing::ElementsAre("invoice/Invoicecurrencycode: Erlaubt sind [\"EUR\",\"CHF\"]",
            "invoice/Invoiceissuedate: Der Text hat nicht die Form ^\\d{4}-\\d\\d-\\d\\d$",
            "lines/0/Itemname: Erwartet wird [\"string\"]", "x: Diese Angabe ist nicht vorgesehen"));
    // By default the null unit is let through and four faults remain; passing false makes it the
    // fifth.
    EXPECT_EQ(validate_cdm_against_schema(record, schema, false).second.size(), 5u) << "a unit is null";
    EXPECT_TRUE(validate_cdm_against_schema({{"invoice", Json::object()}}, schema).first);
}

TEST(RecordSchema, KnowsWhatSchemasDemand)
{
    // Each refused value must yield exactly one fault: [2, 2] contains a 2 and has enough items,
    // but repeats one. 6 fails oneOf because it meets both branches. 1.07 must count as a multiple
    // of 0.01 although neither is exact in binary, and maxLength counts characters, so "äö" has
    // length 2 despite its four UTF-8 bytes.
    const struct {
        const char* schema;
        const char* accepted;
        const char* refused;
    } cases[] = {
        {R"({"const": "EUR"})", R"("EUR")", R"("CHF")"},
        {R"({"anyOf": [{"type": "null"}, {"type": "string"}]})", "null", "1"},
        {R"({"oneOf": [{"type": "number"}, {"minimum": 5}]})", "1", "6"},
        {R"({"not": {"type": "string"}})", "1", R"("a")"},
        {R"({"if": {"type": "number"}, "then": {"maximum": 3}, "else": {"maxLength": 2}})", R"("äö")", "4"},
        {R"({"type": "integer"})", "1.0", "1.5"},
        {R"({"minimum": 1, "exclusiveMaximum": 2, "multipleOf": 0.01})", "1.07", "2"},
        {R"({"multipleOf": 0.01})", "1.07", "1.075"},
        {R"({"maxLength": 2})", R"("äö")", R"("abc")"},
        {R"({"pattern": "^\\p{L}{2}$"})", R"("äö")", R"("a1")"},
        {R"({"pattern": "[\\p{L}-]1"})", R"("8ß1,")", R"("81")"},
        {R"({"minItems": 1, "uniqueItems": true, "contains": {"const": 2}})", "[1, 2]", "[2, 2]"},
        {R"({"prefixItems": [{"type": "string"}], "items": false})", R"(["a"])", R"(["a", 1])"},
        {R"({"patternProperties": {"^x": {"type": "number"}}, "additionalProperties": {"type": "string"}})",
            R"({"x1": 1, "y": "a"})", R"({"y": 1})"},
        {R"({"dependentRequired": {"a": ["b"]}, "maxProperties": 2})", R"({"b": 1})", R"({"a": 1})"},
    };
    for (const auto& [schema, accepted, refused] : cases) {
        const auto errors = [&](const char* record) {
            return validate_cdm_against_schema(Json::parse(record), Json::parse(schema)).second;
        };
        EXPECT_THAT(errors(accepted), testing::IsEmpty()) << schema;
        EXPECT_EQ(errors(refused).size(), 1u) << schema;
    }
    // The validator can't read a lookbehind, and a pattern it can't read counts as a fault.
    EXPECT_FALSE(validate_cdm_against_schema("a", {{"pattern", "(?<=a)"}}).first) << "a form nobody can read";
}

}
