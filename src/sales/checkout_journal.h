#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace orvedo::sales {

// A record changed in the working copy of a team database.
struct DirtyEntity {
    std::string domain; // "documents", "snapshots", "document_links" …
    std::string entity_type;
    std::string entity_id;
    std::string op = "update"; // "insert", "update" or "delete"
};

// A file added to the working copy.
struct DirtyFileEntry {
    std::string domain;
    std::string kind;
    std::string logical_id;
    std::string local_rel_path;
    std::string target_rel_path;
    std::string op = "update";
    std::string file_hash;
    int64_t size_bytes = 0;
};

// A file copied into the attachments of the working copy.
struct StagedAttachment {
    std::string error; // German; empty when it is there
    std::string local_rel_path;
    std::string sha256;
    int64_t size_bytes = 0;
};

// What the commit of a team checkout carries over to the team database. A change that is missing here is
// lost with the working copy. No operation throws: the answer is empty on success, else the German reason.
class CheckoutJournal {
public:
    virtual ~CheckoutJournal() = default;

    // Before the change: can it be entered at all?
    virtual std::string prepare() = 0;
    virtual std::string journal_entities(const std::vector<DirtyEntity>& entities) = 0;
    virtual std::string journal_files(const std::vector<DirtyFileEntry>& files) = 0;
    virtual StagedAttachment stage_attachment(
        const std::filesystem::path& source, const std::string& invoice_ref, const std::string& file_name)
        = 0;
    // A change is stored but not entered: blocks further writing until the recovery has mended it.
    virtual void mark_journal_inconsistency(const std::string& reason) = 0;
};

}
