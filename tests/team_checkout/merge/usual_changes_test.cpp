/*
 * Merges the everyday changes of two desks and compares what people would see afterwards. A basis
 * database is filled once per test; copies of it are changed as the office ("dort") and as the
 * laptop ("hier"), find_changes compares the laptop's copy with the basis, and merge_changes
 * applies the result to the office's copy. Databases are compared as "books", text lines without
 * running numbers. A merge has to end like both changes together or one after the other, or else
 * report a conflict or note.
 */
#include "team_checkout/merge/merge.h"

#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/write_permit.h"
#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "finance/dunning/dunning_events.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/companies.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "sales/files/artifact_store.h"
#include "sales/files/team_checkout_journal.h"
#include "sales/related/series.h"
#include "sales/steps/series_draft.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <random>

// What people do in a week at the office and on the way, each with each.
namespace orvedo::team_checkout {

namespace {

namespace fs = std::filesystem;

// One of the two places, with the program's own classes on its database.
struct Desk {
    // The store and the repository work on the same file, so a change may go through either and
    // the other sees it.
    explicit Desk(const fs::path& path, const std::string& name)
        : name(name), store(path), sales({.db_path = path, .shared_mode = true, .auth = boss()})
    {
    }

    // Static, as the constructor needs it while the desk is still being built, and one test uses
    // it without a desk.
    static database::AuthContext boss()
    {
        database::AuthContext auth;
        auth.user_id = "1";
        auth.role = "admin";
        return auth;
    }

    // Writes number, status and intro into the stored document, or into an empty one if there is
    // none; the other fields stay as they were. The same call therefore creates, changes or issues
    // a document.
    void save(const char* type, const char* number, const char* status, const std::string& text)
    {
        auto document = sales.load_document(type, number).value_or(Json::object());
        set_path(document, "meta.doc_type", type);
        set_path(document, "meta.status", status);
        // Clears the id that came with the loaded document, so this save does not pass on the id
        // of the former snapshot.
        set_path(document, "meta.snapshot_id", "");
        set_path(document, "doc.document_number", number);
        set_path(document, "texts.intro", text);
        sales.save_document_snapshot(document, {.changes_status = true});
    }
    // Changes nothing but the status, so the text of the other side is not contradicted. For a
    // document that is gone, value() throws, which counts as the program refusing the change.
    void set_status(const char* type, const char* number, const char* status)
    {
        auto document = sales.load_document(type, number).value();
        set_path(document, "meta.status", status);
        sales.save_document_snapshot(document, {.changes_status = true});
    }
    // Numbers that a working copy proposes end with a mark.
    std::string proposal(const std::string& number) const { return number + (name == "hier" ? "-M" : ""); }
    // Goes around the program's classes and their checks; each call opens a connection of its own.
    void run(const char* sql, const database::Values& values = {}) const
    {
        auto db = store.conn();
        database::execute(db, sql, values);
    }

    std::string name; // "dort" or "hier"
    database::SQLiteStore store;
    sales::SalesRepository sales;
};

// Fills the basis from which both sides start. The order matters: the changes below address
// payments 1 and 2 and series 1 and 2 by their numbers, which come from the order of insertion
// here.
void fill(Desk& desk)
{
    parties::Customers(desk.store).upsert_customer({.customer_number = "K-1", .name = "Anna", .phone = "1"});
    // Has no number yet, so that one side can give it K-50 while the other creates a different
    // customer K-50.
    parties::Customers(desk.store).upsert_customer({.name = "Ohne Nummer"});
    parties::Vendors(desk.store).upsert_vendor({.vendor_number = "L-1", .name = "Papier"});
    parties::Companies(desk.store).upsert_company({.name = "Muster GmbH", .city = "Ulm"});
    // Created and deleted before the two sides part, so the merge also meets a company that was
    // already gone.
    parties::Companies(desk.store).upsert_company({.name = "Frühere GmbH"});
    parties::Companies(desk.store).delete_company({.name = "Frühere GmbH"});
    desk.store.set_setting("due_days", "10");
    desk.save("OFFER", "AN-1", "FINAL", "Angebot");
    desk.save("OFFER", "AN-2", "DRAFT", "Angebot");
    desk.save("INVOICE", "RE-1", "FINAL", "Rechnung");
    desk.save("INVOICE", "RE-2", "DRAFT", "Entwurf");
    desk.save("INVOICE", "RE-3", "FINAL", "Rechnung");
    desk.save("INVOICE", "RE-4", "DRAFT", "Wartung");
    // A PDF printed from the draft RE-2. It can be made anew on either side while the other
    // changes, issues or deletes the draft.
    desk.run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at, sha256) SELECT 'p',"
             " snapshot_id, 'PDF', 'e.pdf', '', 'früher' FROM snapshots WHERE doc_id = 'RE-2'");
    // Ties AN-1 to RE-2, so deleting either one also concerns a link that the other side still
    // has.
    desk.sales.create_document_link({.source_doc_type = "OFFER",
        .source_doc_id = "AN-1",
        .target_doc_type = "INVOICE",
        .target_doc_id = "RE-2"});
    // Names vendor L-1, which one of the changes renumbers.
    einvoice::IncomingDocuments(desk.store)
        .upsert_incoming_document({{"id", "in-1"}, {"invoice_number", "4711"}, {"vendor_number", "L-1"}});
    einvoice::IncomingDocuments(desk.store).append_incoming_document_event("in-1", "validated", {});
    desk.run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES ('a', 'in-1', "
             "'XML', 'x.xml', '')");
    const auto account = finance::BankImports(desk.store).upsert_bank_profile({{"profile_name", "Giro"}});
    // Payment 1 of 100 is left open; several changes compete for its amount.
    finance::BankTransactions(desk.store)
        .upsert_bank_transaction({{"bank_profile_id", account}, {"tx_fingerprint", "alt"},
            {"booking_date", "2026-03-20"}, {"amount", 100.0}});
    finance::BankTransactions(desk.store)
        .upsert_bank_transaction({{"bank_profile_id", account}, {"tx_fingerprint", "zugeordnet"},
            {"booking_date", "2026-03-20"}, {"amount", 50.0}});
    // Payment 2 is used up at once, 50 of 50, so a change can only release it.
    finance::BankLinks(desk.store).create_bank_tx_link(2, "RE-1", 50);
    // Series 1 repeats RE-3 and series 2, set up next, repeats the draft RE-4.
    sales::Series(desk.store)
        .upsert_series_template(
            {{"source_doc_type", "INVOICE"}, {"source_doc_id", "RE-3"}, {"start_date", "2026-04-01"}});
    sales::Series(desk.store)
        .upsert_series_template(
            {{"source_doc_type", "INVOICE"}, {"source_doc_id", "RE-4"}, {"start_date", "2026-04-01"}});
    // Only series 1 has a draft from the start, RE-3-01. Series 2 has none, so both sides can be
    // the first to write it.
    sales::draft_from_series(desk.sales, desk.store, 1);
}

