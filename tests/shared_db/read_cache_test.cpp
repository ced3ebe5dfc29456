/*
 * Checks that a local cache keeps up with a shared database that others write to. The fixture's
 * helpers write a row and then a journal entry for it; the master data classes are left to report
 * their own changes. Listing brings the cache up to date by itself, so most tests just write, list
 * and compare ids or names in order. The later tests swap the database file, damage the cache or
 * give the database an awkward id, and expect the lists or the path to come out right all the
 * same.
 */
#include "database/change_journal.h"
#include "database/replacement.h"
#include "database/store.h"
#include "foundation/json_access.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "shared_database.h"
#include "shared_db/read_cache.h"

namespace orvedo::shared_db {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> ids(const std::vector<sales::ArchiveRow>& documents)
{
    std::vector<std::string> result;
    for (const auto& document : documents)
        result.push_back(document.id);
    return result;
}

std::vector<std::string> names(const std::vector<CachedRecord>& records)
{
    std::vector<std::string> result;
    for (const auto& record : records)
        result.push_back(record.name);
    return result;
}

class ReadCache : public SharedDatabase {
protected:
    // Writes through a connection of its own, as another workstation would. Each call moves the
    // journal on by one revision, which the tests count on.
    void note(const std::string& domain, const std::string& id, const std::string& operation = "UPSERT") const
    {
        auto db = database::open_connection(db_path_, database::Access::write_shared);
        database::append_change_journal_entry(db, domain, id, operation);
    }
    // The row's key is built from the id, so saving the same id again replaces the row. The
    // journal gets the plain id, not that key.
    void save_invoice(const std::string& id, const std::string& customer, const std::string& status = "FINAL",
        const std::string& date = "2026-01-31", const std::string& saved = "2026-02-01") const
    {
        run("INSERT OR REPLACE INTO snapshots (snapshot_id, doc_type, doc_id, status, customer_name, "
            "date_issue,"
            " currency, gross_total, payload_json, updated_at)"
            " VALUES ('v-' || ?1, 'INVOICE', ?1, ?2, ?3, ?4, 'EUR', 119.0, '{}', ?5)",
            {id, status, customer, date, saved});
        note("snapshots", id);
    }
    // Offers have their own table but are journalled in the same domain as invoices, so an entry
    // does not tell which table its id belongs to.
    void save_offer(const std::string& id) const
    {
        run("INSERT INTO offers (offer_id, status, customer_name, date_issue, currency, gross_total, "
            "snapshot_json) VALUES (?, 'DRAFT', 'Bau GmbH', '2025-12-01', 'EUR', 50.0, '{}')",
            {id});
        note("snapshots", id);
    }
};

TEST_F(ReadCache, FollowsTheDocumentsOfAllTypes)
{
    save_invoice("R-1", "Bau GmbH");
    save_offer("A-1");
    SharedCacheService cache(db_path_);
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-1", "A-1"));
    EXPECT_FALSE(cache.get_diagnostics().is_stale);

    save_invoice("R-2", "Café Süd", "FINAL", "2026-02-02", "2026-02-02");
    // An offer may have the number of an invoice.
    save_offer("R-1");
    // Only the invoice goes; the offer R-1 stays. The DELETE entry names just the id, so the cache
    // must not drop everything called R-1.
    run("DELETE FROM snapshots WHERE doc_id = 'R-1'");
    note("snapshots", "R-1", "DELETE");
    note("snapshots", " ");
    note("somewhere", "else");
    EXPECT_TRUE(cache.get_diagnostics().is_stale);
    // The first list took in revisions 1 and 2; 3 to 7 are new. One of these five is not counted,
    // yet the last applied revision still reaches 7, so such entries do not come up again.
    EXPECT_EQ(cache.sync_from_journal(), 4);
    const auto documents = cache.list_cached_snapshots();
    EXPECT_THAT(ids(documents), ElementsAre("R-2", "R-1", "A-1"));
    EXPECT_EQ(documents[1].doc_type, "OFFER");
    EXPECT_EQ(documents[0].customer, "Café Süd");
    EXPECT_DOUBLE_EQ(documents[0].gross, 119.0);
    EXPECT_EQ(cache.get_diagnostics().local_last_applied_revision, 7);
}

TEST_F(ReadCache, ReadsOldDocumentsFromTheirText)
{
    // These rows fill neither the status nor the customer, date or amount columns, and no journal
    // entry is written. A new cache must therefore take its first fill from the tables, and the
    // details from the payload.
    constexpr const char* INSERT
        = "INSERT INTO snapshots (snapshot_id, doc_type, doc_id, payload_json, created_at)"
          " VALUES (?1, 'INVOICE', ?1, ?2, '2024')";
    run(INSERT, {"alt", R"({"doc": {"document_number": "R-0", "status": "SENT"}, "buyer": {"name": "Alt"},
        "dates": {"issue": "2019-05-01", "due": "2019-05-15"}, "amounts": {"total_gross": "12.50"}})"});
    // Text that is not valid JSON must not cost the row or stop the fill: it is listed with DRAFT,
    // EUR and its creation time as the time of change.
    run(INSERT, {"kaputt", "{"});
    SharedCacheService cache(db_path_);
    const auto documents = cache.list_cached_snapshots();
    ASSERT_THAT(ids(documents), ElementsAre("alt", "kaputt"));
    EXPECT_EQ(documents[0].number, "R-0");
    EXPECT_EQ(documents[0].status, "SENT");
    EXPECT_EQ(documents[0].customer, "Alt");
    EXPECT_EQ(documents[0].date + documents[0].due_date, "2019-05-012019-05-15");
    EXPECT_DOUBLE_EQ(documents[0].gross, 12.5);
    EXPECT_EQ(documents[1].status + documents[1].currency + documents[1].updated_at, "DRAFTEUR2024");
}

TEST_F(ReadCache, FiltersDocuments)
{
    save_invoice("R-1", "Müller & Söhne", "final", "2025-12-31", "1");
    save_invoice("R-2", "100% Bio", "DRAFT", "2026-01-02", "2");
    save_offer("A-1");
    SharedCacheService cache(db_path_);
    // "Alle" and "ALL" set no limit. Statuses are compared without case or outer blanks, and one
    // match is enough, so " Final " finds "final". The year is that of the issue date: 2025 finds
    // R-1 of 2025-12-31. In a search "%" is an ordinary character, not a wildcard, and "MÜLLER"
    // finds "Müller", which SQLite's own LIKE would not, as it folds only ASCII letters.
    const struct {
        CachedDocumentFilter filter;
        std::vector<std::string> expected;
    } cases[] = {
        {{.doc_type = "Alle", .statuses = {"ALL"}, .year = "Alle"}, {"R-2", "R-1", "A-1"}},
        {{.doc_type = "offer"}, {"A-1"}},
        {{.statuses = {" Final ", "ARCHIVED"}}, {"R-1"}},
        {{.year = "2025"}, {"R-1", "A-1"}},
        {{.search = "MÜLLER"}, {"R-1"}},
        {{.search = "0%"}, {"R-2"}},
        {{.search = "r-"}, {"R-2", "R-1"}},
        {{.doc_type = "OC"}, {}},
    };
    for (const auto& [filter, expected] : cases)
        EXPECT_EQ(ids(cache.list_cached_snapshots(filter)), expected) << filter.doc_type << filter.search;
}

TEST_F(ReadCache, FollowsTheMasterData)
{
    const database::SQLiteStore store(db_path_, {.shared_mode = true});
    parties::Customers customers(store);
    parties::Companies companies(store);
    parties::Vendors vendors(store);
    SharedCacheService cache(db_path_);
    // Fills the cache while there is nothing to read, so that what follows must arrive as changes
    // and not with the first fill.
    EXPECT_THAT(cache.list_cached_customers(), IsEmpty());

    for (const char* name : {"Zimmerei", "Bäcker"}) {
        // Takes the first byte, which is a whole character only because both names begin with an
        // ASCII letter. The numbers become K-Z and K-B.
        const auto number = std::string("K-") + name[0];
        customers.upsert_customer({.customer_number = number, .name = name});
        companies.upsert_company({.name = name});
        vendors.upsert_vendor({.vendor_number = number, .name = name});
    }
    EXPECT_THAT(names(cache.list_cached_customers()), ElementsAre("Bäcker", "Zimmerei"));
    EXPECT_THAT(names(cache.list_cached_suppliers()), ElementsAre("Bäcker", "Zimmerei"));
    EXPECT_THAT(names(cache.list_cached_vendors()), ElementsAre("Bäcker", "Zimmerei"));
    EXPECT_EQ(cache.find_cached_customer_by_name(" BÄCKER ").value().id, "K-B");
    EXPECT_FALSE(cache.find_cached_supplier_by_name(""));

    // Deleting a customer, deleting a company and archiving a vendor all take the name off its
    // list. Suppliers come from the companies, so restoring the company below brings the supplier
    // back.
    customers.delete_customer("K-Z");
    companies.delete_company({.name = "Zimmerei"});
    vendors.archive_vendor("Zimmerei");
    EXPECT_THAT(names(cache.list_cached_customers()), ElementsAre("Bäcker"));
    EXPECT_THAT(names(cache.list_cached_suppliers()), ElementsAre("Bäcker"));
    EXPECT_THAT(names(cache.list_cached_vendors()), ElementsAre("Bäcker"));
    companies.restore_company(companies.list_deleted_companies().at(0)["deleted_row"].get<long long>());
    EXPECT_THAT(names(cache.list_cached_suppliers()), ElementsAre("Bäcker", "Zimmerei"));
}

TEST_F(ReadCache, NoticesThatTheDatabaseIsAnother)
{
    save_invoice("R-1", "Bau GmbH");
    const auto backup = data_.scratch() / "backup.db";
    const auto restore = [&] {
        // Works on a second copy so that the backup itself remains for the next restore and for
        // the last check.
        database::copy_database(backup, data_.scratch() / "next.db");
        database::put_in_place(data_.scratch() / "next.db", db_path_);
    };
    database::copy_database(db_path_, backup);
    save_invoice("R-2", "nur vor der Wiederherstellung");
    SharedCacheService cache(db_path_);
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-2", "R-1"));

    restore();
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-1"));

    // As many changes as before, but others.
    database::copy_database(db_path_, backup);
    save_invoice("R-3", "verloren");
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-3", "R-1"));
    restore();
    // The backup ends at revision 1. R-3 took the cache to 2, and after the restore R-4 makes it 2
    // again, so comparing revision numbers alone would leave R-3 in the list.
    save_invoice("R-4", "danach");
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-4", "R-1"));

    // The backup carries the same database id and so shares the cache file, which last held R-4.
    // Its list must still show only its own R-1.
    SharedCacheService of_copy(backup);
    EXPECT_EQ(of_copy.get_diagnostics().cache_path, cache.get_diagnostics().cache_path);
    EXPECT_THAT(ids(of_copy.list_cached_snapshots()), ElementsAre("R-1"));
}

TEST_F(ReadCache, CanBeResetAndSurvivesDamage)
{
    save_invoice("R-1", "Bau GmbH");
    SharedCacheService cache(db_path_);
    cache.ensure_ready();
    const auto state = cache.get_diagnostics();
    test::write_text(state.preview_cache_path / "seite.png", "x");
    cache.reset_local_cache();
    EXPECT_FALSE(std::filesystem::exists(state.preview_cache_path));
    // Asking for diagnostics does not fill the cache, so the revision is still 0 here; the list on
    // the next line starts over from the shared database.
    EXPECT_EQ(cache.get_diagnostics().local_last_applied_revision, 0);
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-1"));

    // This is no longer an SQLite file. Everything in the cache can be read again from the shared
    // database, so listing has to rebuild it instead of failing.
    test::write_text(state.cache_path, std::string(5000, 'x'));
    EXPECT_THAT(ids(cache.list_cached_snapshots()), ElementsAre("R-1"));
}

TEST_F(ReadCache, StaysInsideItsFolderWhateverTheDatabaseIsCalled)
{
    // The id becomes part of the cache path. Taken literally it would climb out of the folder; the
    // check demands exactly one level between shared_cache and the file.
    run("UPDATE app_meta SET value = '../../../fremd' WHERE key = 'db_instance_id'");
    const auto state = SharedCacheService(db_path_).get_diagnostics();
    EXPECT_EQ(state.cache_path.parent_path().parent_path(), data_.root() / "data" / "shared_cache");
}

}
}
