#include "sales/steps/edited_document.h"

#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

class EditedDocumentTest : public testing::Test {
protected:
    // As the editor does it, but without one.
    void save(const std::string& status = DocumentStatus::DRAFT)
    {
        Json snapshot = {{"meta", {{"doc_type", "INVOICE"}, {"status", status}}},
            {"doc", {{"document_number", document_.form().doc_number}}}};
        document_.set_saved(
            repository_->save_document_snapshot(snapshot, {.changes_status = true}), *repository_);
    }
    std::unique_ptr<SalesRepository> another_database(const char* name)
    {
        const auto path = data_.scratch() / name;
        database::ensure_schema(path);
        return std::make_unique<SalesRepository>(SalesBinding{.db_path = path});
    }

    test::TemporaryAppData data_;
    std::unique_ptr<SalesRepository> repository_ = std::make_unique<SalesRepository>();
    EditedDocument document_;
};

TEST_F(EditedDocumentTest, IsSavedUntilTheUserChangesIt)
{
    document_.mark_changed();
    EXPECT_FALSE(document_.state().dirty) << "nothing is open";
    EditorForm form;
    form.doc_number = "RE-1";
    document_.begin(form);
    EXPECT_FALSE(document_.is_saved());
    save();
    EXPECT_TRUE(document_.is_saved());
    document_.mark_changed();
    EXPECT_FALSE(document_.is_saved());
    EXPECT_FALSE(document_.is_issued());
    save(DocumentStatus::FINAL);
    EXPECT_TRUE(document_.is_issued());
}

TEST_F(EditedDocumentTest, FollowsWhatIsStoredAndTakesNothingFromAnotherDatabase)
{
    EditorForm form;
    form.doc_number = "RE-1";
    document_.begin(form);
    save();
    EXPECT_FALSE(document_.follow(*repository_)) << "nothing new";
    auto newer = *repository_->load_document("INVOICE", "RE-1");
    newer["meta"]["snapshot_id"] = "";
    repository_->save_document_snapshot(newer);
    EXPECT_TRUE(document_.follow(*repository_));
    document_.mark_changed();
    EXPECT_FALSE(document_.follow(*repository_)) << "what is typed stays";

    save();
    const auto other = another_database("other.db");
    Json namesake = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"document_number", "RE-1"}}}};
    other->save_document_snapshot(namesake);
    other->set_read_only(true);
    EXPECT_FALSE(document_.follow(*other));
    EXPECT_TRUE(document_.is_saved()) << "it may be bound for a moment only";
    other->set_read_only(false);
    EXPECT_FALSE(document_.follow(*other));
    EXPECT_EQ(document_.form().current_doc_id, "") << "it has still to be saved there";
}

}
