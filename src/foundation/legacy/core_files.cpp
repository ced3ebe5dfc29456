/*
 * Finds, reads and rewrites the JSON lists in the data folder and brings over files that lay
 * beside the program. Reading a list goes through one lenient reader that answers an empty list on
 * failure. Writing takes the file's lock, then calls prepare_rewrite, which throws or sets a
 * damaged file aside, and only then replaces the file. The migration must run before those files
 * are first written, since an existing target is left alone.
 */
#include "foundation/legacy/core_files.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>
#include <fmt/format.h>
#include <system_error>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("legacy_core");

// Indexed by the value of PresetKind, so the order must match the enum: positions is 1 and gives
// "positions". A new kind needs its folder at the same place here.
constexpr const char* PRESET_FOLDERS[] = {"invoice", "positions", "form", "offer", "oc"};

// A bare array is taken as the list itself; otherwise the first key that holds an array wins, so
// the order of the keys is the order of preference. A file that could not be read has no array in
// it and falls through to the empty list.
std::vector<Json> read_list(const fs::path& path, std::initializer_list<const char*> keys)
{
    const auto file = read_json_file(path);
    if (!file.ok())
        LOG.warning("Failed to load {}: {}", from_path(path), file.error);
    if (file.value.is_array())
        return file.value;
    for (const char* key : keys)
        if (const auto& list = get(file.value, key); list.is_array())
            return list;
    return {};
}

fs::path preset_folder(PresetKind kind)
{
    return get_data_dir() / "presets" / PRESET_FOLDERS[static_cast<int>(kind)];
}

std::string profile_key(const Json& supplier)
{
    return to_lower(trimmed_at(supplier, "profile_name"));
}

// A later profile takes the place of an earlier one of its name.
Json without_repeated_profiles(const std::vector<Json>& suppliers)
{
    // Of "Nord", "Süd" and " nord " the third replaces the first and keeps its place, which leaves
    // two. The test for an empty key keeps profiles without a name apart; they would otherwise all
    // count as one.
    Json kept = Json::array();
    for (const auto& supplier : suppliers) {
        const auto key = profile_key(supplier);
        const auto same = std::find_if(kept.begin(), kept.end(),
            [&](const Json& other) { return !key.empty() && profile_key(other) == key; });
        if (same == kept.end())
            kept.push_back(supplier);
        else
            *same = supplier;
    }
    return kept;
}

bool copy_if_missing(const fs::path& source, const fs::path& target)
{
    // Only regular files are taken, so folders met among the presets are passed over. Stopping at
    // an existing target keeps a second run from putting old data over newer.
    if (!fs::is_regular_file(source) || fs::exists(target))
        return false;
    const auto content = platform::read_file(source);
    if (!content.ok())
        throw std::runtime_error(content.error);
    platform::write_file_atomic(target, content.text);
    // Comes after the write, which would set a new time.
    fs::last_write_time(target, fs::last_write_time(source));
    return true;
}

}

fs::path get_preset_dir(PresetKind kind)
{
    auto folder = preset_folder(kind);
    fs::create_directories(folder);
    return folder;
}

std::vector<std::string> preset_names(const fs::path& folder, bool with_hidden)
{
    std::vector<std::string> names;
    std::error_code error;
    // The error code turns a folder that cannot be opened into an empty loop instead of an
    // exception.
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        auto name = from_path(entry.path().stem());
        if (entry.path().extension() == ".json" && (with_hidden || !name.starts_with('_')))
            names.push_back(std::move(name));
    }
    std::ranges::sort(names);
    return names;
}

fs::path get_customers_path()
{
    return get_data_dir() / "kunden.json";
}

fs::path get_customers_deleted_path()
{
    return get_data_dir() / "customers_deleted.json";
}

fs::path get_suppliers_path()
{
    return get_data_dir() / "firms.json";
}

fs::path get_counters_path()
{
    return get_data_dir() / "counters.json";
}

Json prepare_rewrite(const fs::path& path)
{
    auto file = read_json_file(path);
    if (file.status == JsonFile::Status::unreadable)
        throw std::system_error(
            std::make_error_code(std::errc::io_error), from_path(path) + ": " + file.error);
    if (file.status == JsonFile::Status::damaged)
        LOG.warning("Beschädigte Datei aufbewahrt: {}", from_path(keep_damaged_aside(path)));
    return std::move(file.value);
}

