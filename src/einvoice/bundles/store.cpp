/*
 * Keeps bundles as folders below one root, where a folder's name is the bundle's id and a separate
 * pointer names the active one. An import unpacks into a work folder under that root, settles the
 * id, writes a manifest if there is none, unpacks nested ZIPs and then moves the result into place
 * by rename. The service itself holds just the root; pointer, folders and manifests are read again
 * when a call needs them. Renaming and deleting refuse the active bundle, because the pointer
 * stores a bare id and would then lead nowhere. Failures found along the way come back as a
 * BundleResult with a German message.
 */
#include "einvoice/bundles/store.h"

#include "einvoice/bundles/bundle_files.h"
#include "foundation/files/archive.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/bundle_pointer.h"
#include "foundation/safe_path.h"
#include "foundation/settings/settings_store.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/registry.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::einvoice {

namespace {

namespace fs = std::filesystem;

const Logger LOG("bundle_store");

constexpr const char* MANIFEST = "manifest.json";
// Folders of the store's own begin with it, as does the pointer file.
constexpr char OWN_PREFIX = '_';

// Shared by a release and its nested ZIPs: Import subtracts what is already unpacked before it
// opens the next archive.
constexpr std::uint64_t LARGEST_IMPORT_MB = 1024;
constexpr std::uint64_t MOST_FILES = 50'000;
// ZIPs in the release itself have depth 1 and ZIPs inside those depth 2; one at depth 3 ends the
// import.
constexpr int DEEPEST_ZIP = 2;
constexpr size_t LISTED_ZIPS = 50;
constexpr size_t LISTED_PROBLEMS = 10;

struct ImportError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

constexpr const char* MANIFEST_MISSING = "Die Datei manifest.json fehlt.";
constexpr const char* IS_ACTIVE = "Dieses Bundle ist aktiv. Bitte zuerst ein anderes aktivieren.";

std::string not_installed(const std::string& name)
{
    return "Das Bundle „" + name + "“ ist nicht installiert.";
}

std::string not_a_name(const std::string& name)
{
    return "„" + name + "“ ist kein Name für ein Bundle.";
}

// Keeps a name to a single path component, so that joining it to the root gives a direct child.
// Separators would lead elsewhere, the colon would name a drive or stream on Windows, and "." and
// ".." are folders of their own. Blanks at either end are refused too.
bool is_plain_name(std::string_view name)
{
    return !name.empty() && name != "." && name != ".."
        && name.find_first_of("/\\:") == std::string_view::npos && trimmed(name) == name;
}

// Unpacks a release and the ZIPs in it, with one limit for all of them together.
class Import {
public:
    explicit Import(fs::path folder) : folder_(std::move(folder)) { }

    void unpack(const fs::path& zip, const fs::path& target)
    {
        // Whole megabytes are subtracted, so after 300.5 MB the next archive may still take 1024 -
        // 300 = 724 MB.
        const auto result = safe_extract_zip(zip, target,
            {.megabytes = LARGEST_IMPORT_MB - bytes_ / BYTES_PER_MB, .entries = MOST_FILES - files_});
        if (!result)
            throw ImportError(result.message);
        files_ += result.files;
        // Counts the sizes found on disk after unpacking. Each archive gets a target of its own,
        // so nothing from an earlier one is counted twice.
        for (const auto& entry : fs::recursive_directory_iterator(target))
            bytes_ += entry.is_regular_file() ? entry.file_size() : 0;
    }

    // `name.zip` becomes the folder `name` beside it.
    void unpack_nested(const fs::path& folder, int depth = 1)
    {
        for (const auto& entry : sorted_entries(folder))
            if (fs::is_regular_file(entry) && to_lower(from_path(entry.extension())) == ".zip")
                unpack_beside(entry, depth);
        // The folder is listed a second time because the loop above has just created folders in
        // it. Entering one of those raises the depth by one, while an ordinary subfolder keeps it.
        // symlink_status does not follow links, so a linked folder is not entered.
        for (const auto& entry : sorted_entries(folder))
            if (fs::is_directory(fs::symlink_status(entry)))
                unpack_nested(entry, depth + (unpacked_folders_.contains(entry) ? 1 : 0));
    }

    const std::vector<std::string>& unpacked() const { return unpacked_; }

private:
    static constexpr std::uint64_t BYTES_PER_MB = 1024 * 1024;

    // Collects the paths before the caller acts on them, since unpacking adds and renames entries
    // in the same folder. Sorting makes the order of the import independent of the file system.
    static std::vector<fs::path> sorted_entries(const fs::path& folder)
    {
        std::vector<fs::path> entries;
        for (const auto& entry : fs::directory_iterator(folder))
            entries.push_back(entry.path());
        std::ranges::sort(entries);
        return entries;
    }

