#pragma once

#include "sales/document/canonical_keys.h"
#include "sales/form/document_source.h"
#include "sales/form/sales_logic.h"

#include <set>
#include <string>
#include <vector>

namespace orvedo::sales {

// A failed build has no snapshot, so that nobody can store half a document.
struct SnapshotBuild {
    Json snapshot;
    std::string error; // German

    bool ok() const { return error.empty(); }
};

// Turns what the user has entered into a complete document snapshot. Every build gives a new version id.
class SnapshotService {
public:
    explicit SnapshotService(const DocumentSource& source) : source_(source) { }

    // `document_id` is the number to use where the form has none.
    SnapshotBuild build_snapshot_from_ui(const std::string& doc_type, const std::string& document_id = {});

    // Prices the snapshot's lines, allowances and charges anew.
    Json& enrich_snapshot_with_totals(Json& snapshot) const;

    // Called by nothing yet: the program asks `sales/rules/final_check.h`.
    // German findings; empty when the snapshot is valid.
    std::vector<std::string> validate_snapshot(const Json& snapshot) const;
    void set_eas_codes(std::set<std::string> codes) { eas_codes_ = std::move(codes); }

private:
    Json build(const std::string& doc_type, const std::string& document_id);

    const DocumentSource& source_;
    SalesLogic sales_logic_;
    CanonicalKeys keys_;
    std::set<std::string> eas_codes_;
};

}
