#pragma once

#include "sales/store/sales_repository.h"
#include "shared_db/read_cache.h"

namespace orvedo::sales {

// The stored documents of one type, as lists show them. Offers and confirmations of a shared database come
// from its local copy while that is complete. Throws when nothing can be asked.
std::vector<ArchiveRow> list_for_view(
    const SalesRepository& repository, shared_db::SharedCacheService* cache, const std::string& doc_type);

// Another text whenever lists have to be read anew: after each write to the database, and on each new day,
// when invoices become overdue and series due. Empty when the database cannot be looked at.
std::string stamp_for_view(const SalesRepository& repository);

}
