/*
 * Puts dunning letters in one folder below the active artifacts root, finds a stored one again and
 * enters it in the artifact journal. The lookup tries the bare file name in that folder, then
 * find_checkout_file, and only then the stored path itself.
 */
#include "sales/files/dunning_files.h"

#include "foundation/hash.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "platform/file.h"
#include "sales/files/artifact_journal.h"

namespace orvedo::sales {

namespace {

constexpr const char* FOLDER = "dunning_letters";

}

std::filesystem::path dunning_letters_dir()
{
    return active_artifacts_root() / FOLDER;
}

std::filesystem::path find_dunning_letter(const std::string& stored_path)
{
    // It may have been written on the other system.
    const auto name = stored_path.substr(stored_path.find_last_of("/\\") + 1);
    // Without a separator npos + 1 wraps to 0 and the whole text is the name; text that ends in a
    // separator leaves none.
    if (name.empty())
        return {};
    if (auto kept = dunning_letters_dir() / to_path(name); is_file(kept))
        return kept;
    if (const auto other = find_checkout_file("artifacts", std::string(FOLDER) + "/" + name))
        return *other;
    const auto stored = to_path(stored_path);
    const bool is_lost = !platform::is_absolute_path(stored) || (is_own_path(stored) && !is_file(stored));
    return is_lost ? std::filesystem::path() : stored;
}

std::string journal_dunning_letter(const std::filesystem::path& letter, const std::string& invoice_id)
{
    const auto name = from_path(letter.filename());
    ArtifactRecord record;
    record.snapshot_id = invoice_id;
    record.kind = "DUNNING_LETTER:" + name; // each letter stays
    record.rel_path = std::string(FOLDER) + "/" + name;
    // Hash and size are taken from the disk, so the letter must be written before this call.
    record.sha256 = sha256_file(letter).value_or("");
    record.size_bytes = static_cast<int64_t>(std::filesystem::file_size(letter));
    return enter_in_journal(record);
}

}
