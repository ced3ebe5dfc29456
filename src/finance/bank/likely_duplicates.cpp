#include "finance/bank/likely_duplicates.h"

#include "foundation/letters.h"

#include <SQLiteCpp/Statement.h>
#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

namespace orvedo::finance {

namespace {

struct StoredBooking {
    std::string purpose; // letters and digits alone: the formats break lines in different places
    bool is_taken = false;
};

using DayAndCents = std::pair<std::string, long long>;

struct StoredBookings {
    std::unordered_set<std::string_view> known; // fingerprints of the file that are stored
    std::map<DayAndCents, std::vector<StoredBooking>> others;
};

StoredBookings read_stored(SQLite::Database& db, long long profile_id,
    std::span<const StatementEntry> entries, std::span<const std::string> fingerprints)
{
    const std::unordered_set<std::string_view> own(fingerprints.begin(), fingerprints.end());
    const auto [first, last] = std::ranges::minmax_element(entries, {}, &StatementEntry::booking_date);
    SQLite::Statement rows(db,
        "SELECT booking_date, amount, tx_fingerprint, purpose FROM bank_transactions"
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
                .push_back({letters_and_digits(rows.getColumn(3).getText())});
    }
    return stored;
}

// An empty purpose is in every other, and says nothing.
bool one_holds_other(const std::string& a, const std::string& b)
{
    return a.empty() == b.empty() && (a.find(b) != std::string::npos || b.find(a) != std::string::npos);
}

bool take(StoredBookings& stored, const StatementEntry& entry)
{
    const auto found = stored.others.find({entry.booking_date, std::llround(entry.amount * 100)});
    if (found == stored.others.end())
        return false;
    const auto purpose = letters_and_digits(entry.purpose);
    const auto transaction = std::ranges::find_if(found->second,
        [&](const StoredBooking& each) { return !each.is_taken && one_holds_other(each.purpose, purpose); });
    return transaction != found->second.end() && (transaction->is_taken = true);
}

}

std::set<size_t> find_likely_duplicates(SQLite::Database& db, long long profile_id,
    std::span<const StatementEntry> entries, std::span<const std::string> fingerprints)
{
    std::set<size_t> places;
    if (entries.empty())
        return places;
    auto stored = read_stored(db, profile_id, entries, fingerprints);
    for (size_t place = 0; place < entries.size(); ++place)
        if (!stored.known.contains(fingerprints[place]) && take(stored, entries[place]))
            places.insert(place);
    return places;
}

}
