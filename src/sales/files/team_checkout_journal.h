#pragma once

#include "sales/files/checkout_journal.h"
#include "team_checkout/state/checkout_state.h"

namespace orvedo::sales {

// The journal of this workstation's checkout. Hand it to the repository of the working copy and to the
// artifact store while the working copy is bound.
class TeamCheckoutJournal final : public CheckoutJournal {
public:
    explicit TeamCheckoutJournal(const std::filesystem::path& state_path) : state_(state_path) { }

    std::string prepare() override;
    std::string journal_entities(const std::vector<DirtyEntity>& entities) override;
    std::string journal_files(const std::vector<DirtyFileEntry>& files) override;
    StagedAttachment stage_attachment(const std::filesystem::path& source, const std::string& invoice_ref,
        const std::string& file_name) override;
    void mark_journal_inconsistency(const std::string& reason) override;

private:
    std::string note(const team_checkout::JournalResult& result) const;

    team_checkout::TeamCheckoutStateService state_;
};

}