// A change with the name shown in failure messages. A plain function pointer takes only lambdas
// without captures, so whatever differs between the sides has to come from the desk, mostly from
// its name.
struct Change {
    const char* name;
    void (*make)(Desk& desk);
};

// Every entry must work on the untouched basis for both sides, as the test of all pairs calls
// value() on each result. Texts with at.name differ between the sides and can contradict each
// other; fixed texts make both sides do exactly the same. A new entry is paired with all others,
// itself included.
const Change CHANGES[] = {
    {"ändert den Entwurf", [](Desk& at) { at.save("INVOICE", "RE-2", "DRAFT", "Text von " + at.name); }},
    {"stellt den Entwurf aus", [](Desk& at) { at.save("INVOICE", "RE-2", "FINAL", "Text von " + at.name); }},
    {"stellt ihn unverändert aus", [](Desk& at) { at.set_status("INVOICE", "RE-2", "FINAL"); }},
    {"speichert und stellt ihn aus", [](Desk& at) { at.save("INVOICE", "RE-2", "FINAL", "Entwurf"); }},
    {"löscht den Entwurf", [](Desk& at) { at.sales.delete_document("INVOICE", "RE-2"); }},
    {"hängt eine Datei an",
        [](Desk& at) {
            // Lies beside the database, in a folder both sides share, and is written anew for
            // each. "dort" and "hier" are both four bytes long, so the books, which show the size,
            // list equal lines for the two.
            const auto file = at.store.db_path().parent_path() / "plan.txt";
            test::write_text(file, at.name);
            at.sales.add_document_attachment("INVOICE", "RE-2", file);
        }},
    {"archiviert die Rechnung", [](Desk& at) { at.set_status("INVOICE", "RE-1", "ARCHIVED"); }},
    {"nimmt das Angebot an", [](Desk& at) { at.set_status("OFFER", "AN-1", "ACCEPTED"); }},
    {"schreibt einen Entwurf", [](Desk& at) { at.save("INVOICE", "RE-9", "DRAFT", "Neu von " + at.name); }},
    {"stellt eine Rechnung aus", [](Desk& at) { at.save("INVOICE", "RE-9", "FINAL", "Neu von " + at.name); }},
    {"ändert das Angebot", [](Desk& at) { at.save("OFFER", "AN-2", "DRAFT", "Text von " + at.name); }},
    {"gibt das Angebot ab", [](Desk& at) { at.set_status("OFFER", "AN-2", "FINAL"); }},
    {"löscht das Angebot", [](Desk& at) { at.sales.delete_document("OFFER", "AN-2"); }},
    {"löscht das alte Angebot", [](Desk& at) { at.sales.delete_document("OFFER", "AN-1"); }},
    {"macht ein PDF",
        [](Desk& at) {
            // Finds the snapshot through the document number, since the ids are not known here. Id
            // and checksum are the side's name, so the PDFs of both sides can stand next to each
            // other.
            at.run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at, sha256) SELECT ?1, "
                   "snapshot_id,"
                   " 'PDF', 'x.pdf', '', ?1 FROM snapshots WHERE doc_id = 'RE-1'",
                {at.name});
        }},
    {"macht das PDF des Entwurfs neu",
        [](Desk& at) {
            // Replaces id and checksum in the existing row, as if the draft had been printed
            // again; both sides do it to the same row.
            at.run("UPDATE artifacts SET id = ?1, sha256 = ?1 WHERE rel_path = 'e.pdf'", {"neu " + at.name});
        }},
    {"ändert das Telefon",
        [](Desk& at) {
            // Each side enters a different number for the same customer, so a merge of the two
            // cannot keep both.
            at.run("UPDATE customers SET phone = ? WHERE customer_number = 'K-1'", {"Tel. " + at.name});
        }},
    {"ändert den Namen",
        [](Desk& at) { at.run("UPDATE customers SET name = 'Anna B.' WHERE customer_number = 'K-1'"); }},
    {"löscht den Kunden", [](Desk& at) { parties::Customers(at.store).delete_customer("K-1"); }},
    {"legt einen Kunden an",
        [](Desk& at) {
            // Both sides use the number K-50 for customers with different names.
            parties::Customers(at.store).upsert_customer(
                {.customer_number = "K-50", .name = "Neu " + at.name});
        }},
    {"gibt dem Kunden seine erste Nummer",
        [](Desk& at) { at.run("UPDATE customers SET customer_number = 'K-50' WHERE name = 'Ohne Nummer'"); }},
    {"ändert die Firma", [](Desk& at) { at.run("UPDATE suppliers SET city = ?", {at.name}); }},
    {"löscht die Firma",
        [](Desk& at) { parties::Companies(at.store).delete_company({.name = "Muster GmbH"}); }},
    {"öffnet den Beleg",
        [](Desk& at) {
            einvoice::IncomingDocuments(at.store).append_incoming_document_event(
                "in-1", "validated", {{"von", at.name}});
        }},
    {"beschriftet den Beleg",
        [](Desk& at) {
            einvoice::IncomingDocuments(at.store).change_incoming_document(
                "in-1", {{"note", "Notiz " + at.name}});
        }},
    {"gibt den Beleg frei",
        [](Desk& at) {
            einvoice::IncomingDocuments(at.store).append_incoming_document_event(
                "in-1", "accepted_for_finance", {{"von", at.name}});
        }},
    {"löscht den Beleg",
        [](Desk& at) { einvoice::IncomingDocuments(at.store).delete_incoming_document("in-1"); }},
    {"bezahlt den Beleg",
        [](Desk& at) { finance::BankLinks(at.store).create_bank_tx_link(1, "in-1", 60, "INCOMING_DOC"); }},
    {"liest einen Auszug ein",
        [](Desk& at) {
            // The fingerprint is the side's name, so the two imports are different payments even
            // if both get the same number.
            finance::BankTransactions(at.store).upsert_bank_transaction({{"bank_profile_id", 1},
                {"tx_fingerprint", at.name}, {"booking_date", "2026-03-21"}, {"amount", 7.0}});
            // 3 is the number the import gets when only the two payments of the basis came before.
            // Both sides can thus have a payment 3 that means something else.
            finance::BankLinks(at.store).create_bank_tx_link(3, "RE-1", 7);
        }},
    {"ordnet die Zahlung zu",
        [](Desk& at) {
            // Each side gives the whole 100 to another invoice. Applied blindly, 200 would be
            // assigned from a payment of 100, which expect_sound rejects.
            finance::BankLinks(at.store).create_bank_tx_link(1, at.name == "dort" ? "RE-1" : "RE-3", 100);
        }},
    {"mahnt",
        [](Desk& at) {
            finance::DunningEvents(at.store).log_letter({.invoice_id = "RE-3", .deadline = today()}, {});
        }},
    {"überspringt die Serie", [](Desk& at) { sales::Series(at.store).skip_series_template_due(1); }},
    {"storniert die Rechnung",
        [](Desk& at) {
            // Gets RE-10 at the office and RE-10-M on the laptop, so two cancellations of RE-1 do
            // not meet through their number.
            Json storno = {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
                {"doc", {{"document_number", at.proposal("RE-10")}}},
                {"invoice", {{"invoice_variant", "CANCELLATION_INVOICE"}, {"preceding_number", "RE-1"}}},
                {"texts", {{"intro", "Storno von " + at.name}}}};
            at.sales.save_document_snapshot(storno, {.changes_status = true});
        }},
    {"macht aus dem Angebot eine Rechnung",
        [](Desk& at) {
            // Kept in a variable, as draft and link must name the same invoice: RE-11 there,
            // RE-11-M here.
            const auto number = at.proposal("RE-11");
            at.set_status("OFFER", "AN-2", "FINAL");
            at.save("INVOICE", number.c_str(), "DRAFT", "Nach Angebot");
            at.sales.create_document_link({.source_doc_type = "OFFER",
                .source_doc_id = "AN-2",
                .target_doc_type = "INVOICE",
                .target_doc_id = number});
        }},
    {"bestätigt den Auftrag", [](Desk& at) { at.save("OC", "AB-1", "FINAL", "Auftrag von " + at.name); }},
    {"richtet eine Serie ein",
        [](Desk& at) {
            // Both sides repeat the same invoice but start in different months, May there and June
            // here.
            sales::Series(at.store).upsert_series_template({{"source_doc_type", "INVOICE"},
                {"source_doc_id", "RE-1"}, {"start_date", at.name == "dort" ? "2026-05-01" : "2026-06-01"}});
        }},
    {"hält die Serie an", [](Desk& at) { at.run("UPDATE series_templates SET active = 0 WHERE id = 1"); }},
    {"schreibt den Entwurf der Serie",
        [](Desk& at) {
            // A draft that is not created is only reported in the result. Thrown, it counts as a
            // refused change like any other.
            if (const auto draft = sales::draft_from_series(at.sales, at.store, 1); !draft.created())
                throw std::runtime_error(draft.message);
        }},
    {"löscht den letzten der Serie", [](Desk& at) { sales::delete_draft(at.sales, "INVOICE", "RE-3-01"); }},
    {"stellt den letzten der Serie aus", [](Desk& at) { at.set_status("INVOICE", "RE-3-01", "FINAL"); }},
    {"schreibt den Entwurf der Wartung",
        [](Desk& at) {
            if (const auto draft = sales::draft_from_series(at.sales, at.store, 2); !draft.created())
                throw std::runtime_error(draft.message);
        }},
    {"überspringt die Wartung", [](Desk& at) { sales::Series(at.store).skip_series_template_due(2); }},
    {"scheitert an der Wartung",
        [](Desk& at) {
            // Records a failed run with the side's name as message, so the runs of the two sides
            // differ for the same due date.
            sales::SeriesRun run;
            run.status = "failed";
            run.message = at.name;
            sales::Series(at.store).register_series_run(2, run);
        }},
    {"löscht den Entwurf der Wartung", [](Desk& at) { at.sales.delete_document("INVOICE", "RE-4"); }},
    {"löst die Zahlung", [](Desk& at) { finance::BankLinks(at.store).delete_links_of_bank_tx(2); }},
    {"bucht den Beleg",
        [](Desk& at) {
            einvoice::IncomingDocuments(at.store).change_incoming_document("in-1", {{"status", "BOOKED"}});
        }},
    {"ändert den Lieferanten",
        [](Desk& at) {
            parties::Vendors(at.store).upsert_vendor(
                {.vendor_number = "L-1", .name = "Papier", .city = "Stadt von " + at.name});
        }},
    {"gibt dem Lieferanten eine andere Nummer",
        [](Desk& at) {
            // The vendor's own row changes first; the incoming documents that name L-1 follow
            // through renumber_vendor.
            at.run("UPDATE vendors SET vendor_number = 'L-50' WHERE vendor_number = 'L-1'");
            auto db = at.store.conn();
            einvoice::renumber_vendor(db, "L-1", "L-50");
        }},
    {"legt einen Lieferanten an",
        [](Desk& at) {
            // Takes the number that the renumbering above gives to L-1, so the two changes meet at
            // L-50.
            parties::Vendors(at.store).upsert_vendor({.vendor_number = "L-50", .name = "Neu " + at.name});
        }},
    {"übergibt an den Steuerberater",
        [](Desk& at) {
            // Run and item carry the side's name as export and batch id, so each side has its own
            // handover of RE-1.
            at.run("INSERT INTO datev_export_runs (export_id, batch_id, created_at, mode, status)"
                   " VALUES (?1, ?1, '', 'DELTA', 'SUCCESS')",
                {at.name});
            at.run("INSERT INTO datev_export_items (export_id, batch_id, doc_id, exported_at)"
                   " VALUES (?1, ?1, 'RE-1', '')",
                {at.name});
        }},
    {"ändert die Frist", [](Desk& at) { at.store.set_setting("due_days", at.name == "dort" ? "14" : "30"); }},
};

