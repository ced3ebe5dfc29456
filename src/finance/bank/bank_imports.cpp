/*
 * Keeps the user's bank profiles and one row in bank_import_runs for each statement file, found
 * again by the file's hash. An import opens its run with create_bank_import_run and closes it with
 * update_bank_import_run; the counts written at the end decide whether the same file is taken a
 * second time. Both work on the connection they are handed, so they stand or fall with the
 * caller's transaction. Listing the runs reads the CSV profile back out of the stored log text.
 */
#include "finance/bank/bank_imports.h"

#include "database/store_sql.h"
#include "finance/statements/statement.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::finance {

using namespace database;

namespace {

// What the import wrote about a CSV file: "profile detected: <id> (<name>)" or "csv_profile: <name>".
struct LoggedProfile {
    std::string id;
    std::string name;

    // The id decides first, in any case of letters: a DKB export gets its fixed label whatever
    // name was logged. Otherwise the name, then the id, and an empty text if the log named
    // neither.
    std::string label() const
    {
        if (to_lower(id) == DKB_CSV_PROFILE)
            return "DKB CSV";
        return name.empty() ? id : name;
    }
};

// A log that is no JSON list counts as a single line, even if it holds line breaks; an empty one
// gives one empty line.
std::vector<std::string> log_lines(const std::string& messages)
{
    const auto text = trimmed(messages);
    const auto parsed = parse_json(text);
    if (!parsed || !parsed->is_array())
        return {text};
    std::vector<std::string> lines;
    for (const auto& line : *parsed)
        lines.push_back(trimmed(line.is_structured() ? to_compact_json(line) : as_text(line)));
    return lines;
}

// A "profile detected:" line ends the search. A "csv_profile:" line only sets the name and lets
// the search go on, so the last of them counts.
LoggedProfile csv_profile_of(const std::string& log_messages)
{
    LoggedProfile profile;
    for (const auto& line : log_lines(log_messages)) {
        const auto lower = to_lower(line);
        // Without a colon, find answers npos and adding 1 wraps to 0, so the whole line is kept.
        const auto rest = trimmed(line.substr(std::min(line.size(), line.find(':') + 1)));
        if (lower.starts_with("profile detected:")) {
            const auto open = rest.find('(');
            if (rest.ends_with(')') && open != std::string::npos) {
                // "profile detected: abc (My Bank)" leaves "abc (My Bank)": the id is the text
                // before position 4, the name the 7 characters from position 5.
                const auto last_open = rest.rfind('(') + 1;
                return {trimmed(rest.substr(0, open)),
                    trimmed(rest.substr(last_open, rest.size() - last_open - 1))};
            }
            // Without brackets all of it is the id, and a name from an earlier "csv_profile:" line
            // stays.
            profile.id = rest;
            return profile;
        }
        if (lower.starts_with("csv_profile:") && !rest.empty())
            profile.name = rest;
    }
    return profile;
}

}

// Does nothing once there is any profile, so it can be called repeatedly. The company is the
// supplier row with the highest id; without one the profile is still made, with empty bank
// details.
void BankImports::init_default_profile()
{
    in_transaction(store_, [](SQLite::Database& db) {
        if (!query_value(db, "SELECT 1 FROM bank_profiles LIMIT 1").is_null())
            return;
        const auto company = query_row(
            db, "SELECT iban, bic, bank, bank_account_holder FROM suppliers ORDER BY id DESC LIMIT 1");
        const auto value = [&](const char* column) { return company.is_null() ? Json("") : company[column]; };
        insert_row(db, "bank_profiles",
            {{"profile_name", "Standard"}, {"is_default", 1}, {"iban", value("iban")}, {"bic", value("bic")},
                {"bank_name", value("bank")}, {"account_holder", value("bank_account_holder")}});
    });
}

Records BankImports::get_bank_profiles() const
{
    auto db = store_.conn();
    return query(db, "SELECT * FROM bank_profiles ORDER BY is_default DESC, profile_name");
}

