#include "sales/store/lost_database.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/store/document_table.h"
#include "sales/store/sales_repository.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

namespace fs = std::filesystem;

const Logger LOG("sales_repository");

constexpr const char* TYPES[] = {DocumentType::INVOICE, DocumentType::OFFER, DocumentType::OC};

bool holds_data(const fs::path& database)
{
    try {
        auto db = database::open_foreign_database(database);
        return std::ranges::any_of(
            std::initializer_list<const char*>{"snapshots", "offers", "order_confirmations", "customers"},
            [&](const char* table) {
                return database::table_exists(db, table)
                    && !database::query_value(db, std::string("SELECT 1 FROM ") + table + " LIMIT 1")
                            .is_null();
            });
    } catch (const SQLite::Exception& error) {
        LOG.warning("{} nicht gelesen: {}", database.string(), error.what());
        return false;
    }
}

fs::path newest_backup_with_data()
{
    std::vector<std::pair<fs::file_time_type, fs::path>> backups;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(get_db_backup_dir(), error))
        if (entry.path().extension() == ".db")
            backups.emplace_back(entry.last_write_time(error), entry.path());
    std::ranges::sort(backups, std::greater());
    const auto found
        = std::ranges::find_if(backups, [](const auto& each) { return holds_data(each.second); });
    return found == backups.end() ? fs::path() : found->second;
}

bool is_newer(const Json& copy, const std::optional<StoredDocument>& stored)
{
    return !stored
        || (text_at(copy, "meta.snapshot_id") != text_at(stored->snapshot, "meta.snapshot_id")
            && text_at(copy, "meta.updated_at") > text_at(stored->snapshot, "meta.updated_at"));
}

std::optional<StoredDocument> stored_in(
    const fs::path& database, const std::string& type, const std::string& id)
{
    auto db = database::open_connection(database, database::Access::read);
    return read_document(db, type, id);
}

}

LostDatabase find_lost_database(const SalesRepository& repository)
{
    LostDatabase found;
    const DocumentFiles files(repository.db_path());
    if (!repository.use_db() || !files.can_stand_in() || holds_data(repository.db_path()))
        return found;
    found.backup = newest_backup_with_data();
    for (const auto* type : TYPES)
        found.copies += files.read_all(type).size();
    return found;
}

size_t take_over_copies(SalesRepository& repository)
{
    size_t taken = 0;
    const DocumentFiles files(repository.db_path());
    for (const std::string type : TYPES)
        for (auto& copy : files.read_all(type)) {
            const auto id = snapshot_primary_id(copy);
            try {
                if (!is_newer(copy, stored_in(repository.db_path(), type, id)))
                    continue;
                repository.save_document_snapshot(copy, {type, std::nullopt});
                ++taken;
            } catch (const SalesError& refusal) {
                LOG.warning("Kopie von {} nicht übernommen: {}", short_document_id(id), refusal.what());
            }
        }
    return taken;
}

}
