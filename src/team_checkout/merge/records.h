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

// What becomes of a table's rows where a record is joined row by row. A new table needs a line only where the
// user must not be asked about them, or is told of one by its name.
struct TableRule {
    // Both sides have written the row, and it says something else.
    enum class Both {
        ask,
        theirs, // a row of that key is the same row
        ours, // when both have made it
        file, // the last one of a draft, the first one of what was issued: that may have been sent
    };
    // Its document comes home beside the team's of that number.
    enum class Beside {
        comes_along,
        copied, // the former one keeps its own
        stays, // with the team's: money that came for it, its series, the files of a common version
    };

    std::string_view table;
    const char* noun = nullptr; // German
    std::initializer_list<std::string_view> names = {}; // the first column that is filled tells which one
    Both both = Both::ask;
    Beside beside = Beside::comes_along;
    std::initializer_list<std::string_view> counted = {}; // by both sides: the one that is further is right
    bool is_trace = false; // only ever added, and numbered where it arrives
    bool is_addition = false; // one more contradicts nothing: it goes home whichever version the user takes
    bool ends_with_document = false; // when that is deleted; else it stays, or ends by itself
    bool tells_deletion = false; // of its record, and goes when that is back
    bool has_two_owners = false; // each of which may bring it
    bool needs_parent = false; // stays out when that has gone there; else it brings it along
};
const TableRule& rule_of(std::string_view table);
inline bool is_trace(std::string_view table)
{
    return rule_of(table).is_trace;
}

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
// Columns that both rows have differ, beside those that tell nothing.
bool says_other(std::string_view table, const Json& before, const Json& now);
// The document itself as its row keeps it; null for other rows.
Json document_in(const Json& row);
// "Rechnung RE-7", "Kunde K-50"
std::string name_of(std::string_view table, const Json& row);
std::string name_of(const std::vector<RecordRow>& record);

}
