#pragma once

#include <SQLiteCpp/Database.h>
#include <string>

namespace orvedo::parties {

// Which of the checked texts another record of the master data carries already.
struct Similar {
    bool name_zip = false;
    bool email = false;
    bool vat_id = false;

    bool any() const { return name_zip || email || vat_id; }
};
struct SimilarQuery {
    std::string name;
    std::string zip_code;
    std::string email;
    std::string vat_id;
    std::string exclude_number; // the record being edited
    std::string exclude_id; // the same: it may have none, or another one since
};

// The names under which a table of master data keeps what duplicates are looked for by.
struct SimilarColumns {
    const char* table;
    const char* number;
    const char* email;
    const char* second_zip;
};
Similar find_similar(SQLite::Database& db, const SimilarColumns& columns, const SimilarQuery& query);

}
