#include "sales/steps/series_draft.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/related/series.h"
#include "sales/rules/draft.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/sample_documents.h"

#include <gmock/gmock.h>

namespace orvedo::sales {

using Outcome = SeriesDraft::Outcome;
using testing::HasSubstr;
using testing::SizeIs;

class SeriesDrafting : public testing::Test {
protected:
    SeriesDrafting()
    {
        auto source = test::sample_invoice();
        source["prepayments"] = {{{"amount", 100}, {"date", "2026-03-01"}}};
        set_status(source, "FINAL");
        repository_.save_document_snapshot(source);
        series_id_ = series_.upsert_series_template({{"source_doc_id", "RE-2026-0148"},
            {"source_doc_number", "RE-2026-0148"}, {"start_date", to_iso(today())}, {"auto_open", true}});
    }

    SeriesDraft draft(DueCheck check = DueCheck::required)
    {
        return draft_from_series(repository_, store_, series_id_, check);
    }

    test::TemporaryAppData data_;
    SalesRepository repository_;
    database::SQLiteStore store_{repository_.db_path()};
    Series series_{store_};
    long long series_id_ = 0;
};

TEST_F(SeriesDrafting, TheDraftIsANewDocumentOfToday)
{
    const auto made = draft();
    ASSERT_EQ(made.outcome, Outcome::created) << made.message;
    EXPECT_EQ(made.doc_id, "RE-2026-0148-01");
    EXPECT_TRUE(made.wants_opening);
    const auto stored = *repository_.load_document("INVOICE", made.doc_id);
    EXPECT_EQ(text_at(stored, "meta.status"), "DRAFT");
    EXPECT_EQ(text_at(stored, "doc.document_date"), to_iso(today()));
    EXPECT_EQ(text_at(stored, "invoice.due_date"), to_iso(add_days(today(), 14)));
    EXPECT_THAT(list_at(stored, "lines"), SizeIs(4));
    EXPECT_EQ(number_at(stored, "amounts.total_gross"), 4782.14);
    EXPECT_THAT(text_at(stored, "texts.intro_text"), HasSubstr("Öhlenschläger"));
    EXPECT_EQ(stored.dump().find("2026-03"), std::string::npos) << "no date of the source";
    EXPECT_THAT(list_at(stored, "prepayments"), SizeIs(0));
}

TEST_F(SeriesDrafting, EachPeriodIsBilledOnce)
{
    ASSERT_TRUE(draft().created());
    EXPECT_EQ(draft().outcome, Outcome::not_due);
    EXPECT_EQ(draft(DueCheck::waived).doc_id, "RE-2026-0148-02");

    auto again = *series_.get_series_template(series_id_);
    again["next_due_date"] = to_iso(today());
    series_.upsert_series_template(again);
    EXPECT_EQ(draft().outcome, Outcome::already_drafted);
    EXPECT_FALSE(repository_.document_exists("INVOICE", "RE-2026-0148-03")) << "no document without its run";
}

TEST_F(SeriesDrafting, AMissingSourceIsNotedAndMovesNothingOn)
{
    const auto lost
        = series_.upsert_series_template({{"source_doc_id", "RE-9"}, {"template_label", "Wartung"}});
    const auto made = draft_from_series(repository_, store_, lost);
    EXPECT_EQ(made.outcome, Outcome::failed);
    EXPECT_THAT(made.message, HasSubstr("Wartung"));
    EXPECT_EQ(text_at(*series_.get_series_last_run(lost), "status"), "failed");
    EXPECT_EQ(text_at(*series_.get_series_template(lost), "next_due_date"), to_iso(today()));
}

}
