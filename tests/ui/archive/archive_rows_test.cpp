/*
 * Checks what the archive list shows for stored invoices and how it is narrowed down. Each test
 * saves documents through the repository, reads them back with read_archive and compares the
 * finished cell texts. The last test stands apart and looks at how XML is made readable.
 */
#include "ui/archive/archive_rows.h"

#include "foundation/json_access.h"
#include "sales/rules/draft.h"
#include "support/app_data.h"
#include "support/sample_documents.h"
#include "ui/archive/archive_texts.h"

#include <gmock/gmock.h>

using namespace orvedo;
using namespace orvedo::ui;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class ArchiveRows : public testing::Test {
protected:
    void save(const std::string& number, const std::string& date, const char* status,
        const char* variant = "STANDARD")
    {
        auto invoice = test::sample_invoice();
        // Number and date stand in two places of the document, and both are set so that they
        // cannot contradict each other.
        invoice["doc"]["document_number"] = invoice["invoice"]["number"] = number;
        invoice["doc"]["document_date"] = invoice["invoice"]["issue_date"] = date;
        invoice["invoice"]["invoice_variant"] = variant;
        sales::set_status(invoice, status);
        repository_.save_document_snapshot(invoice);
    }

    std::vector<std::string> numbers(const ArchiveChoice& choice)
    {
        std::vector<std::string> result;
        for (const Json& row : read_archive(repository_, &store_, nullptr, choice).rows)
            result.push_back(text_at(row, "number"));
        return result;
    }

    // The order matters: the temporary folder comes before the repository, and the store opens the
    // database that the repository names.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
    database::SQLiteStore store_{repository_.db_path()};
};

}

TEST_F(ArchiveRows, OnlyFinalAndArchivedInvoicesAreListed)
{
    save("RE-1", "2025-12-31", "FINAL");
    save("RE-2", "2026-01-01", "ARCHIVED");
    save("RE-3", "2026-01-02", "DRAFT");
    // The draft is left out and the later date comes first.
    EXPECT_THAT(numbers({}), ElementsAre("RE-2", "RE-1"));
    EXPECT_THAT(numbers({.status = "FINAL"}), ElementsAre("RE-1"));
    EXPECT_THAT(numbers({.year = "2026"}), ElementsAre("RE-2"));
    EXPECT_THAT(numbers({.search = "niemand"}), IsEmpty());

    const auto listing = read_archive(repository_, &store_, nullptr, {.year = "2025"});
    // The choice of 2025 narrows the rows but not the years on offer, so one can still switch to
    // 2026.
    EXPECT_THAT(listing.years, ElementsAre("2026", "2025"));
    EXPECT_EQ(text_at(listing.rows[0], "pay"), "OVER");
    EXPECT_EQ(text_at(listing.rows[0], "dun"), "—");
    EXPECT_EQ(text_at(listing.rows[0], "amount"), "4782.14 EUR");
}

TEST_F(ArchiveRows, ACancellationTakesItsAmountBack)
{
    save("ST-1", "2026-01-01", "FINAL", "CANCELLATION_INVOICE");
    const auto row = read_archive(repository_, &store_, nullptr, {}).rows.at(0);
    // The sample invoice is the same as above; only the variant turns its amount negative, in the
    // text and in the raw number.
    EXPECT_EQ(text_at(row, "amount"), "-4782.14 EUR");
    EXPECT_EQ(number_at(row, "amount_raw"), -4782.14);
}

TEST_F(ArchiveRows, ACancelledInvoiceIsNamedSoAndFoundByItsStoredStatus)
{
    save("RE-1", "2026-01-01", "FINAL");
    auto cancellation = test::sample_invoice();
    cancellation["doc"]["document_number"] = cancellation["invoice"]["number"] = "ST-1";
    // The preceding number ties ST-1 to RE-1 and makes RE-1 a cancelled invoice, though its stored
    // status remains FINAL.
    cancellation["invoice"].update(
        {{"invoice_variant", "CANCELLATION_INVOICE"}, {"preceding_number", "RE-1"}});
    sales::set_status(cancellation, "FINAL");
    repository_.save_document_snapshot(cancellation);
    const auto rows = read_archive(repository_, &store_, nullptr, {.status = "FINAL", .search = "RE-1"}).rows;
    // The filter goes by the stored FINAL while the cell says Storniert. ST-1 mentions RE-1 as its
    // predecessor but is not found by the search.
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(text_at(rows[0], "status"), "Storniert");
    EXPECT_EQ(text_at(rows[0], "pay"), "—") << "nobody has paid it";
}

TEST(ArchiveTexts, ALongXmlLineIsBrokenBetweenElements)
{
    EXPECT_EQ(readable_xml("<a><b>1</b><c/></a>"), "<a>\n<b>1</b>\n<c/>\n</a>");
    const auto cut = readable_xml(std::string(1'000'001, 'x'));
    EXPECT_THAT(cut, HasSubstr("Anzeige gekürzt"));
    // Counting from the first x skips the notice in front. Of 1,000,001 characters 1,000,000
    // remain, so the limit applies to the text without the notice.
    EXPECT_EQ(cut.size() - cut.find('x'), 1'000'000);
}