    void unpack_beside(const fs::path& zip, int depth)
    {
        const auto target = zip.parent_path() / zip.stem();
        // A target that already has content is taken as the unpacked form and left alone, before
        // the depth is even checked. An empty one is removed further down to make room for the
        // rename.
        if (fs::exists(target) && !fs::is_empty(target))
            return;
        if (depth > DEEPEST_ZIP)
            throw ImportError(
                "ZIP-Dateien sind zu tief ineinander verschachtelt: " + from_path(zip.filename()));
        // Unpacked under a temporary name first, because the final shape depends on what the
        // archive holds.
        const auto work = zip.parent_path() / (to_path("_temp_") += zip.stem());
        unpack(zip, work);
        const auto entries = sorted_entries(work);
        fs::remove(target);
        // An archive with one folder at its top loses that level: a.zip holding just "a-1.0/"
        // becomes "a/" with the contents of "a-1.0", not "a/a-1.0/". The work folder is empty
        // after the move, which fs::remove requires.
        if (entries.size() == 1 && fs::is_directory(entries.front())) {
            platform::rename_path(entries.front(), target);
            fs::remove(work);
        } else {
            platform::rename_path(work, target);
        }
        // unpack_nested looks the folder up here to tell that its contents lie one ZIP deeper.
        unpacked_folders_.insert(target);
        unpacked_.push_back(from_path(zip.lexically_relative(folder_)));
    }

    fs::path folder_;
    std::uint64_t files_ = 0;
    std::uint64_t bytes_ = 0;
    std::vector<std::string> unpacked_;
    std::set<fs::path> unpacked_folders_;
};

// The id is the name of the folder that holds everything, else that of the ZIP file.
std::string bundle_id_of(const fs::path& unpacked, const fs::path& zip_path)
{
    std::vector<fs::path> entries;
    for (const auto& entry : fs::directory_iterator(unpacked))
        entries.push_back(entry.path().filename());
    // A single entry gives its name, whether it is a folder or a file. With several entries
    // "XRechnung-3.0 Test.zip" gives "xrechnung-3.0_Test".
    const auto name = entries.size() == 1
        ? from_path(entries.front())
        : replace_all(from_path(zip_path.stem()), "XRechnung-", "xrechnung-");
    return replace_all(name, " ", "_");
}

// Writes the fields that verify_bundle reads later. install_bundle calls it before nested ZIPs are
// unpacked, so the digests cover the ZIPs themselves and not what comes out of them. A file that
// cannot be hashed gets an empty digest, and verify_bundle then reports the manifest as
// incomplete.
void write_manifest(const fs::path& bundle, const std::string& id)
{
    auto hashes = Json::array();
    const BundleFiles files(bundle);
    for (const auto& name : files.names())
        if (file_name_of(name) != MANIFEST)
            hashes.push_back({{"path", name}, {"sha256", sha256_file(files.path(name)).value_or("")}});
    // The release date is the moment of the import, since the ZIP brought no manifest to take one
    // from.
    const Json manifest = {{"bundleVersion", id}, {"releaseDate", replace_all(utc_now_iso(), "Z", "+00:00")},
        {"generatedBy", "Orvedo BundleService"}, {"hashes", std::move(hashes)}};
    platform::write_file_atomic(bundle / MANIFEST, manifest.dump(2, ' ', true));
}

// Takes the place of an older copy in two renames; the older one comes back when the second fails.
void put_in_place(const fs::path& fresh, const fs::path& target)
{
    if (!fs::exists(target)) {
        platform::rename_path(fresh, target);
        return;
    }
    // The prefix keeps this name apart from installed bundles, whose ids may not begin with an
    // underscore. Remains of an earlier replacement must go first, or they would block the rename.
    auto former = target.parent_path() / (to_path("_old_") += target.filename());
    remove_tree(former);
    platform::rename_path(target, former);
    try {
        platform::rename_path(fresh, target);
    } catch (...) {
        platform::rename_path(former, target);
        throw;
    }
    // The new copy is already in place here, so a leftover is logged and does not turn the import
    // into a failure. The next replacement of the same bundle tries to remove it again.
    try {
        remove_tree(former);
    } catch (const std::exception& error) {
        LOG.warning("Former copy of the bundle not removed: {}", error.what());
    }
}

std::string first_lines(const std::vector<std::string>& lines, size_t most)
{
    return join(
        {lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(std::min(lines.size(), most))}, "\n");
}

BundleResult failure(std::string message, std::string details = {})
{
    return {.message = std::move(message), .details = std::move(details)};
}

BundleResult success(std::string message, std::string details = {})
{
    return {.success = true, .message = std::move(message), .details = std::move(details)};
}

}

