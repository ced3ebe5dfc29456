#pragma once

// Called by nothing yet: the program numbers by `sales/rules/numbering.h` and prints by
// `pdf/export/pdf_bridge.h`.

#include "foundation/json.h"
#include "foundation/time.h"

#include <filesystem>
#include <functional>
#include <string>

// The invoice road of the oldest versions: one flat record that a drawing function turns into a PDF.
namespace orvedo {

// Draws the record into the file; throws when it cannot.
using DrawLegacyInvoice = std::function<void(const Json& record, const std::filesystem::path& target)>;

// Counts this invoice and answers its number: "RE-2026-01-042-001" for customer K-10042. Customers whose
// numbers end alike share one count in a month, since their invoice numbers would else be the same.
std::string next_legacy_invoice_number(const std::string& customer_number, Date day);

// What the form holds, as the record that is drawn. `firma` is the company's block of the older
// configuration; empty entries take their defaults from it.
Json build_legacy_invoice(
    const Json& form, const Json& firma, const std::string& invoice_number, int due_days, Date day);

// Numbers, builds and draws one invoice and answers its number. An error is kept in the logs folder and
// thrown.
std::string generate_legacy_invoice(const Json& form, const Json& firma, int due_days,
    const std::filesystem::path& target, const DrawLegacyInvoice& draw);

}
