/*
 * Answers which file belongs to a document and whether it is still as registered. The constructor
 * reads the artifact rows into a map without touching the files; find looks one up and has inspect
 * judge it at the first request, and the other methods build on that kept answer. PDFs without a
 * usable artifact are looked for through the document store. Reports of damaged or absent files
 * come from the same states.
 */
#include "exports/runs/stored_files.h"

#include "foundation/hash.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fstream>

namespace orvedo::exports {

namespace {

namespace fs = std::filesystem;

// Gives the words for reports and also the kinds that damaged and missing look at: a kind without
// an entry here is not reported. Two kinds may share a word.
constexpr std::pair<const char*, const char*> NAMES[] = {{sales::KIND_PDF, "PDF"},
    {sales::KIND_ZUGFERD_HYBRID_PDF, "ZUGFeRD-PDF"}, {sales::KIND_XR_XML, "XRechnung"},
    {sales::KIND_ZUGFERD_XML, "ZUGFeRD-XML"}, {sales::KIND_INCOMING_PDF_RAW, "PDF"},
    {sales::KIND_INCOMING_IMAGE_RAW, "Bild"}, {sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED, "ZUGFeRD-XML"}};

std::string first_bytes(const fs::path& path)
{
    constexpr size_t ENOUGH = 64;
    std::string bytes(ENOUGH, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    // A short file gives fewer bytes and one that cannot be opened gives none, which then fails
    // the tests for PDF and XML.
    bytes.resize(static_cast<size_t>(file.gcount()));
    return bytes;
}

// A row may call any file an invoice.
bool begins_as_named(const fs::path& path)
{
    const auto extension = to_lower(from_path(path.extension()));
    const auto begin = first_bytes(path);
    // The mark may stand anywhere in the bytes read, so a few stray bytes before it do no harm.
    if (extension == ".pdf")
        return begin.find("%PDF-") != begin.npos;
    if (extension == ".xml") {
        // A UTF-8 byte order mark and white space may come before the first "<".
        const std::string_view mark = "\xEF\xBB\xBF";
        return trimmed(std::string_view(begin).substr(begin.starts_with(mark) ? mark.size() : 0))
            .starts_with('<');
    }
    return true;
}

std::string artifact_key(const std::string& owner, std::string_view kind)
{
    return owner + "|" + std::string(kind);
}

}

// Keeps a reference to the source, which must outlive this object and must have a store.
StoredFiles::StoredFiles(const ExportSource& source) : source_(source)
{
    own_folders_ = source.artifact_roots;
    own_folders_.insert(own_folders_.end(), {source.attachments_root, get_data_dir(), get_pdfs_root()});
    auto db = source.store->conn();
    SQLite::Statement rows(db, "SELECT snapshot_id, kind, rel_path, sha256, size_bytes FROM artifacts");
    while (rows.executeStep()) {
        const auto size = rows.getColumn(4);
        // Kinds are normalized before they become part of the key, so callers must ask with the
        // normalized name. When two rows give the same key, the later one read stays. A size of
        // NULL means unknown, not zero.
        artifacts_[artifact_key(
            rows.getColumn(0), sales::normalize_artifact_kind(rows.getColumn(1).getString()))]
            = {rows.getColumn(2).getString(), rows.getColumn(3).getString(),
                size.isNull() ? std::nullopt : std::optional<std::uintmax_t>(size.getInt64())};
    }
}

std::optional<fs::path> StoredFiles::outgoing_file(const sales::ArchiveRow& row) const
{
    if (auto file = pdf(row.doc_type, row.id, row.snapshot_id))
        return file;
    return artifact(row.snapshot_id, sales::KIND_XR_XML);
}

std::optional<fs::path> StoredFiles::pdf(
    const std::string& doc_type, const std::string& doc_id, const std::string& snapshot_id) const
{
    constexpr const char* KINDS[] = {sales::KIND_ZUGFERD_HYBRID_PDF, sales::KIND_PDF};
    // A whole file of either kind wins before damage counts: with a damaged hybrid and a whole
    // plain PDF, the plain one is answered.
    for (const auto* kind : KINDS)
        if (auto file = artifact(snapshot_id, kind))
            return file;
    for (const auto* kind : KINDS)
        if (const auto* found = find(snapshot_id, kind); found && found->state == State::damaged)
            return std::nullopt; // an older place would lead to the same file
    if (doc_type == "DUNNING") {
        const auto letter = source_.documents->get_dunning_pdf_path(doc_id);
        return letter ? checked(*letter) : std::nullopt;
    }
    const auto older = source_.documents->resolve_pdf_path(doc_type, doc_id);
    return older && begins_as_named(*older) ? older : std::nullopt;
}

std::optional<fs::path> StoredFiles::artifact(const std::string& owner, std::string_view kind) const
{
    const auto* found = find(owner, kind);
    return found && found->state == State::whole ? std::optional(found->file) : std::nullopt;
}

// Null means that no row is registered, or that the owner is empty; a registered file that is gone
// still gives an entry, in state missing. The state is kept, so a file is not hashed again for
// later questions. The map is changed here without a lock.
const StoredFiles::Artifact* StoredFiles::find(const std::string& owner, std::string_view kind) const
{
    const auto found = artifacts_.find(artifact_key(owner, kind));
    if (found == artifacts_.end() || owner.empty())
        return nullptr;
    if (!found->second.state)
        inspect(found->second);
    return &found->second;
}

// Tries the roots in order. A damaged copy does not end the search, since a later root may hold a
// whole one; damaged remains when none does. An absolute rel_path would replace the root when
// joined, so the result is tested against the own folders.
void StoredFiles::inspect(Artifact& artifact) const
{
    artifact.state = State::missing;
    for (const auto& root : source_.artifact_roots) {
        const auto path = root / to_path(artifact.rel_path);
        if (!is_own_file(path))
            continue;
        artifact.file = path;
        const bool is_whole = begins_as_named(path) && is_as_stored(path, artifact.size, artifact.sha256);
        artifact.state = is_whole ? State::whole : State::damaged;
        if (is_whole)
            return;
    }
}

std::vector<std::string> StoredFiles::damaged(const std::string& owner) const
{
    std::vector<std::string> names;
    for (const auto& [kind, name] : NAMES)
        if (const auto* found = find(owner, kind); found && found->state == State::damaged)
            names.emplace_back(name);
    return names;
}

// Damage is reported even when has_file is true, as another kind may have served. The reason for
// having no file is added just when nothing is damaged.
std::vector<std::string> StoredFiles::missing(
    const std::string& document, const std::string& owner, bool has_file) const
{
    std::vector<std::string> names;
    for (const auto& name : damaged(owner))
        names.push_back(document + ": " + name + " beschädigt");
    if (names.empty() && !has_file) {
        const bool was_stored
            = std::ranges::any_of(NAMES, [&](const auto& each) { return find(owner, each.first); });
        names.push_back(document
            + (was_stored ? ": Die Datei wurde gelöscht oder verschoben"
                          : ": Dazu wurde nie ein PDF gespeichert"));
    }
    return names;
}

bool StoredFiles::is_own_file(const fs::path& path) const
{
    const bool is_own
        = std::ranges::any_of(own_folders_, [&](const fs::path& folder) { return leads_into(path, folder); });
    return is_own && is_file(path);
}

std::optional<fs::path> StoredFiles::checked(const fs::path& path) const
{
    return is_own_file(path) && begins_as_named(path) ? std::optional(path) : std::nullopt;
}

// An unknown size or an empty hash counts as matching. The size is compared first, so a file of
// another length is not hashed; if it cannot be read, file_size gives its error value and the
// comparison fails.
bool is_as_stored(const fs::path& file, std::optional<std::uintmax_t> size, const std::string& sha256)
{
    std::error_code error;
    return (!size || fs::file_size(file, error) == *size)
        && (sha256.empty() || sha256_file(file) == to_lower(sha256));
}

}
