/*
 * Tests how incoming documents are stored, listed, judged and deleted. A document is a row, while
 * its validation and acceptance follow from the events appended to it, so several tests append
 * events in a set order and then read the status, the finance gate or the operational list. The
 * refusal functions work on a document and a gate built in memory, whereas accept_for_finance and
 * reject_for_finance read the stored state themselves. An empty text from these means that nothing
 * stands in the way.
 */
#include "einvoice/incoming/incoming_documents.h"

#include "foundation/settings/mode_paths.h"
#include "support/store_fixture.h"

namespace orvedo::einvoice {
namespace {

using database::StoreError;
using database::texts;

class IncomingDocumentsTest : public database::StoreTest {
protected:
    // Uses the store of the base class, which is complete before this member is built.
    IncomingDocuments documents_{store_};
};

TEST_F(IncomingDocumentsTest, ReplacesAnIncomingDocumentButKeepsItsFileName)
{
    // The id is the one field that cannot be left out.
    EXPECT_THROW(documents_.upsert_incoming_document({{"status", "REVIEWED"}}), StoreError);
    // Only the last part of the path is kept, and backslashes count as separators on whatever
    // system the test runs.
    documents_.upsert_incoming_document({{"id", "d1"}, {"source_type", "PDF"}, {"note", "x"},
        {"source_filename", "C:\\Post\\Rechnung 1.pdf"}});
    // This replaces the row instead of merging into it: the note becomes null and the source type
    // falls back to OTHER_FILE. The file name is the exception and survives.
    documents_.upsert_incoming_document({{"id", "d1"}, {"vendor_number", "L1"}});
    const auto document = documents_.get_incoming_document("d1").value();
    EXPECT_EQ(text_at(document, "source_filename"), "Rechnung 1.pdf");
    EXPECT_EQ(text_at(document, "source_type"), "OTHER_FILE");
    EXPECT_EQ(text_at(document, "vendor_number"), "L1");
    EXPECT_TRUE(document["note"].is_null());
    EXPECT_FALSE(documents_.get_incoming_document("d2"));
}

TEST_F(IncomingDocumentsTest, KnowsARejectedInvoiceAgainOnceItWasPaid)
{
    // The two agree in number, vendor, date and amount and differ only in the id.
    for (const char* id : {"d1", "d2"})
        documents_.upsert_incoming_document({{"id", id}, {"invoice_number", "17"},
            {"vendor_name_raw", "Holz"}, {"invoice_date", "2026-03-01"}, {"amount_gross", 119}});
    documents_.append_incoming_document_event("d1", "rejected_for_finance");
    // A rejected invoice may be sent again, so the first one does not count as long as no money
    // has flowed.
    EXPECT_EQ(documents_.find_sent_before("d2"), "");
    // The payment leaves the account and is therefore negative, while the amount mapped to the
    // document is positive.
    run("INSERT INTO bank_transactions (id, tx_fingerprint, booking_date, amount)"
        " VALUES (1, 'x', '2026-03-09', -119)");
    run("INSERT INTO bank_tx_links (bank_transaction_id, target_type, target_id, mapped_amount)"
        " VALUES (1, 'INCOMING_DOC', 'd1', 119)");
    EXPECT_EQ(documents_.find_sent_before("d2"), "Rechnung 17 von Holz");
}

TEST_F(IncomingDocumentsTest, FiltersIncomingDocuments)
{
    documents_.upsert_incoming_document({{"id", "d1"}, {"vendor_number", "L1"}});
    documents_.upsert_incoming_document({{"id", "d2"}, {"status", "REVIEWED"}});
    // The document stored last comes first. A status of blanks filters nothing, but an empty
    // vendor number is a filter that was set: it finds nothing, not even d2, which has no vendor
    // number.
    struct {
        IncomingFilter filter;
        std::vector<std::string> ids;
    } cases[] = {{{}, {"d2", "d1"}}, {{.status = {" "}}, {"d2", "d1"}},
        {{.status = {"REVIEWED", "LINKED"}}, {"d2"}}, {{.vendor_number = "L1"}, {"d1"}},
        {{.vendor_number = ""}, {}}};
    for (const auto& [filter, ids] : cases)
        EXPECT_EQ(texts(documents_.list_incoming_documents(filter), "id"), ids);
}

TEST_F(IncomingDocumentsTest, ReadsTheValidationResultFromTheNewestDecidingEvent)
{
    // Case does not matter in a status or an error code, and a known error code outweighs the
    // status "done". Three failed asserts outweigh both flags, and 1 counts as true. An event that
    // decides nothing, such as the empty one, leaves the word to an older event.
    struct {
        Json meta;
        const char* status;
    } cases[] = {
        {{{"status", "yellow"}}, "YELLOW"},
        {{{"status", "done"}, {"error_code", "No_XML_attachment"}}, "NO_XML_ATTACHMENT"},
        {{{"failed_asserts", 3}, {"xsd_ok", true}, {"schematron_ok", true}}, "RED"},
        {{{"xsd_ok", true}, {"schematron_ok", 1}}, "GREEN"},
        {{{"xsd_ok", true}, {"schematron_ok", true}, {"pdfa_ok", false}},
            "RED"}, // decided by the event before
        {Json::object(), "RED"},
    };
    documents_.upsert_incoming_document({{"id", "d1"}});
    EXPECT_EQ(documents_.get_latest_incoming_validation_status("d1"), "");
    // The older event that the last two cases fall back on; it names its verdict "result" and not
    // "status".
    documents_.append_incoming_document_event("d1", "validated", {{"result", "RED"}});
    for (const auto& [meta, status] : cases) {
        const auto event = documents_.append_incoming_document_event("d1", "validation_completed", meta);
        EXPECT_EQ(documents_.get_latest_incoming_validation_status("d1"), status) << meta;
        // Otherwise the next case could fall back on this event: the GREEN of the fourth would
        // hide the RED that the fifth expects.
        run("DELETE FROM incoming_document_events WHERE id = ?", {event});
    }
}

TEST_F(IncomingDocumentsTest, ReleasesEInvoicesForFinanceWhenValidAndAccepted)
{
    const auto released = [&] { return texts(documents_.list_incoming_documents_operational(), "id"); };
    documents_.upsert_incoming_document({{"id", "pdf"}, {"source_type", "PDF"}});
    documents_.upsert_incoming_document({{"id", "xml"}, {"source_type", "EINV_XML"}});
    // A plain PDF is listed without any decision; an e-invoice has to earn its place.
    const std::vector<std::string> only_pdf{"pdf"};
    const std::vector<std::string> both{"xml", "pdf"};
    // A green validation alone does not release the invoice, it takes the acceptance too. The
    // latest decision counts, so a rejection closes the gate and a new acceptance opens it. A
    // later YELLOW closes it again although the acceptance still stands.
    struct {
        const char* event;
        Json meta;
        std::vector<std::string> released;
    } steps[] = {{"captured", nullptr, only_pdf}, {"validated", {{"status", "GREEN"}}, only_pdf},
        {"accepted_for_finance", nullptr, both}, {"rejected_for_finance", nullptr, only_pdf},
        {"accepted_for_finance", nullptr, both}, {"validated", {{"status", "YELLOW"}}, only_pdf}};
    for (const auto& [event, meta, expected] : steps) {
        documents_.append_incoming_document_event("xml", event, meta);
        EXPECT_EQ(released(), expected) << event;
        // The document passed in carries no decision, so the answer must come from the stored
        // events. Its source type is in lower case on purpose.
        EXPECT_EQ(documents_.is_incoming_document_operationally_visible(
                      {{"id", "xml"}, {"source_type", "einv_xml"}}),
            expected == both);
    }
    // Two events are named "validated"; the limit of 1 returns the newer. The blank entry in the
    // filter has no effect.
    EXPECT_EQ(texts(documents_.list_incoming_document_events("xml", {"validated", ""}, 1), "meta.status"),
        std::vector<std::string>{"YELLOW"});
    EXPECT_EQ(documents_.list_incoming_document_events("xml").size(), std::size(steps));
    // A blank name is refused by the class itself, an unknown document by the database, hence the
    // two types of exception.
    EXPECT_THROW(documents_.append_incoming_document_event("xml", " "), StoreError);
    EXPECT_THROW(documents_.append_incoming_document_event("unknown", "captured"), SQLite::Exception);
}

TEST_F(IncomingDocumentsTest, SaysWhyADecisionIsRefused)
{
    struct {
        const char *source_type, *validation, *acceptance;
        const char *accept, *reject, *erase; // how each refusal begins
    } cases[] = {
        {"EINV_XML", "GREEN", PENDING_ACCEPTANCE, "", "", ""},
        {"EINV_XML", "YELLOW", PENDING_ACCEPTANCE, "Übernahme nur bei", "", ""},
        {"ZUGFERD_PDF", "GREEN", ACCEPTED_FOR_FINANCE, "Dieser Eingang ist bereits", "", "Freigegebene"},
        {"ZUGFERD_PDF", "GREEN", REJECTED_FOR_FINANCE, "", "Dieser Eingang ist bereits", ""},
        {"PDF", "", PENDING_ACCEPTANCE, "Nur E-Rechnungs", "Nur E-Rechnungs", "Nur importierte"},
    };
    for (const auto& each : cases) {
        const Json document = {{"id", "d"}, {"source_type", each.source_type}};
        // The gate takes acceptance before validation, the reverse of the order in a case. Both
        // are texts, so a swap would still compile.
        const FinanceGate gate{each.acceptance, each.validation};
        const std::pair<std::string, std::string> refusals[]
            = {{refusal_to_accept(document, gate), each.accept},
                {refusal_to_reject(document, gate), each.reject},
                {refusal_to_delete(document, gate), each.erase}};
        for (const auto& [refusal, begin] : refusals) {
            // Needed beside the next check, because every text starts with an empty one: an
            // unexpected refusal would pass there.
            EXPECT_EQ(refusal.empty(), begin.empty()) << refusal;
            EXPECT_TRUE(refusal.starts_with(begin)) << refusal;
        }
    }
}

TEST_F(IncomingDocumentsTest, DecidesOnWhatIsStoredNow)
{
    documents_.upsert_incoming_document({{"id", "d"}, {"source_type", "EINV_XML"}});
    // Nothing has been validated yet, so a reason comes back.
    EXPECT_NE(accept_for_finance(store_, "d", "erechnung_inbox"), "");
    documents_.append_incoming_document_event("d", "validated", {{"status", "GREEN"}});
    EXPECT_EQ(accept_for_finance(store_, "d", "erechnung_inbox"), "");
    // The gates can be read for all documents at once or, as below, for a single one.
    EXPECT_TRUE(documents_.read_finance_gates().at("d").is_open());
    EXPECT_EQ(reject_for_finance(store_, "d", "erechnung_inbox"), "");
    EXPECT_FALSE(read_finance_gate(store_, "d").is_open());
    // A rejection can be taken back.
    EXPECT_EQ(accept_for_finance(store_, "d", "erechnung_inbox"), "");
}

TEST_F(IncomingDocumentsTest, DeletesAnIncomingDocumentWithItsFilesButNoOthers)
{
    const auto root = get_artifacts_root();
    const auto own = root / "d1" / "file.pdf";
    const auto foreign = data_.scratch() / "foreign.pdf";
    test::write_text(own, "x");
    test::write_text(foreign, "x");
    test::write_text(drawing_folder("d1") / "Rechnung.html", "x");
    documents_.upsert_incoming_document({{"id", "d1"}});
    documents_.append_incoming_document_event("d1", "captured");
    // A lies inside the artifacts folder, B is an absolute path and C is a relative path that
    // leads out of the folder. Only the file of A may be deleted. The parameter ?1 serves as both
    // id and kind.
    for (const auto& [kind, path] : {std::pair<std::string, std::string>("A", "d1/file.pdf"),
             {"B", foreign.string()}, {"C", std::filesystem::relative(foreign, root).string()}})
        run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES (?1, 'd1', ?1, ?2, "
            "'now')",
            {kind, path});

    // An empty id joined to the artifacts folder would name that folder itself.
    documents_.delete_incoming_document("");
    documents_.delete_incoming_document("d1");
    EXPECT_FALSE(documents_.get_incoming_document("d1"));
    // The rows go even where the file behind them has to stay.
    EXPECT_TRUE(select("SELECT * FROM artifacts").empty());
    EXPECT_FALSE(std::filesystem::exists(own));
    EXPECT_FALSE(std::filesystem::exists(drawing_folder("d1")));
    EXPECT_TRUE(std::filesystem::exists(foreign));
}

}
}