// An update writes the same six columns as an insert, so the caller has to pass the whole profile
// and not just what changed.
long long BankImports::upsert_bank_profile(const Json& profile)
{
    if (get(profile, "profile_name").is_null())
        throw StoreError("profile_name is required");
    const bool is_default = flag_at(profile, "is_default");
    Json row = {{"profile_name", profile["profile_name"]}, {"is_default", int(is_default)}};
    for (const auto* column : {"iban", "bic", "bank_name", "account_holder"})
        row[column] = get(profile, column);

    return in_transaction(store_, [&](SQLite::Database& db) {
        const auto& given = get(profile, "id");
        if (!is_unset(given))
            update_row(db, "bank_profiles", row, "id", given);
        const long long id
            = is_unset(given) ? insert_row(db, "bank_profiles", row) : std::stoll(as_text(given));
        // Comes after the row is written, since a new profile has its id only then. It leaves one
        // default at most; saving the default with the flag off leaves none, as no other profile
        // takes its place.
        if (is_default)
            execute(db, "UPDATE bank_profiles SET is_default = 0 WHERE id <> ?", {id});
        return id;
    });
}

// For the third source, an import in which A paid and B was paid, both with IBAN X, makes X the
// user's own. One booking without an IBAN counts as a second value and rules that import out. If
// none has an IBAN, max() is NULL and the empty text is skipped below.
std::set<std::string> BankImports::own_accounts(SQLite::Database& db)
{
    std::set<std::string> accounts;
    for (const Json& row : query(db,
             "SELECT iban FROM suppliers UNION SELECT iban FROM bank_profiles"
             // The one that an import has for all who have paid or were paid is the user's own.
             " UNION SELECT max(counterparty_iban) FROM bank_transactions GROUP BY bank_import_run_id"
             " HAVING count(DISTINCT coalesce(counterparty_iban, '')) = 1 AND count(DISTINCT direction) = 2"
             " AND count(DISTINCT coalesce(counterparty_name, purpose)) > 1"))
        if (auto iban = compact(text_at(row, "iban")); !iban.empty())
            accounts.insert(std::move(iban));
    return accounts;
}

std::optional<long long> BankImports::create_bank_import_run(
    SQLite::Database& db, const std::string& file_name, const std::string& file_hash)
{
    const auto run = query_row(db,
        "SELECT id, counts_imported + counts_duplicates AS kept FROM bank_import_runs"
        " WHERE file_hash_sha256 = ?",
        {file_hash});
    if (run.is_null())
        return insert_row(
            db, "bank_import_runs", {{"file_name", file_name}, {"file_hash_sha256", file_hash}});
    // A file with 12 duplicates and nothing new has been read and is refused; one with 12 errors
    // and nothing kept goes on under its old id.
    if (number_at(run, "kept") > 0)
        return std::nullopt;
    // The counts of imported and duplicate bookings need no reset: this point is reached only when
    // their sum is not above zero.
    execute(db,
        "UPDATE bank_import_runs SET file_name = ?, import_time = CURRENT_TIMESTAMP, status = 'SUCCESS',"
        " counts_total = 0, counts_errors = 0, log_messages = NULL WHERE id = ?",
        {file_name, run["id"]});
    return run["id"].get<long long>();
}

// Replaces the counts instead of adding to them, so it needs the totals of the whole file.
void BankImports::update_bank_import_run(
    SQLite::Database& db, long long run_id, const BankImportResult& result)
{
    execute(db,
        "UPDATE bank_import_runs SET status = ?, counts_total = ?, counts_imported = ?,"
        " counts_duplicates = ?, counts_errors = ?, log_messages = ? WHERE id = ?",
        {result.status, result.total, result.imported, result.duplicates, result.errors, result.logs,
            run_id});
}

Records BankImports::list_bank_import_runs() const
{
    auto db = store_.conn();
    auto runs = query(db,
        "SELECT id, import_time AS created_at, file_name, status, counts_total, counts_imported,"
        " counts_duplicates, counts_errors, log_messages FROM bank_import_runs"
        " ORDER BY import_time DESC, id DESC");
    // The three profile keys exist in the answer only; the table has just the log.
    for (auto& run : runs) {
        const auto profile = csv_profile_of(text_at(run, "log_messages"));
        run["csv_profile_id"] = profile.id;
        run["csv_profile_name"] = profile.name;
        run["csv_profile_label"] = profile.label();
    }
    return runs;
}

}
