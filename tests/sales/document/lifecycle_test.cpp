/*
 * Checks the rules for what may happen to a document by type and status: changing its status,
 * turning it into a follow-up document, editing, deleting and exporting it. Types and statuses are
 * first brought to one spelling, and the rules are then looked up for that pair. Refusals come
 * with a German reason, which the tests compare word for word.
 */
#include "sales/document/lifecycle.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

using Manager = DocumentLifecycleManager;

TEST(Lifecycle, ReadsTypesAndStatusesAsPeopleWriteThem)
{
    EXPECT_EQ(normalize_doc_type("order confirmation"), "OC");
    // An empty type becomes an invoice, whereas an unknown one is kept in capitals and refused
    // later by the status rules.
    EXPECT_EQ(normalize_doc_type(""), "INVOICE");
    EXPECT_EQ(normalize_doc_type("dunning"), "DUNNING");
    EXPECT_EQ(normalize_status(" cancelled "), "CANCELED");
    EXPECT_EQ(normalize_status("Entwurf"), "DRAFT");
}

TEST(Lifecycle, AllowsOnlyTheStatusChangesOfTheType)
{
    struct {
        const char* type;
        const char* from;
        const char* to;
        bool allowed;
    } cases[] = {
        {"INVOICE", "DRAFT", "FINAL", true},
        {"INVOICE", "FINAL", "ARCHIVED", true},
        {"INVOICE", "FINAL", "DRAFT", false},
        {"INVOICE", "DRAFT", "SENT", false},
        {"OFFER", "FINAL", "DRAFT", true},
        {"OFFER", "CANCELED", "SENT", true},
        {"OFFER", "DRAFT", "CONFIRMED", false},
        {"OC", "DRAFT", "CONFIRMED", true},
        {"OC", "ARCHIVED", "DRAFT", false},
        {"OC", "DRAFT", "DRAFT", false},
        {"dunning", "DRAFT", "FINAL", false},
    };
    for (const auto& [type, from, to, allowed] : cases)
        EXPECT_EQ(Manager::validate_status_transition(type, from, to).allowed, allowed) << type << from << to;
    // The reason repeats the type as it was passed in, not its normalized spelling.
    EXPECT_EQ(Manager::validate_status_transition("dunning", "DRAFT", "FINAL").reason,
        "Unbekannter Dokumenttyp: dunning");
    EXPECT_EQ(Manager::validate_status_transition("INVOICE", "FINAL", "DRAFT").reason,
        "Rechnungen mit dem Status „Final“ können nicht auf „Entwurf“ gesetzt werden. Eine finale Rechnung "
        "wird durch eine Stornorechnung oder Korrekturrechnung geändert.");
}

TEST(Lifecycle, MakesFollowUpDocumentsOnlyFromFinishedOnes)
{
    // The follow-up document starts as a draft, whatever status its source has.
    const auto sent = Manager::validate_workflow_transformation("OFFER", "SENT", "OC");
    EXPECT_TRUE(sent.allowed);
    EXPECT_EQ(sent.reason, "Workflow OFFER(SENT) -> OC erlaubt");
    EXPECT_EQ(sent.target_status, "DRAFT");
    EXPECT_EQ(Manager::get_workflow_targets("OC", "CONFIRMED"), std::vector<std::string>{"INVOICE"});
    // ACCEPTED gives an order confirmation no targets; an unsuitable status yields an empty list,
    // not an error.
    EXPECT_TRUE(Manager::get_workflow_targets("OC", "ACCEPTED").empty());
    EXPECT_TRUE(Manager::get_workflow_targets("OFFER", "DRAFT").empty());
    EXPECT_EQ(Manager::validate_workflow_transformation("INVOICE", "FINAL", "OC").reason,
        "INVOICE(FINAL) kann nicht in OC transformiert werden");
    EXPECT_TRUE(validate_lifecycle_matrix().valid());
}

TEST(Lifecycle, ProtectsFinishedDocuments)
{
    EXPECT_TRUE(can_edit("INVOICE", "DRAFT"));
    EXPECT_FALSE(can_edit("OFFER", "CONFIRMED"));
    EXPECT_TRUE(can_delete("OFFER", "FINAL"));
    EXPECT_FALSE(can_delete("INVOICE", "FINAL"));
    EXPECT_FALSE(can_delete("OC", "CONFIRMED"));
    // Lower case works here as well, and a type without rules of its own, such as DUNNING, still
    // gets a policy.
    EXPECT_EQ(get_export_policy("invoice", "archived"), "none");
    EXPECT_EQ(get_export_policy("INVOICE", "SENT"), "hard");
    EXPECT_EQ(get_export_policy("INVOICE", "CANCELED"), "soft");
    EXPECT_EQ(get_export_policy("DUNNING", "FINAL"), "soft");
}

TEST(Lifecycle, NamesWhatAPdfLacks)
{
    Json snapshot
        = {{"meta", {{"doc_type", "INVOICE"}}}, {"doc", {{"id", "1"}}}, {"buyer", {{"name", "Meier"}}}};
    EXPECT_EQ(Manager::validate_pdf_export(snapshot).reason, "Keine Positionen vorhanden");
    snapshot["lines"] = {{{"name", "Arbeit"}}};
    EXPECT_TRUE(Manager::validate_pdf_export(snapshot).allowed);
    // A buyer written as plain text is refused, even though the same snapshot passed with an
    // object in its place.
    snapshot["buyer"] = "Meier";
    EXPECT_FALSE(Manager::validate_pdf_export(snapshot).allowed);
}

}
