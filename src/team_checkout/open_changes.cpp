/*
 * Finds what the working copy has changed, records it in the checkout's journal, and opens or
 * rebuilds that copy. Row changes become journal entities through entities_for and file entries
 * through files_for, and both are written under the id that checkout_id_of finds.
 * find_open_changes brings the journal in line with the copy, and open_workspace goes by its
 * answer: a copy with open changes is kept, otherwise take_fresh_copy prepares a new one.
 * note_workspace then stores the outcome in the state. A journal or state that cannot be written
 * ends the call with a CheckoutError.
 */
#include "team_checkout/open_changes.h"

#include "database/failure_text.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "team_checkout/commit.h"
#include "team_checkout/merge/named_files.h"
#include "team_checkout/merge/owners.h"

#include <algorithm>

namespace orvedo::team_checkout {

namespace {

const Logger LOG("checkout_changes");

// In bytes, 64 << 10 = 65536. reason_of takes a drive with no more than this left for full, even
// if the error says something else.
constexpr uintmax_t ALMOST_NOTHING = 64 << 10;

// Several rows make one document. The journal counts it once, as saving it does.
struct DocumentTable {
    std::string_view table;
    const char* doc_type; // empty: in the column `doc_type`
    std::string_view id_column;
    // The column that holds the document as JSON. Where it is empty, add_files_named_in skips the
    // table.
    std::string_view document_column = {};
};

constexpr DocumentTable DOCUMENTS[] = {
    {"snapshots", "", "doc_id", "payload_json"},
    {"invoices", "INVOICE", "invoice_id"},
    {"offers", "OFFER", "offer_id", "snapshot_json"},
    {"order_confirmations", "OC", "oc_id", "snapshot_json"},
    {"document_allowances", "", "doc_id"},
    {"document_charges", "", "doc_id"},
};

// A table whose rows stand for one file each. The values of id_columns are joined to the entry's
// id: snapshot_id 8 and kind pdf give 8|pdf.
struct FileTable {
    std::string_view table;
    const char* kind;
    std::initializer_list<std::string_view> id_columns;
};

const FileTable FILES[] = {
    {"artifacts", "artifact", {"snapshot_id", "kind"}},
    {"document_attachments", "document_attachment", {"attachment_id"}},
};

const char* name_of(RowChange::Kind kind)
{
    return kind == RowChange::Kind::insert ? "insert" : kind == RowChange::Kind::remove ? "delete" : "update";
}

DirtyEntity entity_for(const RowChange& change)
{
    // A row in snapshots with doc_type OFFER and doc_id 17 and a row in offers with offer_id 17
    // give the same domain, type and id, so entities_for can merge them. A row without an id takes
    // the general form below.
    for (const auto& [table, doc_type, id_column, document_column] : DOCUMENTS)
        if (const auto id = text_at(change.row, id_column); table == change.table && !id.empty())
            return {"documents", *doc_type ? doc_type : text_at(change.row, "doc_type"), id,
                name_of(change.kind)};
    std::vector<std::string> key;
    for (const Json& value : change.key)
        key.push_back(as_text(value));
    // Two key values 5 and X give 5|X. Beyond 100 bytes the SHA-256 stands in, which is 64
    // characters long and the same whenever the key is the same.
    const auto id = join(key, "|");
    return {change.table, "ROW", id.size() > 100 ? sha256_hex(id) : id, name_of(change.kind)};
}

std::vector<DirtyEntity> entities_for(const std::vector<RowChange>& changes)
{
    // Every change leaves traces; alone they count as well.
    const bool only_traces = std::ranges::all_of(changes, is_trace, &RowChange::table);
    std::map<std::array<std::string, 3>, DirtyEntity> entities;
    for (const auto& change : changes) {
        if (is_trace(change.table) && !only_traces)
            continue;
        const auto entity = entity_for(change);
        // The first change makes the entry. A second one of whatever kind only turns its op into
        // update, so a delete and an insert of the same id count as one update.
        const auto [known, is_new]
            = entities.try_emplace({entity.domain, entity.entity_type, entity.entity_id}, entity);
        if (!is_new)
            known->second.op = "update"; // the old row went, a new one came
    }
    std::vector<DirtyEntity> result;
    for (auto& [key, entity] : entities)
        result.push_back(std::move(entity));
    return result;
}

using Files = std::map<std::string, DirtyFileEntry>;

void add_file(Files& files, const std::string& folder, const std::string& rel_path, const std::string& sha256)
{
    // The key is kind and path, as in files_for. A path named twice leaves one entry, the later
    // one.
    files.insert_or_assign("attachment" + rel_path,
        DirtyFileEntry{folder, "attachment", rel_path, rel_path, rel_path, "update", sha256, {}});
}

// Files that no row of their own announces. Only what lies here can be carried home; the rest is with the
// team already.
void add_files_named_in(Files& files, const RowChange& change, const TeamCheckoutWorkspaceService& workspace,
    const Json& known_pictures)
{
    for (const auto& table : DOCUMENTS) {
        if (table.table != change.table || table.document_column.empty()
            || change.kind == RowChange::Kind::remove)
            continue;
        const auto document = parse_json(text_at(change.row, table.document_column)).value_or(Json());
        // A name in the document counts only if it resolves to a place inside this folder and a
        // file lies there.
        for (const auto& [rel_path, sha256] : kept_files(document))
            if (const auto path = resolve_inside(workspace.paths().root / "document_attachments", rel_path);
                path && is_file(*path))
                add_file(files, "document_attachments", rel_path, sha256);
        constexpr std::string_view PICTURES = "doc_assets/";
        // With backslashes turned into slashes one search fits both styles of path:
        // C:\x\doc_assets\a.png is cut down to a.png, without the part that belongs to one
        // machine.
        const auto picture = replace_all(text_at(document, "excel_spec.path"), "\\", "/");
        if (const auto start = picture.find(PICTURES); start != picture.npos)
            if (const auto rel_path = picture.substr(start + PICTURES.size());
                workspace.is_replaced(known_pictures, "doc_assets", rel_path))
                add_file(files, "doc_assets", rel_path, "");
    }
}

std::vector<DirtyFileEntry> files_for(
    const std::vector<RowChange>& changes, const TeamCheckoutWorkspaceService& workspace)
{
    Files files;
    const Json known_pictures = workspace.known_pictures();
    // Logos come from the working database and not from the changes, so even an empty list of
    // changes can yield files.
    for (const auto& logo : files_named_in(workspace.paths().working_db, "assets"))
        if (workspace.is_replaced(known_pictures, "assets", logo.rel_path))
            add_file(files, "assets", logo.rel_path, "");
    for (const auto& change : changes) {
        add_files_named_in(files, change, workspace, known_pictures);
        for (const auto& [table, kind, id_columns] : FILES) {
            const Json& row = change.row;
            const auto rel_path = text_at(row, "rel_path");
            if (table != change.table || rel_path.empty())
                continue;
            std::vector<std::string> id;
            for (const auto column : id_columns)
                id.push_back(text_at(row, column));
            DirtyFileEntry file{std::string(table), kind, join(id, "|"), rel_path, rel_path,
                name_of(change.kind), text_at(row, "sha256"), {}};
            if (const Json& size = get(row, "size_bytes"); size.is_number())
                file.size_bytes = size.get<int64_t>();
            // A removal and an insert may name the same path. In either order the entry that is no
            // removal stays, so the new file is not journalled as deleted.
            const auto [known, is_new] = files.try_emplace(kind + rel_path, file);
            if (!is_new && change.kind != RowChange::Kind::remove)
                known->second = file; // the same place has got another file
        }
    }
    std::vector<DirtyFileEntry> result;
    for (auto& [key, file] : files)
        result.push_back(std::move(file));
    return result;
}

Json dirty_fields(const DirtyJournalStatus& open)
{
    return {{"dirty_state", open.dirty_state()}, {"dirty_count", open.dirty_count()},
        {"data_dirty_count", open.data_dirty_count}, {"dirty_files_count", open.dirty_files_count},
        {"dirty_status", open.dirty_state() ? "dirty" : "clean"}};
}

// Nothing stands in the way of working any more.
void note_workspace(const TeamCheckoutContext& context, Json fields, const DirtyJournalStatus& open)
{
    const auto paths = context.workspace().paths();
    // The caller's fields are laid down first, then the counts, then the paths and cleared errors,
    // and a later value wins. Members of the state that are not named here stay as they are.
    fields.update(dirty_fields(open));
    fields.update(Json{
        {"workspace_ready", true},
        {"workspace_root", from_path(paths.root)},
        {"working_db_path", from_path(paths.working_db)},
        {"source_db_path", from_path(context.db_path)},
        {"configured_db_path", context.configured_path},
        {"dirty_journal_path", from_path(paths.dirty_journal)},
        {"recovery_required", false},
        {"journal_write_failed", false},
    });
    for (const char* settled : {"recovery_code", "last_error", "last_journal_error",
             "last_file_transfer_error", "last_commit_status", "last_commit_error", "last_inconsistent_at"})
        fields[settled] = "";
    if (!context.state_service().change([&](Json& state) { state.update(fields); }))
        throw CheckoutError(CheckoutCode::state_update_failed,
            "Workspace-Status konnte nach Checkout-Aufbau nicht gespeichert werden.");
}

}

std::string reason_of(const std::exception& error, const TeamCheckoutContext& context)
{
    // A CheckoutError brings its own words, except for the two codes of a failed write: a full
    // disk may be behind these, so they go on to the test for space.
    const auto* own = dynamic_cast<const CheckoutError*>(&error);
    if (own && own->code() != CheckoutCode::state_update_failed
        && own->code() != CheckoutCode::journal_write_failed)
        return error.what();
    // What has failed for want of space may have given some back.
    const auto here = free_space(context.state_path.parent_path());
    const auto there = free_space(context.db_path.parent_path());
    if (!database::is_full_disk(error) && std::min(here, there) > ALMOST_NOTHING)
        return database::describe_failure(error);
    // The place with less room is named; if both have the same, it is the team's drive.
    return std::string(here < there ? "Auf diesem PC" : "Auf dem Laufwerk der Team-Datenbank")
        + " ist kein Platz mehr. Bitte schaffen Sie Platz und versuchen Sie es erneut.";
}

// The state at hand comes before the stored one, and the journal's latest id is the last resort.
// The result is empty if none of them has an id.
std::string checkout_id_of(const TeamCheckoutContext& context)
{
    if (const auto id = trimmed_at(context.state, "checkout_id"); !id.empty())
        return id;
    const auto stored = trimmed_at(context.state_service().read_runtime_state(), "checkout_id");
    return stored.empty() ? context.journal().latest_checkout_id() : stored;
}

void activate_checkout(const TeamCheckoutContext& context, const Json& lock)
{
    // A known id is taken up again, so that changes journalled under it still belong to this
    // checkout. A new one is made of checkout- and 12 characters of a random UUID without its
    // hyphens.
    auto checkout_id = checkout_id_of(context);
    if (checkout_id.empty())
        checkout_id = "checkout-" + replace_all(random_uuid(), "-", "").substr(0, 12);
    // The lock's since is passed as the start only while the state has none; otherwise started_at
    // is handed over empty.
    const bool written = context.state_service().activate_checkout({
        .checkout_id = checkout_id,
        .db_id = context.db_id,
        .db_path = from_path(context.db_path),
        .lock_owner = actor_display(get(lock, "actor")),
        .started_at = text_at(context.state, "started_at").empty() ? text_at(lock, "since") : "",
        .last_heartbeat = text_at(lock, "last_heartbeat"),
    });
    if (!written)
        throw CheckoutError(CheckoutCode::state_update_failed,
            "Checkout-Status konnte nach Lock-Erwerb nicht aktiviert werden.");
}

void journal_changes(const TeamCheckoutContext& context, const std::vector<RowChange>& changes)
{
    const auto journal = context.journal();
    const auto checkout_id = checkout_id_of(context);
    const auto actor = text_at(context.state, "user");
    // Entities and files are two separate writes. If the files fail, the entities have been
    // written before the exception leaves.
    const auto result = journal.write_change_set(checkout_id, entities_for(changes), actor);
    if (!result.ok())
        throw CheckoutError(CheckoutCode::journal_write_failed, result.error);
    journal_files(context, changes);
}

void journal_files(const TeamCheckoutContext& context, const std::vector<RowChange>& changes)
{
    const auto files = files_for(changes, context.workspace());
    if (files.empty())
        return;
    const auto result
        = context.journal().journal_files(checkout_id_of(context), files, text_at(context.state, "user"));
    if (!result.ok())
        throw CheckoutError(CheckoutCode::journal_write_failed, result.error);
}

DirtyJournalStatus find_open_changes(const TeamCheckoutContext& context)
{
    // This must come before the comparison below, because settling a commit can change what is
    // still open.
    TeamCheckoutCommitService(context).settle_interrupted_commit();
    const auto journal = context.journal();
    const auto checkout_id = checkout_id_of(context);
    const auto workspace = context.workspace();
    if (workspace.has_working_copy()) {
        // The journal follows the copy: differences found are journalled, and if there are none,
        // entities still open are closed. Without a working copy the journal is left as it stands.
        const auto changes = workspace.find_local_changes();
        if (!changes.empty())
            journal_changes(context, changes);
        else if (const auto entities = journal.list_open_dirty_entities(checkout_id); !entities.empty())
            journal.mark_entities_committed(checkout_id, entities); // carried home or taken back
    }
    // The status is asked for after these adjustments, so what is stored and returned takes them
    // into account.
    const auto prepared = journal.prepare_write(checkout_id);
    if (!prepared.ok())
        throw CheckoutError(CheckoutCode::journal_write_failed, prepared.error);
    context.state_service().set_dirty_status(dirty_fields(prepared.open));
    return prepared.open;
}

std::vector<std::string> unread_notes(const TeamCheckoutContext& context)
{
    // A failed read is logged and gives an empty list, which the caller cannot tell from having no
    // notes.
    try {
        return context.workspace().open_points().notes;
    } catch (const std::exception& error) {
        LOG.warning("Notes not read: {}", error.what());
        return {};
    }
}

WorkingCopy open_workspace(const TeamCheckoutContext& context)
{
    const auto workspace = context.workspace();
    const auto paths = workspace.paths();
    // Makes exists answer false on an error instead of throwing.
    std::error_code ignored;
    TeamCheckoutCommitService(context).settle_interrupted_commit();
    if (workspace.has_working_copy()) {
        // A copy without open changes is replaced by a fresh one. One with open changes has to
        // stay, since they would be lost with it; only the state is renewed.
        const auto open = find_open_changes(context);
        if (!open.dirty_state())
            return take_fresh_copy(context);
        note_workspace(context, Json::object(), open);
        return {paths.working_db};
    }
    // Without its original nobody can tell what a copy holds.
    if (std::filesystem::exists(paths.working_db, ignored))
        workspace.set_aside();
    return take_fresh_copy(context);
}

WorkingCopy take_fresh_copy(const TeamCheckoutContext& context, const LeftOpen& left_open)
{
    // The state is written only after the copy is ready, so an exception from prepare_workspace
    // leaves the noted sync time and basis untouched.
    const auto [time, basis, missing_files] = context.workspace().prepare_workspace(left_open);
    // There may be no status to read; a default DirtyJournalStatus is then noted in its place.
    const auto open = context.journal().get_open_status(checkout_id_of(context));
    note_workspace(context,
        {{"workspace_last_sync_at", time}, {"workspace_base_db_mtime", basis.workspace_base_db_mtime},
            {"workspace_base_db_size", basis.workspace_base_db_size}, {"base_db_hash", basis.base_db_hash},
            {"workspace_base_fingerprint", basis.workspace_base_fingerprint},
            {"base_revision", basis.base_revision}},
        open.value_or(DirtyJournalStatus()));
    return {context.workspace().paths().working_db, missing_files};
}

}
