#include "sales/related/document_lists.h"

#include "sales/document/lifecycle.h"
#include "sales/store/repository_fixture.h"

namespace orvedo::sales {

class DocumentLists : public RepositoryTest { };

TEST_F(DocumentLists, InvoicesBesideACacheStillSayWhoseTheyAre)
{
    auto snapshot = invoice("RE-1");
    snapshot["buyer"]["customer_number"] = "K-7";
    repository_.save_document_snapshot(snapshot);
    shared_db::SharedCacheService cache(repository_.db_path());
    ASSERT_EQ(cache.list_cached_snapshots().size(), 1u);
    const auto rows = list_for_view(repository_, &cache, DocumentType::INVOICE);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0].customer_number, "K-7");
}

}
