#pragma once

#include <string>
#include <string_view>
#include <vector>

// The codes that an e-invoice may hold, with German names, as the official rules accept them.
namespace orvedo::einvoice {

enum class CodeList {
    invoice_types, // UNTDID 1001
    currencies, // ISO 4217
    countries, // ISO 3166-1
    vat_categories, // UNTDID 5305
    payment_means, // UNTDID 4461
    units, // UN/ECE Recommendation 20 and 21
    address_schemes, // CEF EAS, of electronic addresses
    item_classes, // UNTDID 7143
    allowance_reasons, // UNTDID 5189
    charge_reasons, // UNTDID 7161
    exemption_reasons, // VATEX
};

struct Code {
    std::string code;
    std::string name;
};

// The usual codes come first.
const std::vector<Code>& get_codelist(CodeList list);
bool is_listed(CodeList list, std::string_view code);
// The code itself when it is not listed.
std::string get_code_name(CodeList list, std::string_view code);

// The specifications that an XRechnung can follow (BT-24), as the validator of the active bundle knows them.
struct Specification {
    std::string label; // "XRechnung 3.0 (Standard)"
    std::string id;
};

std::vector<Specification> get_specifications();

// Called by nothing yet.
// Of an unknown label, XRechnung 3.0.
std::string get_customization_id_from_label(std::string_view label);

}
