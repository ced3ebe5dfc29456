/*
 * Turns the CSV text of a bank export into entries, warnings and notes of a `Statement`.
 * Separators are tried until a line looks like a heading; its columns are mapped to places, and
 * each `Row` reads its cells through that map. Files with DKB's columns go through `read_dkb`,
 * others through `read_generic`, for which `amount_mode` first looks at all rows to see how the
 * direction is shown. Rows that are no transactions are left out with a note or warning, without
 * stopping the rest. Account numbers are sorted out last, since telling the user's own from the
 * payers' takes all entries.
 */
#include "finance/statements/readers.h"

#include "foundation/files/csv.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

// The order is that of the lists in `GENERIC_NAMES` and `DKB_NAMES`, which are filled by position.
// A new column needs its list at the same place in both, and `COLUMN_COUNT` has to stay last.
enum Column {
    BOOKING_DATE,
    VALUE_DATE,
    AMOUNT,
    DIRECTION,
    DEBIT,
    CREDIT,
    PURPOSE,
    BANK_REFERENCE,
    NAME,
    IBAN,
    CURRENCY,
    STATUS,
    PAYER,
    PAYEE,
    CREDITOR_ID,
    MANDATE,
    CUSTOMER_REFERENCE,
    BOOKING_TEXT,
    BALANCE_EFFECT,
    UNCLEAR_IBAN,
    COLUMN_COUNT
};

// A column is called by the first of these names that the file has. "Betrag (€)" and "betrag" are one.
using Names = std::array<std::vector<std::string_view>, COLUMN_COUNT>;

// Within a list the earlier name wins, wherever its column stands in the file. "iban" is in two
// lists: beside a "partner iban" it fills `UNCLEAR_IBAN` alone, but without a better name both
// columns point to the same place, which `read_bank_csv` checks at the end.
const Names GENERIC_NAMES = {{
    {"booking_date", "buchungsdatum", "buchungstag", "date", "booking date", "buchung", "datum",
        "buchungsdatum (utc)", "settlement date (utc)", "completed date", "date completed (utc)",
        "datum des abschlusses", "abschlussdatum", "belegdatum"},
    {"value_date", "valutadatum", "wertstellung", "valuta", "value date", "wertstellungsdatum", "wert",
        "wertstellung (valuta)", "wertstellungsdatum (utc)"},
    {"amount", "betrag", "umsatz", "amount signed", "betrag (eur)", "amount (eur)", "brutto", "betrag in eur",
        "umsatz in eur", "betrag in euro", "umsatz (eur)", "betrag (inkl. mwst.)", "total amount (incl. vat)",
        "buchungsbetrag", "gross"},
    {"direction", "typ", "creditdebit", "richtung", "umsatztyp", "soll/haben", "s/h"},
    {"debit", "soll", "lastschrift"},
    {"credit", "haben", "gutschrift"},
    {"purpose", "verwendungszweck", "vorgang/verwendungszweck", "payment reference", "buchungstext",
        "beschreibung", "text", "betreff", "reference", "description", "transaktionsbeschreibung"},
    {"bank_reference", "referenz", "endtoendid", "kundenreferenz", "mandatsreferenz", "ref",
        "rechnungsnummer"},
    {"counterparty_name", "gegenpartei", "name", "auftraggeber", "empfaenger",
        "beguenstigter/zahlungspflichtiger", "name zahlungsbeteiligter", "empfaenger/zahlungspflichtiger",
        "auftraggeber/empfaenger", "beguenstigter/auftraggeber", "auftraggeber/beguenstigter",
        "sender/empfaenger", "payee", "partner name", "name der gegenpartei", "counterparty name",
        "counterparty", "empfaenger 1"},
    {"counterparty_iban", "iban zahlungsbeteiligter", "iban der gegenpartei", "partner iban", "gegenkonto",
        "iban", "konto/iban", "kontonummer/iban", "iban/kontonummer", "iban/konto-nr.", "account number",
        "kontonummer"},
    {"currency", "waehrung", "payment currency", "buchungswaehrung"},
    {"status", "info", "state"},
    {"payer name"},
    {"payee name"},
    {},
    {},
    {},
    {"buchungstext", "description"},
    {"auswirkung auf guthaben", "balance impact"},
    {"iban", "account number", "kontonummer"},
}};

