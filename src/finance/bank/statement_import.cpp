/*
 * Brings a bank statement file into `bank_transactions`, together with an import run that keeps
 * the counts and the log. `import_file` reads the file, settles its format and parses it;
 * `store_statement` then creates the run, computes fingerprints, looks for likely duplicates and
 * writes the rows, all in one transaction. A file that cannot be parsed goes to `failed`, which
 * stores a run with the error instead. Files that are missing, unreadable or of unknown format are
 * refused before any run exists.
 */
#include "finance/bank/statement_import.h"

#include "database/rows.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/likely_duplicates.h"
#include "foundation/event_log.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <cmath>
#include <fmt/format.h>
#include <unordered_set>

namespace orvedo::finance {

namespace {

const Logger LOG("bank_import");

// Indexed by the numeric value of `ImportReason`: the order must follow that enum, and a new
// reason needs its text at the same place.
constexpr const char* REASONS[] = {"error", "duplicate_file", "success", "duplicate_only", "profile_mismatch",
    "no_importable_rows", "parse_warning", "likely_duplicates"};

struct File {
    std::string name;
    std::string hash;
    StatementFormat format;
};

// Completes a run that was created earlier: the transactions need its id before the counts are
// known.
void finish_run(SQLite::Database& db, long long run, const ImportResult& result, const Json& log)
{
    BankImports::update_bank_import_run(db, run,
        {result.status, result.total, result.imported, result.duplicates, result.errors,
            to_compact_json(log)});
}

// Returns one of its two arguments by reference, so the caller must keep both alive while it uses
// the result.
const std::string& reference_of(const StatementEntry& entry, const std::string& end_to_end_id)
{
    return entry.bank_reference.empty() ? end_to_end_id : entry.bank_reference;
}

// Stored for ever, and what tells one transaction from another: its text must never change.
std::string fingerprint_text(const StatementEntry& entry)
{
    // The amount goes in as Json writes a double, so -12.5 and not -12.50. Any other notation
    // would change the hash, and transactions already stored would come in a second time.
    return fmt::format(
        "{}|{}|{}|{}", entry.booking_date, Json(entry.amount).dump(), entry.counterparty_name, entry.purpose);
}

// Two different texts are not enough: both must be IBANs. A missing or otherwise written account
// number proves nothing, and the entry then counts as the same transaction.
bool are_two_accounts(std::string_view iban, std::string_view other)
{
    const auto a = compact(iban), b = compact(other);
    return a != b && is_iban(a) && is_iban(b);
}

// Two equal transactions of one file are two payments. Those of two accounts stay apart, in whichever order
// the next file has them.
std::vector<std::string> fingerprints_of(
    SQLite::Database& db, long long profile_id, const Statement& statement)
{
    SQLite::Statement stored(db,
        "SELECT counterparty_iban FROM bank_transactions WHERE bank_profile_id = ? AND tx_fingerprint = ?");
    stored.bind(1, static_cast<int64_t>(profile_id));
    const auto is_of_another = [&](const std::string& fingerprint, const StatementEntry& entry) {
        // SQLite takes no new value for a statement that has been stepped until it is reset. The
        // reset keeps the bindings, so the profile from above stays bound.
        stored.reset();
        stored.bind(2, fingerprint);
        return stored.executeStep()
            && are_two_accounts(
                statement.payer_account(stored.getColumn(0).getText()), entry.counterparty_iban);
    };
    std::vector<std::string> fingerprints;
    fingerprints.reserve(statement.entries.size());
    std::unordered_set<std::string> taken;
    for (const auto& entry : statement.entries) {
        const auto text = fingerprint_text(entry);
        auto fingerprint = sha256_hex(text);
        // Three equal entries get the hashes of text, text|2 and text|3. A later file with the
        // same three arrives at the same hashes, and the insert finds them stored. If the hash of
        // text is stored for another IBAN, even the first such entry of a file moves on to text|2.
        for (int occurrence = 2; taken.contains(fingerprint) || is_of_another(fingerprint, entry);
             ++occurrence)
            fingerprint = sha256_hex(fmt::format("{}|{}", text, occurrence));
        taken.insert(fingerprint);
        fingerprints.push_back(std::move(fingerprint));
    }
    return fingerprints;
}

// Writes the transactions of one file through one prepared statement.
class BookingWriter {
public:
    // Keeps a reference to `file`, which must outlive the writer.
    BookingWriter(SQLite::Database& db, const File& file, long long profile, long long run)
        : file_(file),
          insert_(db,
              "INSERT INTO bank_transactions (bank_profile_id, bank_import_run_id, tx_uid, tx_fingerprint,"
              " booking_date, value_date, amount, currency, direction, counterparty_name, counterparty_iban,"
              " counterparty_bic, purpose, refs_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)"
              " ON CONFLICT (bank_profile_id, tx_fingerprint) DO NOTHING")
    {
        // Places 1 and 2 are the same for all rows and survive the reset in `write`, which
        // therefore counts on from 3.
        insert_.bind(1, static_cast<int64_t>(profile));
        insert_.bind(2, static_cast<int64_t>(run));
        // In this order for good; a transaction fills in its own.
        refs_ = {{"csv_profile_id", nullptr}, {"csv_profile_name", nullptr}, {"csv_profile_label", nullptr},
            {"parser_refs", nullptr}, {"dkb", nullptr}, {"bank_reference", nullptr},
            {"raw_transaction_code", nullptr}, {"account_owner_reference_raw", nullptr},
            {"supplementary_details_raw", nullptr}, {"purpose_text_raw", nullptr},
            {"purpose_text_normalized", nullptr}, {"source_format", statement_format_name(file.format)},
            {"source_file_name", file.name}, {"import_run_id", run}};
    }

