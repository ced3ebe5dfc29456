#pragma once

#include "database/store.h"
#include "parties/company.h"
#include "parties/party_list.h"

#include <optional>
#include <vector>

namespace orvedo::parties {

PartyKey key_of(const Company& company);

// Which company is meant, such as the one that has written a document: that of the row as long as it bears
// the name or has borne it, since rows are numbered anew when a company is restored or another database taken
// over; else the newest of that name, and last the one that was called so. Letter case counts only where
// names differ in nothing else.
const Company* find_company(std::span<const Company> companies, const PartyKey& key);
std::vector<Company> read_companies(SQLite::Database& db); // the newest last, as `find_company` takes them

// The profiles of the user's companies, in the table `suppliers`.
class Companies {
public:
    explicit Companies(const database::SQLiteStore& store) : store_(store) { }

    // Replaces the profile of its row; one without a row that of its name. A new name makes a new profile,
    // unless the company was called otherwise until now: its documents then find it under both.
    void upsert_company(const Company& company, const std::string& former_name = {});
    // The profile that was added last.
    std::optional<Company> get_company() const;
    std::optional<Company> find_company(const PartyKey& key) const;
    // The same without those that were only called so once: whom the user changes or deletes.
    std::optional<Company> find_present_company(const PartyKey& key) const;
    std::vector<Company> list_companies() const;

    // Deleted profiles are kept and can be restored. Both throw a StoreError for an unknown one.
    void delete_company(const PartyKey& key);
    // `deleted_row` tells the deleted ones apart. None comes back while another company has its name.
    void restore_company(long long deleted_row);
    database::Records list_deleted_companies() const;

    // Called by nothing yet: the program asks `find_company`.
    std::optional<Company> get_company_profile(const std::string& profile_name) const;

private:
    const database::SQLiteStore& store_;
};

}
