/*
 * Checks the step that moves a stored invoice from DRAFT to FINAL. A change names the version it
 * is meant for and is refused once a newer one is stored; a document lacking required data is
 * refused with a message naming the gap. In both cases the status must stay as it was.
 */
#include "sales/steps/change_status.h"

#include "foundation/json_access.h"
#include "sales/document/lifecycle.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

class EnterStatus : public testing::Test {
protected:
    static Json draft()
    {
        auto document = test::sample_invoice();
        set_status(document, DocumentStatus::DRAFT);
        document["meta"]["snapshot_id"] = "";
        return document;
    }
    std::string stored_status() const
    {
        return text_at(*repository_.load_document("INVOICE", receipt_.doc_id), "meta.status");
    }

    // The order of these members matters: the receipt comes from saving document_ through
    // repository_, and change_ takes its id and version from that receipt.
    test::TemporaryAppData data_;
    SalesRepository repository_;
    Json document_ = draft();
    SnapshotSaveReceipt receipt_ = repository_.save_document_snapshot(document_);
    StatusChange change_{"INVOICE", receipt_.doc_id, "DRAFT", "FINAL", receipt_.snapshot_id};
};

TEST_F(EnterStatus, IssuesTheVersionThatTheUserHasSeen)
{
    auto by_a_colleague = *repository_.load_document("INVOICE", receipt_.doc_id);
    // Emptying the snapshot id makes this save a new version, so change_ now points to an outdated
    // one.
    by_a_colleague["meta"]["snapshot_id"] = "";
    const auto newer = repository_.save_document_snapshot(by_a_colleague).snapshot_id;
    EXPECT_THROW(change_status(repository_, change_), SalesError);
    EXPECT_EQ(stored_status(), "DRAFT");

    change_.version = newer;
    change_status(repository_, change_);
    EXPECT_EQ(stored_status(), "FINAL");
}

TEST_F(EnterStatus, NamesWhatIsMissing)
{
    document_["buyer"]["city"] = "";
    try {
        // The missing city must raise InvalidDocument before the status is set, since the caller's
        // own document is checked for DRAFT afterwards.
        enter_status(repository_, document_, "FINAL");
        FAIL() << "an invoice without an address";
    } catch (const InvalidDocument& error) {
        EXPECT_THAT(error.what(), testing::HasSubstr("Ort des Kunden"));
    }
    EXPECT_EQ(text_at(document_, "meta.status"), "DRAFT");
}

}
