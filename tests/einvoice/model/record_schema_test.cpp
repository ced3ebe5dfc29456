#include "einvoice/model/record_schema.h"

#include <gmock/gmock.h>

namespace orvedo::einvoice {

TEST(RecordSchema, NamesEachFaultWithItsPlace)
{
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
    EXPECT_EQ(validate_cdm_against_schema(record, schema, false).second.size(), 5u) << "a unit is null";
    EXPECT_TRUE(validate_cdm_against_schema({{"invoice", Json::object()}}, schema).first);
}

}
