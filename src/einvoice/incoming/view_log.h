#pragma once

#include "foundation/json.h"

#include <string>
#include <string_view>

// What becomes of received XML invoices on their way to a page, for the support bundle: names of files and
// causes, never what an invoice says.
namespace orvedo::einvoice {

// One line of `xml_visualization.log`; one that cannot be written is lost.
void log_view_event(std::string_view event, const Json& fields) noexcept;

// Which bundle draws pages, and whether its artefacts are there.
Json describe_visualisation();

// The members of an event that says what went wrong.
Json describe_error(const std::exception& error);
// "Saxon failed on C:\Users\x\data\a.xml" is "Saxon failed on <PATH>".
std::string mask_paths(std::string_view message);

}
