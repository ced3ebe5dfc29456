#pragma once

#include "team_checkout/merge/table_rows.h"

#include <optional>
#include <span>

namespace orvedo::team_checkout {

// One thing as a person knows it: a document with its papers, links and payments, a received document with
// its events, a company, a customer. Every other row is a thing of its own.
struct Record {
    std::string kind; // "INVOICE", "OFFER", "OC", or one of those below
    std::string id;

    auto operator<=>(const Record&) const = default;
};
inline constexpr const char* INVOICE = "INVOICE";
inline constexpr const char* RECEIPT = "INCOMING_DOC";
inline constexpr const char* COMPANY = "suppliers"; // they have running numbers only
inline constexpr const char* CUSTOMER = "CUSTOMER";
inline constexpr const char* VENDOR = "VENDOR";

// A column that names a record.
struct Place {
    enum class Role { main, part, mention };

    std::string_view table;
    Role role = Role::mention;
    std::string_view kind; // empty: told by another column
    std::string_view kind_column;
    std::string_view id_column;
};
std::span<const Place> places();
bool is_main_table(std::string_view table);
// The record that the row names there.
std::optional<Record> record_at(const Place& place, const Json& row);
// As records are called here: payments and the audit trail have names of their own for some.
std::string kind_named(std::string_view name);

struct RecordRow {
    std::string table;
    Json row;
};

// The record that the row belongs to. Of a link it is the document at its end, whose paper it is.
std::optional<Record> record_of(TableRows& db, std::string_view table, const Json& row);
// The document where a link begins.
std::optional<Record> source_of(std::string_view table, const Json& row);
std::vector<RecordRow> rows_of(TableRows& db, const Record& record);
// The row without which there is no such record; null then. A deleted offer keeps its row.
Json main_row(const std::vector<RecordRow>& rows);

// What has become of a record since the checkout.
enum class State {
    same, // or never there
    extended, // it got papers, links or payments and says the same
    changed,
    issued, // a draft went out, or a new record came
    deleted,
};
State compare_records(const std::vector<RecordRow>& before, const std::vector<RecordRow>& now);

bool is_issued(const Json& main_row);
bool is_party(const Record& record);
bool is_of_series(std::string_view table);
// Columns that both rows have differ, beside those that tell nothing.
bool says_other(std::string_view table, const Json& before, const Json& now);
// The document itself as its row keeps it; null for other rows.
Json document_in(const Json& row);
// "Rechnung RE-7", "Kunde K-50"
std::string name_of(std::string_view table, const Json& row);
std::string name_of(const std::vector<RecordRow>& record);

}
