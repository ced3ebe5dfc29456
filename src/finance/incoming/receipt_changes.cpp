/*
 * Turns what users type, or what a linked bank payment says, into changes of stored receipts, and
 * takes receipt files in and out. Typed text runs through one table of fields: it is read into its
 * stored form, compared with the document as it was opened, and the difference is written and
 * logged as an event. Adding a receipt keeps the file first, then stores the row and its payment
 * link, takes the row back when that fails, and at last clears the inbox of the same file.
 * Deleting asks the finance gate first and leaves an audit entry.
 */
#include "finance/incoming/receipt_changes.h"

#include "database/audit.h"
#include "database/failure_text.h"
#include "database/store_sql.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/reader.h"
#include "finance/bank/bank_links.h"
#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/money_input.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "pdf/files/embedded_files.h"
#include "sales/files/artifact_store.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

using database::StoreError;
using einvoice::IncomingDocuments;

namespace {

const Logger LOG("incoming_receipts");

// Decides how read_field() reads the text. Its last branch takes whatever is not text, date or
// amount for a currency, so a new kind needs a branch of its own.
enum class Kind { text, date, amount, currency };

// Ties the key in the stored document to the member with the typed text, so that loading,
// comparing and saving share one loop body.
struct Field {
    const char* name;
    std::string ReceiptInput::*member;
    Kind kind;
    const char* label; // as messages call it
};
// The order counts: read_changes() stops at the first field that cannot be read, so an earlier
// entry is reported before a later one. Labels are needed for dates and amounts alone, whose
// messages insert them.
constexpr Field FIELDS[] = {
    {"vendor_name_raw", &ReceiptInput::vendor_name_raw, Kind::text, ""},
    {"vendor_number", &ReceiptInput::vendor_number, Kind::text, ""},
    {"invoice_number", &ReceiptInput::invoice_number, Kind::text, ""},
    {"invoice_date", &ReceiptInput::invoice_date, Kind::date, "Rechnungsdatum"},
    {"due_date", &ReceiptInput::due_date, Kind::date, "Fälligkeitsdatum"},
    {"amount_gross", &ReceiptInput::amount_gross, Kind::amount, "Bruttobetrag"},
    {"amount_payable", &ReceiptInput::amount_payable, Kind::amount, "Fälliger Betrag"},
    {"currency", &ReceiptInput::currency, Kind::currency, ""},
    {"note", &ReceiptInput::note, Kind::text, ""},
};

// Three letters; nothing for any other text.
std::string currency_code(const std::string& text)
{
    // " eur " becomes "EUR".
    const auto code = to_upper(trimmed(text));
    // The size counts bytes. A euro sign has three of them in UTF-8 and fails at the letters
    // instead.
    const bool valid
        = code.size() == 3 && std::ranges::all_of(code, [](char c) { return c >= 'A' && c <= 'Z'; });
    return valid ? code : std::string();
}

// As it is stored; the error when it cannot be read.
std::optional<ReceiptInputError> read_field(const Field& field, const std::string& text, Json& value)
{
    // Puts the key of the field into the error, so that the caller can tell which entry is meant.
    const auto refuse = [&](const char* title, const std::string& message) {
        return ReceiptInputError{field.name, title, message};
    };
    // Set before the checks, so that an empty entry counts as null, whatever its kind.
    value = text_or_null(text);
    // Clearing a date, amount or currency is therefore a valid change and no error.
    if (text.empty() || field.kind == Kind::text)
        return std::nullopt;
    if (field.kind == Kind::date) {
        const auto date = parse_date(text);
        if (!date)
            return refuse(
                "Ungültiges Datum", fmt::format("{} muss im Format YYYY-MM-DD vorliegen.", field.label));
        value = to_iso(*date);
    } else if (field.kind == Kind::amount) {
        const auto amount = parse_money(text);
        if (!amount)
            return refuse("Ungültiger Betrag", fmt::format("{} muss eine Zahl sein.", field.label));
        value = *amount;
    } else {
        // The empty string marks a refused code here. It does not reach the database, since
        // read_changes() returns on the error of a typed value.
        value = currency_code(text);
        if (value == "")
            return refuse("Ungültige Währung", "Bitte einen gültigen ISO-Code wie EUR eingeben.");
    }
    return std::nullopt;
}

// Common write path for save_receipt_input(), copy_from_payment() and assign_vendor(). It throws
// before they append their event, so a document that is gone gets no entry about a change.
void change(const database::SQLiteStore& store, const std::string& document_id, const Json& changes)
{
    // Without changes the database is not asked, and a document deleted meanwhile goes unnoticed
    // at this point.
    if (!changes.empty() && !IncomingDocuments(store).change_incoming_document(document_id, changes))
        throw StoreError("Der Beleg ist nicht mehr vorhanden.");
}

// The event records which fields changed, without their values.
Json names_of(const Json& changes)
{
    auto names = Json::array();
    for (const auto& [name, value] : changes.items())
        names.push_back(name);
    return names;
}

// For transaction 17 without a booking date this gives "Übernommen aus Bank-TX 17".
// copy_from_payment() searches the note for this very text, so another wording would add a second
// line to receipts that have the old one.
std::string note_of_payment(const PaymentData& payment)
{
    auto text = "Übernommen aus Bank-TX " + text_or(payment.transaction_id, "unbekannt");
    return payment.booking_date.empty() ? text : text + " (" + payment.booking_date + ")";
}

// With all that no other document covers.
void link_rest_of_payment(
    const database::SQLiteStore& store, long long transaction_id, const std::string& document_id)
{
    // The rest is read and linked within one transaction, so that both steps rest on the same
    // state and a failure leaves no link behind.
    database::in_transaction(store, [&](SQLite::Database& db) {
        // A payment without a known rest is linked with zero.
        const auto open = open_cents_of_payment(db, transaction_id).value_or(0);
        // Dividing as double keeps the cents: 12345 becomes 123.45.
        link_payment(db, {transaction_id, TARGET_TYPE_INCOMING_DOC, document_id, double(open) / 100});
    });
}

// By their values: a field that was only left writes its amount in another way.
std::optional<ReceiptInputError> read_changes(const Json& document, const ReceiptInput& input, Json& changes)
{
    // The document as opened goes through the same text form and the same reading as the entries.
    // A stored 119.0 appears as "119,00", and a typed "119" equals it, so nothing is written.
    const auto before = receipt_input(document);
    // A copy, since the currency may be filled in below. With an amount but no currency, a stored
    // "chf" gives CHF, while a stored "Euro" is no code and gives EUR.
    auto typed = input;
    for (const auto& field : FIELDS)
        typed.*field.member = trimmed(typed.*field.member);
    // An amount without currency is one in the document's.
    if (typed.currency.empty() && !(typed.amount_gross.empty() && typed.amount_payable.empty()))
        typed.currency = text_or(currency_code(before.currency), "EUR");

    // Stops at the first error with `changes` perhaps half filled. Callers must not store it then.
    for (const auto& field : FIELDS) {
        Json value;
        Json stored;
        if (auto error = read_field(field, typed.*field.member, value))
            return error;
        // A stored value that cannot be read counts as changed, so a valid entry replaces it. If
        // it was left as it is, the typed reading above has already failed. An emptied currency is
        // written as "" and not as null, unlike the other fields.
        if (read_field(field, trimmed(before.*field.member), stored) || value != stored)
            changes[field.name] = value.is_null() && field.kind == Kind::currency ? Json("") : value;
    }
    return std::nullopt;
}

// Whoever tries again would have the receipt twice, once without its payment.
void take_back(const database::SQLiteStore& store, const std::string& document_id)
{
    // Runs while add_receipt() handles an error. Throwing from here would hide the first cause
    // from the user, so a second failure is just logged.
    try {
        IncomingDocuments(store).delete_incoming_document(document_id);
    } catch (const std::exception& error) {
        LOG.warning("Receipt {} stays half stored: {}", document_id, error.what());
    }
}

// The tax adviser would get the file twice, once as an invoice that nobody has released. All that a user can
// have given it is its vendor.
void clear_inbox(const database::SQLiteStore& store, const std::string& file_hash, const std::string& receipt)
{
    // The new receipt is already stored at this point. A failure here must not make add_receipt()
    // fail, or the user would upload the file again.
    try {
        auto db = store.conn();
        // Documents with a bank link are left out, because deleting them would free a payment that
        // somebody has assigned.
        for (const auto& document : database::query(db,
                 "SELECT * FROM incoming_documents WHERE source_type = 'ZUGFERD_PDF' AND source_sha256 = ?"
                 " AND id NOT IN (SELECT target_id FROM bank_tx_links)",
                 {file_hash})) {
            const auto id = text_at(document, "id");
            // The same bytes alone are not enough: a document whose validation found an invoice,
            // or on which somebody has decided, stays.
            if (!lacks_einvoice(store, id))
                continue;
            // Before the deletion: if the vendor cannot be passed on, the exception skips the
            // deletion and the old document still holds him.
            if (const auto vendor = trimmed_at(document, "vendor_number"); !vendor.empty())
                assign_vendor(store, receipt, vendor, trimmed_at(document, "vendor_name_raw"));
            // Goes through the regular deletion, with its refusals and its audit entry.
            delete_receipt(store, id);
        }
    } catch (const std::exception& error) {
        LOG.warning("A PDF without e-invoice stays in the inbox: {}", error.what());
    }
}

}