// An empty list means that the column is not looked for and reads as empty. The last two columns
// have no list here, which comes to the same.
const Names DKB_NAMES = {{
    {"buchungsdatum"},
    {"wertstellung"},
    {"betrag"},
    {"umsatztyp"},
    {},
    {},
    {"verwendungszweck"},
    {},
    {},
    {"iban"},
    {},
    {"status"},
    {"zahlungspflichtige*r", "zahlungspflichtiger"},
    {"zahlungsempfaenger*in", "zahlungsempfangerin"},
    {"glaeubiger-id"},
    {"mandatsreferenz"},
    {"kundenreferenz"},
    {},
}};

const CsvProfile GENERIC{"default_phase1", "Default CSV Phase1", "Default CSV Phase1"};
const CsvProfile DKB{DKB_CSV_PROFILE, "DKB CSV", "DKB CSV"};

enum class Direction { unknown, credit, debit };

// The whole word has to match, whatever its case: "s" is a debit, while a text like "Lastschrift"
// is unknown. The caller decides what unknown means, as generic files may use such a column for
// other things.
Direction direction_of(std::string_view word)
{
    constexpr std::string_view CREDITS[] = {"CREDIT", "CRDT", "H", "HABEN", "EIN", "EINGANG"};
    constexpr std::string_view DEBITS[] = {"DEBIT", "DBIT", "S", "SOLL", "AUS", "AUSGANG"};
    const auto name = to_upper(trimmed(word));
    if (std::ranges::find(CREDITS, name) != std::end(CREDITS))
        return Direction::credit;
    return std::ranges::find(DEBITS, name) != std::end(DEBITS) ? Direction::debit : Direction::unknown;
}

using Places = std::array<std::optional<size_t>, COLUMN_COUNT>;

Places find_columns(const std::vector<std::string>& header, const Names& names)
{
    std::vector<std::string> keys;
    for (const auto& name : header)
        keys.push_back(letters_and_digits(name));
    // Columns that are not found stay without a place, and `Row::at` then answers with an empty
    // text.
    Places places;
    for (size_t column = 0; column < COLUMN_COUNT; ++column)
        for (const auto name : names[column]) {
            // Searched from the back, so of two columns with the same name the last one counts.
            const auto found = std::ranges::find(keys.rbegin(), keys.rend(), letters_and_digits(name));
            if (found == keys.rend())
                continue;
            // Turns the reverse iterator into an index from the front. With three columns and a
            // hit on the last, `keys.rend() - found` is 3 and the place is 2.
            places[column] = static_cast<size_t>(keys.rend() - found - 1);
            break;
        }
    return places;
}

// Some banks write "S" and "H" below a column without a name.
void find_nameless_direction(const std::vector<std::string>& header, Places& places)
{
    const auto nameless
        = std::ranges::find_if(header, [](const auto& name) { return letters_and_digits(name).empty(); });
    // A named direction column goes first; otherwise the first nameless one is taken. If it holds
    // something other than directions, `amount_mode` sees that from its words.
    if (!places[DIRECTION] && nameless != header.end())
        places[DIRECTION] = static_cast<size_t>(nameless - header.begin());
}

bool is_header(const std::vector<std::string>& fields)
{
    const auto places = find_columns(fields, GENERIC_NAMES);
    // One amount column will do, but of debit and credit both are needed, since one alone would
    // lose half of the transactions.
    return places[BOOKING_DATE] && (places[AMOUNT] || (places[DEBIT] && places[CREDIT]));
}

// Which column is missing, for the user.
std::string describe_missing_column(std::string_view text)
{
    bool has_date = false;
    bool has_amount = false;
    // Goes through all lines, because it runs when none of them passed as a heading. The separator
    // is guessed here, as no attempt with a fixed one has succeeded.
    for (const auto& line : read_csv(text, detect_csv_separator(text))) {
        const auto places = find_columns(line.fields, GENERIC_NAMES);
        has_date |= places[BOOKING_DATE].has_value();
        has_amount |= places[AMOUNT] || (places[DEBIT] && places[CREDIT]);
    }
    if (has_date)
        return "Es fehlt die Spalte mit dem Betrag, etwa „Betrag“ oder „Umsatz“.";
    if (has_amount)
        return "Es fehlt die Spalte mit dem Buchungsdatum, etwa „Buchungstag“ oder „Datum“.";
    return "Es fehlen die Spalten mit Buchungsdatum und Betrag, etwa „Buchungstag“ und „Betrag“.";
}

