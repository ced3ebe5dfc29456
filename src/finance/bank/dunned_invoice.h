#pragma once

#include <SQLiteCpp/Database.h>
#include <string>

// The id of the invoice that a dunning event or case names. Its column keeps 00012 as the number 12.
namespace orvedo::finance {

std::string dunned_invoice(SQLite::Database& db, const std::string& invoice_id);
std::string dunned_invoice_sql(const std::string& column);

}
