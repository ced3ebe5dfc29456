#include "finance/bank/likely_duplicates.h"

#include "finance/bank/bank_terms.h"
#include "foundation/letters.h"

#include <SQLiteCpp/Statement.h>
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <unordered_set>

namespace orvedo::finance {

namespace {

// Letters and digits alone: the formats break lines in different places.
struct Words {
    std::string purpose;
    std::string name;
    std::vector<std::string> names; // its words
    std::string account;
    bool has_iban = false;
    bool is_plain = false; // one text says it all, as in some MT940: the name stands in it, if at all
};

using DayAndCents = std::pair<std::string, long long>;

// What the payer has written: some banks put references before it, some behind it, and some leave them out.
std::string_view without_references(std::string_view purpose)
{
    constexpr std::string_view TEXT = "SVWZ+";
    if (const auto text = purpose.find(TEXT); text != std::string_view::npos)
        purpose.remove_prefix(text + TEXT.size());
    auto end = std::string_view::npos;
    for (const std::string reference : {"EREF", "KREF", "MREF", "CRED", "DEBT", "ABWA", "ABWE", "IBAN"})
        for (const char sign : {'+', ':'})
            end = std::min(end, purpose.find(reference + sign));
    return end == 0 ? purpose : purpose.substr(0, end);
}

Words words_of(std::string_view purpose, std::string_view name, std::string_view iban)
{
    const bool is_plain = purpose.starts_with(name);
    const auto party = name.empty() ? without_references(purpose) : is_plain ? purpose : name;
    auto account = compact(iban);
    const bool has_iban = is_iban(account);
    return {bank_match_letters(without_references(purpose)), bank_match_letters(party),
        bank_match_words(party), std::move(account), has_iban, is_plain};
}

struct StoredBookings {
    std::unordered_set<std::string_view> known; // fingerprints of the file that are stored
    std::map<DayAndCents, std::vector<Words>> others;
};

StoredBookings read_stored(SQLite::Database& db, long long profile_id, const Statement& statement,
    std::span<const std::string> fingerprints)
{
    const std::unordered_set<std::string_view> own(fingerprints.begin(), fingerprints.end());
    const auto [first, last]
        = std::ranges::minmax_element(statement.entries, {}, &StatementEntry::booking_date);
    SQLite::Statement rows(db,
        "SELECT booking_date, amount, tx_fingerprint, purpose, counterparty_name, counterparty_iban"
        " FROM bank_transactions"
        " WHERE bank_profile_id = ? AND booking_date BETWEEN ? AND ? ORDER BY booking_date, id");
    rows.bind(1, static_cast<int64_t>(profile_id));
    rows.bind(2, first->booking_date);
    rows.bind(3, last->booking_date);
    StoredBookings stored;
    while (rows.executeStep()) {
        if (const auto same = own.find(rows.getColumn(2).getText()); same != own.end())
            stored.known.insert(*same);
        else
            stored.others[{rows.getColumn(0).getString(), std::llround(rows.getColumn(1).getDouble() * 100)}]
                .push_back(words_of(rows.getColumn(3).getText(), rows.getColumn(4).getText(),
                    statement.payer_account(rows.getColumn(5).getText())));
    }
    return stored;
}

bool one_holds_other(const std::string& a, const std::string& b)
{
    return a.find(b) != std::string::npos || b.find(a) != std::string::npos;
}

// Many pay the same fee on one day with the same words: then it counts who has paid.
enum class Party { same, unknown, other };

Party compare_parties(const Words& a, const Words& b)
{
    if (!a.account.empty() && a.account == b.account)
        return Party::same;
    if (a.has_iban && b.has_iban)
        return Party::other;
    if (a.name.empty() || b.name.empty())
        return Party::unknown;
    if (one_holds_other(a.name, b.name))
        return Party::same;
    const auto& [named, other] = a.is_plain ? std::tie(b, a) : std::tie(a, b);
    const auto is_in_other
        = [&](const std::string& word) { return other.name.find(word) != std::string::npos; };
    if (other.is_plain && !named.names.empty() && std::ranges::all_of(named.names, is_in_other))
        return Party::same;
    const bool is_unknown // "Hans Meier" and "Meier, Hans", but "Hans Schulz" too
        = other.is_plain ? a.purpose == b.purpose : std::ranges::any_of(named.names, is_in_other);
    return is_unknown ? Party::unknown : Party::other;
}

// Who has paid, then how much more one purpose says than the other; nothing for two payments. An empty
// purpose is in every other and says nothing: the bank may have put a word of its own there.
using Difference = std::pair<Party, size_t>;
std::optional<Difference> difference(const Words& a, const Words& b)
{
    const auto party = compare_parties(a, b);
    const auto [shorter, longer] = std::minmax({a.purpose.size(), b.purpose.size()});
    const bool is_same = shorter == 0 && longer > 0
        ? party == Party::same
        : party != Party::other && one_holds_other(a.purpose, b.purpose);
    return is_same ? std::optional(Difference(party, longer - shorter)) : std::nullopt;
}

struct Pair {
    Difference difference;
    size_t place; // of the new transaction
    const Words* stored;
};

}

std::set<size_t> find_likely_duplicates(SQLite::Database& db, long long profile_id,
    const Statement& statement, std::span<const std::string> fingerprints)
{
    const auto& entries = statement.entries;
    std::set<size_t> places;
    if (entries.empty())
        return places;
    const auto stored = read_stored(db, profile_id, statement, fingerprints);
    std::vector<Pair> pairs;
    for (size_t place = 0; place < entries.size(); ++place) {
        const auto& entry = entries[place];
        const auto same = stored.others.find({entry.booking_date, std::llround(entry.amount * 100)});
        if (same == stored.others.end() || stored.known.contains(fingerprints[place]))
            continue;
        const auto words = words_of(entry.purpose, entry.counterparty_name, entry.counterparty_iban);
        for (const auto& each : same->second)
            if (const auto found = difference(words, each))
                pairs.push_back({*found, place, &each});
    }
    // "Beitrag" would otherwise take the place of "Beitrag Meier".
    std::ranges::stable_sort(pairs, {}, &Pair::difference);
    std::unordered_set<const Words*> taken;
    for (const auto& pair : pairs)
        if (!places.contains(pair.place) && taken.insert(pair.stored).second)
            places.insert(pair.place);
    return places;
}

}
