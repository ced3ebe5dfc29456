/*
 * Unpacks ZIP files through libzip within limits, and deletes files and folders, read-only ones
 * included. Extraction goes over the archive twice: first it measures all paths, then it checks
 * each entry and writes it. A breach throws `Refused`; the files written so far are then deleted,
 * and `safe_extract_zip` turns the exception into a logged result. Folders made on the way stay.
 */
#include "foundation/files/archive.h"

#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/system_error.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "platform/whole_file.h"

#include <algorithm>
#include <fmt/format.h>
#include <memory>
#include <zip.h>

namespace orvedo {

namespace {

namespace fs = std::filesystem;

const Logger LOG("archive");

constexpr std::uint64_t BYTES_PER_MEGABYTE = 1024 * 1024;
constexpr auto READ_ONLY = fs::perms::owner_read | fs::perms::group_read | fs::perms::others_read;

using Status = UnzipResult::Status;

// Carries the status from deep inside the extraction to the result of `safe_extract_zip`.
struct Refused : std::runtime_error {
    Refused(Status why, const std::string& message) : std::runtime_error(message), status(why) { }

    Status status;
};

bool is_link(const fs::path& path)
{
    return fs::is_symlink(fs::symlink_status(path)) || platform::link_target(path);
}

// Windows deletes no read-only file.
void remove_file(const fs::path& path)
{
    // Looks at the link itself, so one whose target is gone still counts as existing and is
    // deleted.
    if (!fs::exists(fs::symlink_status(path)))
        return;
    // Changing permissions would follow a link and alter its target, so links are left out.
    if (!is_link(path))
        fs::permissions(path, fs::perms::owner_write, fs::perm_options::add);
    fs::remove(path);
}

using Zip = std::unique_ptr<zip_t, decltype(&zip_discard)>;
using Entry = std::unique_ptr<zip_file_t, decltype(&zip_fclose)>;

Zip open_zip(const fs::path& path)
{
    int error = 0;
    // `zip_discard` closes the archive without writing anything back.
    Zip zip(zip_open(from_path(path).c_str(), ZIP_RDONLY, &error), zip_discard);
    if (!zip)
        throw Refused(Status::damaged, "Ungültige ZIP-Datei: " + from_path(path));
    return zip;
}

// What macOS and editors leave in an archive.
bool is_clutter(const std::string& name)
{
    return std::ranges::any_of(split(replace_all(name, "\\", "/"), "/"),
        [](const std::string& part) { return part == "__MACOSX" || (part.size() > 1 && part[0] == '.'); });
}

// Writes entries below one folder and takes them back when the archive turns out bad.
class Extraction {
public:
    // Keeps only a pointer to the archive and a reference to the limits, so both must outlive the
    // object. A limit of 500 megabytes gives 524,288,000 bytes for all entries together.
    Extraction(zip_t* zip, fs::path target, const UnzipLimits& limits)
        : zip_(zip), target_(std::move(target)), limits_(limits),
          bytes_left_(limits.megabytes * BYTES_PER_MEGABYTE)
    {
    }

    size_t run()
    {
        const auto count = static_cast<std::uint64_t>(zip_get_num_entries(zip_, 0));
        if (count > limits_.entries)
            throw Refused(
                Status::too_many_entries, fmt::format("ZIP-Datei hat zu viele Einträge: {}", count));
        // Measuring everything first refuses a path that is too long before any file is written.
        // The count returned below leaves out skipped entries.
        for (std::uint64_t index = 0; index < count; ++index)
            measure(index);
        for (std::uint64_t index = 0; index < count; ++index)
            extract(index);
        return written_.size();
    }

    // A file that cannot be deleted is logged and the rest still go. An exception from here would
    // also take the place of the one that caused the clean-up.
    void take_back()
    {
        for (const auto& file : written_) {
            try {
                remove_file(file);
            } catch (const fs::filesystem_error& error) {
                LOG.warning("Cleanup fehlgeschlagen für {}: {}", from_path(file), error.code().message());
            }
        }
    }

private:
    std::string name_of(std::uint64_t index) const
    {
        const char* name = zip_get_name(zip_, index, ZIP_FL_ENC_GUESS);
        // An entry without a readable name gets an empty one, which `is_safe_entry_name` then
        // refuses.
        return name ? name : "";
    }