// A root that cannot be created is not reported here; repair_store makes the same attempt and
// returns the error.
BundleService::BundleService() : bundles_root_(get_xr_bundle_root())
{
    std::error_code error;
    fs::create_directories(bundles_root_, error);
    migrate_current_alias_to_pointer(bundles_root_, get_xr_autogen_root());
}

std::optional<std::string> BundleService::active() const
{
    return read_current_bundle_id(bundles_root_);
}

// Folders with a missing or damaged manifest are listed too, marked invalid and with the reason.
// If the root cannot be read, or reading breaks off, the result holds what was found until then.
std::vector<BundleInfo> BundleService::get_installed_bundles() const
{
    std::vector<BundleInfo> bundles;
    const auto current = active();
    std::error_code error;
    for (auto entry = fs::directory_iterator(bundles_root_, error);
         !error && entry != fs::directory_iterator(); entry.increment(error)) {
        if (!entry->is_directory())
            continue;
        BundleInfo info{.name = from_path(entry->path().filename()), .path = entry->path()};
        // Without an active bundle the optional is empty and equals no name.
        info.is_active = info.name == current;
        auto manifest = read_json_file(info.path / MANIFEST);
        info.is_valid = manifest.ok();
        if (manifest.status == JsonFile::Status::missing)
            info.error_msg = MANIFEST_MISSING;
        else if (!manifest.ok())
            info.error_msg = "Die Datei manifest.json ist beschädigt: " + manifest.error;
        info.manifest = std::move(manifest.value);
        bundles.push_back(std::move(info));
    }
    // Compares the names as text in descending order, so "xr-3.1" comes before "xr-3.0".
    std::ranges::sort(bundles, std::greater(), &BundleInfo::name);
    return bundles;
}

BundleResult BundleService::install_bundle(const fs::path& zip_path) const
{
    if (!is_file(zip_path))
        return failure("Datei nicht gefunden: " + from_path(zip_path));
    // Lies inside the root so that the bundle can be moved to its place by rename, without
    // copying. The random part, eight hex digits, keeps two imports apart.
    const auto work = bundles_root_ / ("_temp_" + to_hex(random_bytes(4)));
    // Opening words of the message if something throws; changed while nested ZIPs are unpacked, so
    // that the user learns which step failed.
    const char* stage = "Das Bundle wurde nicht installiert: ";
    try {
        Import import(work);
        import.unpack(zip_path, work);
        if (fs::is_empty(work)) {
            remove_tree(work);
            return failure("Die ZIP-Datei ist leer.");
        }
        // Must happen before nested ZIPs are unpacked: they add folders, and the number of entries
        // at the top decides the id.
        const auto id = bundle_id_of(work, zip_path);
        if (!is_plain_name(id) || id.front() == OWN_PREFIX)
            throw ImportError(not_a_name(id));
        // Holds whichever entry comes first and is used as the bundle just when it is the sole one
        // and a folder. Otherwise the work folder itself is the bundle.
        const auto only = fs::directory_iterator(work)->path();
        const bool is_wrapped = std::distance(fs::directory_iterator(work), fs::directory_iterator()) == 1
            && fs::is_directory(only);
        const auto bundle = is_wrapped ? only : work;

        // A manifest that came with the release is kept, so its digests are the publisher's own.
        if (!fs::exists(bundle / MANIFEST))
            write_manifest(bundle, id);
        stage = "Eine ZIP-Datei im Bundle lässt sich nicht entpacken: ";
        import.unpack_nested(bundle);
        stage = "Das Bundle wurde nicht installiert: ";

        // Up to this point the installed bundles are untouched. An unwrapped bundle is the work
        // folder itself and has moved away with this call; a wrapped one leaves an empty shell for
        // the next line to remove.
        put_in_place(bundle, bundles_root_ / to_path(id));
        remove_tree(work);
        auto result = success("Das Bundle „" + id + "“ ist installiert.",
            import.unpacked().empty() ? "" : "Entpackt:\n" + first_lines(import.unpacked(), LISTED_ZIPS));
        result.bundle_id = id;
        result.needs_pipeline = active() == id;
        return result;
    } catch (const std::exception& error) {
        const auto reason = describe_error(error);
        // Cleaning up may fail as well; that is logged, and the user still gets the first reason.
        try {
            remove_tree(work);
        } catch (const std::exception& left) {
            LOG.warning("Unpacked files not removed: {}", left.what());
        }
        return failure(stage + reason);
    }
}

