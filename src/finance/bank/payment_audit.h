#pragma once

#include "database/rows.h"
#include "database/store.h"

#include <filesystem>

namespace orvedo::finance {

// Who linked which bank transaction to which document, and who took the link away again: the audit rows with
// their parsed `details`, newest first.
class PaymentAuditService {
public:
    explicit PaymentAuditService(const database::SQLiteStore& store) : store_(store) { }

    std::vector<Json> get_payment_audit_for_target(
        const std::string& target_type, const std::string& target_id) const;

    // Called by nothing yet.

    // Between two time stamps as the rows have them, 2026-01-31T09:15:00Z, both included.
    std::vector<Json> get_audit_for_period(const std::string& start_iso, const std::string& end_iso) const;
    void export_csv_report(const std::string& start_iso, const std::string& end_iso,
        const std::filesystem::path& output_path) const;

private:
    const database::SQLiteStore& store_;
};

}
