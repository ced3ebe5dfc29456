#pragma once

#include "foundation/files/xml.h"

#include <string>
#include <string_view>

namespace orvedo::einvoice {

// What an invoice in UBL or CII says of the rules that it follows (BT-24); empty when it says nothing.
std::string read_specification_id(const xmlDoc* invoice);

bool is_xrechnung(std::string_view specification_id);
// "XRechnung 3.0", "Factur-X BASIC", "EN 16931"; the id itself for others.
std::string describe_specification(const std::string& specification_id);

}
