/*
 * Decides whether two keys mean the same party, and lengthens the labels of a list step by step
 * until namesakes differ or no detail is left.
 */
#include "parties/party_list.h"

#include "foundation/text.h"

#include <unordered_map>

namespace orvedo::parties {

bool means_the_same(const PartyKey& a, const PartyKey& b)
{
    // One number is enough to decide: K1 and a key without number differ, even with the same name.
    if (!a.number.empty() || !b.number.empty())
        return a.number == b.number;
    if (!a.id.empty() && !b.id.empty())
        return a.id == b.id;
    return a.name == b.name && (a.city.empty() || b.city.empty() || a.city == b.city);
}

std::vector<PartyEntry> labelled(std::vector<PartyEntry> entries)
{
    using Detail = std::string (*)(const PartyEntry&);
    constexpr Detail DETAILS[] = {[](const PartyEntry& entry) { return trimmed(entry.key.city); },
        [](const PartyEntry& entry) { return trimmed(entry.key.department); },
        [](const PartyEntry& entry) { return trimmed(entry.key.number); },
        [](const PartyEntry& entry) { return trimmed(entry.street); }};
    for (auto& entry : entries)
        entry.label = trimmed(entry.key.name);
    // Labels are counted anew for each detail. Two of "Stadt Ulm" in Ulm both become "Stadt Ulm ·
    // Ulm", so the department follows; a label that is unique by then stays short.
    for (const auto detail : DETAILS) {
        std::unordered_map<std::string, int> count;
        for (const auto& entry : entries)
            ++count[entry.label];
        for (auto& entry : entries)
            if (const auto text = detail(entry); count[entry.label] > 1 && !text.empty())
                entry.label += " · " + text;
    }
    return entries;
}

}
