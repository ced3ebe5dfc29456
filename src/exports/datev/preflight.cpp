/*
 * Checks the DATEV settings before an export, puts the findings into words and reads the settings
 * into typed values. Preflight looks at the block as it is stored and sorts what it finds into
 * blockers and warnings. DatevSettings reads the same block but fills gaps from the fallback
 * settings, so a value can be reported as missing and still have a usable substitute. Both share
 * the helpers for whole numbers, encoding names and account numbers.
 */
#include "exports/datev/preflight.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>

namespace orvedo::exports {

namespace {

constexpr int SHORTEST_ACCOUNT = 4;
constexpr int LONGEST_ACCOUNT = 8;
constexpr long long USUAL_DEBTOR_START = 1400001;

// The substitute for a setting, from the same block of the fallback settings.
const Json& usual(std::string_view key)
{
    return get(object_at(fallback_settings(), "datev.extf700"), key);
}

// Goes through text, so the number 6 and the text " 6 " both give 6. What is no whole number gives
// nothing.
std::optional<long long> whole_number(const Json& value)
{
    return parse_integer(trimmed(as_text(value)));
}

// An empty object counts as none, just like a missing value or one of another type.
bool has_entries(const Json& value)
{
    return value.is_object() && !value.empty();
}

// The numbers under which the tax adviser knows himself and his client.
struct Identity {
    // The key in the settings block; code is only the beginning of the issue's code, to which
    // _MISSING or _INVALID is added.
    const char* key;
    const char* code;
    const char* name;
    long long lowest;
    long long highest;
};
// Both limits are allowed: 1001 passes as advisor number, 1000 is blocked.
constexpr Identity IDENTITIES[] = {{"advisor_number", "DATEV_ADVISOR_NUMBER", "Beraternummer", 1001, 9999999},
    {"client_number", "DATEV_CLIENT_NUMBER", "Mandantennummer", 1, 99999}};

class Preflight {
public:
    explicit Preflight(const Json& settings)
        : settings_(settings), block_(object_at(settings, "datev.extf700"))
    {
    }

    // The order of the checks is the order in which the user reads the findings. A failed check
    // does not stop the others, so one run shows them all. The result is moved out at the end,
    // which makes an object good for one run.
    DatevPreflightResult run()
    {
        for (const auto& identity : IDENTITIES)
            check_identity(identity);
        check_account_length();
        // Normalised first, so "UTF8_BOM" passes as "utf-8-sig". An empty mode is blocked here,
        // although DatevSettings would replace it.
        const auto encoding = normalize_datev_encoding_mode(text("encoding_mode"));
        if (encoding != "utf-8-sig" && encoding != "cp1252")
            block("encoding_mode", "DATEV_ENCODING_MODE_INVALID",
                "Encoding muss utf8_bom/utf-8-sig oder cp1252 sein.");
        if (!has_entries(get(block_, "revenue_accounts_by_vat")))
            block("revenue_accounts_by_vat", "DATEV_REVENUE_ACCOUNTS_MISSING",
                "Erlöskonten je USt-Satz fehlen.");
        // Keys that are not set at all are fine, as DatevSettings then takes the usual ones. Keys
        // that are set but empty would suppress those, so they block.
        if (const auto& keys = get(block_, "vat_keys_by_vat"); !is_unset(keys) && !has_entries(keys))
            block("vat_keys_by_vat", "DATEV_VAT_KEYS_MISSING", "DATEV-Steuerschlüssel je USt-Satz fehlen.");
        check_debtor_start();
        // Only the JSON value true switches this on; the text "true" does not. The message names
        // the account that DatevSettings works out, already cut to the account length.
        if (get(block_, "export_dunning") == true && text("dunning_fee_account").empty())
            warn("dunning_fee_account", "DATEV_DUNNING_FEE_ACCOUNT_MISSING",
                "Mahnungs-Export ist aktiv, aber Erlöskonto Mahngebühren fehlt. Gebucht wird auf "
                    + DatevSettings(settings_).dunning_fee_account + ".");
        // An empty template does not block, since DatevSettings puts the usual one in its place.
        if (text("booking_text_template").empty())
            warn("booking_text_template", "DATEV_BOOKING_TEXT_TEMPLATE_EMPTY",
                "Buchungstext-Template ist leer.", Audience::report);
        if (text("document_ref_template").empty())
            warn("document_ref_template", "DATEV_DOCUMENT_REF_TEMPLATE_EMPTY",
                "Belegreferenz-Template ist leer.", Audience::report);
        return std::move(result_);
    }

private:
    std::string text(const char* key) const { return trimmed_at(block_, key); }