bool is_dkb(const std::vector<std::string>& header)
{
    const auto places = find_columns(header, DKB_NAMES);
    // All five are required, since several of these names are also used by other banks. The other
    // DKB columns may be missing.
    return places[BOOKING_DATE] && places[VALUE_DATE] && places[AMOUNT] && places[PURPOSE]
        && places[DIRECTION];
}

// Also with slashes or dashes, with years of two digits, and with the time behind it.
std::string iso_date(const std::string& written)
{
    // Cuts off a time: "31.01.2026 14:05" and "2026-01-31T14:05" keep their day.
    const auto text = written.substr(0, written.find_first_of(" T,"));
    if (const auto usual = parse_date(text))
        return to_iso(*usual);
    const auto separator = text.find_first_of("/-.");
    // Splits at the first separator that occurs, so that the parts can be joined again with dots
    // for `parse_date`.
    auto parts = split(text, separator == std::string::npos ? "." : text.substr(separator, 1));
    if (parts.size() == 3 && parts[0].size() == 4) // 2026/01/31
        std::swap(parts[0], parts[2]);
    // Years below 70 belong to this century: "31/01/26" becomes 31.01.2026, and "31/01/70" becomes
    // 31.01.1970.
    if (parts.size() == 3 && parts[2].size() == 2)
        parts[2] = (parts[2] < "70" ? "20" : "19") + parts[2];
    // An empty result tells the caller that the text is no date.
    const auto date = parse_date(parts.size() == 3 ? join(parts, ".") : text);
    return date ? to_iso(*date) : std::string();
}

// Holds references, so the parsed lines and the map of places must outlive it and must not be
// replaced while rows are in use.
struct Row {
    const std::vector<std::string>& fields;
    const Places& places;

    std::string at(Column column) const
    {
        // Lines may be shorter than the heading; a cell beyond their end reads as empty, just like
        // a missing column.
        const auto place = places[column];
        return place && *place < fields.size() ? trimmed(fields[*place]) : std::string();
    }
    std::optional<double> amount_at(Column column) const { return parse_bank_amount(at(column)); }
    // Filled, and not with 0,00.
    bool has_amount(Column column) const { return amount_at(column).value_or(0.0) != 0.0; }
};

// `as_written` trusts the sign, `by_direction` takes the sign from the direction column, and
// `debit_and_credit` takes it from which of two columns is filled.
enum class AmountMode { as_written, by_direction, debit_and_credit };

// Banks show the direction in three ways. The values tell which one it is: a column may be there and empty.
AmountMode amount_mode(const std::vector<Row>& rows)
{
    const auto dated = [](const Row& row) { return !iso_date(row.at(BOOKING_DATE)).empty(); };
    size_t transactions = 0;
    size_t one_side = 0;
    bool has_amounts = false;
    bool has_negative = false;
    bool has_words = false;
    bool knows_words = true;
    for (const auto& row : rows) {
        // Lines without a readable date, such as balances, must not influence the choice.
        if (!dated(row))
            continue;
        ++transactions;
        // Counts rows with exactly one of the two sides filled. A side with 0,00 counts as not
        // filled.
        one_side += row.has_amount(DEBIT) != row.has_amount(CREDIT);
        const auto amount = row.amount_at(AMOUNT);
        has_amounts |= amount.has_value();
        has_negative |= amount.value_or(0.0) < 0.0;
        if (const auto word = row.at(DIRECTION); !word.empty()) {
            has_words = true;
            // A single unknown word spoils this for the whole file: the column then holds
            // something else, such as kinds of payment.
            knows_words &= direction_of(word) != Direction::unknown;
        }
    }
    // Two columns count if they fit all dated rows, or if there is no readable amount to fall back
    // on. With ten dated rows of which eight have one side and an amount column is filled, the
    // amount column is used.
    if (one_side > 0 && (one_side == transactions || !has_amounts))
        return AmountMode::debit_and_credit;
    // One negative amount shows that the signs are already written, so the words are then ignored.
    // If "100,00" and "50,00" stand beside "S" and "H", the words decide, and the amounts become
    // -100 and 50.
    return has_words && knows_words && !has_negative ? AmountMode::by_direction : AmountMode::as_written;
}

