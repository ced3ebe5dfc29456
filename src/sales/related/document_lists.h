#pragma once

#include "sales/store/sales_repository.h"
#include "shared_db/read_cache.h"

namespace orvedo::sales {

// The stored documents of one type that fit, as lists show them. Those of a shared database come from its
// local copy while that is complete, so that no list waits for the network folder; without a cache, and for
// filters that the cache does not know, the database is read. Throws when it cannot be asked.
std::vector<ArchiveRow> list_for_view(const SalesRepository& repository, shared_db::SharedCacheService* cache,
    const std::string& doc_type, const ArchiveFilter& filter = {});

}
