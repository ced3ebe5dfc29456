/*
 * Checks how a document changes its status and how a copy becomes a fresh draft. Both tests search
 * the dumped JSON as text, so a leftover is found at whatever depth it stands.
 */
#include "sales/rules/draft.h"

#include "foundation/json_access.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(Draft, StatusStandsAtEveryPlace)
{
    Json invoice
        = {{"meta", {{"doc_type", "INVOICE"}, {"status", "DRAFT"}}}, {"invoice", {{"status", "DRAFT"}}}};
    set_status(invoice, "FINAL");
    EXPECT_EQ(invoice.dump().find("DRAFT"), std::string::npos);
}

TEST(Draft, ACopyKeepsItsContentsAndNothingOfItsSource)
{
    // One number and one date fill the fields of the source, so two searches cover them all. The
    // date lies far back and cannot be mistaken for one that the draft sets anew.
    const std::string number = "RE-7", date = "2020-01-31";
    const Json source = {{"doc_id", number}, {"due_date", date},
        {"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}, {"snapshot_id", "v1"}}},
        {"doc",
            {{"document_number", number}, {"document_date", date}, {"due_date", date}, {"thread_id", "t1"}}},
        {"invoice",
            {{"number", number}, {"issue_date", date}, {"service_period_start", date},
                {"service_period_end", date}, {"preceding_number", "RE-6"}, {"buyer_reference", "L-1"}}},
        {"dates", {{"issue", date}, {"due", date}}},
        {"payment", {{"due_date", date}, {"payment_reference", "Rechnung RE-7"}, {"terms_text", "netto"}}},
        {"prepayments", {{{"amount", 50}, {"date", date}}}}, {"buyer", {{"name", "Meier"}}},
        {"lines", {{{"name", "Wartung"}, {"period_start", date}}}}, {"texts", {{"intro_text", "Guten Tag"}}}};
    auto copy = source;
    begin_draft(copy);
    // The number also hides inside the free text of the payment reference, and the date in a
    // prepayment and in a line, so clearing only the head of the document would not pass.
    for (const auto& trace : {number, date, std::string("RE-6"), std::string("v1"), std::string("t1")})
        EXPECT_EQ(copy.dump().find(trace), std::string::npos) << trace;
    EXPECT_EQ(text_at(copy, "meta.status"), "DRAFT");
    EXPECT_EQ(copy["texts"], source["texts"]);
    EXPECT_EQ(text_at(copy, "invoice.buyer_reference"), "L-1");
    EXPECT_EQ(text_at(copy, "payment.terms_text"), "netto");
}

}
