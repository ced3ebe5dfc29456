/*
 * Brings the rows and files changed in a working copy back to the team. Rows go first, merged in
 * one transaction; then the working copy is renewed and the files follow one by one. Three
 * databases take part: the working copy, the copy frozen for this commit and the pristine one that
 * both are compared with. A commit id written to the frozen copy and to the team database tells
 * after a break whether the transaction arrived. A Report collects how far the commit came, and
 * finish turns it into the stored state and the answer.
 */
#include "team_checkout/commit.h"

#include "database/change_journal.h"
#include "database/connection.h"
#include "database/failure_text.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "team_checkout/conflicts.h"
#include "team_checkout/merge/attachments.h"
#include "team_checkout/merge/named_files.h"
#include "team_checkout/open_changes.h"
#include "team_checkout/own_values.h"

namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

const Logger LOG("checkout_commit");

// In the team database: which commit of a workstation was the last to arrive. In the copy that is being
// committed: its own id.
constexpr const char* MARK = "team_checkout_commit";
// In that copy: what the commit has left open and what the user must be told.
constexpr const char* OUTCOME = "team_checkout_outcome";

std::string read_mark(const fs::path& path, const std::string& name)
{
    auto db = database::open_connection(path, database::Access::read);
    return as_text(database::query_value(db, "SELECT value FROM app_meta WHERE key = ?", {name}));
}

// The caller's connection decides when the mark counts: within the team's transaction it arrives
// together with the rows or not at all.
void write_mark(SQLite::Database& db, const std::string& name, const std::string& commit_id)
{
    database::execute(db, "INSERT OR REPLACE INTO app_meta (key, value) VALUES (?, ?)", {name, commit_id});
}

// Which files the documents of a database need.
class NeededFiles {
public:
    explicit NeededFiles(fs::path db_path) : db_path_(std::move(db_path)) { }

    // Tells whether a row names this file. To be copied, path and digest must fit, though an
    // unknown digest on either side leaves it to the path. If the rows name "a.pdf" with digest X,
    // a changed "a.pdf" with digest Y is not needed. A deletion of "a.pdf" finds it needed
    // whatever the digest, so the file stays.
    bool contains(const DirtyFileEntry& file)
    {
        const auto is_folder = [&](const NamedFiles& named) { return named.folder == file.domain; };
        if (std::ranges::none_of(NAMED_FILES, is_folder))
            return true; // attached by an older version: nothing names it
        // The names are read once for each domain and then kept. After a change to the database a
        // new object is needed.
        const auto [known, is_new] = files_.try_emplace(file.domain);
        if (is_new)
            known->second = files_named_in(db_path_, file.domain);
        // Whoever deletes a file must not take the one that lies in its place by now.
        return std::ranges::any_of(known->second, [&](const KeptFile& needed) {
            return needed.rel_path == file.target_rel_path
                && (file.op == "delete" || needed.sha256.empty() || file.file_hash.empty()
                    || needed.sha256 == file.file_hash);
        });
    }

private:
    fs::path db_path_;
    std::map<std::string, std::set<KeptFile>> files_;
};

std::string conflict_text(const std::vector<std::string>& conflicts)
{
    return "In der Firma und hier geändert:\n- " + join(conflicts, "\n- ")
        + "\nBitte entscheiden Sie, welche Fassung gilt. Die andere bleibt im Protokoll erhalten.";
}

// Each conflict becomes a list of four: kind, id, name, changes. left_open_from reads them by
// position, so both must change together.
Json to_json(const MergeResult& merged)
{
    auto conflicts = Json::array();
    for (const auto& [thing, name, changes] : merged.conflicts)
        conflicts.push_back({thing.kind, thing.id, name, team_checkout::to_json(changes)});
    return {{"conflicts", conflicts}, {"notes", merged.notes}, {"new_names", merged.new_names}};
}

LeftOpen left_open_from(const Json& outcome)
{
    LeftOpen left_open;
    for (const Json& each : list_at(outcome, "conflicts"))
        left_open.conflicts.push_back({{each.at(0), each.at(1)}, each.at(2), changes_from(each.at(3))});
    for (const Json& note : list_at(outcome, "notes"))
        left_open.notes.push_back(as_text(note));
    left_open.new_names = get(outcome, "new_names");
    return left_open;
}

}