std::vector<Json> read_customers(const fs::path& path)
{
    return read_list(path, {"kunden", "customers"});
}

void write_customers(const std::vector<Json>& customers, const fs::path& path)
{
    const auto lock = lock_file_changes(path);
    prepare_rewrite(path);
    // This key becomes the only one in the file, so an old "kunden" list, which the reader
    // prefers, cannot hide the new one.
    write_json_file(path, {{"customers", customers}});
}

std::vector<Json> read_suppliers(const fs::path& path)
{
    return read_list(path, {"firmen", "suppliers"});
}

void write_suppliers(const std::vector<Json>& suppliers, const fs::path& path)
{
    const auto lock = lock_file_changes(path);
    const auto stored = prepare_rewrite(path);
    // The list keeps the key it already has. "firmen" is used when both are there, as the reader
    // looks at it first, and also for a file that is new or was damaged.
    const bool other_key = is_missing(stored, "firmen") && !is_missing(stored, "suppliers");
    write_json_file(path, {{other_key ? "suppliers" : "firmen", without_repeated_profiles(suppliers)}});
}

Json read_counters()
{
    const auto file = read_json_file(get_counters_path());
    return file.value.is_object() ? file.value : Json::object();
}

void write_counters(const Json& counters)
{
    const auto lock = lock_file_changes(get_counters_path());
    prepare_rewrite(get_counters_path());
    write_json_file(get_counters_path(), counters);
}

fs::path normalize_logo_path(std::string_view path)
{
    // An empty path stays empty; joined to the folder it would become the folder itself.
    // "static/Logo.jpg" becomes that file below the program's folder.
    const auto logo = to_path(path);
    return logo.empty() || platform::is_absolute_path(logo)
        ? logo
        : platform::executable_path().parent_path() / logo;
}

int migrate_older_layout()
{
    const auto beside = platform::executable_path().parent_path();
    std::vector<std::pair<fs::path, fs::path>> moves = {
        {beside / "kunden.json", get_customers_path()},
        {beside / "kunden_deleted.json", get_customers_deleted_path()},
        {beside / "settings.json", get_config_path()},
        {beside / "counters.json", get_counters_path()},
        {beside / "firms.json", get_suppliers_path()},
    };
    const std::pair<const char*, PresetKind> preset_folders[] = {{"presets/invoice", PresetKind::invoice},
        {"saves/presets/items", PresetKind::positions}, {"saves/presets/form", PresetKind::form}};
    for (const auto& [folder, kind] : preset_folders) {
        std::error_code error;
        for (const auto& entry : fs::directory_iterator(beside / folder, error))
            moves.emplace_back(entry.path(), preset_folder(kind) / entry.path().filename());
    }

    int copied = 0;
    for (const auto& [source, target] : moves) {
        // Each file has its own try, so one that fails is logged and the rest are still copied.
        try {
            if (copy_if_missing(source, target)) {
                LOG.info("Übernommen: {}", from_path(source));
                ++copied;
            }
        } catch (const std::exception& error) {
            LOG.warning("Nicht übernommen: {}: {}", from_path(source), error.what());
        }
    }
    return copied;
}

void print_structure_info(std::ostream& out)
{
    const std::pair<const char*, fs::path> places[] = {
        {"Programm:", platform::executable_path().parent_path()},
        {"Daten:", get_data_dir()},
        {"Rechnungs-Presets:", preset_folder(PresetKind::invoice)},
        {"Positions-Presets:", preset_folder(PresetKind::positions)},
        {"Formular-Presets:", preset_folder(PresetKind::form)},
        {"Kunden:", get_customers_path()},
        {"Firmen:", get_suppliers_path()},
        {"Einstellungen:", get_config_path()},
        {"Zähler:", get_counters_path()},
    };
    out << "=== Orvedo Ordnerstruktur ===\n";
    // The widest labels have 18 characters, so a width of 19 leaves at least one blank before the
    // path.
    for (const auto& [label, path] : places)
        out << fmt::format("{:<19}{}\n", label, from_path(path));
}

}