// Why a row is no transaction, or a doubtful one.
struct Problem {
    std::string logged;
    std::string shown; // German, for the user

    bool empty() const { return logged.empty(); }
};

const Problem NO_AMOUNT{"amount not parseable", "Der Betrag ist nicht lesbar."};

// The row's own amount with its sign, or why there is none.
std::optional<double> read_amount(const Row& row, AmountMode mode, Problem& problem)
{
    // Both sides filled is as unclear as none. Past this check exactly one has a value, so the
    // dereference below holds.
    if (mode == AmountMode::debit_and_credit) {
        if (row.has_amount(DEBIT) == row.has_amount(CREDIT)) {
            problem = {"debit/credit not uniquely populated",
                "Der Betrag muss entweder im Soll oder im Haben stehen."};
            return std::nullopt;
        }
        // The column gives the sign and not the text: "50,00" and "-50,00" under debit are both
        // -50.
        return row.has_amount(CREDIT) ? std::abs(*row.amount_at(CREDIT)) : -std::abs(*row.amount_at(DEBIT));
    }
    const auto amount = row.amount_at(AMOUNT);
    if (mode == AmountMode::as_written) {
        if (!amount)
            problem = NO_AMOUNT;
        return amount;
    }
    const auto direction = direction_of(row.at(DIRECTION));
    // `amount_mode` has looked at dated rows only and skips empty words, so a row without a
    // direction can still arrive here.
    if (!amount || direction == Direction::unknown) {
        problem = {"amount/direction ambiguous",
            "Es ist nicht klar, ob der Betrag eingegangen oder abgegangen ist."};
        return std::nullopt;
    }
    return direction == Direction::credit ? std::abs(*amount) : -std::abs(*amount);
}

// Payments that are still to come, never came, or only reserve money. One that was taken back later had come.
bool moves_no_money(const Row& row)
{
    // If this column is filled, it alone decides and the status is not looked at.
    if (const auto effect = to_lower(row.at(BALANCE_EFFECT)); !effect.empty())
        return effect == "memo";
    constexpr std::string_view WORDS[] = {"vorgemerkt", "umsatz vorgemerkt", "ausstehend", "offen", "pending",
        "abgelehnt", "declined", "denied", "fehlgeschlagen", "failed", "rückgängig", "rückgängig gemacht",
        "reverted", "storniert", "canceled", "cancelled", "abgelaufen", "expired"};
    const auto status = to_lower(row.at(STATUS));
    // The status has to match as a whole, so a longer text that merely contains one of these words
    // is still booked. A pending row may also say "offen" in place of its date.
    return std::ranges::find(WORDS, status) != std::end(WORDS) || to_lower(row.at(BOOKING_DATE)) == "offen";
}

bool names_total(std::string_view text)
{
    constexpr std::string_view WORDS[]
        = {"saldo", "summe", "kontostand", "opening balance", "closing balance"};
    const auto lower = to_lower(text);
    return std::ranges::any_of(WORDS, [&](auto word) { return lower.find(word) != std::string::npos; });
}

// Balance lines between and below the transactions, which fill the columns in their own way. A customer may
// write "Summe", too, and the bank books a "Saldo der Abschlussposten", but these have a name, a status or a
// day of their value.
bool is_total(const Row& row)
{
    const auto is_empty = [&](Column column) { return row.at(column).empty(); };
    // A total in the date column is enough by itself. In the other texts it counts only if name,
    // IBAN, payer, payee, status and value date are all empty, because a real transaction may use
    // the same words.
    return names_total(row.at(BOOKING_DATE))
        || (std::ranges::all_of(std::array{NAME, IBAN, PAYER, PAYEE, STATUS}, is_empty)
            && names_total(join({row.at(PURPOSE), row.at(BANK_REFERENCE), row.at(BOOKING_TEXT)}, " "))
            && iso_date(row.at(VALUE_DATE)).empty());
}

void set_purpose(StatementEntry& entry, std::string text)
{
    // Must read the text before the next line moves it away.
    entry.purpose = collapse_blanks(text);
    entry.purpose_raw = std::move(text);
}

bool says_nothing(const StatementEntry& entry)
{
    // An IBAN alone is not enough, as it would not tell the user what the entry is about.
    return entry.purpose.empty() && entry.bank_reference.empty() && entry.counterparty_name.empty();
}

