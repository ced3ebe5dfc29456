/*
 * Checks the shape of a document snapshot: which blocks a type has, how missing keys are added,
 * how older keys are carried over, and how the number and the street line are written. The
 * CanonicalKeys tests do the same with a list of keys read from a file, whose path comes from an
 * environment variable. Throughout, values already entered must survive, so the tests start from
 * snapshots that are partly filled.
 */
#include "sales/document/snapshot_model.h"

#include "foundation/json_access.h"
#include "sales/document/canonical_keys.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(SnapshotModel, EmptySnapshotHasOnlyTheBlockOfItsType)
{
    const auto offer = create_empty_snapshot("OFFER");
    EXPECT_EQ(offer["offer"], Json({{"valid_until", ""}, {"reference_request", ""}, {"status", "DRAFT"}}));
    EXPECT_FALSE(offer.contains("invoice") || offer.contains("oc"));
    EXPECT_FALSE(create_empty_snapshot("DUNNING").contains("invoice"));
}

TEST(SnapshotModel, GuaranteeAddsAndNeverOverwrites)
{
    // A key that exists counts as present even when its value is null or empty, so the currency
    // stays null and the empty theme is carried over, while the missing accent gets its default.
    Json snapshot = {{"doc", {{"currency", nullptr}}}, {"settings", {{"pdf_theme", ""}}},
        {"lines", {{{"gross_amount", 119.0}}}}, {"allowances", {{{"reason", "Treue"}}}}};
    ensure_all_blocks(snapshot, "OC");
    EXPECT_EQ(snapshot["oc"].size(), 8);
    EXPECT_EQ(snapshot["doc"]["type"], "OC");
    EXPECT_EQ(snapshot["doc"]["currency"], nullptr);
    EXPECT_EQ(snapshot["doc"]["theme"], "");
    EXPECT_EQ(snapshot["doc"]["accent"], "#70BFCB");
    EXPECT_EQ(snapshot["tax"]["procedure"], "STANDARD");
    EXPECT_EQ(snapshot["lines"][0]["gross_amount"], 119.0);
    // The older gross_amount is left alone and not copied into amount_gross, whereas the older
    // reason of an allowance does reach reason_text.
    EXPECT_EQ(snapshot["lines"][0]["amount_gross"], 0.0);
    EXPECT_EQ(snapshot["allowances"][0]["reason_text"], "Treue");
    auto again = snapshot;
    // A second run must change nothing, since the same snapshot can be completed more than once.
    ensure_all_blocks(again, "OC");
    EXPECT_EQ(again, snapshot);
}

TEST(SnapshotModel, RefusesBlocksOfAnotherShape)
{
    // A null block is refused, unlike a null value inside a block, and so is a list of lines that
    // holds something other than objects.
    for (const Json& snapshot : {Json{{"seller", "Meier"}}, Json{{"buyer", nullptr}}, Json{{"lines", {1}}}}) {
        // The loop variable is const and the call writes into its argument, so it gets a copy.
        auto damaged = snapshot;
        EXPECT_THROW(ensure_all_blocks(damaged, "INVOICE"), MalformedSnapshot) << snapshot;
    }
}

TEST(SnapshotModel, NormalizationCarriesOlderKeysOver)
{
    Json snapshot
        = {{"meta", {{"profile", nullptr}}}, {"doc", {{"doc_type", "OFFER"}, {"issue_date", "2025-03-07"}}},
            {"seller", {{"zip", "10115"}}}, {"texts", {{"intro", "Guten Tag"}}}};
    // The older keys stay beside the new ones. A null profile in meta is carried over as null and
    // not replaced by a default.
    normalize_snapshot_schema(snapshot);
    EXPECT_EQ(snapshot["doc"]["document_date"], "2025-03-07");
    EXPECT_EQ(snapshot["doc"]["issue_date"], "2025-03-07");
    EXPECT_EQ(snapshot["doc"]["profile"], nullptr);
    EXPECT_EQ(snapshot["seller"]["postcode"], "10115");
    EXPECT_EQ(snapshot["texts"]["intro_text"], "Guten Tag");
}

TEST(SnapshotModel, OneNumberStandsAtEveryPlace)
{
    auto snapshot = create_empty_snapshot("INVOICE");
    set_document_number(snapshot, "RE-7");
    for (const auto* path :
        {"doc_id", "document_number", "doc.id", "doc.document_id", "doc.document_number", "invoice.number"})
        EXPECT_EQ(text_at(snapshot, path), "RE-7") << path;
}