    void measure(std::uint64_t index) const
    {
        const auto name = name_of(index);
        // Counts code points of folder and name together, so "ü" is one and not two. A limit of 0
        // turns the check off, and clutter is exempt because it is never written.
        const auto length = to_code_points(from_path(target_ / to_path(name))).size();
        if (limits_.longest_path > 0 && length > limits_.longest_path && !is_clutter(name))
            throw Refused(Status::path_too_long, "Der Pfad ist zu lang: " + name);
    }

    void extract(std::uint64_t index)
    {
        const auto name = name_of(index);
        // Names and links are checked before anything is skipped: "../x" would otherwise pass as
        // clutter, since its first part begins with a dot, and the archive would not be refused.
        if (!is_safe_entry_name(name))
            throw Refused(Status::unsafe_name, "Unsicherer Pfad erkannt: " + name);
        if (leads_elsewhere(index))
            throw Refused(Status::link, "Die ZIP-Datei enthält eine Verknüpfung: " + name);
        if (name.ends_with('/') || is_clutter(name))
            return;
        if (!is_wanted(name)) {
            LOG.warning("Nicht erlaubte Dateiendung: {}", name);
            return;
        }
        const auto path = resolve_inside(target_, name);
        if (!path)
            throw Refused(Status::unsafe_name, "Unsicherer Pfad erkannt: " + name);
        write(index, name, *path);
    }

    // Archives made on Unix keep the file mode in the upper 16 bits of the attributes. A link with
    // mode 0120777 leaves 0120000 under the mask; a regular file leaves another type.
    bool leads_elsewhere(std::uint64_t index) const
    {
        constexpr zip_uint32_t FILE_TYPE = 0170000;
        constexpr zip_uint32_t LINK = 0120000;
        zip_uint8_t system = 0;
        zip_uint32_t attributes = 0;
        return zip_file_get_external_attributes(zip_, index, 0, &system, &attributes) == 0
            && system == ZIP_OPSYS_UNIX && (attributes >> 16 & FILE_TYPE) == LINK;
    }

    bool is_wanted(const std::string& name) const
    {
        // The extension keeps its dot and is put in lower case, so the limits must list it as
        // ".xml"; "A.XML" then matches.
        const auto extension = to_lower(from_path(to_path(name).extension()));
        return limits_.extensions.empty()
            || std::find(limits_.extensions.begin(), limits_.extensions.end(), extension)
            != limits_.extensions.end();
    }

    void write(std::uint64_t index, const std::string& name, const fs::path& path)
    {
        const Entry entry(zip_fopen_index(zip_, index, 0), zip_fclose);
        if (!entry)
            throw Refused(
                Status::damaged, "Extraktion fehlgeschlagen für " + name + ": " + zip_strerror(zip_));
        fs::create_directories(path.parent_path());
        // Makes room for the new file, even where an earlier entry of the same name has left a
        // read-only one. Its path then stands twice in `written_`, which does no harm, as
        // `remove_file` passes over what is gone.
        remove_file(path);
        platform::WholeFile file(path);
        // Noted before the first byte, so that an entry that fails halfway is taken back, too.
        written_.push_back(path);
        char buffer[64 * 1024];
        zip_int64_t got = 0;
        while ((got = zip_fread(entry.get(), buffer, sizeof buffer)) > 0) {
            // Compares before writing, and with what was really unpacked, not with the size the
            // archive states. The budget is shared by all entries and never starts afresh.
            if (static_cast<std::uint64_t>(got) > bytes_left_)
                throw Refused(
                    Status::too_large, fmt::format("ZIP-Inhalt zu groß: mehr als {} MB", limits_.megabytes));
            bytes_left_ -= static_cast<std::uint64_t>(got);
            file.write({buffer, static_cast<size_t>(got)});
        }
        if (got < 0)
            throw Refused(Status::damaged, "Extraktion fehlgeschlagen für " + name);
        file.finish();
        fs::permissions(path, READ_ONLY);
    }