    // False when the account has the transaction already.
    bool write(const StatementEntry& entry, const std::string& fingerprint, int number)
    {
        const auto end_to_end_id = text_at(entry.refs, "EndToEndId");
        const auto& reference = reference_of(entry, end_to_end_id);
        insert_.reset();
        int place = 3;
        // From here the binds must follow the column list of the INSERT. A uid made up here
        // contains the file name and the entry's number, so it cannot recognise the same
        // transaction in another file; that is left to the fingerprint.
        insert_.bind(place++,
            entry.uid.empty() ? fmt::format("{}|{}|{}|{}|{:.2f}|{}|{}", statement_format_name(file_.format),
                file_.name, number, entry.booking_date, entry.amount, reference, entry.purpose)
                              : entry.uid);
        insert_.bind(place++, fingerprint);
        insert_.bind(place++, entry.booking_date);
        bind_text(place++, entry.value_date);
        insert_.bind(place++, entry.amount);
        insert_.bind(place++, entry.currency.empty() ? "EUR" : to_upper(entry.currency));
        // signbit also takes -0.0 for DEBIT, which a comparison with 0 would not.
        insert_.bind(place++, std::signbit(entry.amount) ? "DEBIT" : "CREDIT");
        for (const auto* text :
            {&entry.counterparty_name, &entry.counterparty_iban, &entry.counterparty_bic, &entry.purpose})
            bind_text(place++, *text);
        insert_.bind(place, to_compact_json(references(entry, reference)));
        // ON CONFLICT DO NOTHING changes no row when the profile already has the fingerprint, so
        // exec answers 0.
        return insert_.exec() > 0;
    }

private:
    void bind_text(int place, const std::string& text)
    {
        // Empty text is stored as NULL.
        if (text.empty())
            insert_.bind(place);
        else
            insert_.bind(place, text);
    }