// The counterpart of read_field(): what it writes for an amount must be readable by parse_money()
// again, or an untouched field would be refused on saving.
ReceiptInput receipt_input(const Json& document)
{
    ReceiptInput input;
    for (const auto& field : FIELDS) {
        // A missing amount is no number and takes the text branch.
        const auto& value = get(document, field.name);
        // 1234.5 becomes "1234,50", without separators for thousands.
        input.*field.member = field.kind == Kind::amount && value.is_number()
            ? replace_all(fmt::format("{:.2f}", value.get<double>()), ".", ",")
            : as_text(value);
    }
    return input;
}

// An entry that cannot be read counts as a change too, as it differs from what could be stored.
bool is_changed(const Json& document_as_opened, const ReceiptInput& input)
{
    auto changes = Json::object();
    return read_changes(document_as_opened, input, changes) || !changes.empty();
}

// Compares with the document as opened and not with the present row. If two users change the same
// field, the later one wins; other fields of the earlier one stay.
std::optional<ReceiptInputError> save_receipt_input(
    const database::SQLiteStore& store, const Json& document_as_opened, const ReceiptInput& input)
{
    auto changes = Json::object();
    // The whole input is checked before the first write, so an error leaves the document
    // untouched.
    if (auto error = read_changes(document_as_opened, input, changes))
        return error;
    const auto id = text_at(document_as_opened, "id");
    change(store, id, changes);
    // Also written when nothing differed, then with a `field_count` of 0.
    IncomingDocuments(store).append_incoming_document_event(id, "manual_metadata_saved",
        {{"source", "incoming_metadata_editor"}, {"changed_fields", names_of(changes)},
            {"field_count", changes.size()}});
    return std::nullopt;
}

