#pragma once

#include "sales/store/sales_repository.h"
#include "shared_db/read_cache.h"

namespace orvedo::sales {

// The stored documents of one type, as lists show them. Offers and confirmations of a shared database come
// from its local copy while that is complete. Throws when nothing can be asked.
std::vector<ArchiveRow> list_for_view(
    const SalesRepository& repository, shared_db::SharedCacheService* cache, const std::string& doc_type);

}