    // Fills the one object that all rows share, and the result is valid until the next call. Each
    // key that depends on the entry must be set here every time, or the value of the previous
    // transaction would stay. The CSV label is null in other formats, as a writer serves a single
    // file.
    const Json& references(const StatementEntry& entry, const std::string& reference)
    {
        refs_["csv_profile_id"] = get(entry.refs, "csv_profile_id");
        refs_["csv_profile_name"] = get(entry.refs, "csv_profile_name");
        if (file_.format == StatementFormat::csv)
            refs_["csv_profile_label"] = text_at(entry.refs, "csv_profile_label", "CSV");
        refs_["parser_refs"] = entry.refs;
        refs_["dkb"] = entry.dkb_fields;
        refs_["bank_reference"] = reference;
        refs_["raw_transaction_code"] = entry.transaction_code;
        refs_["account_owner_reference_raw"] = entry.account_owner_reference;
        refs_["supplementary_details_raw"] = entry.supplementary_details;
        refs_["purpose_text_raw"] = entry.purpose_raw;
        refs_["purpose_text_normalized"] = entry.purpose;
        return refs_;
    }

    const File& file_;
    SQLite::Statement insert_;
    Json refs_;
};

// Needs the status and the counts to be final. The order of the tests matters: 5 of 5 known
// without an error is duplicate_only, an empty CSV with an error is profile_mismatch, and 2
// imported with 1 error is parse_warning.
ImportReason reason_of(const ImportResult& result)
{
    if (result.status == "SUCCESS")
        return ImportReason::success;
    if (result.imported == 0 && result.duplicates > 0 && result.errors == 0)
        return ImportReason::duplicate_only;
    if (result.imported == 0 && result.total == 0)
        return result.format == StatementFormat::csv && result.errors > 0 ? ImportReason::profile_mismatch
                                                                          : ImportReason::no_importable_rows;
    return result.errors > 0 ? ImportReason::parse_warning : ImportReason::no_importable_rows;
}

// Reads `result.format` without a check, so it is for results that have one; those of `refused` do
// not. The message is not part of the event.
void log_outcome(const ImportResult& result, const std::string& error_type = {})
{
    log_safe_event("bank_import_" + to_lower(statement_format_name(*result.format)),
        {{"ok", result.status == "SUCCESS"}, {"status", result.status}, {"total", result.total},
            {"imported", result.imported}, {"duplicates", result.duplicates}, {"errors", result.errors},
            {"source_format", statement_format_name(*result.format)},
            {"reason", REASONS[static_cast<int>(result.reason)]}, {"error_type", error_type}});
}

ImportResult refused(std::string message)
{
    return {.status = "ERROR", .message = std::move(message)};
}

ImportResult failed(const database::SQLiteStore& store, const File& file, const StatementError& error)
{
    ImportResult result{.status = "ERROR", .message = error.what(), .format = file.format, .errors = 1};
    auto db = store.conn();
    database::in_transaction(db, [&](SQLite::Database& db) {
        // When no run is created, the error is still logged and returned, but nothing is stored.
        if (const auto run = BankImports::create_bank_import_run(db, file.name, file.hash))
            finish_run(db, *run, result, Json::array({result.message}));
    });
    log_outcome(result, sanitize_exception(error).name);
    return result;
}

ImportResult known_file(const File& file)
{
    LOG.info("Kontoauszug bereits importiert");
    ImportResult result{.status = "WARNING", .reason = ImportReason::duplicate_file, .format = file.format};
    log_outcome(result);
    return result;
}

ImportResult store_statement(const database::SQLiteStore& store, const File& file, const Statement& statement,
    long long profile_id, LikelyDuplicates likely_duplicates)
{
    ImportResult result{.format = file.format,
        .total = static_cast<int>(statement.entries.size()),
        .csv_profile = statement.csv_profile};
    auto log = Json::array();
    if (file.format == StatementFormat::csv && statement.entries.empty())
        result.message
            = trimmed(fmt::format("CSV enthielt keine importierbaren Buchungszeilen (Profil: {}).\n{}",
                text_or(statement.csv_profile.label, "CSV"), statement.refusal));
    // Counts each error but keeps the first message. For an empty CSV that is the text set above,
    // which the warnings of the parser then do not replace.
    const auto add_error = [&](const std::string& text) {
        ++result.errors;
        if (result.message.empty())
            result.message = text;
    };
    for (const auto& line : statement.log) {
        log.push_back(line.text);
        if (!line.warning.empty())
            add_error(line.warning);
    }

    auto db = store.conn();
    // IMMEDIATE takes the write lock at once. Otherwise another import could store transactions
    // between the lookups below and the inserts, and both would take the same payment for new.
    SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
    const auto run = BankImports::create_bank_import_run(db, file.name, file.hash);
    if (!run)
        return known_file(file);
    // One for each entry, even for those that are skipped later, because fingerprints and likely
    // duplicates are both found by the entry's place.
    const auto fingerprints = fingerprints_of(db, profile_id, statement);
    std::set<size_t> known;
    // With `import` nobody looks for likely duplicates and `known` stays empty. With `ask` a find
    // ends the import before any row is written, and the result carries their number. Otherwise
    // they are left out and counted as duplicates.
    if (likely_duplicates != LikelyDuplicates::import)
        known = find_likely_duplicates(db, profile_id, statement, fingerprints);
    result.likely_duplicates = static_cast<int>(known.size());
    if (!known.empty() && likely_duplicates == LikelyDuplicates::ask) {
        result.reason = ImportReason::likely_duplicates;
        return result; // without a commit, the run is not stored either
    }
    BookingWriter writer(db, file, profile_id, *run);
    for (size_t place = 0; place < statement.entries.size(); ++place) {
        const auto& entry = statement.entries[place];
        const int number = static_cast<int>(place) + 1;
        // Skips this entry alone; the others are still stored.
        if (entry.booking_date.empty()) {
            log.push_back(fmt::format("tx {}: invalid transaction payload", number));
            add_error(fmt::format("Buchung {}: Das Buchungsdatum fehlt.", number));
        } else if (known.contains(place)) {
            log.push_back(fmt::format("tx {}: known from another file, left out", number));
            ++result.duplicates;
        } else
            ++(writer.write(entry, fingerprints[place], number) ? result.imported : result.duplicates);
    }
    // 3 new and 2 known entries are a SUCCESS, 5 known ones a WARNING. A single error also makes
    // it a WARNING, though what was imported is committed all the same.
    result.status = result.errors == 0 && result.imported > 0 ? "SUCCESS" : "WARNING";
    result.reason = reason_of(result);
    // Before the commit, so that the run's counts and its transactions are stored together; the
    // event is logged only once they are.
    finish_run(db, *run, result, log);
    transaction.commit();
    log_outcome(result);
    return result;
}

}

ImportResult BankImportService::import_file(const std::filesystem::path& path, long long profile_id,
    std::optional<StatementFormat> forced_format, LikelyDuplicates likely_duplicates) const
{
    const auto content = platform::read_file(path);
    if (content.status == platform::FileContent::Status::missing)
        return refused("Importdatei wurde nicht gefunden.");
    if (!content.ok())
        return refused(fmt::format("Die Importdatei kann nicht gelesen werden: {}", content.error));
    const auto format = forced_format ? forced_format : detect_statement_format(path, content.text);
    if (!format)
        return refused("Dateiformat konnte nicht erkannt werden (erwartet: CAMT.053, MT940 oder CSV).");

    // The hash covers the content alone, so a renamed copy has the same one. The name is kept
    // without its directory.
    const File file{from_path(path.filename()), sha256_hex(content.text), *format};
    Statement statement;
    try {
        // This connection goes out of scope with the try block, before `failed` or
        // `store_statement` asks for its own. Only a `StatementError` becomes a failed run; other
        // exceptions go on to the caller.
        auto db = store_.conn();
        statement = read_statement(file.format, content.text, BankImports::own_accounts(db));
    } catch (const StatementError& error) {
        return failed(store_, file, error);
    }
    return store_statement(store_, file, statement, profile_id, likely_duplicates);
}

}
