#pragma once

#include "database/store.h"

#include <set>

namespace orvedo::finance {

struct BankImportResult {
    std::string status; // "SUCCESS", "WARNING" or "ERROR"
    int total = 0;
    int imported = 0;
    int duplicates = 0;
    int errors = 0;
    std::string logs; // a JSON list of lines
};

// The user's bank accounts and the statement files read into them.
class BankImports {
public:
    explicit BankImports(const database::SQLiteStore& store) : store_(store) { }

    // Makes a first account from the company's bank details.
    void init_default_profile();
    database::Records get_bank_profiles() const;

    // Both belong into the database's transaction that stores what the file brings. Answers nothing when the
    // file was read before; one that broke off or understood nothing may be tried again.
    static std::optional<long long> create_bank_import_run(
        SQLite::Database& db, const std::string& file_name, const std::string& file_hash);
    static void update_bank_import_run(
        SQLite::Database& db, long long run_id, const BankImportResult& result);
    database::Records list_bank_import_runs() const;
    // The IBANs of the user's companies and accounts, without blanks.
    static std::set<std::string> own_accounts(SQLite::Database& db);

    // Called by nothing yet.
    long long upsert_bank_profile(const Json& profile);

private:
    const database::SQLiteStore& store_;
};

}
