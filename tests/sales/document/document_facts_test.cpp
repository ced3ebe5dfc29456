/*
 * Checks the functions that read the type, number, status, dates and currency of a sales document
 * from its JSON, where one fact may stand in several places. The first test lets the places
 * contradict each other, the second fills one place at a time, and the third checks that
 * normalizing does not hide a stored currency.
 */
#include "sales/document/document_facts.h"

#include "foundation/json_access.h"
#include "sales/document/normalized.h"
#include "sales/document/snapshot_model.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

// Former versions changed some of the places where a fact stands and left others as they were.
TEST(DocumentFacts, AreThoseThatTheEditorShows)
{
    // The places disagree on purpose. For number, date and currency "doc" wins over "invoice", for
    // the status "meta" wins over the top level, and for the due date "invoice" wins over
    // "payment".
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

// Each of these places is the only one in documents of some version or program.
TEST(DocumentFacts, AreFoundWhereverTheyStand)
{
    struct {
        std::string (*fact)(const Json&);
        std::vector<const char*> places;
    } cases[] = {
        {document_type, {"meta.doc_type", "doc.type", "doc.doc_type"}},
        {document_number,
            {"doc.document_number", "invoice.number", "offer.number", "offer.offer_number", "oc.number",
                "oc.oc_number", "doc_id", "doc.document_id"}},
        {document_status, {"meta.status", "doc.status", "status"}},
        {document_date,
            {"doc.document_date", "doc.issue_date", "invoice.issue_date", "invoice.date",
                "invoice.document_date", "offer.date", "offer.document_date", "offer.offer_date", "oc.date",
                "oc.document_date", "oc.oc_date", "dates.issue"}},
        {document_due_date,
            {"invoice.due_date", "payment.due_date", "doc.due_date", "due_date", "dates.due",
                "dates.due_date"}},
        {document_currency, {"doc.currency", "invoice.currency", "amounts.currency", "currency"}},
    };
    for (const auto& [fact, places] : cases)
        for (const auto* place : places) {
            // Starts empty for each place, so a value left from the one before cannot answer for
            // it.
            Json document;
            // "CHF" is a mere marker here, also for dates and types: the test asks whether the
            // value is found, not whether it makes sense.
            set_path(document, place, "CHF");
            EXPECT_EQ(fact(normalized(document)), "CHF") << place;
        }
}

TEST(DocumentFacts, ADefaultIsNoFact)
{
    // The empty "amounts" has no currency of its own. Whatever normalizing adds there must not win
    // over the CHF of the invoice.
    Json document = {{"invoice", {{"currency", "CHF"}}}, {"amounts", Json::object()}};
    EXPECT_EQ(document_currency(normalize_snapshot_schema(document)), "CHF");
}

}