const Problem NOTHING_SAID{
    "missing purpose/bank_reference/counterparty_name", "Verwendungszweck, Referenz und Name fehlen."};

// Answers why the row is no transaction; empty when it is one.
Problem read_generic(const Row& row, AmountMode mode, StatementEntry& entry)
{
    // Fills the entry as it goes, so after a problem it may be half filled and the caller has to
    // drop it.
    entry.booking_date = iso_date(row.at(BOOKING_DATE));
    if (entry.booking_date.empty())
        return {"booking_date not parseable", "Das Buchungsdatum ist nicht lesbar."};
    entry.value_date = iso_date(row.at(VALUE_DATE));
    Problem problem;
    const auto amount = read_amount(row, mode, problem);
    if (!amount)
        return problem;
    entry.amount = *amount;
    entry.currency = to_upper(text_or(row.at(CURRENCY), "EUR"));
    set_purpose(entry, row.at(PURPOSE));
    entry.bank_reference = row.at(BANK_REFERENCE);
    // Needs the sign of the amount, so it comes after it: for money that went out the other side
    // is the payee, for money that came in the payer. These two columns step in where there is no
    // general name.
    entry.counterparty_name = text_or(row.at(NAME), row.at(entry.amount < 0 ? PAYEE : PAYER));
    entry.counterparty_iban = row.at(IBAN);
    if (says_nothing(entry)) // the bank's own fees have no other text
        set_purpose(entry, row.at(BOOKING_TEXT));
    return says_nothing(entry) ? NOTHING_SAID : Problem();
}

std::string plain_iban(std::string_view text)
{
    auto iban = to_upper(text);
    // Takes out blanks and punctuation. `std::isalnum` needs an `unsigned char`, because a
    // negative `char` from a non-ASCII letter would be undefined behaviour.
    std::erase_if(iban, [](unsigned char letter) { return !std::isalnum(letter); });
    return iban;
}

// Both can be set for one row. A doubt is shown as a warning while the entry is kept; a problem
// keeps the entry out.
struct DkbRow {
    Problem problem; // why the row is no transaction; empty when it is one
    Problem doubt;
};

// Unlike `read_generic`, it insists on a value date, and it decides the direction row by row from
// the Umsatztyp, with the sign as a fallback.
DkbRow read_dkb(const Row& row, StatementEntry& entry)
{
    entry.booking_date = iso_date(row.at(BOOKING_DATE));
    if (entry.booking_date.empty())
        return {
            {"booking_date not parseable (expected DD.MM.YYYY)", "Das Buchungsdatum ist nicht lesbar."}, {}};
    entry.value_date = iso_date(row.at(VALUE_DATE));
    if (entry.value_date.empty())
        return {{"value_date not parseable (expected DD.MM.YYYY)",
                    "Das Datum der Wertstellung ist nicht lesbar."},
            {}};
    const auto amount = row.amount_at(AMOUNT);
    if (!amount)
        return {NO_AMOUNT, {}};

    DkbRow result;
    const auto type = row.at(DIRECTION);
    // Zero counts as credit here, which matters only if the Umsatztyp does not help.
    const auto by_sign = *amount < 0 ? Direction::debit : Direction::credit;
    auto direction = direction_of(type);
    // An empty Umsatztyp falls back to the sign silently; an unknown word does so with a warning.
    if (direction == Direction::unknown) {
        direction = by_sign;
        if (!type.empty())
            result.doubt = {fmt::format("warning unknown umsatztyp '{}'; fallback by amount sign", type),
                fmt::format("Der Umsatztyp „{}“ ist unbekannt. Es zählt das Vorzeichen des Betrags.", type)};
    } else if (*amount != 0 && direction != by_sign)
        result.doubt = {fmt::format("warning direction conflict (umsatztyp={}, amount={}); kept umsatztyp",
                            type, row.at(AMOUNT)),
            fmt::format("Der Umsatztyp „{}“ passt nicht zum Betrag {}. Es zählt der Umsatztyp.", type,
                row.at(AMOUNT))};
    const bool pays = direction == Direction::debit;
    // The direction replaces the sign. "Eingang" with -50,00 becomes +50 and a doubt; "Ausgang"
    // with 0,00 raises none, since zero has no sign to conflict with.
    entry.amount = pays ? -std::abs(*amount) : std::abs(*amount);
    entry.currency = "EUR";

    const auto payer = row.at(PAYER);
    const auto payee = row.at(PAYEE);
    // The other column steps in if the expected one is empty, so the name may then be that of the
    // account holder's side.
    entry.counterparty_name = pays ? text_or(payee, payer) : text_or(payer, payee);
    const auto iban = plain_iban(row.at(IBAN));
    const bool plausible = looks_like_iban(iban);
    // Otherwise the field stays empty and the text survives only as written, in the raw fields
    // below.
    if (plausible)
        entry.counterparty_iban = iban;
    // The customer reference goes first; the mandate is used when there is none.
    entry.bank_reference = text_or(row.at(CUSTOMER_REFERENCE), row.at(MANDATE));
    set_purpose(entry, row.at(PURPOSE));
    if (says_nothing(entry))
        result.problem = NOTHING_SAID;

    // Keeps the cells as they were read beside the values derived from them, so that it can still
    // be seen how direction, name and IBAN came about.
    entry.refs = {{"csv_profile_id", DKB.id}, {"csv_profile_name", DKB.name},
        {"csv_profile_label", DKB.label}, {"umsatztyp_raw", type}, {"status_raw", row.at(STATUS)},
        {"zahlungspflichtige_raw", payer}, {"zahlungsempfaenger_raw", payee},
        {"counterparty_role_used", pays ? "zahlungsempfaenger" : "zahlungspflichtiger"},
        {"kundenreferenz_raw", row.at(CUSTOMER_REFERENCE)}, {"mandatsreferenz_raw", row.at(MANDATE)},
        {"glaeubiger_id_raw", row.at(CREDITOR_ID)}, {"counterparty_iban_raw", row.at(IBAN)},
        {"counterparty_iban_plausible", plausible}};
    entry.dkb_fields = {{"status", row.at(STATUS)}, {"umsatztyp", type}, {"zahlungspflichtige", payer},
        {"zahlungsempfaenger", payee}, {"kundenreferenz", row.at(CUSTOMER_REFERENCE)},
        {"mandatsreferenz", row.at(MANDATE)}, {"glaeubiger_id", row.at(CREDITOR_ID)},
        {"iban_raw", row.at(IBAN)}, {"iban_plausible", plausible}};
    return result;
}