TEST(SnapshotModel, StreetLineJoinsBothParts)
{
    // Blanks and tabs within a part shrink to one space, and an empty part leaves no space at the
    // join.
    EXPECT_EQ(render_street_line("  Am \t Markt ", " 7 a"), "Am Markt 7 a");
    EXPECT_EQ(render_street_line("", " 7 "), "7");
    EXPECT_EQ(render_street_line(" ", ""), "");
}

class CanonicalKeysTest : public ::testing::Test {
protected:
    // Must run before CanonicalKeys is constructed. The name matters as well as the content: tests
    // use different versions in it and expect different treatment of attachments.
    void use_list(const std::string& name, const std::string& content)
    {
        const auto path = data_.scratch() / name;
        test::write_text(path, content);
        ::setenv("OVS_CANONICAL_KEYSET_PATH", path.c_str(), 1);
    }
    // The variable belongs to the whole process, so leaving it set would hand this list to later
    // tests.
    void TearDown() override { ::unsetenv("OVS_CANONICAL_KEYSET_PATH"); }

    test::TemporaryAppData data_;
};

TEST_F(CanonicalKeysTest, AddsListedKeysWithDefaultsFromTheirNotes)
{
    // Text before the opening bracket and entries without a field are skipped. The default follows
    // the note or the key: "Decimal" gives 0.0, small_business gives false, and batch an empty
    // text.
    use_list("KeysV1.2.json", R"(Header
[  
{"field": "seller.name"}, {"field": "doc.exchange_rate", "notes": "Decimal"}, {"field": "seller.small_business"},
{"field": "lines[n].batch"}, {"field": "attachments[n].x"}, {"other": 1}])");
    Json snapshot = {{"seller", {{"name", ""}}}, {"lines", {{{"batch", nullptr}}, {{"batch", "B1"}}}},
        {"attachments", {{"mode", "MERGE"}}}};
    CanonicalKeys().enforce(snapshot);
    EXPECT_EQ(snapshot["seller"], Json({{"name", ""}, {"small_business", false}}));
    EXPECT_EQ(snapshot["doc"]["exchange_rate"], 0.0);
    // The key is completed in each line: null becomes an empty text, while B1 is kept.
    EXPECT_EQ(snapshot["lines"], Json::parse(R"([{"batch": ""}, {"batch": "B1"}])"));
    // The list describes attachments as a list, so the object found there gives way to an empty
    // one.
    EXPECT_EQ(snapshot["attachments"], Json::array());
}

TEST_F(CanonicalKeysTest, TakesFromTheFormWhatIsEmpty)
{
    use_list("KeysV1.2.json", R"([
{"field": "seller.gln"}, {"field": "buyer.name"}, {"field": "prepayments[n].amount"}, {"field": "amounts.payable"}])");
    const Json form = {{"seller", {{"gln", "4012345000009"}, {"other", 1}}}, {"buyer", {{"name", "Neu"}}},
        {"prepayments", {{{"amount", 5}}}}, {"amounts", {{"payable", 9}}}};
    Json snapshot = {{"buyer", {{"name", "Alt"}}}, {"prepayments", Json::array()}};
    // An empty list counts as empty and is filled, but "Alt" stays. Keys that aren't listed, such
    // as seller.other, are not taken, and neither is the payable amount, although it is listed.
    CanonicalKeys().fill_from(form, snapshot);
    EXPECT_EQ(snapshot,
        Json::parse(
            R"({"buyer": {"name": "Alt"}, "prepayments": [{"amount": 5}], "seller": {"gln": "4012345000009"}})"));
}

TEST_F(CanonicalKeysTest, OldestListLeavesAttachmentsAlone)
{
    use_list("KeysV1.1.json", "[\n{\"field\": \"attachments[n].x\"}, {\"field\": \"doc.document_number\"}]");
    // The same object as in the 1.2 test, which becomes a list there, must stay untouched with a
    // 1.1 list, while doc.document_number is still added.
    Json snapshot = {{"attachments", {{"mode", "MERGE"}}}};
    CanonicalKeys().enforce(snapshot);
    EXPECT_EQ(snapshot, Json::parse(R"({"attachments": {"mode": "MERGE"}, "doc": {"document_number": ""}})"));
}

TEST_F(CanonicalKeysTest, DamagedListChangesNothing)
{
    use_list("KeysV1.3.json", "  [\n{\"field\": \"doc.x\"}]");
    Json snapshot = {{"doc", {{"id", "1"}}}};
    CanonicalKeys().enforce(snapshot);
    // The listed doc.x must not appear, and enforce must come back without throwing.
    EXPECT_EQ(snapshot.dump(), R"({"doc":{"id":"1"}})");
}

}
