/*
 * Checks when facts_before_issuing points out that a draft of a recurring invoice still names the
 * period of the invoice before it. A test stores a first invoice, makes a series template from it
 * with begin, then registers and saves a follow-up through facts_of_draft and searches the joined
 * answer for the quoted period. The series, the repository and the buyer are shared by the
 * fixture, so begin has to run before facts_of_draft, and what one draft leaves behind is there
 * for the next.
 */
#include "foundation/text.h"
#include "sales/facts/issuing_facts.h"
#include "sales/related/series.h"
#include "sales/steps/change_status.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace orvedo::sales {

using testing::HasSubstr;

// An invoice that comes again, and what it says of its time.
class FormerPeriod : public testing::Test {
protected:
    // The document, service and due dates all get the same day, so moving that day moves the whole
    // invoice in time and the text alone decides which period it speaks of.
    static EditorForm invoice(const std::string& number, const char* day, const char* text)
    {
        auto form = test::simple_invoice();
        form.doc_number = number;
        form.doc_date = form.service_date = form.due_date = day;
        form.positions = {test::position(text, 1, 40)};
        return form;
    }
    void save(const EditorForm& form)
    {
        auto document = test::snapshot_of(form, parties_);
        repository_.save_document_snapshot(document, {.based_on = ""});
    }
    // The first invoice is stored before the template, which refers to it by its number. The unit
    // stays month even for rows whose dates lie a week, a quarter or a year apart.
    void begin(const EditorForm& first)
    {
        save(first);
        series_id_ = series_.upsert_series_template({{"source_doc_id", first.doc_number},
            {"start_date", first.doc_date}, {"interval_unit", "month"}});
    }
    // The run is registered before the question is asked, as it is what ties the draft's number to
    // series_id_. The draft and its run stay stored afterwards, so a test gives a new number with
    // each call.
    std::string facts_of_draft(const EditorForm& form)
    {
        series_.register_series_run(series_id_,
            {.status = "created", .created_doc_type = "INVOICE", .created_doc_id = form.doc_number});
        save(form);
        return join(facts_before_issuing(repository_, test::snapshot_of(form, parties_)), "\n");
    }

    // Members are built in this order and destroyed in reverse. The temporary data must be there
    // before repository_, store_ takes its path from repository_, and series_ is built on store_,
    // so the order of these declarations must stay.
    test::TemporaryAppData data_;
    SalesRepository repository_;
    PartyForms parties_ = test::two_parties();
    const database::SQLiteStore store_{repository_.db_path()};
    Series series_{store_};
    long long series_id_ = 0;
};

