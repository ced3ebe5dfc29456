#pragma once

#include "database/store.h"
#include "finance/statements/statement.h"

#include <filesystem>
#include <optional>
#include <string>

namespace orvedo::finance {

enum class ImportReason {
    error, // no statement, or none that can be read
    duplicate_file, // the same bytes were imported before
    success,
    duplicate_only, // all transactions were there already
    profile_mismatch, // a CSV file whose columns were not understood
    no_importable_rows,
    parse_warning, // something was left out, or taken with a doubt
    likely_duplicates, // nothing is stored: the user has to say what to do with them
};

// What became of the file. The counts are those of its import run.
struct ImportResult {
    std::string status; // "SUCCESS", "WARNING" or "ERROR"
    ImportReason reason = ImportReason::error;
    std::string message; // for the user; empty when there is nothing to say
    std::optional<StatementFormat> format;
    int total = 0;
    int imported = 0;
    int duplicates = 0;
    int errors = 0;
    int likely_duplicates = 0; // probably brought by another file, in other words
    CsvProfile csv_profile;
};

enum class LikelyDuplicates { ask, leave_out, import };

// Brings account statements into the database. The run and all its transactions are stored together or not at
// all; a transaction that another statement has brought already is counted and left alone.
class BankImportService {
public:
    explicit BankImportService(const database::SQLiteStore& store) : store_(store) { }

    // Throws SQLite::Exception when the database does not take the transactions; nothing is stored then.
    ImportResult import_file(const std::filesystem::path& file, long long profile_id,
        std::optional<StatementFormat> forced_format = std::nullopt,
        LikelyDuplicates likely_duplicates = LikelyDuplicates::ask) const;

private:
    const database::SQLiteStore& store_;
};

}