// What a person sees, without running numbers and times.
constexpr const char* BOOKS[] = {
    "SELECT doc_type || ' ' || doc_id || ' ' || status || ' ' || (payload_json ->> '$.texts.intro') FROM "
    "snapshots",
    "SELECT offer_id || ' ' || status || ' ' || (snapshot_json ->> '$.texts.intro') FROM offers WHERE "
    "deleted = 0",
    "SELECT source_doc_id || ' → ' || target_doc_id FROM document_links WHERE is_active = 1",
    "SELECT 'Anhang ' || owner_doc_id || ' ' || size_bytes FROM document_attachments WHERE is_active = 1",
    // What was printed of a draft counts for nothing once that is issued.
    "SELECT doc_id || ' PDF ' || a.sha256 FROM artifacts a JOIN snapshots USING (snapshot_id)"
    " WHERE status = 'DRAFT' OR rel_path <> 'e.pdf'",
    "SELECT coalesce(customer_number, '') || ' ' || name || ' ' || coalesce(phone, '') || ' ' || is_deleted"
    " FROM customers",
    "SELECT vendor_number || ' ' || name || ' ' || coalesce(city, '') FROM vendors",
    "SELECT 'Übergeben ' || doc_id || ' ' || export_id FROM datev_export_items",
    "SELECT 'Firma ' || name || ' ' || city FROM suppliers",
    "SELECT 'Datei ' || snapshot_id FROM artifacts WHERE snapshot_id = 'in-1'",
    "SELECT 'Beleg ' || id || ' ' || coalesce(note, '') || status || ' ' || vendor_number FROM "
    "incoming_documents",
    "SELECT tx_fingerprint || ' → ' || target_id || ' ' || mapped_amount FROM bank_tx_links l"
    " JOIN bank_transactions t ON t.id = l.bank_transaction_id",
    "SELECT 'Buchung ' || tx_fingerprint FROM bank_transactions",
    "SELECT 'Mahnung ' || invoice_id || ' ' || stage FROM dunning_cases",
    "SELECT 'Serie ' || source_doc_id || next_due_date || ' ' || runs_done || active FROM series_templates",
    "SELECT 'Termin ' || source_doc_id || ' ' || status || ' ' || coalesce(message, '') FROM series_runs r"
    " JOIN series_templates s ON s.id = series_id",
    "SELECT doc_id || ' nennt ' || preceding_number || ' ' || preceding_effect FROM snapshots"
    " WHERE preceding_number <> ''",
    "SELECT key || ' ' || value FROM settings",
};

