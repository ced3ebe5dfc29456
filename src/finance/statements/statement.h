#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// Account statements as banks export them: one reader a format, one record out.
namespace orvedo::finance {

// One transaction.
struct StatementEntry {
    std::string uid; // the statement's own; empty when it has none
    std::string booking_date; // 2026-01-31
    std::string value_date; // the same, or empty
    double amount = 0.0; // negative for money paid
    std::string currency;
    std::string counterparty_name;
    std::string counterparty_iban;
    std::string counterparty_bic;
    std::string purpose_raw;
    std::string purpose; // every run of white space as one blank
    std::string bank_reference;
    Json refs = Json::object(); // further references, by the bank's names
    Json dkb_fields; // the columns that only this bank has, or null
    // Parts of an MT940 transaction as they stand in the file.
    std::string transaction_code;
    std::string account_owner_reference;
    std::string supplementary_details;
};

inline constexpr const char* DKB_CSV_PROFILE = "dkb_umsatzliste_v1";

// Which CSV columns were understood; empty for other formats.
struct CsvProfile {
    std::string id;
    std::string name;
    std::string label;
};

struct Statement {
    struct LogLine {
        std::string text; // stored for good
        // German, for the user: a transaction was left out, or taken with a doubt. Empty where all is well.
        std::string warning;
    };

    std::vector<StatementEntry> entries; // in the order of the file
    std::set<std::string> own_accounts; // the user's, also the one that the file itself names
    std::vector<LogLine> log;
    std::string refusal; // why the file as a whole could not be read, in German
    CsvProfile csv_profile;
    Json csv_head = Json::object(); // what stands above the columns of a DKB export

    // The IBAN stored with a payment; empty where an older import took the user's own for the payer's.
    std::string payer_account(const std::string& iban) const;
    void note(std::string text) { log.push_back({std::move(text), {}}); }
    void warn(std::string text, std::string warning) { log.push_back({std::move(text), std::move(warning)}); }
};

enum class StatementFormat { camt053, mt940, csv };
// "CAMT053", "MT940" or "CSV".
const char* statement_format_name(StatementFormat format);
// By the file's extension, else by how its text begins.
std::optional<StatementFormat> detect_statement_format(
    const std::filesystem::path& file, std::string_view bytes);

// The file is no statement of that format; the text is German, for the user.
struct StatementError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// The user's own accounts are IBANs without blanks. Throws StatementError.
Statement read_statement(
    StatementFormat format, std::string_view bytes, const std::set<std::string>& own_accounts = {});

}