// Lives outside the try block of the commit, so that finish can tell even after an exception how
// far it came.
struct TeamCheckoutCommitService::Report {
    bool rows_carried = false;
    std::vector<std::string> conflicts;
    int files_carried = 0;
    std::string file_error;
    bool is_in_doubt = false; // the end of the transaction has not been confirmed
    long long revision_before = 0;
    long long revision_after = 0;
};

TeamCheckoutCommitService::TeamCheckoutCommitService(const TeamCheckoutContext& context)
    : context_(context), checkout_id_(checkout_id_of(context)), paths_(context.workspace().paths())
{
}

// Rows must come before files, because the rows that have arrived decide which files the team
// needs. If the rows fail, no file is carried. Afterwards a conflict is reported before a file
// error, and a file error before success.
Outcome TeamCheckoutCommitService::commit_data_delta(MissingFiles missing_files, Undecided undecided)
{
    // Asked before anything is touched, and once more just before the transaction ends.
    if (context_.lock_manager().held() != shared_db::Held::yes)
        return failed(CheckoutCode::lock_not_owned, "Checkout-Lock gehört nicht dem aktuellen Prozess.");
    Report report;
    try {
        // Must come first: carry_rows overwrites the frozen copy, and that copy holds the evidence
        // of an earlier commit that was cut off.
        settle_interrupted_commit();
        const auto workspace = context_.workspace();
        const auto waiting = list_conflicts(workspace).size();
        // By now both sides may say the same: then there is nothing to ask for.
        const bool is_agreed = waiting == 0 && !workspace.open_points().conflicts.empty();
        // One decision for each waiting conflict: three of them with take_ours give three times
        // Side::here. If both sides agree by now, the list is empty and the call only closes the
        // old points.
        if (undecided == Undecided::take_ours || is_agreed)
            settle_conflicts(workspace, std::vector(waiting, Side::here));
        carry_rows(report);
    } catch (const CheckoutError& error) {
        return finish(report, error.code(), reason_of(error, context_));
    } catch (const std::exception& error) {
        // After commit_failed, finish asks for a recovery only while it is open whether the
        // transaction arrived. So this is cleared up first, where possible.
        clear_doubt(report);
        return finish(report, CheckoutCode::commit_failed,
            "Änderungen konnten nicht zurückgeschrieben werden: " + reason_of(error, context_));
    }
    carry_files(report, missing_files);
    if (!report.conflicts.empty())
        return finish(report, CheckoutCode::commit_conflict, conflict_text(report.conflicts));
    // Rows that have arrived stay, even if files fail. The code tells whether only the files are
    // left or whether no rows went along.
    if (!report.file_error.empty())
        return finish(report,
            report.rows_carried ? CheckoutCode::data_committed_files_pending
                                : CheckoutCode::file_commit_failed,
            report.file_error);
    return finish(report,
        report.rows_carried             ? CheckoutCode::success
            : report.files_carried != 0 ? CheckoutCode::files_committed
                                        : CheckoutCode::nothing_to_commit,
        "");
}

// Rows

void TeamCheckoutCommitService::carry_rows(Report& report)
{
    // Frozen, so that the commit works on a fixed state while the user may go on in the working
    // copy. Later the two are compared to find what he did meanwhile.
    database::copy_database(paths_.working_db, paths_.committing_db);
    const auto changes = find_changes(paths_.committing_db, paths_.pristine_db);
    // Nothing differs from the basis, for instance because a change was undone. The open entries
    // have nothing left to carry and are closed. The files still get their turn.
    if (changes.empty()) {
        fs::remove(paths_.committing_db);
        context_.journal().mark_entities_committed(
            checkout_id_, context_.journal().list_open_dirty_entities(checkout_id_));
        return;
    }
    // Noted before the merge, so that the journal knows the changes even if the team database
    // cannot be reached.
    journal_changes(context_, changes);
    merge_into_team(changes, report);
}

