/*
 * Keeps bank profiles, the runs that import statements, and the transactions those runs bring in.
 * An import starts with create_bank_import_run, which recognises a file by its hash, stores its
 * rows through upsert_bank_transaction and ends with update_bank_import_run; the counts written
 * there decide whether the same file is taken again. Directions are brought to one spelling both
 * when a transaction is stored and when it is listed. The normalize functions also give callers
 * comparable forms of texts and IBANs.
 */
#include "database/store_sql.h"

#include "foundation/json_access.h"
#include "foundation/text.h"

#include <algorithm>
#include <sqlite3.h>

namespace orvedo::database {

namespace {

std::string in_capitals(std::string_view text)
{
    return to_upper(trimmed(text));
}

// Rows that were stored with another spelling leave here as CREDIT or DEBIT too, so callers need
// to know only those two words.
Records with_direction(Records transactions)
{
    for (auto& transaction : transactions)
        transaction["direction"] = normalize_bank_tx_direction(text_at(transaction, "direction"));
    return transactions;
}

// What the import wrote about a CSV file: "profile detected: <id> (<name>)" or "csv_profile: <name>".
struct CsvProfile {
    std::string id;
    std::string name;

    // One known id has a fixed label; otherwise the name is shown, and the id where there is no
    // name. With neither, the label is empty.
    std::string label() const
    {
        if (to_lower(id) == "dkb_umsatzliste_v1")
            return "DKB CSV";
        return name.empty() ? id : name;
    }
};

// The log is either a JSON array, with one entry per line, or plain text, which comes back as a
// single line even if it is empty. Array entries that are objects or arrays are written out as
// JSON.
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

// The first "profile detected:" line ends the search. Until then each "csv_profile:" line that is
// not blank replaces the name found before it. A log with neither gives an empty profile.
CsvProfile csv_profile_of(const std::string& log_messages)
{
    CsvProfile profile;
    for (const auto& line : log_lines(log_messages)) {
        const auto lower = to_lower(line);
        // Without a colon find answers npos, and adding 1 wraps round to 0, so the whole line is
        // taken. Both prefixes tested below contain a colon, so there the rest is what follows it.
        const auto rest = trimmed(line.substr(std::min(line.size(), line.find(':') + 1)));
        if (lower.starts_with("profile detected:")) {
            const auto open = rest.find('(');
            if (rest.ends_with(')') && open != std::string::npos) {
                // For "abc (Bank A)" the first bracket is at 4 and last_open is 5; of 12
                // characters 12 - 5 - 1 = 6 remain, which is "Bank A", and the id is "abc".
                const auto last_open = rest.rfind('(') + 1;
                return {trimmed(rest.substr(0, open)),
                    trimmed(rest.substr(last_open, rest.size() - last_open - 1))};
            }
            // Without a name in brackets the rest is the id, and a name from an earlier
            // "csv_profile:" line is kept.
            profile.id = rest;
            return profile;
        }
        if (lower.starts_with("csv_profile:") && !rest.empty())
            profile.name = rest;
    }
    return profile;
}

}

// The codes CRDT and DBIT become the words used here, so " crdt " gives CREDIT. Any other word
// passes through trimmed and in capitals, and counts as neither credit nor debit unless it is one
// of those two words.
std::string normalize_bank_tx_direction(std::string_view direction)
{
    const auto word = in_capitals(direction);
    return word == "CRDT" ? "CREDIT" : word == "DBIT" ? "DEBIT" : word;
}

bool is_credit_bank_tx_direction(std::string_view direction)
{
    return normalize_bank_tx_direction(direction) == "CREDIT";
}

bool is_debit_bank_tx_direction(std::string_view direction)
{
    return normalize_bank_tx_direction(direction) == "DEBIT";
}

// Lower case comes first because the table lists only small letters: "Größe" becomes "größe" and
// then "groesse". Both sides of a comparison must go through here.
std::string normalize_bank_match_text(std::string_view text)
{
    constexpr const char* FOLDED[][2] = {{"ä", "ae"}, {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}};
    auto folded = to_lower(text);
    for (const auto& [letter, plain] : FOLDED)
        folded = replace_all(std::move(folded), letter, plain);
    return collapse_blanks(folded);
}

// Drops blanks and punctuation, so "de12 3456" and "DE12-3456" both give "DE123456". It works on
// code points so that a character of several bytes is judged as a whole.
std::string normalize_bank_match_iban(std::string_view iban)
{
    std::u32string kept;
    for (const char32_t character : to_code_points(to_upper(iban)))
        if (is_letter_or_digit(character))
            kept += character;
    return from_code_points(kept);
}

// Does nothing once there is a profile, so it may be called again. The first one takes its bank
// details from the supplier with the highest id, or stays blank if there is none. The check and
// the insert share a transaction.
void SQLiteStore::init_default_profile()
{
    in_transaction(*this, [](SQLite::Database& db) {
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

Records SQLiteStore::get_bank_profiles() const
{
    auto db = conn();
    return query(db, "SELECT * FROM bank_profiles ORDER BY is_default DESC, profile_name");
}

// Without an id a profile is added, with one that row is updated. Columns the caller leaves out
// are written as null, so an update must be given the whole profile and not just the changed
// fields.
long long SQLiteStore::upsert_bank_profile(const Json& profile)
{
    if (get(profile, "profile_name").is_null())
        throw StoreError("profile_name is required");
    const bool is_default = flag_at(profile, "is_default");
    Json row = {{"profile_name", profile["profile_name"]}, {"is_default", int(is_default)}};
    for (const auto* column : {"iban", "bic", "bank_name", "account_holder"})
        row[column] = get(profile, column);

    return in_transaction(*this, [&](SQLite::Database& db) {
        const auto& given = get(profile, "id");
        if (!is_unset(given))
            update_row(db, "bank_profiles", row, "id", given);
        // The id may arrive as a number or as text; going through text accepts both.
        const long long id
            = is_unset(given) ? insert_row(db, "bank_profiles", row) : std::stoll(as_text(given));
        // At most one profile is to be the default: the others lose the flag in the same
        // transaction, after the id of a new row is known.
        if (is_default)
            execute(db, "UPDATE bank_profiles SET is_default = 0 WHERE id <> ?", {id});
        return id;
    });
}

// Answers the run to import into, or nothing if this content was taken before. A run that kept 3
// rows, or found 3 duplicates, blocks the file even under another name; one where both counts are
// 0 is used again under its old id.
std::optional<long long> SQLiteStore::create_bank_import_run(
    const std::string& file_name, const std::string& file_hash)
{
    return in_transaction(*this, [&](SQLite::Database& db) -> std::optional<long long> {
        const auto run = query_row(db,
            "SELECT id, counts_imported + counts_duplicates AS kept FROM bank_import_runs WHERE "
            "file_hash_sha256 = ?",
            {file_hash});
        if (run.is_null())
            return insert_row(
                db, "bank_import_runs", {{"file_name", file_name}, {"file_hash_sha256", file_hash}});
        if (number_at(run, "kept") > 0)
            return std::nullopt;
        // That import broke off or understood nothing: the statement must still get in.
        execute(db,
            "UPDATE bank_import_runs SET file_name = ?, import_time = CURRENT_TIMESTAMP, status = 'SUCCESS',"
            " counts_total = 0, counts_errors = 0, log_messages = NULL WHERE id = ?",
            {file_name, run["id"]});
        return run["id"].get<long long>();
    });
}

// Must follow the import: the imported and duplicate counts stored here are what
// create_bank_import_run adds up when the same file is offered again.
void SQLiteStore::update_bank_import_run(long long run_id, const BankImportResult& result)
{
    auto db = conn();
    execute(db,
        "UPDATE bank_import_runs SET status = ?, counts_total = ?, counts_imported = ?, counts_duplicates = "
        "?,"
        " counts_errors = ?, log_messages = ? WHERE id = ?",
        {result.status, result.total, result.imported, result.duplicates, result.errors, result.logs,
            run_id});
}

Records SQLiteStore::list_bank_import_runs() const
{
    auto db = conn();
    auto runs = query(db,
        "SELECT id, import_time AS created_at, file_name, status, counts_total, counts_imported, "
        "counts_duplicates,"
        " counts_errors, log_messages FROM bank_import_runs ORDER BY import_time DESC, id DESC");
    for (auto& run : runs) {
        const auto profile = csv_profile_of(text_at(run, "log_messages"));
        run["csv_profile_id"] = profile.id;
        run["csv_profile_name"] = profile.name;
        run["csv_profile_label"] = profile.label();
    }
    return runs;
}

// Only adds: a transaction that is already there stays as it is and the answer is false. Columns
// the caller leaves out go in as null, except the currency, which becomes EUR.
bool SQLiteStore::upsert_bank_transaction(const Json& transaction)
{
    auto row = Json::object();
    for (const auto* column : {"bank_profile_id", "bank_import_run_id", "tx_uid", "tx_fingerprint",
             "booking_date", "value_date", "amount", "currency", "direction", "counterparty_name",
             "counterparty_iban", "counterparty_bic", "purpose", "refs_json"})
        row[column] = get(transaction, column);
    if (is_missing(transaction, "currency"))
        row["currency"] = "EUR";
    row["direction"] = normalize_bank_tx_direction(as_text(row["direction"]));
    try {
        auto db = conn();
        insert_row(db, "bank_transactions", row);
        return true;
    } catch (const SQLite::Exception& error) {
        // The fingerprint is the only thing that must be unique; every other refusal is a fault.
        if (error.getExtendedErrorCode() == SQLITE_CONSTRAINT_UNIQUE)
            return false;
        throw;
    }
}

// Profile 0 lists the transactions of all profiles; ?1 is used twice but bound once. The left join
// keeps transactions that belong to no import run, and one without links has an allocated amount
// of 0.
Records SQLiteStore::list_bank_transactions(long long profile_id) const
{
    auto db = conn();
    return with_direction(query(db,
        "SELECT t.*, r.import_time,"
        " (SELECT COALESCE(SUM(mapped_amount), 0) FROM bank_tx_links WHERE bank_transaction_id = t.id) AS "
        "allocated_amount"
        " FROM bank_transactions t LEFT JOIN bank_import_runs r ON r.id = t.bank_import_run_id"
        " WHERE ?1 = 0 OR t.bank_profile_id = ?1 ORDER BY t.booking_date DESC, t.id DESC",
        {profile_id}));
}

// Unlike in list_bank_transactions, 0 does not mean all profiles here. ABS lets outgoing payments
// count like incoming ones: -119.70 with 39.90 allocated compares 11970 with 3990 and is listed;
// with 119.70 allocated both sides are 11970 and it drops out.
Records SQLiteStore::list_unmatched_bank_transactions(long long profile_id) const
{
    auto db = conn();
    // In cents: three payments of 39.90 cover 119.70, though their sum as a floating-point number falls
    // short.
    return with_direction(query(db,
        "SELECT * FROM (SELECT t.*,"
        " (SELECT COALESCE(SUM(mapped_amount), 0) FROM bank_tx_links WHERE bank_transaction_id = t.id) AS "
        "allocated_amount"
        " FROM bank_transactions t WHERE t.bank_profile_id = ?)"
        " WHERE ROUND(ABS(amount) * 100) > ROUND(allocated_amount * 100) ORDER BY booking_date DESC, id DESC",
        {profile_id}));
}

}