using Books = std::multiset<std::string>;

// A setting that is changed here each time, besides.
constexpr const char* WITNESS = "comes home whatever happens";

// Collects the results of all queries in BOOKS as sorted lines. It takes the first value of a row,
// so a query there has to join what it shows into one column. Being a multiset, the result still
// tells one line from the same line twice.
Books read_books(SQLite::Database& db)
{
    Books lines;
    for (const char* sql : BOOKS)
        for (const Json& row : database::query(db, sql))
            lines.insert(as_text(row.begin().value()));
    return lines;
}

// Nobody may lose these.
Books issued(SQLite::Database& db)
{
    // Holds number and text but not the status, so archiving an invoice does not look like losing
    // it.
    Books invoices;
    for (const Json& row : database::query(db,
             "SELECT doc_id || ' ' || (payload_json ->> '$.texts.intro') AS invoice FROM snapshots WHERE "
             "status <> 'DRAFT'"))
        invoices.insert(text_at(row, "invoice"));
    return invoices;
}

// Checks what must hold after any merge, even one that reported conflicts. It reads through the
// connection it is given, so it also works inside a transaction that is still open.
void expect_sound(SQLite::Database& team, const Books& issued_before)
{
    // The setting was changed here alone, so nothing can contradict it; if it is absent, the merge
    // has dropped a harmless change.
    EXPECT_EQ(database::query_value(team, "SELECT value FROM settings WHERE key = 'witness'"), WITNESS);
    EXPECT_TRUE(database::query(team, "PRAGMA foreign_key_check").empty());
    // Finds payments with more assigned than they brought in, such as two links of 100 on a
    // payment of 100.
    EXPECT_TRUE(database::query(team,
        "SELECT 1 FROM bank_tx_links l JOIN bank_transactions t ON t.id = l.bank_transaction_id"
        " GROUP BY t.id HAVING sum(l.mapped_amount) > t.amount")
                    .empty());
    // Works because both multisets are sorted the same way. Further issued documents may have come
    // in, but each earlier one must still be there with its text.
    EXPECT_TRUE(std::ranges::includes(issued(team), issued_before));
}

