#pragma once

#include "team_checkout/context.h"
#include "team_checkout/merge/merge.h"
#include "team_checkout/outcome.h"

namespace orvedo::team_checkout {

// After these the user may try again.
bool is_retryable(CheckoutCode last_commit);

enum class MissingFiles {
    report,
    let_go, // the user has been told
};

enum class Undecided {
    leave_open,
    take_ours,
};

// Carries the open changes of a checkout home: first all rows in one transaction of the team database, then
// the files. What both sides have changed stays open in the next working copy. Whatever interrupts it, each
// change arrives exactly once.
class TeamCheckoutCommitService {
public:
    explicit TeamCheckoutCommitService(const TeamCheckoutContext& context);

    // The outcome is noted in the checkout's state too.
    Outcome commit_data_delta(
        MissingFiles missing_files = MissingFiles::report, Undecided undecided = Undecided::leave_open);

    // After a crash: finishes a commit that has reached the team database and forgets one that has not. What
    // the user must know of it stands in the working copy.
    void settle_interrupted_commit();

private:
    struct Report;

    void carry_rows(Report& report);
    void merge_into_team(const std::vector<RowChange>& changes, Report& report);
    bool has_file_here(const RowChange& file) const;
    enum class Former { is_as_committed, was_worked_on };
    void settle(Former former);
    void clear_doubt(Report& report);
    void carry_files(Report& report, MissingFiles missing_files);
    void carry_file(const DirtyFileEntry& file, bool is_needed, MissingFiles missing_files) const;
    void notice_second_picture(const DirtyFileEntry& file, const std::filesystem::path& ours,
        const std::filesystem::path& theirs) const;
    Outcome finish(Report& report, CheckoutCode code, const std::string& error);

    const TeamCheckoutContext& context_;
    std::string checkout_id_;
    WorkspacePaths paths_;
};

}