// The account, the period and the balance stand above the columns, each on a line of its own.
void read_dkb_head(std::span<const CsvRow> head, Statement& statement)
{
    // The head may have fewer lines or cells than expected; what is missing reads as empty.
    const auto cell = [&](size_t row, size_t column) {
        return row < head.size() && column < head[row].fields.size() ? trimmed(head[row].fields[column])
                                                                     : std::string();
    };
    std::string balance;
    // Found by its label, because its line is not fixed. If several lines match, the last one is
    // kept.
    for (const auto& row : head)
        if (!row.fields.empty() && letters_and_digits(row.fields[0]).find("kontostand") != std::string::npos)
            balance = trimmed(join(row.fields, ";"));
    // The label is checked, as the second line may hold something else; then the period stays
    // empty.
    const bool has_period = letters_and_digits(cell(1, 0)) == "zeitraum";
    statement.csv_head = {{"account_type_label", cell(0, 0)}, {"account_identifier", cell(0, 1)},
        {"period_raw", has_period ? cell(1, 1) : ""}, {"balance_line_raw", balance}};
    statement.note(fmt::format("profile detected: {} ({})", DKB.id, DKB.name));
    statement.note(fmt::format("dkb meta: account={} id={} period={} balance={}", cell(0, 0), cell(0, 1),
        has_period ? cell(1, 1) : "", balance));
}