void TeamCheckoutCommitService::merge_into_team(const std::vector<RowChange>& changes, Report& report)
{
    const auto commit_id = random_uuid();
    // Before the transaction, since it works by path and not on the connection that will hold the
    // write lock.
    database::ensure_schema(context_.db_path, database::Journal::shared);
    auto team = database::open_connection(context_.db_path, database::Access::write_shared);
    // IMMEDIATE takes the write lock at the start. Nobody else can write between the reading of
    // the revision, the comparison and the end of the merge.
    SQLite::Transaction transaction(team, SQLite::TransactionBehavior::IMMEDIATE);
    report.revision_before = database::change_journal_revision(team);
    add_missing_definitions(team, paths_.committing_db);
    {
        // The block closes both copies before settle renews the working copy from them.
        auto copy = database::open_connection(paths_.committing_db, database::Access::write);
        auto basis = database::open_connection(paths_.pristine_db, database::Access::read);
        MergeTerms terms;
        for (const auto& conflict : context_.workspace().open_points().conflicts)
            terms.undecided.insert(conflict.thing);
        auto merged = merge_changes(team, changes, copy, basis, terms);
        // Outcome and id must lie in the frozen copy before the team's transaction ends. After a
        // crash settle reads them from there. If the transaction does not arrive, the id has no
        // counterpart with the team and the copy is dropped.
        write_own_value(copy, OUTCOME, to_json(merged));
        write_mark(copy, MARK, commit_id);
        for (const auto& conflict : merged.conflicts)
            report.conflicts.push_back(conflict.name);
        // Only rows whose file lies here are noted for the transfer.
        std::erase_if(merged.restored, [&](const RowChange& row) { return !has_file_here(row); });
        journal_files(context_, merged.restored);
    }
    // The key contains the id of the checkout, so the commits of several workstations do not
    // overwrite each other's mark.
    write_mark(team, std::string(MARK) + ":" + checkout_id_, commit_id);
    report.revision_after = database::change_journal_revision(team);
    // The merge may have taken long enough for someone to take the lock by force. The exception
    // leaves the transaction without a commit, and its destructor rolls it back.
    if (context_.lock_manager().held() != shared_db::Held::yes)
        throw CheckoutError(
            CheckoutCode::lock_not_owned, "Checkout-Lock gehört nicht mehr dem aktuellen Prozess.");
    // Set before the commit, since an error from it doesn't tell whether the data arrived. It is
    // taken back only after settle has gone through.
    report.is_in_doubt = true;
    transaction.commit();
    report.rows_carried = true;
    settle(Former::is_as_committed);
    report.is_in_doubt = false;
}

// What did not come along lies with the team.
bool TeamCheckoutCommitService::has_file_here(const RowChange& file) const
{
    // A row without a path counts as here. A path that cannot be resolved inside the folder of its
    // table counts as absent.
    const auto rel_path = text_at(file.row, "rel_path");
    const auto path = resolve_inside(paths_.root / file.table, rel_path);
    return rel_path.empty() || (path && is_file(*path));
}

// Once it is known whether the rows have arrived, work on the copy can go on.
void TeamCheckoutCommitService::clear_doubt(Report& report)
{
    if (!report.is_in_doubt)
        return;
    // If this fails too, the doubt stays and finish asks for a recovery.
    try {
        settle_interrupted_commit();
        report.is_in_doubt = false;
    } catch (const std::exception& error) {
        LOG.warning("Nobody knows yet whether the commit has arrived: {}", error.what());
    }
}

// The next working copy shows what others have done meanwhile, and holds what is still open.
void TeamCheckoutCommitService::settle(Former former)
{
    const auto workspace = context_.workspace();
    // Read from the frozen copy and not passed in, so that settling works the same way directly
    // after the commit and after a restart.
    auto left_open = left_open_from(read_own_value(paths_.committing_db, OUTCOME));
    left_open.commit_id = read_mark(paths_.committing_db, MARK);
    left_open.has_later_work = former == Former::was_worked_on;
    const auto journal = context_.journal();
    journal.mark_entities_committed(checkout_id_, journal.list_open_dirty_entities(checkout_id_));
    try {
        take_fresh_copy(context_, left_open);
    } catch (const std::exception& error) {
        // Without a fresh copy the work may go on only if nothing has to be asked or told and both
        // local databases are there. Otherwise conflicts or notes would get lost, so the error is
        // reported although the rows have arrived.
        const bool is_as_committed = left_open.conflicts.empty() && left_open.notes.empty()
            && is_file(paths_.working_db) && is_file(paths_.committing_db);
        if (!is_as_committed)
            throw CheckoutError(CheckoutCode::data_committed_state_sync_failed,
                "Die Änderungen sind zurückgeschrieben, aber die Arbeitskopie konnte nicht erneuert werden: "
                    + reason_of(error, context_));
        // The work goes on without the share: later changes are compared with what was committed.
        LOG.warning("The working copy is not renewed: {}", error.what());
        workspace.go_on_after_commit(left_open.commit_id);
    }
    // All open entries were closed above. What is undecided or was changed during the commit still
    // differs from the new basis and is noted again here.
    if (!left_open.conflicts.empty() || left_open.has_later_work)
        if (const auto open = workspace.find_local_changes(); !open.empty())
            journal_changes(context_, open);
}

