#pragma once

#include <string>
#include <string_view>
#include <vector>

// What the fields of the e-invoice form mean. A field is known by its label ("PLZ (Verkäufer)") or by the
// business term in it ("Postleitzahl (BT-38)").
namespace orvedo::einvoice {

// One line for each label, as a section's help shows them.
std::string build_tooltip_overview(const std::vector<std::string>& field_names);

// Called by nothing yet: forms show `build_tooltip_overview`.
// "BT-1: Eindeutige Rechnungsnummer"; empty for an unknown label.
std::string get_tooltip_text(std::string_view field_name);

}
