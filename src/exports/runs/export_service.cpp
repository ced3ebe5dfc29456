/*
 * Opens the repository's database a second time, read-only and in the repository's own sharing
 * mode, and hands both to open_export_source; without a repository, a default one is made.
 */
#include "exports/runs/export_service.h"

namespace orvedo::exports {

ExportSource create_export_service(std::shared_ptr<sales::SalesRepository> repository)
{
    if (!repository)
        repository = std::make_shared<sales::SalesRepository>();
    const database::StoreOptions options{.read_only = true, .shared_mode = repository->shared_mode()};
    auto store = std::make_shared<database::SQLiteStore>(repository->db_path(), options);
    return open_export_source(std::move(store), std::move(repository), false);
}

}
