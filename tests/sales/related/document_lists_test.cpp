/*
 * Checks that lists drawn with the help of a cache are as complete as the repository behind them.
 * Each test saves documents first and creates the cache afterwards, then compares what the list or
 * the search for papers returns.
 */
#include "sales/related/document_lists.h"

#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/related/document_papers.h"
#include "sales/store/repository_fixture.h"

namespace orvedo::sales {

class DocumentLists : public RepositoryTest { };

TEST_F(DocumentLists, DocumentsBesideACacheStillSayWhoseTheyAre)
{
    for (auto snapshot : {invoice("RE-1"), document(DocumentType::OFFER, "AN-1")}) {
        snapshot["buyer"]["customer_number"] = "K-7";
        repository_.save_document_snapshot(snapshot);
    }
    shared_db::SharedCacheService cache(repository_.db_path());
    // Makes sure the cache really holds both documents; otherwise the lists below could pass
    // without it.
    ASSERT_EQ(cache.list_cached_snapshots().size(), 2u);
    for (const char* type : {DocumentType::INVOICE, DocumentType::OFFER}) {
        const auto rows = list_for_view(repository_, &cache, type);
        ASSERT_EQ(rows.size(), 1u) << type;
        EXPECT_EQ(rows[0].customer_number, "K-7") << type;
    }
}

TEST_F(DocumentLists, ACacheThatKnowsAPartHidesNothing)
{
    for (const auto* number : {"AN-1", "AN-2"}) {
        auto offer = document(DocumentType::OFFER, number);
        repository_.save_document_snapshot(offer);
    }
    shared_db::SharedCacheService cache(repository_.db_path());
    ASSERT_EQ(cache.list_cached_snapshots({DocumentType::OFFER}).size(), 2u);
    // Opens the cache's own file to remove one row, which leaves the repository untouched and the
    // cache incomplete.
    auto file = database::open_connection(cache.get_diagnostics().cache_path, database::Access::write);
    database::execute(file, "DELETE FROM cache_snapshots WHERE document_number = 'AN-1'");
    // Proves that the cache now knows one offer, so the second one in the list must come from the
    // repository.
    ASSERT_EQ(cache.list_cached_snapshots({DocumentType::OFFER}).size(), 1u);
    EXPECT_EQ(list_for_view(repository_, &cache, DocumentType::OFFER).size(), 2u);
}

TEST_F(DocumentLists, APaperIsFoundThoughTheListLacksTheVersion)
{
    auto document = invoice("RE-1");
    repository_.save_document_snapshot(document);
    // The file is registered under this id and without the document number, so the id is what ties
    // it to RE-1.
    const auto version = text_at(document, "meta.snapshot_id");
    const auto file = data_.scratch() / "a.pdf";
    test::write_text(file, "%PDF-1.7\n%%EOF\n");
    ASSERT_TRUE(register_artifact(version, "PDF", "INVOICE", file).ok);
    EXPECT_TRUE(find_papers(repository_, "INVOICE", "RE-1", "").has(Paper::pdf));
}

}