// Both changes together, where they have nothing to do with each other.
Books sum(Books there, const Books& before, const Books& here)
{
    // Adds the lines that are new here. A changed phone counts as one new line and one gone: "K-1
    // Anna Tel. hier 0" comes in and "K-1 Anna 1 0" goes out below.
    std::ranges::set_difference(here, before, std::inserter(there, there.end()));
    Books gone;
    std::ranges::set_difference(before, here, std::inserter(gone, gone.end()));
    for (const auto& line : gone)
        if (const auto stored = there.find(line); stored != there.end())
            there.erase(stored);
    return there;
}

// Gives each test a freshly filled basis and the means to make changed copies of it. The basis
// must stay as it is once filled, since it is the common former state for finding changes and for
// merging.
struct UsualChanges : testing::Test {
    test::TemporaryAppData data;
    // Uses data, so it has to be declared after it.
    const fs::path basis = data.scratch() / "basis.db";

    UsualChanges()
    {
        // Has to come before the first database is created, as the tests write to shared databases
        // without holding a checkout.
        database::set_write_permit([](const fs::path&) { return true; });
        database::create_shared_database(basis);
        // A third name, so that no text of the basis can be mistaken for one from either side.
        Desk desk(basis, "früher");
        fill(desk);
    }
    // The permit outlives the fixture, so it is taken back for the tests that follow.
    ~UsualChanges() override { database::set_write_permit({}); }

