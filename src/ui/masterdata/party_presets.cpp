#include "ui/masterdata/party_presets.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/legacy/core_files.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <fmt/format.h>
#include <set>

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
    const auto profile = kind_ == Kind::companies ? trimmed_at(record, "profile_name") : std::string();
    return profile.empty() ? trimmed_at(record, "name") : profile;
}

std::vector<std::string> PartyPresets::names() const
{
    std::vector<std::string> names;
    for (const auto& record : read())
        if (auto name = name_of(record); !name.empty())
            names.push_back(std::move(name));
    if (kind_ == Kind::customers)
        return names;
    const std::set<std::string> sorted(names.begin(), names.end());
    return {sorted.begin(), sorted.end()};
}

std::optional<Json> PartyPresets::find(const std::string& name) const
{
    for (auto& record : read())
        if (name_of(record) == name)
            return std::move(record);
    return std::nullopt;
}

std::optional<Json> PartyPresets::find_in_any_case(const std::string& name) const
{
    for (auto& record : read())
        if (equals_ignoring_case(name_of(record), name))
            return std::move(record);
    return std::nullopt;
}

std::vector<std::string> PartyPresets::logos_of_others(const std::string& name) const
{
    std::vector<std::string> logos;
    for (const auto& record : read())
        if (!equals_ignoring_case(name_of(record), name))
            logos.push_back(trimmed_at(record, "logo_path"));
    return logos;
}

// A file that is there but makes no sense holds somebody's records: nothing is written over it.
bool PartyPresets::change(const std::function<bool(Records&)>& change) const
{
    const auto lock = lock_file_changes(path());
    if (const auto file = read_json_file(path()); !file.ok() && file.status != JsonFile::Status::missing)
        throw std::runtime_error(fmt::format("Die Datei „{}“ ist nicht lesbar und bleibt unverändert.\n{}",
            from_path(path().filename()), file.error));
    auto records = read();
    if (!change(records))
        return false;
    kind_ == Kind::customers ? write_customers(records) : write_suppliers(records);
    return true;
}

void PartyPresets::save(const std::string& name, const Json& record)
{
    change([&](Records& records) {
        bool is_known = false;
        for (auto& other : records) {
            // Two customers may share a name, two profiles of a company are one.
            if ((is_known && kind_ == Kind::customers) || !equals_ignoring_case(name_of(other), name))
                continue;
            other = record;
            is_known = true;
        }
        if (!is_known)
            records.push_back(record);
        return true;
    });
}

bool PartyPresets::remove(const std::string& name)
{
    return change([&](Records& records) {
        return std::erase_if(records, [&](const Json& record) {
            const auto other = name_of(record);
            return kind_ == Kind::customers ? equals_ignoring_case(other, name) : other == name;
        }) > 0;
    });
}

void PartyPresets::set_logo(const std::string& name, const std::string& logo_path)
{
    change([&](Records& records) {
        for (auto& record : records) {
            if (!equals_ignoring_case(name_of(record), name))
                continue;
            record["logo_path"] = logo_path;
            return true;
        }
        return false;
    });
}

}