    void block(const char* key, const std::string& code, const std::string& message)
    {
        // The prefix is what place_in_settings looks for.
        result_.blockers.push_back({code, message, std::string("datev.extf700.") + key});
    }
    void warn(
        const char* key, const char* code, const std::string& message, Audience audience = Audience::user)
    {
        result_.warnings.push_back({code, message, std::string("datev.extf700.") + key, audience});
    }

    // Each return ends the check, so a number gets at most one finding: missing, then not numeric,
    // then out of range.
    void check_identity(const Identity& identity)
    {
        const auto number = text(identity.key);
        const std::string name = identity.name;
        const auto code = std::string(identity.code);
        if (number.empty())
            return block(identity.key, code + "_MISSING", name + " fehlt.");
        if (!is_account(number))
            return block(identity.key, code + "_INVALID", name + " muss numerisch sein.");
        // Digits alone can still be too many for an integer. That gives no value and is reported
        // as out of range.
        const auto value = parse_integer(number);
        if (!value || *value < identity.lowest || *value > identity.highest)
            block(identity.key, code + "_INVALID",
                name + " muss zwischen " + std::to_string(identity.lowest) + " und "
                    + std::to_string(identity.highest) + " liegen.");
    }

    void check_account_length()
    {
        const auto length = whole_number(get(block_, "account_length"));
        // A text that is no number is reported as missing too.
        if (!length)
            block("account_length", "DATEV_ACCOUNT_LENGTH_MISSING", "Sachkontenlänge fehlt.");
        else if (*length < SHORTEST_ACCOUNT || *length > LONGEST_ACCOUNT)
            block("account_length", "DATEV_ACCOUNT_LENGTH_INVALID",
                "Sachkontenlänge muss zwischen 4 und 8 liegen.");
    }

    void check_debtor_start()
    {
        const auto start = whole_number(get(block_, "debtor_start_number"));
        // An unreadable length becomes 0 here; check_account_length has already reported it.
        const auto length = whole_number(get(block_, "account_length")).value_or(0);
        if (!start || *start <= 0)
            warn("debtor_start_number", "DATEV_DEBTOR_START_NUMBER_INVALID",
                "Debitor-Startnummer fehlt oder ist ungültig.", Audience::report); // the usual one counts
        else if (*start < USUAL_DEBTOR_START
            && !is_debtor_account(std::to_string(*start), static_cast<int>(length)))
            warn("debtor_start_number", "DATEV_DEBTOR_START_NUMBER_RANGE_UNUSUAL",
                "Debitor-Startnummer liegt unter 1400001 (empfohlener DATEV-Standardbereich).");
    }

