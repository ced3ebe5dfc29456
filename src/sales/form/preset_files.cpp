/*
 * Reads and writes named JSON presets in one folder, and turns position rows into a preset and
 * back. A name becomes a path only after is_file_name and resolve_inside have accepted it; a
 * refused one gives an empty JsonFile on reading and an exception on writing.
 */
#include "sales/form/preset_files.h"

#include "foundation/json_access.h"
#include "foundation/legacy/core_files.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <stdexcept>

namespace orvedo::sales {

namespace {

// Names are checked for every system: a preset folder may lie on a share.
bool is_file_name(const std::string& name)
{
    constexpr std::string_view FORBIDDEN = "/\\:*?\"<>|";
    // Letters are compared as unsigned: where char is signed, the bytes of an umlaut in UTF-8
    // would be negative and pass for control characters.
    return !trimmed(name).empty() && name.find_first_of(FORBIDDEN) == std::string::npos
        && std::ranges::none_of(name, [](unsigned char letter) { return letter < ' '; });
}

}

std::vector<std::string> PresetFolder::names(bool with_hidden) const
{
    return preset_names(folder_, with_hidden);
}

// Hidden presets count too, since their names are taken. The result has the spelling of the
// existing preset, which read and write need, as they neither trim nor ignore case.
std::optional<std::string> PresetFolder::find(const std::string& name) const
{
    for (auto& existing : names(true))
        if (equals_ignoring_case(existing, trimmed(name)))
            return std::move(existing);
    return std::nullopt;
}

JsonFile PresetFolder::read(const std::string& name) const
{
    const auto path = is_file_name(name) ? resolve_inside(folder_, name + ".json") : std::nullopt;
    return path ? read_json_file(*path) : JsonFile{};
}

void PresetFolder::write(const std::string& name, const Json& preset) const
{
    const auto path = is_file_name(name) ? resolve_inside(folder_, name + ".json") : std::nullopt;
    if (!path)
        throw std::invalid_argument("Der Name darf keines dieser Zeichen enthalten: / \\ : * ? \" < > |");
    write_json_file(*path, preset);
}

Json positions_preset(std::span<const PositionRow> rows)
{
    auto records = Json::array();
    for (const auto& row : rows)
        records.push_back(position_record(row));
    return {{"positions", std::move(records)}};
}

// The list under "items" is read when "positions" has nothing. A preset without a usable row gives
// no value, never an empty list.
std::optional<std::vector<PositionRow>> rows_of_preset(const Json& preset)
{
    const auto& positions = list_at(preset, "positions");
    std::vector<PositionRow> rows;
    for (const auto& record : positions.empty() ? list_at(preset, "items") : positions)
        if (record.is_object()) {
            auto& row = rows.emplace_back(position_from_record(record));
            row.period_start.clear(); // when the work was done for which it was saved
            row.period_end.clear();
        }
    return rows.empty() ? std::nullopt : std::optional(std::move(rows));
}

}
