#pragma once

#include "team_checkout/merge/attachments.h"
#include "team_checkout/state/dirty_journal.h"

namespace orvedo::sales {

using team_checkout::DirtyEntity;
using team_checkout::DirtyFileEntry;
using team_checkout::StagedAttachment;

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
