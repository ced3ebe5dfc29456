#pragma once

#include "database/repositories.h"
#include "database/write_guard.h"
#include "foundation/json.h"
#include "sales/store/sales_repository.h"

#include <functional>
#include <memory>
#include <string>

namespace orvedo::sales {

struct SaveResult {
    bool ok = false;
    std::string doc_id;
    std::string snapshot_id;
    std::string error;
    // The document is stored, but the team checkout could not enter it in its journal.
    bool team_checkout_inconsistent = false;
};

// The working copy in which a save must land while a team database is checked out.
struct CheckoutWorkspace {
    bool active = false;
    std::string error; // why it cannot be written; empty when it can
    std::shared_ptr<SalesRepository> repository;
};

// What the form of an e-invoice writes; it saves before by itself.
class EInvoiceOutputs {
public:
    virtual ~EInvoiceOutputs() = default;

    virtual void generate_xml() = 0;
    virtual void generate_zugferd_xml() = 0;
    virtual void generate_zugferd_pdf() = 0;
};

// How an open document is saved safely in every operating mode: asks whether writing is allowed, hands the
// document the repository in which it must land, and reports what came of it.
class SaveCoordinator {
public:
    using WorkspaceSource = std::function<CheckoutWorkspace()>;
    // Saves the document in that repository and tells the user of any problem; nothing when it is not stored.
    using Save = std::function<std::optional<SnapshotSaveReceipt>(SalesRepository&)>;

    // Without a guard nobody is asked; without a workspace source no team checkout exists.
    explicit SaveCoordinator(const database::Repositories& repositories,
        database::WriteGuard* guard = nullptr, WorkspaceSource workspace = {});

    SaveResult user_save(const Save& save);

    // Of the last save; its code is empty when there was no issue.
    const SaveIssue& last_error() const { return last_error_; }

    // Called by nothing yet: the program calls `user_save`, and the form itself.
    // The save that precedes an export.
    SaveResult export_save(const Save& save) { return user_save(save); }
    static void generate_xr_xml(EInvoiceOutputs& form) { form.generate_xml(); }
    static void generate_cii_xml(EInvoiceOutputs& form) { form.generate_zugferd_xml(); }
    static void pdfa_pipeline(EInvoiceOutputs& form) { form.generate_zugferd_pdf(); }

private:
    SaveResult fail(const std::string& code, const std::string& message);
    SaveResult save_in(const std::shared_ptr<SalesRepository>& repository, const Save& save);

    const database::Repositories& repositories_;
    database::WriteGuard* guard_;
    WorkspaceSource workspace_;
    SaveIssue last_error_;
};

}
