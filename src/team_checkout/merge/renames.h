#pragma once

#include "team_checkout/merge/records.h"

namespace orvedo::team_checkout {

// What has another number in the team database than in the working copy. All that refers to it follows:
// columns, documents, notes, and the audit trail.
class Renames {
public:
    // Numbered rows are known by the name of their table.
    void add(const Record& record, const std::string& new_id);
    // The record's id in the team database.
    std::string of(const Record& record) const;
    Json applied_to(const TableInfo& info, std::string_view table, Json row) const;

private:
    bool follow(Json& value, std::string_view kind) const;
    bool follow_in_json(Json& record) const;
    bool follow_in_document(Json& document, std::string_view table, const Json& row) const;
    std::string followed_in_note(const std::string& note) const;

    std::map<Record, std::string> new_ids_;
};

}
