#pragma once

#include "team_checkout/merge/records.h"

#include <functional>

namespace orvedo::team_checkout {

// What has another number in the team database than in the working copy. All that refers to it follows:
// columns, documents, notes, and the audit trail.
class Renames {
public:
    // The function knows the numbers of rows that both databases have: each numbers them by itself.
    explicit Renames(std::function<std::string(const Record&)> number_there)
        : number_there_(std::move(number_there))
    {
    }

    // Numbered rows are known by the name of their table.
    void add(const Record& record, const std::string& new_id);
    // For keeping them in a database.
    Json all() const;
    void add_all(const Json& renames);
    // The record's id in the team database.
    std::string of(const Record& record) const;
    Json applied_to(const TableInfo& info, std::string_view table, Json row) const;

private:
    bool follow(Json& value, std::string_view kind) const;
    bool follow_in_json(Json& record) const;
    bool follow_in_document(Json& document, std::string_view table, const Json& row) const;
    std::string followed_in_note(const std::string& note) const;

    std::function<std::string(const Record&)> number_there_;
    std::map<Record, std::string> new_ids_;
};

}