    // A copy of the database with the change made; nothing when the program refuses it.
    std::optional<fs::path> after(
        const fs::path& from, const Change& change, const char* place, const std::string& file)
    {
        // The same file name is overwritten by the next call. Whoever needs several copies at once
        // must give them different names.
        const auto path = data.scratch() / (file + ".db");
        database::copy_database(from, path);
        Desk desk(path, place);
        try {
            change.make(desk);
        } catch (const std::exception&) {
            // The copy may be half changed by now, so its path is not handed out.
            return std::nullopt;
        }
        return path;
    }
    Books books_after(const fs::path& from, const Change& change, const char* place)
    {
        // One name for all calls is enough, as the books are read before the next call.
        const auto path = after(from, change, place, "turn");
        // When the change is refused, the state before it counts: refused means that nothing was
        // done.
        auto db = database::open_connection(path.value_or(from), database::Access::read);
        auto books = read_books(db);
        // A merged database has the witness from here, while one that started at the office has
        // not. Adding the line makes them comparable; a copy from here already contains it.
        if (const std::string line = std::string("witness ") + WITNESS; !books.contains(line))
            books.insert(line);
        return books;
    }
};

}

TEST_F(UsualChanges, EndAsIfDoneInTurnOrAreNamed)
{
    // One changed copy with its connection and its books, read once, as each copy takes part in
    // many pairs. The members depend on their order: the books are read through db.
    struct Side {
        explicit Side(const fs::path& path)
            : path(path), db(database::open_connection(path, database::Access::write)), books(read_books(db)),
              issued_before(issued(db))
        {
        }
        fs::path path;
        SQLite::Database db;
        Books books;
        Books issued_before;
    };
    std::vector<Side> there;
    std::vector<Side> here;
    std::vector<std::vector<RowChange>> changes;
    for (size_t i = 0; i < std::size(CHANGES); ++i) {
        // The index in the name keeps all copies apart, since they stay open during the whole
        // test.
        there.emplace_back(after(basis, CHANGES[i], "dort", fmt::format("there{}", i)).value());
        const auto path = after(basis, CHANGES[i], "hier", fmt::format("here{}", i)).value();
        // Set before find_changes runs, so that the witness is among the changes of every copy
        // from here.
        Desk(path, "hier").store.set_setting("witness", WITNESS);
        here.emplace_back(path);
        // Stays in step with here: changes[j] belongs to here[j].
        changes.push_back(find_changes(path, basis));
    }
    auto former = database::open_connection(basis, database::Access::read);
    const auto books_before = read_books(former);
    for (size_t i = 0; i < there.size(); ++i)
        for (size_t j = 0; j < here.size(); ++j) {
            SCOPED_TRACE(fmt::format("dort: {}, hier: {}", CHANGES[i].name, CHANGES[j].name));
            auto& team = there[i].db;
            // Never committed: leaving the loop body rolls the merge back, so the same office copy
            // serves for the next change from here.
            SQLite::Transaction transaction(team, SQLite::TransactionBehavior::IMMEDIATE);
            const auto result = merge_changes(team, changes[j], here[j].db, former);
            // Read through the same connection, as nobody else can see the uncommitted merge.
            const auto books = read_books(team);
            expect_sound(team, there[i].issued_before);
            // Accepts a merge that reported something or that equals both changes put together.
            // Only the rest needs the slower comparison, for which databases are copied and
            // changed again.
            if (!result.conflicts.empty() || !result.notes.empty()
                || books == sum(there[i].books, books_before, here[j].books))
                continue;
            // The changes affect each other, so the result must match one of the two orders:
            // office first, or else laptop first. The second is checked with EXPECT_EQ so that a
            // failure prints both books.
            if (books != books_after(there[i].path, CHANGES[j], "hier")) {
                EXPECT_EQ(books, books_after(here[j].path, CHANGES[i], "dort"));
            }
        }
}