    const Json& settings_;
    const Json& block_;
    DatevPreflightResult result_;
};

}

DatevPreflightResult preflight_datev_extf700_settings(const Json& settings)
{
    return Preflight(settings).run();
}

// Blockers come first, with an empty line between the groups, and an empty group leaves out its
// title. A line reads "- [DATEV_CLIENT_NUMBER_MISSING] Mandantennummer fehlt.
// (datev.extf700.client_number)".
std::string format_datev_issues(
    const std::vector<DatevIssue>& blockers, const std::vector<DatevIssue>& warnings)
{
    std::vector<std::string> lines;
    const auto add = [&](const char* title, const std::vector<DatevIssue>& issues) {
        if (issues.empty())
            return;
        if (!lines.empty())
            lines.emplace_back();
        lines.emplace_back(title);
        for (const auto& issue : issues)
            lines.push_back(fmt::format(
                "- [{}] {} ({})", text_or(issue.code, "?"), issue.message, text_or(issue.field_path, "-")));
    };
    add("Blocker:", blockers);
    add("Warnungen:", warnings);
    return lines.empty() ? "Keine Probleme gemeldet." : join(lines, "\n");
}

// One issue from the DATEV block is enough for the hint. With none the answer is empty, so that
// nobody is sent to the settings for a fault that lies elsewhere.
std::string place_in_settings(const std::vector<DatevIssue>& issues)
{
    const bool is_there = std::ranges::any_of(
        issues, [](const DatevIssue& issue) { return issue.field_path.starts_with("datev.extf700."); });
    return is_there ? "Die Angaben gehören in die Einstellungen unter „DATEV Export“. Sie gelten, sobald sie "
                      "gespeichert sind."
                    : "";
}

DatevSettings::DatevSettings(const Json& settings) : block(object_at(settings, "datev.extf700"))
{
    // The stored text counts when something is left after trimming, else the usual one.
    const auto text = [&](const char* key) { return text_or(trimmed_at(block, key), as_text(usual(key))); };
    // 0 counts as not set.
    const auto number = [&](const char* key) {
        const auto value = whole_number(get(block, key)).value_or(0);
        return value ? value : whole_number(usual(key)).value_or(0);
    };
    advisor_number = text("advisor_number");
    client_number = text("client_number");
    account_length = static_cast<int>(number("account_length"));
    encoding_mode = normalize_datev_encoding_mode(text("encoding_mode"));
    debtor_start_number = number("debtor_start_number");
    // No substitute here: without accounts of its own the block gets the blocker from Preflight.
    revenue_accounts_by_vat = get(block, "revenue_accounts_by_vat");
    const auto& keys = get(block, "vat_keys_by_vat");
    vat_keys_by_vat = is_unset(keys) ? usual("vat_keys_by_vat") : keys;
    booking_text_template = text("booking_text_template");
    belegdatum_format = text("belegdatum_format");
    belegfeld1_maxlen = static_cast<int>(number("belegfeld1_maxlen"));
    belegfeld1_strategy = text("belegfeld1_strategy");
    belegfeld2_maxlen = static_cast<int>(number("belegfeld2_maxlen"));
    export_dunning = get(block, "export_dunning") == true;
    dunning_fee_account = text("dunning_fee_account");
    // The usual one is filled up with zeros: where accounts are shorter, 840500 is 8405.
    while (std::ssize(dunning_fee_account) > account_length && dunning_fee_account.ends_with('0'))
        dunning_fee_account.pop_back();
    // Index 0 holds stage 1, so the keys begin with dunning_fee_stage1. Here the usual fee steps
    // in only when no number can be read; there is no test for 0 as above.
    for (size_t i = 0; i < dunning_fees.size(); ++i) {
        const auto key = "dunning_fee_stage" + std::to_string(i + 1);
        const auto fee = sales::stored_number(get(block, key));
        dunning_fees[i] = fee ? *fee : sales::stored_number(usual(key)).value_or(Decimal());
    }
}

// Only "utf8_bom" is translated. Other names come back trimmed and in lower case, even unknown
// ones, which Preflight then blocks.
std::string normalize_datev_encoding_mode(std::string_view mode)
{
    const auto name = to_lower(trimmed(mode));
    return name == "utf8_bom" ? "utf-8-sig" : name;
}

// Plain digits only, without sign or blanks; an empty text is no account. The length is not
// checked.
bool is_account(std::string_view number)
{
    return !number.empty() && number.find_first_not_of("0123456789") == number.npos;
}

// Debtor accounts have one digit more than general ones and begin with 1 to 6. With length 4,
// "10000" is one, while "1000" is too short and "70000" begins too high. is_account must come
// first, as front needs a text that is not empty.
bool is_debtor_account(std::string_view number, int account_length)
{
    return is_account(number) && number.size() == static_cast<size_t>(account_length) + 1
        && number.front() >= '1' && number.front() <= '6';
}

}