BundleResult BundleService::activate_bundle(std::string_view name) const
{
    const std::string id(name);
    // The order matters: is_plain_name rejects an empty name before front() reads its first
    // character.
    if (!is_plain_name(name) || name.front() == OWN_PREFIX
        || !fs::is_directory(bundles_root_ / to_path(name)))
        return failure(not_installed(id));
    try {
        write_current_bundle_id(bundles_root_, name);
        // A bundle that the settings name would go before it.
        if (SettingsStore settings(get_config_path()); settings.get_active_bundle() != "current")
            settings.set_active_bundle("current");
    } catch (const std::exception& error) {
        return failure("Das Bundle wurde nicht aktiviert: " + describe_error(error));
    }
    // The registry holds a copy of the id, so a failed write does not undo the activation.
    if (!platform::registry().write(REGISTRY_ACTIVE_BUNDLE_KEY, REGISTRY_ACTIVE_BUNDLE_VALUE, id))
        LOG.debug("Active bundle not mirrored in the registry");
    return success("Aktives Bundle: " + id);
}

// Checks the files that the manifest lists; files added later are not noticed. Missing and changed
// files are collected to the end, whereas an entry without path or digest stops the check at once.
BundleResult BundleService::verify_bundle(std::string_view name) const
{
    if (!is_plain_name(name))
        return failure(MANIFEST_MISSING);
    const auto bundle = bundles_root_ / to_path(name);
    const auto manifest = read_json_file(bundle / MANIFEST);
    if (manifest.status == JsonFile::Status::missing)
        return failure(MANIFEST_MISSING);
    if (!manifest.ok())
        return failure("Die Datei manifest.json ist beschädigt: " + manifest.error);
    std::vector<std::string> problems;
    for (const auto& entry : list_at(manifest.value, "hashes")) {
        const auto path = text_at(entry, "path");
        const auto expected = text_at(entry, "sha256");
        if (path.empty() || expected.empty())
            return failure("Die Datei manifest.json ist unvollständig.");
        // A path that does not resolve inside the bundle counts as missing. A file that exists but
        // cannot be hashed yields no digest and counts as changed.
        const auto file = resolve_inside(bundle, path);
        if (!file || !is_file(*file))
            problems.push_back("Fehlt: " + path);
        else if (sha256_file(*file) != to_lower(expected))
            problems.push_back("Verändert: " + path);
    }
    // The message gives the full number and the details the first ten: with 37 problems it says 37
    // and lists 10.
    if (!problems.empty())
        return failure(
            fmt::format("{} Dateien fehlen oder sind verändert. Bitte das Bundle erneut importieren.",
                problems.size()),
            first_lines(problems, LISTED_PROBLEMS));
    return success("Alle Dateien sind unverändert.");
}

BundleResult BundleService::rename_bundle(std::string_view old_name, std::string_view new_name) const
{
    const std::string from(old_name);
    const std::string to(new_name);
    if (!is_plain_name(from) || !fs::is_directory(bundles_root_ / to_path(from)))
        return failure(not_installed(from));
    if (!is_plain_name(to) || to.front() == OWN_PREFIX)
        return failure(not_a_name(to));
    if (fs::exists(bundles_root_ / to_path(to)))
        return failure("Es gibt schon ein Bundle „" + to + "“.");
    // The pointer stores the id, so after a rename it would name a folder that no longer exists.
    if (active() == from)
        return failure(IS_ACTIVE);
    std::error_code error;
    platform::rename_path(bundles_root_ / to_path(from), bundles_root_ / to_path(to), error);
    return error ? failure("Das Bundle wurde nicht umbenannt: " + describe_system_error(error))
                 : success("Neuer Name: " + to);
}

BundleResult BundleService::delete_bundle(std::string_view name) const
{
    const std::string id(name);
    // Unlike activation this accepts a leading underscore, so leftover work folders can be deleted
    // by name.
    if (!is_plain_name(id) || !fs::is_directory(bundles_root_ / to_path(id)))
        return failure(not_installed(id));
    if (active() == id)
        return failure(IS_ACTIVE);
    try {
        // Removal can stop halfway, which is why the message speaks of an incomplete deletion.
        remove_tree(bundles_root_ / to_path(id));
    } catch (const std::exception& error) {
        return failure("Das Bundle wurde nicht vollständig gelöscht: " + describe_error(error));
    }
    return success("Gelöscht: " + id);
}

// Creates the root if it is missing and reports the active id; the bundles are neither checked nor
// changed.
BundleResult BundleService::repair_store() const
{
    std::error_code error;
    fs::create_directories(bundles_root_, error);
    if (error)
        return failure("Der Ordner der Bundles lässt sich nicht anlegen: " + describe_system_error(error));
    const auto current = active();
    return success("Der Ordner der Bundles ist in Ordnung.",
        current ? "Aktiv ist: " + *current : std::string("Es ist kein Bundle aktiv."));
}

}
