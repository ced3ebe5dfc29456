/*
 * Enters changed entities and files in a team checkout's journal and then writes the resulting
 * counts into the checkout's state. Each journal call reads the state anew for the checkout's id,
 * user and journal path. The answer is an error text, and an empty one means success.
 */
#include "sales/files/team_checkout_journal.h"

#include "database/failure_text.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"

namespace orvedo::sales {

namespace {

struct Checkout {
    explicit Checkout(const Json& state)
        : id(text_at(state, "checkout_id")), user(text_at(state, "user")),
          journal(to_path(text_at(state, "dirty_journal_path")))
    {
    }

    std::string id;
    std::string user;
    team_checkout::TeamCheckoutDirtyJournalService journal;
};

}

// Answers the journal's own error and, unlike the two journal methods below, doesn't pass through
// note, so the counts in the state stay as they are.
std::string TeamCheckoutJournal::prepare()
{
    const Checkout checkout(state_.read_runtime_state());
    return checkout.journal.prepare_write(checkout.id).error;
}

std::string TeamCheckoutJournal::journal_entities(const std::vector<DirtyEntity>& entities)
{
    const Checkout checkout(state_.read_runtime_state());
    return note(checkout.journal.write_change_set(checkout.id, entities, checkout.user));
}

std::string TeamCheckoutJournal::journal_files(const std::vector<DirtyFileEntry>& files)
{
    const Checkout checkout(state_.read_runtime_state());
    return note(checkout.journal.journal_files(checkout.id, files, checkout.user));
}

// Comes after the journal was written. If that failed, the state keeps its former counts; if only
// the state can't be saved, the caller gets an error although the entries are in the journal.
std::string TeamCheckoutJournal::note(const team_checkout::JournalResult& result) const
{
    if (!result.ok())
        return result.error;
    const bool noted = state_.set_dirty_status({
        {"dirty_state", result.open.dirty_state()},
        {"dirty_count", result.open.dirty_count()},
        {"data_dirty_count", result.open.data_dirty_count},
        {"dirty_files_count", result.open.dirty_files_count},
        {"dirty_status", result.open.dirty_state() ? "dirty" : "clean"},
    });
    return noted ? "" : "Checkout-Status konnte nicht gespeichert werden.";
}

// A file that was changed since it was attached is kept beside its former version.
StagedAttachment TeamCheckoutJournal::stage_attachment(
    const std::filesystem::path& source, const std::string& invoice_ref, const std::string& file_name)
{
    const auto folder = state_.path().parent_path() / "attachments";
    try {
        auto staged = team_checkout::stage_checkout_attachment(source, folder, invoice_ref, file_name);
        // The digest makes the second name depend on the content, so a changed file gets a name of
        // its own. When the source can't be hashed, the first failure is the answer.
        if (!staged.ok())
            if (const auto digest = sha256_file(source))
                staged = team_checkout::stage_checkout_attachment(
                    source, folder, invoice_ref, team_checkout::with_digest(file_name, *digest));
        return staged;
    } catch (const std::exception& error) {
        return {.error = database::describe_failure(error)};
    }
}

void TeamCheckoutJournal::mark_journal_inconsistency(const std::string& reason)
{
    state_.mark_journal_inconsistency(reason);
}

}
