/*
 * Checks the numbering of older invoices, the merging of a form with the company's data, and what
 * happens when drawing the PDF fails. The date is passed in where a result depends on it, so the
 * expected texts stay fixed. Drawing is replaced by a callback that either throws or inspects the
 * finished record.
 */
#include "foundation/legacy/invoice.h"

#include "foundation/legacy/core_files.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo {
namespace {

using namespace std::chrono_literals;

constexpr Date DAY = 2026y / 1 / 31;

TEST(LegacyInvoice, NumbersNeverRepeatInAMonth)
{
    const test::TemporaryAppData app_data;
    // The third part is the last three digits of the customer number. K-10042 and K-20042 both
    // give 042 and therefore have to share one counter. An empty number gives 000, and a new month
    // starts at 001.
    EXPECT_EQ(next_legacy_invoice_number("K-10042", DAY), "RE-2026-01-042-001");
    EXPECT_EQ(next_legacy_invoice_number("K-20042", DAY), "RE-2026-01-042-002");
    EXPECT_EQ(next_legacy_invoice_number("K-10042", DAY), "RE-2026-01-042-003");
    EXPECT_EQ(next_legacy_invoice_number("", DAY), "RE-2026-01-000-001");
    EXPECT_EQ(next_legacy_invoice_number("K-10042", 2026y / 2 / 1), "RE-2026-02-042-001");
}

TEST(LegacyInvoice, TheCompanyBlockWinsExceptForNameAndCountry)
{
    const test::TemporaryAppData app_data;
    const Json firma{{"name", "Alt GmbH"}, {"vat_id", "DE1"}, {"payment", {{"iban", "DE99"}}}};
    const Json form{{"f_name", " Neu GmbH "}, {"f_vat", "DE2"}, {"f_street", "Weg 1"}, {"f_city", "Ulm"},
        {"payment_text", "Bis {due}, spätestens {due}."}, {"attachments", "fehlt.pdf\n\n"}};
    const auto record = build_legacy_invoice(form, firma, "RE-1", 14, DAY);
    // The form wins for the name, with its blanks removed, but the company's own VAT number
    // outranks the typed DE2. The address comes from the form because the company block has none.
    EXPECT_EQ(record["seller"]["name"], "Neu GmbH");
    EXPECT_EQ(record["seller"]["vat_id"], "DE1");
    EXPECT_EQ(record["seller"]["address"], "Weg 1, Ulm");
    EXPECT_EQ(record["payment"]["iban"], "DE99");
    // 31 January plus 14 days is 14 February, and both placeholders are replaced.
    EXPECT_EQ(record["payment_text"], "Bis 2026-02-14, spätestens 2026-02-14.");
    // The named file does not exist and the other line is blank, so neither becomes an attachment.
    EXPECT_TRUE(record["attachments"].empty());
}

TEST(LegacyInvoice, AFailedDrawingIsKeptInTheLogsAndReported)
{
    const test::TemporaryAppData app_data;
    // The caller must still get the exception after the failure has been recorded in the logs.
    EXPECT_THROW(generate_legacy_invoice(Json::object(), Json::object(), 14, "out.pdf",
                     [](const Json&, const auto&) { throw std::runtime_error("kein Platz"); }),
        std::runtime_error);
    EXPECT_FALSE(std::filesystem::is_empty(get_logs_root()));
    // A number already in the form is used and returned instead of drawing a new one.
    EXPECT_EQ(generate_legacy_invoice({{"invoice_number", "2026-7"}}, Json::object(), 14, "out.pdf",
                  [](const Json& record, const auto&) { EXPECT_EQ(record["invoice_number"], "2026-7"); }),
        "2026-7");
}

}
}