    zip_t* zip_;
    fs::path target_;
    const UnzipLimits& limits_;
    std::uint64_t bytes_left_;
    std::vector<fs::path> written_;
};

}

// Both kinds of slash separate parts here, so "..\x" is refused like "../x". Absolute names and
// drives such as "C:x" fail at once. Empty parts and "." are passed over, so "a//b" is fine, but
// "./" fails for want of a name.
bool is_safe_entry_name(std::string_view name)
{
    const auto unified = replace_all(std::string(name), "\\", "/");
    if (unified.empty() || unified.front() == '/' || (unified.size() > 1 && unified[1] == ':'))
        return false;
    bool has_name = false;
    for (const auto& part : split(unified, "/")) {
        if (part == "." || part.empty())
            continue;
        if (part.find_first_not_of(". ") == std::string::npos) // Windows drops what follows the dots
            return false;
        has_name = true;
    }
    return has_name;
}

UnzipResult safe_extract_zip(const fs::path& zip_path, const fs::path& target, const UnzipLimits& limits)
{
    const auto refused = [](Status status, const std::string& message) {
        LOG.error("ZIP-Extraktion fehlgeschlagen: {}", message);
        return UnzipResult{status, message};
    };
    std::error_code error;
    // With the error code, a path that cannot be examined counts as missing instead of throwing.
    if (!fs::exists(zip_path, error))
        return refused(Status::missing, "ZIP-Datei nicht gefunden: " + from_path(zip_path));
    try {
        const auto zip = open_zip(zip_path);
        fs::create_directories(target);
        Extraction extraction(zip.get(), target, limits);
        try {
            const auto files = extraction.run();
            LOG.info("ZIP erfolgreich extrahiert: {} Dateien", files);
            return {Status::ok, {}, files};
        } catch (...) {
            // By now the entry and the file being written have been closed by unwinding, so the
            // half-written file can be deleted on Windows, too. The outer handlers then choose the
            // status.
            extraction.take_back();
            throw;
        }
    } catch (const Refused& failure) {
        return refused(failure.status, failure.what());
    } catch (const std::exception& failure) {
        return refused(Status::not_written, describe_error(failure));
    }
}

// Names are relative to the folder, in UTF-8 with forward slashes, and sorted, so the result does
// not depend on the order in which the file system lists them.
std::vector<std::string> files_below(const fs::path& folder)
{
    std::vector<std::string> names;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) {
            const auto name = entry.path().lexically_relative(folder).generic_u8string();
            names.emplace_back(name.begin(), name.end());
        }
    std::ranges::sort(names);
    return names;
}

// Empties a folder from the bottom up, then removes it like a file. Links are deleted but never
// entered, so their targets keep their content. A missing path is no error.
void remove_tree(const fs::path& path)
{
    if (fs::is_directory(fs::symlink_status(path)) && !is_link(path)) {
        fs::permissions(path, fs::perms::owner_all, fs::perm_options::add);
        // Collected in full first, because deleting entries during the iteration may or may not
        // show in it.
        const std::vector<fs::directory_entry> entries{
            fs::directory_iterator(path), fs::directory_iterator()};
        for (const auto& entry : entries)
            remove_tree(entry.path());
    }
    remove_file(path);
}

int cleanup_temp_files(const fs::path& folder, double max_age_hours)
{
    const auto oldest = fs::file_time_type::clock::now()
        - std::chrono::duration_cast<fs::file_time_type::duration>(
            std::chrono::duration<double, std::ratio<3600>>(max_age_hours));
    int deleted = 0;
    std::error_code error;
    for (auto entry = fs::recursive_directory_iterator(folder, error);
         !error && entry != fs::recursive_directory_iterator(); entry.increment(error)) {
        std::error_code skipped;
        // A failed query answers the earliest possible time, which would look old enough to
        // delete; the test of `skipped` at the end prevents that.
        if (entry->is_regular_file(skipped) && entry->last_write_time(skipped) < oldest && !skipped)
            deleted += fs::remove(entry->path(), skipped);
    }
    // A missing folder simply has nothing to delete and is not worth a warning. Other errors end
    // the walk, and the count so far is still returned.
    if (error && error != std::errc::no_such_file_or_directory)
        LOG.warning("Fehler beim Temp-Cleanup: {}", error.message());
    LOG.info("Temp-Cleanup: {} Dateien gelöscht", deleted);
    return deleted;
}

}
