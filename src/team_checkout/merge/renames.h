#pragma once

#include "team_checkout/merge/records.h"
#include "team_checkout/merge/same_rows.h"

namespace orvedo::team_checkout {

// What has another number in the team database than in the working copy, for each of them numbers its rows by
// itself. All that refers to it follows: columns, documents, notes, and the audit trail.
class Renames {
public:
    // `basis` is the same as the copy was when it came from the team.
    Renames(TableRows& team, TableRows& copy, TableRows& basis) : team_(team), copy_(copy), basis_(basis) { }

    // Numbered rows are known by the name of their table.
    void add(const Record& record, const std::string& new_id);
    // For keeping them in a database.
    Json all() const;
    void add_all(const Json& renames);

    // The number of a row that the team no longer has.
    static constexpr const char* GONE = "0";
    // The record's id in the team database.
    std::string of(const Record& record);
    Json applied_to(std::string_view table, Json row);
    // Some columns of the changed row, which say what they mean beside the others only.
    Json applied_to(const RowChange& change, const Json& columns);
    // The team's row that one of the working copy is.
    Match find_there(const std::string& table, const Json& row);
    Match find_there(const RowChange& change);

    // Gives a record another number that both databases leave free, and answers it.
    std::string give_free_number(const Record& record);
    // The same for a new row of the working copy, if its table numbers them and the team has that number.
    void number(const std::string& table, const Json& new_row);

private:
    std::string number_there(const Record& row);
    long long next_number(const std::string& table);
    bool follow(Json& value, std::string_view kind);
    bool follow_in_json(Json& record);
    bool follow_in_document(Json& document, std::string_view table, const Json& row);
    std::string followed_in_note(const std::string& note);

    TableRows& team_;
    TableRows& copy_;
    TableRows& basis_;
    std::map<Record, std::string> new_ids_;
    std::map<Record, std::string> numbers_there_;
    std::map<std::string, long long> last_numbers_;
};

}