// Decides by the id in the frozen copy, say c1. If the workspace already names c1 as its last
// commit, only the copy is left to delete. If the team's mark is c1, the rows arrived and settling
// is made up for. If the team has another mark or none, the commit did not arrive: the frozen copy
// goes, and the changes are still in the working copy.
void TeamCheckoutCommitService::settle_interrupted_commit()
{
    const auto workspace = context_.workspace();
    if (is_file(paths_.committing_db)) {
        const auto commit_id = read_mark(paths_.committing_db, MARK);
        const bool is_settled = !commit_id.empty() && workspace.last_commit_id() == commit_id;
        // The break may have come while the working copy was being renewed, so the former one is
        // put back before it is compared or settled again.
        if (!is_settled)
            workspace.return_to_former_copy();
        if (!commit_id.empty() && !is_settled
            && read_mark(context_.db_path, std::string(MARK) + ":" + checkout_id_) == commit_id) {
            LOG.info("An interrupted commit had reached the team database");
            // A difference means that the user went on working after the copy was frozen. Those
            // changes must survive the renewal.
            const bool is_worked_on = is_file(paths_.working_db)
                && !find_changes(paths_.working_db, paths_.committing_db).empty();
            return settle(is_worked_on ? Former::was_worked_on : Former::is_as_committed);
        }
        fs::remove(paths_.committing_db);
    }
    workspace.finish_working_copy();
}

// Files

void TeamCheckoutCommitService::carry_files(Report& report, MissingFiles missing_files)
{
    const auto journal = context_.journal();
    // After the rows have been settled, the pristine copy shows what the team has and the working
    // copy what is valid here. Comparing the two tells which files belong to rows that have not
    // gone along.
    NeededFiles there(paths_.pristine_db);
    NeededFiles here(paths_.working_db);
    std::vector<DirtyFileEntry> carried;
    for (const auto& file : journal.list_open_dirty_files(checkout_id_))
        try {
            // A file whose row is still in conflict is needed here but not there. It stays open in
            // the journal and goes with a later commit.
            const bool is_needed = there.contains(file);
            if (!is_needed && here.contains(file))
                continue; // it waits with its row
            carry_file(file, is_needed, missing_files);
            if (holds_pictures(file.domain))
                context_.workspace().note_picture(file.domain, file.local_rel_path);
            // Reached only without an exception. One failed file doesn't stop the others: it stays
            // open, and the first error is the one the user sees. Files that needed no transfer
            // are closed as well and count as carried.
            carried.push_back(file);
        } catch (const std::exception& error) {
            LOG.warning("{}: {}", file.local_rel_path, error.what());
            if (report.file_error.empty())
                report.file_error
                    = "Dateien konnten nicht übertragen werden: " + database::describe_failure(error);
        }
    journal.mark_files_committed(checkout_id_, carried);
    report.files_carried = static_cast<int>(carried.size());
}

void TeamCheckoutCommitService::carry_file(
    const DirtyFileEntry& file, bool is_needed, MissingFiles missing_files) const
{
    const auto folder = to_path(safe_segment(file.domain));
    const auto team_root = context_.db_path.parent_path() / folder;
    // Each path is resolved against its own folder. One that leads out of it is refused before any
    // file is touched.
    const auto source = resolve_inside(paths_.root / folder, file.local_rel_path);
    const auto target = resolve_inside(team_root, file.target_rel_path);
    if (!source || !target)
        throw std::runtime_error("Unsicherer Pfad: " + file.target_rel_path);
    // Deletes only what no row of the team names. A deletion of a needed file does nothing, and
    // neither does a change that no row there asks for; both count as done.
    if (file.op == "delete" && !is_needed)
        fs::remove(*target);
    // What came and went needs no way home, and where the team has another file, that one stays.
    if (file.op == "delete" || !is_needed)
        return;
    // With let_go the missing file counts as carried, so its entry is closed and doesn't hold up
    // later commits. Otherwise the transfer below fails and the entry stays open.
    if (!is_file(*source) && missing_files == MissingFiles::let_go) {
        LOG.warning("A changed file is no longer there: {}", from_path(*source));
        return;
    }
    // Must come before the transfer: afterwards the team's picture is replaced and can no longer
    // be compared.
    if (holds_pictures(file.domain))
        notice_second_picture(file, *source, *target);
    // What belongs to a draft and logos are replaced in their place; two attachments of one name both stay.
    const bool is_replaced = file.domain == "artifacts" || holds_pictures(file.domain);
    const auto existing = is_replaced ? Existing::replace : Existing::keep;
    auto result = transfer_attachment_copy_first(*source, team_root, file.target_rel_path, {}, existing);
    // Existing::keep does not overwrite a file that has the name already. The second try uses a
    // name with the digest in it, so both files stay. Without a source there is nothing to try
    // again.
    if (!result.ok() && is_file(*source))
        result = transfer_attachment_copy_first(
            *source, team_root, with_digest(file.target_rel_path, sha256_file(*source).value_or("")));
    if (!result.ok())
        throw std::runtime_error(result.error);
}

