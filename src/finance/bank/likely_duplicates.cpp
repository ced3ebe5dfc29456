#include "finance/bank/likely_duplicates.h"

#include "finance/bank/bank_terms.h"

#include <SQLiteCpp/Statement.h>
#include <algorithm>
#include <cmath>
#include <map>

namespace orvedo::finance {

namespace {

struct StoredBooking {
    std::string fingerprint;
    std::string purpose;
    bool is_taken = false;
};

using DayAndCents = std::pair<std::string, long long>;
using StoredBookings = std::map<DayAndCents, std::vector<StoredBooking>>;

// Letters and digits alone: the formats break lines in different places.
std::string comparable(const std::string& purpose)
{
    return normalize_bank_match_iban(normalize_bank_match_text(purpose));
}

DayAndCents key_of(const StatementEntry& entry)
{
    return {entry.booking_date, std::llround(entry.amount * 100)};
}

StoredBookings read_stored(
    SQLite::Database& db, long long profile_id, std::span<const StatementEntry> entries)
{
    const auto [first, last] = std::ranges::minmax_element(entries, {}, &StatementEntry::booking_date);
    SQLite::Statement rows(db,
        "SELECT booking_date, amount, tx_fingerprint, purpose FROM bank_transactions"
        " WHERE bank_profile_id = ? AND booking_date BETWEEN ? AND ? ORDER BY id");
    rows.bind(1, static_cast<int64_t>(profile_id));
    rows.bind(2, first->booking_date);
    rows.bind(3, last->booking_date);
    StoredBookings stored;
    while (rows.executeStep())
        stored[{rows.getColumn(0).getString(), std::llround(rows.getColumn(1).getDouble() * 100)}].push_back(
            {rows.getColumn(2).getString(), comparable(rows.getColumn(3).getString())});
    return stored;
}

// An empty purpose is in every other, and says nothing.
bool one_holds_other(const std::string& a, const std::string& b)
{
    return a.empty() == b.empty() && (a.find(b) != std::string::npos || b.find(a) != std::string::npos);
}

template <class Condition>
bool take(StoredBookings& stored, const StatementEntry& entry, Condition condition)
{
    const auto found = stored.find(key_of(entry));
    if (found == stored.end())
        return false;
    const auto booking = std::ranges::find_if(
        found->second, [&](const StoredBooking& each) { return !each.is_taken && condition(each); });
    return booking != found->second.end() && (booking->is_taken = true);
}

}

std::set<size_t> find_likely_duplicates(SQLite::Database& db, long long profile_id,
    std::span<const StatementEntry> entries, std::span<const std::string> fingerprints)
{
    std::set<size_t> places;
    if (entries.empty())
        return places;
    auto stored = read_stored(db, profile_id, entries);
    std::vector<size_t> unknown;
    for (size_t place = 0; place < entries.size(); ++place)
        if (!take(stored, entries[place],
                [&](const StoredBooking& each) { return each.fingerprint == fingerprints[place]; }))
            unknown.push_back(place);
    for (const auto place : unknown) {
        const auto purpose = comparable(entries[place].purpose);
        if (take(stored, entries[place],
                [&](const StoredBooking& each) { return one_holds_other(each.purpose, purpose); }))
            places.insert(place);
    }
    return places;
}

}
