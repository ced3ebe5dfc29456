#include "sales/related/document_lists.h"

#include "database/file_stamp.h"
#include "foundation/log.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

namespace {

const Logger LOG("document_lists");

std::vector<ArchiveRow> read_cache(shared_db::SharedCacheService& cache, const std::string& doc_type)
{
    try {
        return cache.list_cached_snapshots({doc_type});
    } catch (const std::exception& error) {
        LOG.warning("Lesecache nicht gelesen, die Datenbank wird gefragt: {}", error.what());
        return {};
    }
}

}

// An empty answer may come from a cache that is not filled yet. The usual list of the repository answers an
// unreadable or locked database with no documents: that would look as if all were lost.
std::vector<ArchiveRow> list_for_view(
    const SalesRepository& repository, shared_db::SharedCacheService* cache, const std::string& doc_type)
{
    if (cache) {
        auto stored = repository.list_documents(doc_type);
        // The cache lacks whose a document is, and which other invoice one settles: for invoices it only
        // stands in for a database that does not answer.
        if (doc_type == DocumentType::INVOICE && !stored.empty())
            return stored;
        // Of the others it may know a part only, and the database knows more of each.
        if (auto cached = read_cache(*cache, doc_type); !cached.empty())
            return std::move(stored.size() >= cached.size() ? stored : cached);
    }
    if (repository.use_db())
        if (auto rows = repository.list_documents_strict(doc_type); !rows.empty())
            return rows;
    return repository.list_documents(doc_type);
}

std::string stamp_for_view(const SalesRepository& repository)
{
    const auto stamp = database::file_stamp_of(repository.db_path());
    return stamp.empty() ? stamp : to_iso(today()) + " " + stamp;
}

}
