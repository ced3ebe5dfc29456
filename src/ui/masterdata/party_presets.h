#pragma once

#include "foundation/json.h"
#include "parties/party_list.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::ui {

// Customers or companies that the user keeps as presets, in kunden.json and firms.json.
class PartyPresets {
public:
    enum class Kind { customers, companies };

    explicit PartyPresets(Kind kind) : kind_(kind) { }

    // For lists: customers in the order of the file, companies sorted.
    std::vector<parties::PartyEntry> entries() const;
    std::optional<Json> find(const parties::PartyKey& key) const;

    // These throw when the file cannot be read or written; it then stays as it is.
    void save(const parties::PartyKey& place, const Json& record); // in place of that one, else as a new one
    bool remove(const parties::PartyKey& key); // false when there is none

private:
    using Records = std::vector<Json>;

    std::filesystem::path path() const;
    Records read() const;
    std::string name_of(const Json& record) const;
    parties::PartyKey key_of(const Json& record) const;
    int index_of(const Records& records, const parties::PartyKey& key) const; // -1: there is none
    bool change(const std::function<bool(Records&)>& change) const;

    Kind kind_;
};

}
