/*
 * Keeps customers or companies as JSON records in one of two files, chosen by kind_. Whatever
 * needs the records reads the file anew, so none are held between calls. A record is found by the
 * key that key_of() builds from its fields, and find(), save() and remove() share that search
 * through index_of(). Both writing calls go through change(), which locks, checks and reads the
 * file, lets a callback edit the records and writes them back.
 */
#include "ui/masterdata/party_presets.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/legacy/core_files.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::ui {

std::filesystem::path PartyPresets::path() const
{
    return kind_ == Kind::customers ? get_customers_path() : get_suppliers_path();
}

PartyPresets::Records PartyPresets::read() const
{
    return kind_ == Kind::customers ? read_customers() : read_suppliers();
}

std::string PartyPresets::name_of(const Json& record) const
{
    // A company goes by its profile_name, and by its name where that comes out empty: "Nord" with
    // the name "Muster GmbH" gives "Nord".
    const auto profile = kind_ == Kind::companies ? trimmed_at(record, "profile_name") : std::string();
    return profile.empty() ? trimmed_at(record, "name") : profile;
}

parties::PartyKey PartyPresets::key_of(const Json& record) const
{
    // A company's key carries the name alone; its other parts stay empty.
    if (kind_ == Kind::companies)
        return {.name = name_of(record)};
    return {trimmed(first_text(record, {"customer_number", "customer_id"})), {}, name_of(record),
        trimmed_at(record, "city"), {}, trimmed_at(record, "department")};
}

std::vector<parties::PartyEntry> PartyPresets::entries() const
{
    std::vector<parties::PartyEntry> entries;
    // A record without a name gets no entry here, though it stays in the file.
    for (const auto& record : read())
        if (auto key = key_of(record); !key.name.empty())
            entries.push_back({.key = std::move(key), .street = trimmed_at(record, "street")});
    if (kind_ == Kind::companies)
        std::ranges::sort(entries, {}, [](const parties::PartyEntry& entry) { return entry.key.name; });
    return labelled(std::move(entries));
}

std::optional<Json> PartyPresets::find(const parties::PartyKey& key) const
{
    auto records = read();
    const int index = index_of(records, key);
    return index < 0 ? std::nullopt : std::optional(std::move(records[size_t(index)]));
}

int PartyPresets::index_of(const Records& records, const parties::PartyKey& key) const
{
    return parties::find_party(
        int(records.size()), key, [&](int index) { return key_of(records[size_t(index)]); });
}

// A file that is there but makes no sense holds somebody's records: nothing is written over it.
bool PartyPresets::change(const std::function<bool(Records&)>& change) const
{
    // Held until the return, so that no other holder of this lock changes the file between the
    // read and the write.
    const auto lock = lock_file_changes(path());
    // A missing file passes, as it has no records to lose.
    if (const auto file = read_json_file(path()); !file.ok() && file.status != JsonFile::Status::missing)
        throw std::runtime_error(fmt::format("Die Datei „{}“ ist nicht lesbar und bleibt unverändert.\n{}",
            from_path(path().filename()), file.error));
    auto records = read();
    // With false from the callback there is nothing to write, and the file is not touched.
    if (!change(records))
        return false;
    kind_ == Kind::customers ? write_customers(records) : write_suppliers(records);
    return true;
}

void PartyPresets::save(const parties::PartyKey& place, const Json& record)
{
    change([&](Records& records) {
        // Searched inside the callback, since a position holds only for the records read under
        // this lock.
        const int index = index_of(records, place);
        if (index < 0)
            records.push_back(record);
        else
            records[size_t(index)] = record;
        return true;
    });
}

bool PartyPresets::remove(const parties::PartyKey& key)
{
    return change([&](Records& records) {
        const int index = index_of(records, key);
        if (index < 0)
            return false;
        records.erase(records.begin() + index);
        return true;
    });
}

}
