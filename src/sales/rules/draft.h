#pragma once

#include "foundation/json.h"

#include <set>
#include <string>

// How a document is changed without its window. Each verb writes every place from which the value is read.
namespace orvedo::sales {

void set_status(Json& document, const std::string& status);

// Makes a copy of a document a new one of the given type (empty: its own): a draft without number, version,
// thread, dates and service period, and without money received. Parties, positions and texts stay.
void begin_draft(Json& document, const std::string& doc_type = {});

// A payment reference that names one of these documents would lead the money to the wrong one.
void drop_payment_references(Json& document, const std::set<std::string>& numbers);

}