void record_editing(const database::SQLiteStore& store, const std::string& document_id)
{
    IncomingDocuments(store).append_incoming_document_event(
        document_id, "manual_metadata_started", {{"source", "incoming_metadata_editor"}});
}

// The result feeds copy_from_payment(), which skips what is empty here, such as a currency that is
// no three-letter code.
std::optional<PaymentData> payment_data(const database::SQLiteStore& store, const std::string& document_id)
{
    const auto payments
        = BankLinks(store).list_bank_transactions_for_target(TARGET_TYPE_INCOMING_DOC, document_id);
    // With two payments neither amount would stand for the whole receipt.
    if (payments.size() != 1)
        return std::nullopt;
    const auto& payment = payments.front();
    const auto& amount = get(payment, "amount");
    // Money that left the account is negative there and positive on the receipt: -119.00 becomes
    // 119.00. Subtracting from 0.0 rather than negating keeps a zero from becoming -0.0. The
    // booking date is cut to its first ten characters, which drops a time behind an ISO date.
    return PaymentData{text_or(text_at(payment, "id"), text_at(payment, "bank_transaction_id")),
        trimmed_at(payment, "counterparty_name"), currency_code(text_at(payment, "currency")),
        amount.is_number() ? std::optional(0.0 - amount.get<double>()) : std::nullopt,
        first_characters(trimmed_at(payment, "booking_date"), 10)};
}

