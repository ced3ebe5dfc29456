#include "sales/store/sales_repository.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/document/document_identity.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::filesystem::path without_scheme(std::string_view uri)
{
    constexpr std::string_view SCHEME = "file://";
    if (equals_ignoring_case(uri.substr(0, SCHEME.size()), SCHEME))
        uri.remove_prefix(SCHEME.size());
    const bool drive_follows = uri.size() > 2 && uri[0] == '/' && uri[2] == ':';
    return to_path(uri.substr(drive_follows ? 1 : 0));
}

// The file that an attachment of the document names; empty when it is no longer there.
std::filesystem::path source_of(const Json& item, const std::filesystem::path& default_folder)
{
    const auto name = first_text(item, {"filename", "file_name"});
    auto named = first_text(item, {"rel_path", "file_path", "path", "uri", "external_uri"});
    for (const auto& text : {named, name}) {
        const auto path = without_scheme(text);
        const auto source = platform::is_absolute_path(path) ? path : default_folder / path;
        if (!text.empty() && std::filesystem::is_regular_file(source))
            return source;
    }
    return {};
}

}

std::string SalesRepository::journal_attachments(
    const DocumentIdentity& identity, const Json& snapshot, const std::string& op)
{
    if (!binding_.checkout_journal)
        return {};
    std::vector<DirtyFileEntry> files;
    const auto default_folder = to_path(text_at(snapshot, "attachments.default_dir"));
    for (const Json& item : list_at(snapshot, "attachments.items")) {
        const auto source = source_of(item, default_folder);
        if (source.empty())
            continue;
        const auto name = first_text(item, {"filename", "file_name"});
        const auto staged = binding_.checkout_journal->stage_attachment(
            source, identity.doc_id, name.empty() ? from_path(source.filename()) : name);
        if (!staged.error.empty())
            return note_journal_error(staged.error);
        files.push_back({"attachments", "attachment",
            fmt::format("{}:{}:{}", identity.doc_type, identity.doc_id, staged.local_rel_path),
            staged.local_rel_path, staged.local_rel_path, op, staged.sha256, staged.size_bytes});
    }
    return files.empty() ? std::string()
                         : note_journal_error(binding_.checkout_journal->journal_files(files));
}

}