// A picture has no rows that could tell it.
void TeamCheckoutCommitService::notice_second_picture(
    const DirtyFileEntry& file, const fs::path& ours, const fs::path& theirs) const
{
    const auto workspace = context_.workspace();
    const auto there = sha256_file(theirs).value_or("");
    const auto known = workspace.known_pictures();
    const auto former = as_text(get(known, file.domain + "/" + file.target_rel_path));
    // A note is due only if the team's picture is neither the one last known nor ours. Known A,
    // there B, ours C: both sides replaced it. If A is still there, only we changed it; if C is
    // there, both chose the same.
    if (there.empty() || there == former || there == sha256_file(ours))
        return;
    // The notes are read, extended and written back as a whole, so that earlier ones stay.
    auto notes = workspace.open_points().notes;
    notes.push_back("Das Bild „" + from_path(theirs.filename())
        + "“ wurde in der Firma und hier ersetzt. Es gilt Ihres.");
    workspace.set_notes(notes);
}

// The outcome

Outcome TeamCheckoutCommitService::finish(Report& report, CheckoutCode code, const std::string& error)
{
    // Failed files count as success, though with an error text: their entries are still open and
    // can go with the next commit.
    const bool success = error.empty() || code == CheckoutCode::file_commit_failed
        || code == CheckoutCode::data_committed_files_pending;
    // Read after the entries have been closed, so the counts show what is left.
    const auto open = context_.journal().get_open_status(checkout_id_).value_or(DirtyJournalStatus());
    const auto now = utc_now_iso();
    // These two codes need no recovery unless the end of the transaction is in doubt. A conflict
    // does: it is no success and not among the two.
    const bool unchanged = code == CheckoutCode::commit_failed || code == CheckoutCode::journal_write_failed;
    Json result{
        {"success", success},
        {"status", name_of(code)},
        {"last_commit_at", now},
        {"last_commit_error", error},
        {"last_error", error},
        {"last_file_transfer_error", report.file_error},
        {"last_commit_scope", report.rows_carried ? "data_and_files" : "files"},
        {"recovery_required", !success && (!unchanged || report.is_in_doubt)},
        {"data_dirty_count", open.data_dirty_count},
        {"dirty_files_count", open.dirty_files_count},
    };
    if (report.files_carried > 0)
        result["last_file_transfer_at"] = now;
    // Given only if rows went along; otherwise the zeros of the Report would pass for revisions.
    if (report.rows_carried) {
        result["last_commit_revision_before"] = report.revision_before;
        result["last_commit_revision_after"] = report.revision_after;
    }
    // Without the lock the stored state is left alone, as it may be another's by now. If a success
    // cannot be stored, the answer stays ok but its code says that the state is behind.
    const bool noted
        = code == CheckoutCode::lock_not_owned || context_.state_service().mark_commit_result(result);
    return {.ok = success,
        .code = success && !noted ? CheckoutCode::data_committed_state_sync_failed : code,
        .error = error,
        .conflicts = report.conflicts};
}

// A conflict counts too: once it is decided, the same commit can be tried again.
bool is_retryable(CheckoutCode last_commit)
{
    return last_commit == CheckoutCode::commit_failed || last_commit == CheckoutCode::commit_conflict
        || is_incomplete_commit(last_commit);
}

}
