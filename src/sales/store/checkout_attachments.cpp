/*
 * Stages the files attached to a document in the checkout journal, then enters them all there in a
 * single call. Without a journal it does nothing. An empty text means success; otherwise the
 * caller gets what note_journal_error returns.
 */
#include "sales/store/sales_repository.h"

#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "sales/document/document_identity.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Whoever attaches a file has it copied beside the database. Any other path may come from a colleague's
// document, and name a file here that nobody has given away.
std::optional<std::filesystem::path> attached_file(const Json& item, const std::filesystem::path& folder)
{
    // The first of the three keys that holds a text decides; the others are not tried if its file
    // is missing.
    auto file = resolve_inside(folder, first_text(item, {"rel_path", "file_path", "path"}));
    return file && is_file(*file) ? file : std::nullopt;
}

}

std::string SalesRepository::journal_attachments(
    const DocumentIdentity& identity, const Json& snapshot, const std::string& op)
{
    if (!binding_.checkout_journal)
        return {};
    std::vector<DirtyFileEntry> files;
    const auto folder = binding_.db_path.parent_path() / "document_attachments";
    for (const Json& item : list_at(snapshot, "attachments.items")) {
        const auto source = attached_file(item, folder);
        // An attachment that doesn't resolve to a file in the folder is passed over and is no
        // error.
        if (!source)
            continue;
        const auto name = first_text(item, {"filename", "file_name"});
        const auto staged = binding_.checkout_journal->stage_attachment(
            *source, identity.doc_id, name.empty() ? from_path(source->filename()) : name);
        // The first failure ends the call before journal_files is reached, so none of these files
        // is entered.
        if (!staged.error.empty())
            return note_journal_error("team_checkout_attachment_stage_failed", staged.error);
        // The key includes the staged path, as in "INVOICE:RE-7:path", which keeps several
        // attachments of one document apart.
        files.push_back({"attachments", "attachment",
            fmt::format("{}:{}:{}", identity.doc_type, identity.doc_id, staged.local_rel_path),
            staged.local_rel_path, staged.local_rel_path, op, staged.sha256, staged.size_bytes});
    }
    const auto reason = files.empty() ? std::string() : binding_.checkout_journal->journal_files(files);
    return reason.empty() ? reason
                          : note_journal_error("team_checkout_dirty_attachment_journal_write_failed",
                              "Dirty Journal konnte Attachment-Änderungen nicht schreiben. " + reason);
}

}
