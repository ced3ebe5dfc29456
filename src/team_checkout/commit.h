#pragma once

#include "team_checkout/context.h"
#include "team_checkout/merge/merge.h"

namespace orvedo::team_checkout {

// After these the user may try again.
inline constexpr std::string_view RETRYABLE_STATUSES[] = {"commit_failed", "commit_conflict", "files_pending",
    "file_commit_failed", "data_committed_files_pending", "data_committed_state_sync_failed"};

enum class MissingFiles {
    report,
    let_go, // the user has been told
};

// Carries the open changes of a checkout home: first all rows in one transaction of the team database, then
// the files. What both sides have changed stays open in the next working copy. Whatever interrupts it, each
// change arrives exactly once.
class TeamCheckoutCommitService {
public:
    explicit TeamCheckoutCommitService(const TeamCheckoutContext& context);

    // Answers `ok`, `status`, `error`, and in `notes` what came home otherwise than it was here; the
    // checkout's state knows it too.
    Json commit_data_delta(MissingFiles missing_files = MissingFiles::report);

    // After a crash: finishes a commit that has reached the team database and forgets one that has not.
    void settle_interrupted_commit();

private:
    struct Report;

    void carry_rows(Report& report);
    void merge_into_team(const std::vector<RowChange>& changes, Report& report);
    void settle();
    void clear_doubt(Report& report);
    void carry_files(Report& report, MissingFiles missing_files);
    void carry_file(const DirtyFileEntry& file, bool is_needed, MissingFiles missing_files) const;
    Json finish(Report& report, std::string status, const std::string& error);

    const TeamCheckoutContext& context_;
    std::string checkout_id_;
    WorkspacePaths paths_;
};

}
