#pragma once

// Called by nothing yet: the program keeps documents by `sales/store/sales_repository.h`.

#include "database/store.h"

namespace orvedo::sales {

struct SnapshotFilter {
    std::string doc_type;
    std::string status;
    int limit = 200;
    int offset = 0;
};

// Snapshots as plain records; sales documents are kept by the sales repository.
class Snapshots {
public:
    explicit Snapshots(const database::SQLiteStore& store) : store_(store) { }

    std::string insert_snapshot(const Json& snapshot);
    std::optional<Json> get_snapshot(const std::string& snapshot_id) const;
    database::Records list_snapshots(const SnapshotFilter& filter = {}) const;

private:
    const database::SQLiteStore& store_;
};

}
