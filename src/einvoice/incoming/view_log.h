#pragma once

#include "foundation/json.h"

#include <exception>
#include <string_view>

// What becomes of received XML invoices on their way to a page, for the support bundle: names of files and
// causes, never what an invoice says.
namespace orvedo::einvoice {

// One line of `xml_visualization.log`; one that cannot be written is lost.
void log_view_event(std::string_view event, const Json& fields) noexcept;
// The same with what went wrong, if anything did, and with the rules that draw pages.
void log_view_step(std::string_view event, Json fields, const std::exception* error = nullptr) noexcept;

}
