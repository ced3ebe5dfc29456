#include "sales/document/document_facts.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

// Former versions changed some of the places where a fact stands and left others as they were.
TEST(DocumentFacts, AreThoseThatTheEditorShows)
{
    const Json document = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}}, {"status", "converted"},
        {"doc_id", "RE-2"},
        {"doc", {{"document_number", "RE-2"}, {"document_date", "2026-03-02"}, {"currency", "CHF"}}},
        {"invoice",
            {{"number", "RE-1"}, {"issue_date", "2026-01-02"}, {"due_date", "2026-03-16"},
                {"currency", "EUR"}}},
        {"payment", {{"due_date", "2026-01-16"}}}, {"dates", {{"issue", "2026-01-02"}}}};
    EXPECT_EQ(document_type(document), "INVOICE");
    EXPECT_EQ(document_number(document), "RE-2");
    EXPECT_EQ(document_status(document), "FINAL");
    EXPECT_EQ(document_date(document), "2026-03-02");
    EXPECT_EQ(document_due_date(document), "2026-03-16");
    EXPECT_EQ(document_currency(document), "CHF");
}

}