TEST_F(UsualChanges, SavingAgainContradictsNothing)
{
    // Saves the very texts that fill wrote and only looks at the incoming document, so new
    // snapshots and events arise without any new content.
    const Change again{"speichert", [](Desk& at) {
                           at.save("INVOICE", "RE-2", "DRAFT", "Entwurf");
                           at.save("OFFER", "AN-2", "DRAFT", "Angebot");
                           for (const char* looked_at : {"validated", "updated"})
                               einvoice::IncomingDocuments(at.store).append_incoming_document_event(
                                   "in-1", looked_at, {{"von", at.name}});
                       }};
    const Change new_text{"ändert", [](Desk& at) {
                              at.save("INVOICE", "RE-2", "DRAFT", "Neu");
                              at.save("OFFER", "AN-2", "DRAFT", "Neu");
                          }};
    const Change deleted{"löscht", [](Desk& at) {
                             at.sales.delete_document("INVOICE", "RE-2");
                             at.sales.delete_document("OFFER", "AN-2");
                             einvoice::IncomingDocuments(at.store).delete_incoming_document("in-1");
                         }};
    auto former = database::open_connection(basis, database::Access::read);
    // Gives four cases: the new text and the deletion, each made once here and once there, against
    // the mere saving on the other side.
    for (const auto* other : {&new_text, &deleted})
        for (const auto& [change_there, change_here] : {std::pair(&again, other), {other, &again}}) {
            SCOPED_TRACE(fmt::format("dort {}, hier {}", change_there->name, change_here->name));
            const auto there = after(basis, *change_there, "dort", "there").value();
            const auto here = after(basis, *change_here, "hier", "here").value();
            const auto changes = find_changes(here, basis);
            auto team = database::open_connection(there, database::Access::write);
            auto copy = database::open_connection(here, database::Access::read);
            SQLite::Transaction transaction(team, SQLite::TransactionBehavior::IMMEDIATE);
            const auto result = merge_changes(team, changes, copy, former);
            // Neither a conflict nor a note may appear, for a person would see nothing to decide.
            EXPECT_TRUE(result.conflicts.empty() && result.notes.empty());
            const auto books = read_books(team);
            // Expects one line for the new text and none for the deletion; the comparison gives 1
            // or 0.
            EXPECT_EQ(books.count("INVOICE RE-2 DRAFT Neu"), other == &new_text);
            EXPECT_EQ(books.count("AN-2 DRAFT Neu"), other == &new_text);
            // The old text must be gone in both cases, or the repeated save would have won over
            // the real change.
            EXPECT_EQ(books.count("INVOICE RE-2 DRAFT Entwurf"), 0u);
        }
}

TEST_F(UsualChanges, ADraftOfASeriesThatIsMadeAnewIsTheOnlyOneOfItsPeriod)
{
    // Deletes the draft RE-3-01 and lets the series write it again, so the copy holds a new draft
    // for a period that already had one in the basis.
    const Change made_anew{"schreibt ihn neu", [](Desk& at) {
                               sales::delete_draft(at.sales, "INVOICE", "RE-3-01");
                               sales::draft_from_series(at.sales, at.store, 1);
                           }};
    const auto here = after(basis, made_anew, "hier", "here").value();
    const auto changes = find_changes(here, basis);
    const auto there = data.scratch() / "there.db";
    // The office has done nothing, so the merged database must end exactly like the copy.
    database::copy_database(basis, there);
    auto former = database::open_connection(basis, database::Access::read);
    auto team = database::open_connection(there, database::Access::write);
    auto copy = database::open_connection(here, database::Access::read);
    EXPECT_THAT(merge_changes(team, changes, copy, former).notes, testing::IsEmpty());
    // A second draft or a leftover run of the series would show as an extra line.
    EXPECT_EQ(read_books(team), read_books(copy));
}

TEST_F(UsualChanges, ASeriesThatBothSidesHaveDraftedBillsOnePeriodTwice)
{
    const auto here = data.scratch() / "here.db";
    database::copy_database(basis, here);
    const database::SQLiteStore store(here);
    // Works with a checkout journal instead of shared mode, as on the way. Its numbers are
    // proposals with a mark, hence RE-4-01-M below.
    sales::SalesRepository checkout({.db_path = here,
        .auth = Desk::boss(),
        .checkout_journal = std::make_shared<sales::TeamCheckoutJournal>(data.scratch() / "state.json")});
    ASSERT_EQ(sales::draft_from_series(checkout, store, 2).doc_id, "RE-4-01-M");
    const auto changes = find_changes(here, basis);
    auto former = database::open_connection(basis, database::Access::read);
    auto copy = database::open_connection(here, database::Access::read);

    // The office bills the same period, under a number of its own. The two drafts do not collide,
    // so only the series can show that they belong together.
    const Change drafts{
        "schreibt den Entwurf", [](Desk& at) { sales::draft_from_series(at.sales, at.store, 2); }};
    // The office decided against this period, so the draft from here is not double but doubtful,
    // and the note is a different one.
    const Change skips{
        "überspringt ihn", [](Desk& at) { sales::Series(at.store).skip_series_template_due(2); }};
    for (const auto& [change, note] : {std::pair(&drafts, "RE-4-01-M ist damit doppelt: Bitte löschen"),
             {&skips, "Bitte prüfen Sie, ob RE-4-01-M trotzdem gelten soll"}}) {
        auto team = database::open_connection(
            after(basis, *change, "dort", "there").value(), database::Access::write);
        const auto result = merge_changes(team, changes, copy, former);
        EXPECT_THAT(result.notes, testing::ElementsAre(testing::HasSubstr(note)));
        // The note leaves the decision to a person; until then the draft from here stays in the
        // team database.
        EXPECT_THAT(read_books(team), testing::Contains(testing::StartsWith("INVOICE RE-4-01-M DRAFT")));
    }
}