// Vendor name and currency overwrite what the document has whenever the payment names them. Amount
// and note need the caller's consent in `what`.
bool copy_from_payment(const database::SQLiteStore& store, const std::string& document_id,
    const PaymentData& payment, const PaymentCopy& what)
{
    // Read afresh, since the note is extended and must build on its present text.
    const auto document = IncomingDocuments(store).get_incoming_document(document_id);
    if (!document)
        throw StoreError("Der Beleg ist nicht mehr vorhanden.");
    auto changes = Json::object();
    if (!payment.counterparty.empty())
        changes["vendor_name_raw"] = payment.counterparty;
    if (!payment.currency.empty())
        changes["currency"] = payment.currency;
    // One payment sets both amounts, as it cannot tell a gross amount from a payable one.
    if (payment.amount && what.amount) {
        changes["amount_gross"] = *payment.amount;
        changes["amount_payable"] = *payment.amount;
    }
    // Copying twice must not repeat the line. Trimming the joined text removes the line break in
    // front when the note was empty.
    const auto note = trimmed_at(*document, "note");
    const auto reference = note_of_payment(payment);
    if (what.note && note.find(reference) == std::string::npos)
        changes["note"] = trimmed(note + "\n" + reference);
    // No event either, so the history shows no copy that changed nothing.
    if (changes.empty())
        return false;
    change(store, document_id, changes);
    IncomingDocuments(store).append_incoming_document_event(document_id, "metadata_copied_from_bank_tx",
        {{"source", "incoming_single_bank_tx"}, {"tx_id", payment.transaction_id},
            {"copied_fields", names_of(changes)}});
    return true;
}

void assign_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name)
{
    // Read before the change, as the event needs the previous number. A document that is gone
    // makes change() throw, so the fallback to an empty Json below is not reached in that case.
    const auto document = IncomingDocuments(store).get_incoming_document(document_id);
    Json changes = {{"vendor_number", vendor_number}};
    if (!vendor_name.empty())
        changes["vendor_name_raw"] = vendor_name;
    change(store, document_id, changes);
    IncomingDocuments(store).append_incoming_document_event(document_id, "vendor_assigned",
        {{"source", "incoming_assign_vendor"}, {"vendor_number", vendor_number},
            {"previous_vendor_number", trimmed_at(document.value_or(Json()), "vendor_number")}});
}

// Differs from assign_vendor() in two ways: a name already in the document is kept, and a missing
// document gives false instead of an exception.
bool enter_new_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name)
{
    IncomingDocuments documents(store);
    const auto document = documents.get_incoming_document(document_id);
    if (!document)
        return false;
    // Taken before the write, for the event below.
    const auto previous = trimmed_at(*document, "vendor_number");
    Json changes = {{"vendor_number", vendor_number}};
    if (trimmed_at(*document, "vendor_name_raw").empty())
        changes["vendor_name_raw"] = vendor_name;
    documents.change_incoming_document(document_id, changes);
    documents.append_incoming_document_event(document_id, "assigned_vendor",
        {{"source", "contacts_create_vendor_from_incoming"}, {"vendor_number", vendor_number},
            {"vendor_name", vendor_name}, {"previous_vendor_number", previous}});
    return true;
}

bool holds_einvoice(const std::filesystem::path& file, const std::function<bool()>& cancelled)
{
    // Decided by the name alone, so other files are not opened.
    if (to_lower(from_path(file.extension())) != ".pdf")
        return false;
    try {
        // An attachment must also parse as an invoice. If it does not, the XmlError leads to
        // false; a PDF without one skips the parsing and gives false as well. Exceptions other
        // than the two caught here reach the caller.
        const auto xml = pdf::read_embedded_invoice(file, cancelled);
        if (xml)
            einvoice::read_invoice(parse_foreign_xml(xml->content));
        return xml.has_value();
    } catch (const pdf::UnreadablePdf&) {
    } catch (const XmlError&) { // some other attachment
    }
    return false;
}

