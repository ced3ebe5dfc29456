#pragma once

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
    std::string address; // of a document's buyer, in one line however it is written
    std::string department; // all offices of a city are called alike
    std::string email; // this and the next two of customers only: who moves keeps them
    std::string phone;
    std::string vat_id;

    bool empty() const { return number.empty() && id.empty() && name.empty(); }
};

bool means_the_same(const PartyKey& a, const PartyKey& b);

// Which of a list's entries is meant, or -1. Presets of one customer share his number: there the name
// decides, and among the offices of a city the department.
template <class KeyAt>
int find_party(int count, const PartyKey& wanted, KeyAt key_at)
{
    int found = -1;
    int closest = -1;
    for (int i = 0; i < count && closest < 3; ++i) {
        const PartyKey key = key_at(i);
        if (key.empty() != wanted.empty() || !means_the_same(key, wanted))
            continue;
        const int closeness = 2 * (key.name == wanted.name) + (key.department == wanted.department);
        if (closeness > closest) {
            closest = closeness;
            found = i;
        }
    }
    return found;
}

struct PartyEntry {
    PartyKey key;
    std::string street;
    std::string label; // "Müller GmbH", and of two: "Müller GmbH · Kiel"
};

// The entries with labels that tell namesakes apart.
std::vector<PartyEntry> labelled(std::vector<PartyEntry> entries);

}
