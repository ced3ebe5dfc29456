#pragma once

#include <optional>
#include <string>
#include <vector>

// How lists name customers and companies, and by what a chosen one is found again.
namespace orvedo::parties {

// The number decides. Where there is none it is the row in the database, and only where that is unknown, too,
// as in documents and presets, the name. Several may share it: then the city counts.
struct PartyKey {
    std::string number; // customers only
    std::string id;
    std::string name;
    std::string city;

    bool empty() const { return number.empty() && id.empty() && name.empty(); }
};

bool means_the_same(const PartyKey& a, const PartyKey& b);

// Which of a list's entries is meant, or -1. Presets of one customer share his number: there the name
// decides.
template <class KeyAt>
int find_party(int count, const PartyKey& wanted, KeyAt key_at)
{
    int found = -1;
    for (int i = 0; i < count; ++i) {
        const PartyKey key = key_at(i);
        if (key.empty() != wanted.empty() || !means_the_same(key, wanted))
            continue;
        if (key.name == wanted.name)
            return i;
        if (found < 0)
            found = i;
    }
    return found;
}

// Of records that have one name: the only one, or the only one in that city.
template <class Record>
std::optional<Record> pick_namesake(std::vector<Record> records, const std::string& city)
{
    if (records.size() > 1)
        std::erase_if(records, [&](const Record& record) { return record.city != city; });
    return records.size() == 1 ? std::optional(std::move(records.front())) : std::nullopt;
}

struct PartyEntry {
    PartyKey key;
    std::string street;
    std::string label; // "Müller GmbH", and of two: "Müller GmbH · Kiel"
};

// The entries with labels that tell namesakes apart.
std::vector<PartyEntry> labelled(std::vector<PartyEntry> entries);

}
