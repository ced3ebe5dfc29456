/*
 * Takes receipts through a store and scratch files: adding, editing, linking to bank payments,
 * recognising duplicates and deleting. Where a test needs a state that add_receipt() does not
 * give, it plants the document through documents_, then calls the function and reads the result
 * back from the store. Receipt and payment meet in a link: once links cover a payment, it leaves
 * read_payments_without_receipt() and the receipt counts as matched.
 */
#include "finance/incoming/receipts.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/incoming/duplicates.h"
#include "finance/incoming/missing_receipts.h"
#include "finance/incoming/receipt_changes.h"
#include "finance/incoming/receipt_history.h"
#include "foundation/paths.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "platform/file.h"
#include "sales/files/artifact_store.h"
#include "support/finance_fixture.h"
#include "support/small_disk.h"

namespace orvedo::finance {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ReceiptsTest : public FinanceTest {
protected:
    einvoice::IncomingDocuments documents_{store_};

    // Two files with the default content have the same hash, so tests about duplicates pass their
    // own.
    std::filesystem::path file(const std::string& name, std::string_view content = "x") const
    {
        const auto path = data_.scratch() / name;
        platform::write_file_atomic(path, content);
        return path;
    }
    Json document(const std::string& id) const { return documents_.get_incoming_document(id).value(); }
    // Finds a payment only while it lacks a receipt. Null therefore means that links cover it,
    // which the tests below use as their check, or that the id is unknown.
    Json payment(long long id) const
    {
        for (const auto& row : read_payments_without_receipt(store_))
            if (row["id"] == id)
                return row;
        return nullptr;
    }
};

TEST_F(ReceiptsTest, ListsDocumentsWithWhatIsKnownOfThem)
{
    const auto scan = add_receipt(store_, file("Tankstelle.JPG"));
    documents_.upsert_incoming_document(
        {{"id", "xr"}, {"source_type", "EINV_XML"}, {"vendor_name_raw", "Holz"}, {"vendor_number", "L1"},
            {"amount_gross", 119.0}, {"amount_payable", 0.0}, {"currency", "CHF"}});
    documents_.append_incoming_document_event("xr", "validated", {{"status", "GREEN"}});
    // Dated back because the list runs from new to old, which puts the scan at place 0.
    run("UPDATE incoming_documents SET created_at = '2026-01-01 10:00:00' WHERE id = 'xr'");

    const auto receipts = read_receipts(store_);
    ASSERT_EQ(receipts.size(), 2u);
    EXPECT_EQ(receipts[0].id(), scan);
    EXPECT_EQ(receipts[0].file_name, "Tankstelle.JPG");
    EXPECT_EQ(receipts[0].file_kind, "IMAGE");
    EXPECT_EQ(receipts[0].metadata(), MetadataState::missing);
    // A scan is in the books as soon as it is added; the e-invoice below gets there by
    // accept_for_finance().
    EXPECT_TRUE(receipts[0].is_in_books());
    EXPECT_EQ(text_at(receipts[0].document, "note"), "Upload: Tankstelle.JPG");

    // A payable amount of 0 is a value and no gap, so it wins over the gross 119.00.
    EXPECT_EQ(receipt_amount_text(receipts[1].document), "0.00 CHF");
    EXPECT_EQ(vendor_text(receipts[1].document), "Holz (Nr. L1)");
    EXPECT_EQ(receipts[1].file_kind, "—");
    EXPECT_FALSE(receipts[1].is_in_books());
    EXPECT_EQ(einvoice::accept_for_finance(store_, "xr", "erechnung_inbox"), "");
    EXPECT_TRUE(read_receipts(store_)[1].is_in_books());
    EXPECT_THAT(delete_receipt(store_, "xr"), HasSubstr("Freigegebene Eingänge"));
    EXPECT_EQ(einvoice::reject_for_finance(store_, "xr", "erechnung_inbox"), "");
    // Rejecting does not undo the release: was_released stays set, and the document still cannot
    // be deleted, now with another reason.
    EXPECT_TRUE(read_receipts(store_)[1].gate.was_released);
    EXPECT_THAT(delete_receipt(store_, "xr"), HasSubstr("muss aufbewahrt werden"));
    EXPECT_EQ(read_receipts(store_).size(), 2u);

    documents_.upsert_incoming_document(
        {{"id", "other"}, {"source_type", "EINV_XML"}, {"invoice_number", "R-7"}});
    EXPECT_EQ(delete_receipt(store_, "other"), "");
    // The row is gone by now, so the audit event has to carry the invoice number itself.
    auto db = store_.conn();
    EXPECT_EQ(database::query_value(db,
                  "SELECT details_json ->> '$.invoice_number' FROM audit_events"
                  " WHERE action = 'incoming_document_deleted'"),
        "R-7");
}

TEST_F(ReceiptsTest, NothingStaysOfAReceiptThatCannotBeLinked)
{
    // Makes the insert of the link fail, to show that the document and its artifact row do not
    // stay behind without it.
    run("CREATE TRIGGER no_links BEFORE INSERT ON bank_tx_links BEGIN SELECT RAISE(ABORT, 'full'); END");
    EXPECT_THROW(
        add_receipt(store_, file("Beleg.pdf"), {{"id", 7}, {"amount", -10.0}}), database::StoreError);
    EXPECT_TRUE(read_receipts(store_).empty());
    auto db = store_.conn();
    EXPECT_EQ(database::query_value(db, "SELECT count(*) FROM artifacts"), 0);
}

TEST_F(ReceiptsTest, SaysThatADiskIsFull)
{
    // Returns the new id or the error text. Both are strings, so an unexpected success shows up as
    // an id that lacks the wanted words.
    const auto refusal = [&](const database::SQLiteStore& store) -> std::string {
        try {
            return add_receipt(store, file("Foto.jpg", std::string(100'000, 'x')));
        } catch (const database::StoreError& error) {
            return error.what();
        }
    };
    test::on_small_disk(get_db_path().parent_path(), 2, [&] {
        // Opened before the disk is filled, so that the refusal comes from add_receipt() and not
        // from opening the database.
        const database::SQLiteStore store(get_db_path());
        test::fill_disk(get_db_path().parent_path());
        EXPECT_THAT(refusal(store), HasSubstr("Auf dem Laufwerk der Datenbank ist kein Platz mehr."));
    });
    // Now the folder of the artifacts is full, and the message must not blame the disk of the
    // database.
    test::on_small_disk(get_artifacts_root(), 1, [&] {
        test::fill_disk(get_artifacts_root());
        EXPECT_THAT(refusal(store_), HasSubstr("Auf dem Laufwerk ist kein Platz mehr."));
    });
}

TEST_F(ReceiptsTest, StoresOnlyWhatWasTyped)
{
    documents_.upsert_incoming_document({{"id", "d"}, {"source_type", "PDF"}, {"note", "alt"}});
    // The document as the user saw it. Saving compares the input with this copy and not with the
    // stored row, so the vendor number that arrives in between is not overwritten with the old
    // blank.
    const auto opened = document("d");
    assign_vendor(store_, "d", "L1", "Holz"); // a colleague, meanwhile

    auto input = receipt_input(opened);
    input.amount_gross = "1.234,50";
    input.due_date = "3.2.2026";
    // An emptied currency reads back as EUR and is not reported as a change.
    input.currency.clear();
    // The result is an error, so false means that it was saved.
    EXPECT_FALSE(save_receipt_input(store_, opened, input));
    const auto stored = document("d");
    EXPECT_EQ(stored["amount_gross"], 1234.5);
    EXPECT_EQ(text_at(stored, "due_date"), "2026-02-03");
    EXPECT_EQ(text_at(stored, "currency"), "EUR");
    EXPECT_EQ(text_at(stored, "vendor_number"), "L1");
    EXPECT_EQ(text_at(stored, "note"), "alt");
    const auto event = documents_.list_incoming_document_events("d", {"manual_metadata_saved"}).front();
    // The order is checked too: the due date comes first, although the amount was set before it.
    EXPECT_EQ(event["meta"]["changed_fields"], Json({"due_date", "amount_gross"}));
    auto again = receipt_input(stored);
    again.amount_gross = "1.234,5";
    EXPECT_FALSE(is_changed(stored, again)) << "only written in another way";
    again.note = "neu";
    EXPECT_TRUE(is_changed(stored, again));

    struct {
        // A pointer to the member lets one loop put the wrong text into a different field for each
        // row.
        std::string ReceiptInput::*field;
        const char *text, *message;
    } wrong[] = {
        {&ReceiptInput::invoice_date, "2026-02-30", "Rechnungsdatum muss"},
        {&ReceiptInput::amount_gross, "viel", "Bruttobetrag muss eine Zahl sein."},
        {&ReceiptInput::amount_gross, "1,234", "Bruttobetrag muss eine Zahl sein."},
        {&ReceiptInput::amount_payable, "-", "Fälliger Betrag muss eine Zahl sein."},
        {&ReceiptInput::currency, "Euro", "ISO-Code"},
    };
    for (const auto& [field, text, message] : wrong) {
        auto refused = receipt_input(stored);
        refused.*field = text;
        const auto error = save_receipt_input(store_, stored, refused);
        ASSERT_TRUE(error) << text;
        EXPECT_THAT(error->message, HasSubstr(message));
    }
    // Compared once after the loop: none of the refused inputs may have written anything, not even
    // its valid fields.
    EXPECT_EQ(document("d"), stored);
}

TEST_F(ReceiptsTest, TakesOverWhatThePaymentSays)
{
    const auto id
        = book(-49.9, {{"counterparty_name", "Tankhof"}, {"currency", "EUR"}, {"purpose", "Diesel"}});
    EXPECT_EQ(text_at(payment(id), "counterparty_name"), "Tankhof");
    const auto receipt = add_receipt(store_, file("Scan.pdf"), payment(id));
    // The link covers the full 49.90, so the payment is no longer listed.
    EXPECT_TRUE(payment(id).is_null());
    EXPECT_EQ(text_at(document(receipt), "vendor_name_raw"), "Tankhof");
    EXPECT_EQ(read_receipts(store_).front().metadata(), MetadataState::matched);

    const auto data = payment_data(store_, receipt);
    ASSERT_TRUE(data);
    // The payment was booked as -49.9; the receipt gets the sign turned round, as an amount to
    // pay.
    EXPECT_EQ(data->amount, 49.9);
    EXPECT_TRUE(copy_from_payment(store_, receipt, *data, {.amount = true, .note = true}));
    // Copying again leaves the amount alone and does not repeat the line in the note, though the
    // history below shows both copies.
    EXPECT_TRUE(copy_from_payment(store_, receipt, *data, {.note = true}));
    EXPECT_EQ(document(receipt)["amount_payable"], 49.9);
    EXPECT_EQ(text_at(document(receipt), "note"),
        "Upload: Scan.pdf (Bank-TX " + data->transaction_id + ")\nÜbernommen aus Bank-TX "
            + data->transaction_id + " (2026-03-20)");

    std::vector<std::string> actions;
    for (const auto& row : read_receipt_history(store_, receipt))
        actions.push_back(row.action);
    EXPECT_THAT(actions,
        ElementsAre(
            "payment_link_created", "Daten aus Bankbuchung übernommen", "Daten aus Bankbuchung übernommen"));

    // The link goes with the document, so the payment lacks a receipt again, and the history can
    // still be read by the old id.
    documents_.delete_incoming_document(receipt);
    EXPECT_FALSE(payment(id).is_null());
    EXPECT_EQ(read_receipt_history(store_, receipt).front().action, "payment_link_removed");
}

TEST_F(ReceiptsTest, TakesACreditNoteOnPaper)
{
    documents_.upsert_incoming_document({{"id", "d"}, {"source_type", "PDF"}, {"currency", "EUR"}});
    BankLinks(store_).create_bank_tx_link(book(20), "d", 20, TARGET_TYPE_INCOMING_DOC);
    copy_from_payment(store_, "d", payment_data(store_, "d").value(), {.amount = true});
    // Money that came in gives a negative amount to pay, the reverse of a payment to a vendor.
    EXPECT_EQ(document("d")["amount_payable"], -20.0);
    auto input = receipt_input(document("d"));
    input.amount_gross = "-23,80";
    EXPECT_FALSE(save_receipt_input(store_, document("d"), input));
    EXPECT_EQ(document("d")["amount_gross"], -23.8);
}

TEST_F(ReceiptsTest, NamesPaymentsWithoutReceipt)
{
    // Incoming money needs no receipt and must not be listed.
    book(100.0);
    pay("RE-2", -15.0); // a refund that belongs to an invoice
    const auto to_vendor = book(-20.0);
    const auto refund = book(-30.0);
    // Covers 10 of the 30, so the refund stays in the list with 20 left.
    BankLinks(store_).create_bank_tx_link(refund, "RE-1", 10.0);
    std::vector<long long> ids;
    for (const auto& row : read_payments_without_receipt(store_))
        ids.push_back(row["id"].get<long long>());
    EXPECT_THAT(ids, ElementsAre(refund, to_vendor));

    // Kept from before the first receipt. The second add_receipt() gets the same outdated row and
    // must find out from the store that nothing is left to link.
    const auto as_listed = payment(refund);
    add_receipt(store_, file("Rest.pdf"), as_listed);
    EXPECT_THROW(add_receipt(store_, file("Zweiter.pdf"), as_listed), database::StoreError);
    // The receipt takes the rest, 30 - 10 = 20, and not the whole payment.
    EXPECT_EQ(BankLinks(store_).get_links_for_bank_tx(refund).back()["mapped_amount"], 20.0);
}

TEST_F(ReceiptsTest, RecognisesAFileThatWasTakenInBefore)
{
    const auto xml = file("a.xml", "<a/>");
    const auto known = EInvoiceDuplicates::examine(xml);
    EXPECT_EQ(known.source_type, "EINV_XML");
    documents_.upsert_incoming_document({{"id", "old"}, {"source_type", "EINV_XML"},
        {"source_sha256", to_upper(known.sha256)}, {"invoice_number", "7"}});

    EInvoiceDuplicates duplicates(store_);
    const auto found = duplicates.find(known);
    ASSERT_TRUE(found);
    EXPECT_THAT(EInvoiceDuplicates::question(xml, known, *found),
        HasSubstr("Vorhandener Eintrag: old\nBeleg-Nr.: 7"));
    // The same bytes under another kind of file are no duplicate, and a file that cannot be read
    // matches nothing.
    EXPECT_FALSE(duplicates.find(EInvoiceDuplicates::examine(file("a.pdf", "<a/>"))));
    EXPECT_FALSE(duplicates.find(EInvoiceDuplicates::examine(data_.scratch() / "missing.xml")));

    add_receipt(store_, file("scan.pdf", "%PDF"));
    // The name differs on purpose: content decides, and a receipt added by hand is found like an
    // e-invoice.
    const auto scan = EInvoiceDuplicates::examine(file("again.pdf", "%PDF"));
    const auto receipt = EInvoiceDuplicates(store_).find(scan);
    ASSERT_TRUE(receipt);
    EXPECT_THAT(
        EInvoiceDuplicates::question("again.pdf", scan, *receipt), HasSubstr("als Beleg hinzugefügt."));
    add_receipt(store_, file("photo.jpg", "JFIF"));
    EXPECT_TRUE(EInvoiceDuplicates(store_).find(EInvoiceDuplicates::examine(file("again.JPG", "JFIF"))));

    const auto second = EInvoiceDuplicates::examine(file("b.xml", "<b/>"));
    // A file of the running import is not stored yet, so find() answers with a placeholder instead
    // of an id.
    duplicates.add(second);
    EXPECT_EQ(text_at(*duplicates.find(second), "id"), "(current batch)");
}

TEST_F(ReceiptsTest, TakesAPdfOutOfTheInboxWithAllThatIsKnownOfIt)
{
    const auto pdf = file("Rechnung.pdf", "%PDF");
    // The three entries share one hash and differ only in what happens to them next: nothing, a
    // rejection, a payment.
    for (const char* id : {"waiting", "rejected", "paid"}) {
        documents_.upsert_incoming_document({{"id", id}, {"source_type", "ZUGFERD_PDF"},
            {"source_sha256", EInvoiceDuplicates::examine(pdf).sha256}, {"vendor_number", "L7"}});
        documents_.append_incoming_document_event(id, "validated", {{"status", "NO_XML_ATTACHMENT"}});
    }
    einvoice::reject_for_finance(store_, "rejected", "erechnung_inbox");
    BankLinks(store_).create_bank_tx_link(book(-119), "paid", 119, TARGET_TYPE_INCOMING_DOC);

    // The new receipt inherits the vendor number. Of the old entries only the waiting one gives
    // way; a rejection or a payment keeps its entry.
    EXPECT_EQ(document(add_receipt(store_, pdf))["vendor_number"], "L7");
    EXPECT_FALSE(documents_.get_incoming_document("waiting"));
    EXPECT_TRUE(documents_.get_incoming_document("rejected"));
    EXPECT_TRUE(documents_.get_incoming_document("paid"));
}

TEST_F(ReceiptsTest, KnowsAPdfWithAnInvoiceInIt)
{
    EXPECT_FALSE(holds_einvoice(file("scan.pdf", "%PDF")));
    // An empty path means that the sample files are not installed; the rest of the test is then
    // skipped.
    const auto hybrid = test::standards_data("zugferd/pdf/BASIC_Einfach_fx.pdf");
    if (hybrid.empty())
        GTEST_SKIP() << "no standards data";
    EXPECT_TRUE(holds_einvoice(hybrid));
    EXPECT_FALSE(holds_einvoice(test::standards_data("zugferd/pdf/Aufmass.pdf")));
}

TEST_F(ReceiptsTest, OpensReportsOnlyFromTheProgramsFolders)
{
    documents_.upsert_incoming_document({{"id", "d"}, {"source_type", "EINV_XML"}});
    const auto inside = get_appdata_root() / "reports" / "r.html";
    platform::write_file_atomic(inside, "ok");
    // The first path exists, so it is passed over for its place and not for being absent. The
    // relative one is resolved against the app data root.
    documents_.append_incoming_document_event("d", "validated",
        {{"report_html_path", file("elsewhere.html").string()}, {"report_path", "reports/r.html"}});
    EXPECT_EQ(find_validation_report(store_, "d"), inside);
}

}
}
