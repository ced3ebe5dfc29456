#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

// "Holz GmbH" and "TSV Kiel e. V.", but not "E. V. Berger".
bool names_legal_form(const std::string& name);
// The name under which a company writes letters and invoices: one that stands in a register names its legal
// form, also when the user has entered that in a field of its own.
std::string legal_name(const Json& company);
// Whom the customer of a document pays. Banks compare it with the account, which a company opens under its
// legal name.
std::string payee_name(const Json& document);
// Both for a document that is about to leave the house.
void write_legal_name(Json& document);

}
