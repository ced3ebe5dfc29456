/*
 * Checks how the snapshots before and after a save become one audit event, and how document
 * numbers are cleaned for the database and then for file names. The events are compared with their
 * whole details, so a key too many fails as well as one too few.
 */
#include "sales/document/document_ids.h"
#include "sales/rules/invoice_audit.h"

#include <gtest/gtest.h>

namespace orvedo::sales {
namespace {

TEST(InvoiceAudit, NamesWhatHappened)
{
    const Json draft = {{"meta", {{"status", "DRAFT"}}}, {"buyer", {{"name", "A"}}}};
    // The status is set first, then update() replaces whole top-level keys: a buyer in more takes
    // the place of the draft's buyer and is not merged into it.
    const auto with = [&](const char* status, Json more = Json::object()) {
        Json snapshot = draft;
        snapshot["meta"]["status"] = status;
        snapshot.update(more);
        return snapshot;
    };
    const Json one_file = {{"attachments_list", {"a.pdf"}}};
    const Json other_file = {{"attachments_list", {"b.pdf"}}};
    // The same path in two of the shapes in which attachments are stored. It must count as one
    // file.
    const Json twice = {{"attachments", {{"items", {{{"path", "a.pdf"}}}}}}, {"attachment_refs", {"a.pdf"}}};

    // A change of status outranks the rest: finalizing names the event even if the buyer changed
    // too, which then shows only in changed_sections. The status itself is not listed there. A
    // file that is merely added gives attachment_added, but swapping a.pdf for b.pdf is an update
    // with one added and one removed, while the count stays at 1.
    struct {
        Json before;
        Json after;
        std::string action;
        Json details;
    } const cases[] = {
        {nullptr, with("DRAFT", twice), "invoice_created",
            {{"entity", "invoice"}, {"status", "DRAFT"}, {"attachment_count", 1}, {"attachments_added", 1}}},
        {draft, draft, "invoice_updated",
            {{"entity", "invoice"}, {"status", "DRAFT"}, {"attachment_count", 0}}},
        {draft, with("FINAL", {{"buyer", {{"name", "B"}}}}), "invoice_finalized",
            {{"entity", "invoice"}, {"status", "FINAL"}, {"attachment_count", 0}, {"status_from", "DRAFT"},
                {"status_to", "FINAL"}, {"changed_sections", {"buyer"}}}},
        {with("FINAL"), with("CANCELED"), "invoice_cancelled",
            {{"entity", "invoice"}, {"status", "CANCELED"}, {"attachment_count", 0}, {"status_from", "FINAL"},
                {"status_to", "CANCELED"}}},
        {draft, with("DRAFT", one_file), "attachment_added",
            {{"entity", "invoice"}, {"status", "DRAFT"}, {"attachment_count", 1},
                {"changed_sections", {"attachments_list"}}, {"attachments_added", 1}}},
        {with("DRAFT", one_file), with("DRAFT", other_file), "invoice_updated",
            {{"entity", "invoice"}, {"status", "DRAFT"}, {"attachment_count", 1},
                {"changed_sections", {"attachments_list"}}, {"attachments_added", 1},
                {"attachments_removed", 1}}},
    };
    for (const auto& [before, after, action, details] : cases) {
        const auto event = classify_invoice_event(before, after);
        EXPECT_EQ(event.action, action);
        EXPECT_EQ(event.details, details) << action;
    }
}

TEST(DocumentIds, AreCleanedForDatabaseAndFiles)
{
    // The database keeps slashes, colons and dots and loses only outer white space and what
    // exceeds 200 characters. The file name replaces slash and colon by an underscore and drops
    // outer dots, so "..." ends up empty.
    const std::string cases[][3] = {
        {" Müller/7\n", "Müller/7", "Müller_7"},
        {"..RE:1. ", "..RE:1.", "RE_1"},
        {std::string(250, 'x'), std::string(200, 'x'), std::string(200, 'x')},
        {"...", "...", ""},
    };
    for (const auto& [given, number, file] : cases) {
        EXPECT_EQ(normalize_business_doc_number(given), number);
        EXPECT_EQ(sanitize_doc_id(number), file);
    }
}

}
}