TEST_F(FormerPeriod, IsNamedWhereADraftOfTheSeriesStillSpeaksOfIt)
{
    // For a span only its end is quoted: "Januar bis März 2027" gives "März 2027". The rows with
    // an empty name hold dates that may stay, such as a contract's date, a span that runs beyond
    // the next invoice, a month without a year, or January 2027 when both invoices, of the 18th
    // and the 25th, lie in it.
    const struct {
        const char* first;
        const char* next;
        const char* text;
        const char* named; // empty: it may stay
    } cases[] = {
        {"2027-01-31", "2027-02-28", "Wartung Januar 2027", "Januar 2027"},
        {"2027-02-03", "2027-03-03", "Wartung Januar 2027", "Januar 2027"}, // billed afterwards
        {"2027-02-25", "2027-03-25", "Miete MÄRZ 2027", "MÄRZ 2027"}, // in advance
        {"2026-12-31", "2027-01-31", "Wartung Dez. 2026", "Dez. 2026"},
        {"2027-01-31", "2027-02-28", "Miete 01/2027", "01/2027"},
        {"2027-01-31", "2027-02-28", "Vom 01.01.2027 bis 31.01.2027", "31.01.2027"},
        {"2027-01-31", "2027-02-28", "Miete 01.01.-31.01.27", "31.01.27"},
        {"2027-04-05", "2027-07-05", "Pflege Januar bis März 2027", "März 2027"},
        {"2027-01-05", "2027-04-05", "Pflege Januar-März 2027", "März 2027"}, // in advance
        {"2027-01-05", "2027-04-05", "Pflege 1. Quartal 2027", "1. Quartal 2027"},
        {"2027-01-05", "2028-01-05", "Hosting 01.01.2027 – 31.12.2027", "31.12.2027"},
        {"2027-01-31", "2027-02-28", "Cleaning in January 2027", "January 2027"},
        {"2027-01-31", "2027-02-28", "Wartung laut Vertrag vom Januar 2020", ""},
        {"2027-01-31", "2027-02-28", "Wartung laut Vertrag vom 15.01.2027", ""},
        {"2027-01-31", "2027-02-28", "Wie angeboten v. 5.1.2027, ab dem 15. Januar 2027", ""},
        {"2027-01-31", "2027-02-28", "Rate, Vertragsbeginn 01.01.2027, Preisstand 12/2026", ""},
        {"2027-01-31", "2027-02-28", "Rate, Vertrag 01.01.2027 – 31.12.2027", ""},
        {"2027-01-31", "2027-02-28", "Winterdienst Januar 2027 bis März 2028", ""},
        {"2027-01-31", "2027-02-28", "Auftrag AB-01/2027, Tarif 2027", ""},
        {"2027-01-18", "2027-01-25", "Reinigung Januar 2027", ""},
        {"2026-03-01", "2027-03-01", "Wartung jeden März", ""},
    };
    int count = 0;
    for (const auto& [first, next, text, named] : cases) {
        const auto number = fmt::format("RE-{}", ++count);
        // A customer number of its own for each row keeps the invoices of earlier rows from being
        // taken for this buyer's.
        parties_.buyer.customer_number = fmt::format("K-{}", count);
        begin(invoice(number, first, text));
        const auto facts = facts_of_draft(invoice(number + "-01", next, text));
        const auto told = fmt::format("steht noch „{}“, wie in {},", named, number);
        // Compares two truths. A row with a name needs the whole sentence with the quoted period
        // and the first invoice's number; a row without one must not contain even its beginning.
        EXPECT_EQ(facts.find(*named ? told : "steht noch") != facts.npos, *named != 0) << text << "\n"
                                                                                       << facts;
    }
}

TEST_F(FormerPeriod, IsNamedUntilItIsChangedOrMeantSo)
{
    begin(invoice("RE-1", "2027-01-31", "Wartung Januar 2027\nVertrag 12/2026"));
    // The February draft has its month changed but keeps 12/2026, so that is quoted. It is issued
    // all the same, which shows that the contract's date is meant so, and in March the repeated
    // "Januar 2027" is quoted instead.
    const struct {
        const char* day;
        const char* text;
        const char* named;
    } drafts[] = {
        {"2027-02-28", "Wartung Februar 2027\nVertrag 12/2026", "steht noch „12/2026“, wie"},
        {"2027-03-31", "Wartung Januar 2027\nVertrag 12/2026", "steht noch „Januar 2027“, wie"},
    };
    for (const auto& [day, text, named] : drafts) {
        const auto number = fmt::format("RE-1-{}", day);
        EXPECT_THAT(facts_of_draft(invoice(number, day, text)), HasSubstr(named)) << day;
        // Issued in spite of what was told, so that the next draft is judged with this text
        // already sent out.
        change_status(repository_, {"INVOICE", number, "DRAFT", "FINAL", {}});
    }
    // April repeats March's text word for word, which would otherwise pass as meant so. Cancelling
    // March's invoice takes that consent away, and January is named again.
    auto cancellation = invoice("ST-1", "2027-03-31", "Wartung Januar 2027\nVertrag 12/2026");
    cancellation.invoice_variant = "CANCELLATION_INVOICE";
    cancellation.invoice_preceding_number = "RE-1-2027-03-31";
    save(cancellation);
    change_status(repository_, {"INVOICE", "ST-1", "DRAFT", "FINAL", {}});
    EXPECT_THAT(facts_of_draft(invoice("RE-1-05", "2027-04-30", "Wartung Januar 2027\nVertrag 12/2026")),
        HasSubstr("steht noch „Januar 2027“, wie"))
        << "March's was wrong";
}

}