// Each save notes what has been paid of the corrected invoice, which names the lists of parties show, and the
// settings of that PC.
TEST_F(UsualChanges, SavingACorrectionAgainAfterAPaymentContradictsNothing)
{
    auto form = test::simple_invoice();
    // Uses the one form that the test keeps changing, so each save contains the changes made to it
    // so far.
    const auto save = [&](Desk& at, const char* number, const char* status, const std::string& customer) {
        form.doc_number = number;
        auto parties = test::two_parties();
        parties.selected_customer = customer;
        auto document = test::snapshot_of(form, parties);
        set_path(document, "meta.status", status);
        // Differs on each side on purpose: a setting copied into the document must not count as a
        // contradiction.
        set_path(document, "settings.due_days", at.name);
        at.sales.save_document_snapshot(document, {.changes_status = true});
    };
    const auto there = data.scratch() / "there.db";
    const auto here = data.scratch() / "here.db";
    {
        Desk desk(basis, "früher");
        save(desk, "RE-20", "FINAL", "");
        // Turns the form into a correction of RE-20, which therefore had to be saved first.
        form.invoice_variant = "CORRECTION_INVOICE";
        form.invoice_preceding_number = "RE-20";
        save(desk, "RE-21", "DRAFT", "");
    }
    for (const auto& path : {there, here})
        database::copy_database(basis, path);
    Desk office(there, "dort");
    // Pays 40 on the corrected invoice at the office only, so the next save there notes something
    // the laptop cannot know.
    finance::BankLinks(office.store).create_bank_tx_link(1, "RE-20", 40);
    save(office, "RE-21", "DRAFT", "Meier & Söhne");
    // Makes sure the office's save really noted the payment; otherwise the test would pass without
    // testing it.
    ASSERT_TRUE(flag_at(office.sales.load_document("INVOICE", "RE-21").value(), "invoice.settled_before"));
    Desk laptop(here, "hier");
    // The one change made by a person; everything else in which the two saves differ comes from
    // the program.
    form.positions[0].description = "Flyer";
    save(laptop, "RE-21", "DRAFT", "");

    auto former = database::open_connection(basis, database::Access::read);
    const auto changes = find_changes(here, basis);
    auto team = database::open_connection(there, database::Access::write);
    auto copy = database::open_connection(here, database::Access::read);
    EXPECT_TRUE(merge_changes(team, changes, copy, former).conflicts.empty());
    // Read through the office's own repository. This merge runs in no open transaction, so its
    // rows are visible there.
    const auto merged = office.sales.load_document("INVOICE", "RE-21").value();
    EXPECT_EQ(text_at(list_at(merged, "lines").at(0), "description"), "Flyer");
}

// Several changes on each side touch one record in many ways.
TEST_F(UsualChanges, ComeHomeAfterAWholeWeek)
{
    auto former = database::open_connection(basis, database::Access::read);
    for (unsigned round = 0; round < 50; ++round) {
        // Seeded with the round, and used with % instead of a distribution, so a failing round
        // repeats with the same changes everywhere.
        std::mt19937 random(round);
        std::string story;
        // Makes one side's copy and applies random changes to it. It shares the generator, so the
        // second side goes on where the first stopped and gets other changes.
        const auto week = [&](const char* place) {
            const auto path = data.scratch() / (std::string(place) + ".db");
            database::copy_database(basis, path);
            Desk desk(path, place);
            story += fmt::format("\n{}:", place);
            // Two to seven attempts: random() % 6 gives 0 to 5. The same change may be drawn
            // twice, and a refused one uses up its attempt.
            for (auto count = 2 + random() % 6; count > 0; --count) {
                const auto& change = CHANGES[random() % std::size(CHANGES)];
                try {
                    change.make(desk);
                    // Reached only when the change went through, so the story names what really
                    // happened.
                    story += fmt::format(" {},", change.name);
                } catch (const std::exception&) { // after the others it isn't possible any more
                }
            }
            return path;
        };
        const auto there = week("dort");
        const auto here = week("hier");
        Desk(here, "hier").store.set_setting("witness", WITNESS);
        // Comes after both weeks, when the story is complete.
        SCOPED_TRACE(story);
        const auto changes = find_changes(here, basis);
        auto team = database::open_connection(there, database::Access::write);
        auto copy = database::open_connection(here, database::Access::read);
        // Taken before the merge, as the invoices the office had issued by then must all still be
        // there.
        const auto issued_there = issued(team);
        SQLite::Transaction transaction(team, SQLite::TransactionBehavior::IMMEDIATE);
        // After so many changes conflicts and notes are to be expected, so they are not checked.
        // The merge must only get through without an exception and leave a sound database.
        EXPECT_NO_THROW(merge_changes(team, changes, copy, former));
        expect_sound(team, issued_there);
    }
}

}