// With some banks "IBAN" and "Kontonummer" are the user's own account: the same one in every row, whoever has
// paid.
void leave_out_own_accounts(Statement& statement)
{
    auto& entries = statement.entries;
    const auto account = [](const StatementEntry& entry) { return compact(entry.counterparty_iban); };
    const auto payer = [](const StatementEntry& entry) {
        return letters_and_digits(text_or(entry.counterparty_name, entry.purpose));
    };
    const auto is_known = [&](const StatementEntry& entry) {
        return !account(entry).empty() && std::ranges::any_of(statement.own_accounts, [&](const auto& own) {
            // Compares the end, so a bare account number is recognised in a longer stored IBAN
            // that ends with it.
            return own.ends_with(account(entry)); // the file may have its number alone
        });
    };
    const auto is_same = [&](const auto& value) {
        return std::ranges::all_of(
            entries, [&](const auto& entry) { return value(entry) == value(entries.front()); });
    };
    // Also keeps `entries.front()` below from being used on an empty list. If the first entry has
    // no account, the column is neither the same everywhere nor known throughout, so nothing is to
    // be done.
    if (entries.empty() || account(entries.front()).empty())
        return;
    // One account with different payers points to the user's own. If the payers are the same too,
    // as with a single entry, it may really be theirs, and only accounts already known can tell.
    const bool is_one_for_all = is_same(account) && !is_same(payer);
    if (!is_one_for_all && !std::ranges::all_of(entries, is_known))
        return;
    for (auto& entry : entries) {
        // Has to be remembered before the next line clears it.
        statement.own_accounts.insert(account(entry));
        entry.counterparty_iban.clear();
    }
}

}

Statement read_bank_csv(std::string_view text, const std::set<std::string>& own_accounts)
{
    Statement statement{.own_accounts = own_accounts};
    statement.csv_profile = GENERIC;
    std::vector<CsvRow> lines;
    auto header = lines.end();
    // Stops at the first separator that yields a heading. Splitting again would replace `lines`
    // and leave `header` pointing into the old ones.
    for (const char separator : {';', ',', '\t'})
        if (header == lines.end()) {
            lines = read_csv(text, separator);
            header = std::ranges::find_if(lines, is_header, &CsvRow::fields);
        }
    if (header == lines.end()) {
        // A blank text gives an empty statement without refusal or warning.
        if (!trimmed(text).empty()) {
            statement.refusal = describe_missing_column(text);
            statement.warn("header not found: a booking date and an amount are needed",
                "Die Spalten mit Buchungsdatum und Betrag fehlen.");
        }
        return statement;
    }
    const bool dkb = is_dkb(header->fields);
    if (dkb) {
        statement.csv_profile = DKB;
        read_dkb_head({lines.begin(), header}, statement);
    }

    auto places = find_columns(header->fields, dkb ? DKB_NAMES : GENERIC_NAMES);
    // Has to happen before the rows are made, since `amount_mode` reads the direction through the
    // same places.
    find_nameless_direction(header->fields, places);
    std::vector<Row> rows;
    rows.reserve(lines.size());
    // The lines above the heading are not looked at again, and lines without fields are neither
    // read nor numbered.
    for (auto line = header + 1; line != lines.end(); ++line)
        if (!line->fields.empty())
            rows.push_back({line->fields, places});
    const auto mode = dkb ? AmountMode::by_direction : amount_mode(rows);
    statement.entries.reserve(rows.size());
    int number = 0;
    for (const auto& row : rows) {
        const auto log = [&](std::string_view text) { return fmt::format("row {}: {}", number, text); };
        const auto warn = [&](const Problem& problem) {
            statement.warn(log(problem.logged), fmt::format("Zeile {}: {}", number, problem.shown));
        };
        // Counts skipped rows, too, so the numbers in the messages follow the data rows below the
        // heading. `log` and `warn` hold `number` by reference and therefore use the new value.
        ++number;
        // Comes before reading, so that a pending row with "offen" as its date gets a note and no
        // warning about the date.
        if (moves_no_money(row)) {
            statement.note(log("not booked, skipped"));
            continue;
        }
        if (!dkb && is_total(row)) {
            statement.note(log("total, skipped"));
            continue;
        }
        StatementEntry entry;
        DkbRow result;
        if (dkb)
            result = read_dkb(row, entry);
        else
            result.problem = read_generic(row, mode, entry);
        // Shown before the problem is checked, so a row with both gets two warnings.
        if (!result.doubt.empty())
            warn(result.doubt);
        if (result.problem.empty())
            statement.entries.push_back(std::move(entry));
        else
            warn(result.problem);
    }
    // The same place means that the one account column may be the payer's or the user's, so the
    // entries have to tell. If neither column exists, no entry has an account and the call changes
    // nothing.
    if (places[IBAN] == places[UNCLEAR_IBAN])
        leave_out_own_accounts(statement);
    else if (places[UNCLEAR_IBAN]) // another column has the payer's
        for (const auto& row : rows)
            statement.own_accounts.insert(compact(row.at(UNCLEAR_IBAN)));
    return statement;
}

}