bool lacks_einvoice(const database::SQLiteStore& store, const std::string& document_id)
{
    // Both conditions count: a rejected document has no pending acceptance and therefore stays
    // where it is.
    const auto gate = einvoice::read_finance_gate(store, document_id);
    return gate.validation == "NO_XML_ATTACHMENT" && gate.acceptance == einvoice::PENDING_ACCEPTANCE;
}

std::string add_receipt(
    const database::SQLiteStore& store, const std::filesystem::path& file, const Json& payment)
{
    // "SCAN.PDF" is accepted like "scan.pdf".
    const auto extension = to_lower(from_path(file.extension()));
    const bool is_image = extension == ".png" || extension == ".jpg" || extension == ".jpeg";
    if (!is_image && extension != ".pdf") // typed into the dialog
        throw StoreError(
            "Ein Beleg ist hier eine PDF- oder Bilddatei. Eine E-Rechnung als XML nehmen Sie unter "
            "„E-Rechnung → Eingangsrechnungen“ auf.");
    // Made here and not by the database, because the file is kept under this id before there is a
    // row.
    const auto id = random_uuid();
    // The file comes first: if it cannot be kept, no document without a file remains.
    const auto kept = sales::register_artifact(
        id, is_image ? sales::KIND_INCOMING_IMAGE_RAW : sales::KIND_INCOMING_PDF_RAW, "INCOMING", file);
    if (!kept.ok)
        throw StoreError("Fehler beim Hochladen: " + kept.error);

    const auto name = from_path(file.filename());
    // Starting values that the user can correct later; the invoice date is the day of the upload
    // until then.
    Json document = {{"id", id}, {"source_type", is_image ? "IMAGE" : "PDF"}, {"doc_kind", "OTHER"},
        {"status", "CAPTURED"}, {"invoice_date", to_iso(today())}, {"currency", "EUR"},
        {"source_filename", name}, {"note", "Upload: " + name}};
    const auto payment_id = text_at(payment, "id");
    // The payment knows more than the defaults: one in CHF makes a receipt in CHF and names the
    // vendor. Its id goes into the note.
    if (!payment.is_null()) {
        document["currency"] = text_or(trimmed_at(payment, "currency"), "EUR");
        document["vendor_name_raw"] = text_or_null(trimmed_at(payment, "counterparty_name"));
        document["note"] = fmt::format("Upload: {} (Bank-TX {})", name, payment_id);
    }
    // Row and link are separate writes. If the link fails, the row is taken back, so that the user
    // can repeat the upload without a double.
    try {
        IncomingDocuments(store).upsert_incoming_document(document);
        if (!payment.is_null())
            link_rest_of_payment(store, get(payment, "id").get<long long>(), id);
    } catch (const std::exception& error) {
        take_back(store, id);
        throw StoreError(
            (payment.is_null() ? "Datenbankfehler beim Speichern: " : "Upload & Link fehlgeschlagen:\n")
            + database::describe_failure(error));
    }
    // Comes last, since the inbox copy may go only when the receipt is stored. A file that cannot
    // be hashed skips this step.
    if (const auto hash = sha256_file(file))
        clear_inbox(store, *hash, id);
    return id;
}

std::string delete_receipt(const database::SQLiteStore& store, const std::string& document_id)
{
    // Kept as a copy, because the audit entry needs its fields after the row is gone. A document
    // that no longer exists answers like a successful deletion, so repeating the call does no
    // harm.
    const auto document = IncomingDocuments(store).get_incoming_document(document_id);
    if (!document)
        return {};
    // The text of the refusal goes to the user as it is, and nothing has been changed by then.
    if (auto refusal
        = einvoice::refusal_to_delete(*document, einvoice::read_finance_gate(store, document_id));
        !refusal.empty())
        return refusal;
    IncomingDocuments(store).delete_incoming_document(document_id);
    Json details;
    for (const char* name :
        {"invoice_number", "vendor_name_raw", "invoice_date", "amount_gross", "source_sha256"})
        details[name] = get(*document, name);
    // Written after the deletion, so a deletion that throws leaves no entry claiming it.
    database::emit_business_audit(
        store.db_path(), "incoming_document_deleted", "incoming_document", document_id, details);
    return {};
}

}
