/*
 * Carries out the user's commands on received documents, from release, rejection and deletion to
 * vendors, payments and new files. Changes to one document go through write(), which supplies the
 * store and turns an exception into a message and false; the caller then announces the changed
 * document. Release and rejection go through decide() instead, which takes a whole selection and
 * counts the outcomes. Work that belongs to another area is passed to that neighbour, and where
 * the user should find the way back, push_way_back records the document first.
 */
#include "ui/finance/incoming/receipt_commands.h"

#include "einvoice/incoming/active_content.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/reader.h"
#include "einvoice/incoming/vendor_data.h"
#include "finance/bank/bank_links.h"
#include "finance/incoming/duplicates.h"
#include "finance/incoming/receipt_changes.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/vendor_proposal.h"
#include "sales/files/artifact_store.h"
#include "ui/contracts/contacts_access.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/finance_access.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/finance/incoming/einvoice_import.h"
#include "ui/finance/incoming/history_dialog.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QFileDialog>
#include <fmt/format.h>

namespace orvedo::ui {

using finance::Receipt;

namespace {

const Logger LOG("incoming_view");

const QString HINT = QStringLiteral("Hinweis");

// To the document in the list that the user comes from.
void push_way_back(AppContext& app, const Receipt& receipt)
{
    // Depends on what is on screen at this moment, so it has to run before the view is switched.
    // Without finance in sight the way leads back to the inbox, otherwise to the receipts tab.
    const bool inbox = !app.is_neighbour_shown<FinanceAccess>();
    app.push_way_back({{"target_outer_tab", inbox ? "Eingangsrechnungen" : ""},
        {"target_subtab", inbox ? "Inbox" : "Belege"}, {"incoming_id", receipt.id()}});
}

// Yes: as an e-invoice. No: as a mere receipt.
Answer ask_how_to_add(const QString& path, bool has_payment, QWidget* parent)
{
    // Filled by the work below and valid once that has finished; a cancelled read leaves through
    // Answer::cancel.
    bool is_einvoice = false;
    const bool is_read = run_with_progress(parent, "Datei wird gelesen …", [&](const Progress& progress) {
        is_einvoice = finance::holds_einvoice(path_from_qt(path), [&] { return progress.is_cancelled(); });
    });
    if (!is_read)
        return Answer::cancel;
    // With no e-invoice inside there is nothing to choose, so the file counts as a mere receipt
    // without a question.
    if (!is_einvoice)
        return Answer::no;
    return notify_question("Beleg hinzufügen",
        QString("Diese PDF enthält eine E-Rechnung.\n\n"
                "Importiert liegt sie unter „Eingangsrechnungen“, bis Sie sie für Finanzen freigeben.")
            + (has_payment ? " So lange bleibt die Zahlung frei." : ""),
        parent, {.yes = "Als E-Rechnung importieren", .no = "Nur als Beleg"});
}

// Asks about a file that is there already.
bool is_wanted(AppContext& app, const std::filesystem::path& path, QWidget* parent)
{
    using finance::EInvoiceDuplicates;
    const auto store = app.repositories().repo();
    const auto file = EInvoiceDuplicates::examine(path);
    const auto known = store ? EInvoiceDuplicates(*store).find(file) : std::nullopt;
    // Goes ahead without a question if the file is unknown, or if the known document lacks its
    // e-invoice. Otherwise the user decides. Without a store known is empty, so the first test
    // ends the expression before *store is reached.
    return !known || finance::lacks_einvoice(*store, text_at(*known, "id"))
        || notify_confirm("Exaktes Duplikat erkannt", to_qt(EInvoiceDuplicates::question(path, file, *known)),
            parent, {.loses_data = true});
}

}

// Proposes a vendor from two sources. The invoice's XML gives the basis, and the document's raw
// name steps in if the XML yields none. The number goes the other way: it is taken from the
// document even if the XML had one, and a free number is looked up if the document has none.
parties::Vendor vendor_prefill(const database::SQLiteStore& store, const Json& document)
{
    const auto id = text_at(document, "id");
    parties::Vendor vendor;
    try {
        if (const auto xml = einvoice::received_xml(id, text_at(document, "source_type")); !xml.empty())
            vendor = einvoice::vendor_of(einvoice::read_invoice_file(xml, store));
    } catch (const std::exception& error) {
        // Unreadable XML does not stop the proposal; it is then made from the document alone.
        LOG.info("No vendor data in the invoice: {}", error.what());
    }
    vendor.name = text_or(vendor.name, trimmed_at(document, "vendor_name_raw"));
    vendor.vendor_number = trimmed_at(document, "vendor_number");
    if (vendor.vendor_number.empty())
        vendor.vendor_number = parties::free_vendor_number(parties::Vendors(store), id);
    return vendor;
}

// An early check, made before pickers and questions, so that the user does not answer them for
// nothing. It does not replace the one in write(), which still has to obtain a store for writing.
bool ReceiptCommands::may_write(const char* action)
{
    return app_.ensure_shared_db_write_allowed(QString(action), parent_);
}

// True means that work ran to its end, not that it changed something: a refusal has to be carried
// out of work in a captured variable, as remove() does. False covers both a missing store and an
// exception. A null parent stands for parent_.
bool ReceiptCommands::write(const char* action, const char* failure,
    const std::function<void(database::SQLiteStore& store)>& work, QWidget* parent)
{
    parent = parent ? parent : parent_;
    const auto store = store_for_writing(app_, action, parent);
    if (!store)
        return false;
    try {
        work(*store);
        return true;
    } catch (const std::exception& error) {
        LOG.error("{}: {}", action, error.what());
        // failure may be empty but not null. If it is empty, the line break is dropped too and the
        // reason stands alone, as add_receipt() uses it.
        notify_error("Fehler", QString(failure) + (*failure ? "\n" : "") + reason_of(error), parent);
        return false;
    }
}

// decide_on takes the store, an id and a source, and has three outcomes: an empty text for done, a
// text for a refusal, an exception for a failure. The try sits inside the loop, so one failing
// document does not keep the rest from being decided.
template <class Decide>
void ReceiptCommands::decide(const Receipts& receipts, const DecisionTexts& texts, Decide decide_on)
{
    if (receipts.empty()) {
        notify_info(HINT, "Bitte mindestens einen Beleg auswählen.", parent_);
        return;
    }
    const auto store = store_for_writing(app_, texts.action, parent_);
    if (!store)
        return;
    const bool bulk = receipts.size() > 1;
    int decided = 0;
    int failed = 0;
    QString refusal;
    for (const auto& receipt : receipts)
        try {
            const auto reason
                = decide_on(*store, receipt.id(), bulk ? "erechnung_inbox_bulk" : "erechnung_inbox");
            // Adds 1 for an empty reason and 0 for a refusal.
            decided += reason.empty();
            // Overwritten on each pass. It is shown for a single document only, where the last
            // reason is also the sole one.
            refusal = to_qt(reason);
        } catch (const std::exception& error) {
            LOG.error("{}: {}", texts.action, error.what());
            ++failed;
        }
    if (decided > 0)
        app_.received_document_changed(receipts.front().id());
    // What was neither decided nor failed was refused and counts as skipped: 5 receipts with 3
    // decided and 1 failed leave 5 - 3 - 1 = 1. For a single document failed is tested before
    // decided, because a failure also leaves decided at 0 and would otherwise appear as a refusal
    // without a reason.
    if (bulk)
        notify_info(QString("Bulk-%1 abgeschlossen").arg(texts.action),
            QString("%1: %2\nÜbersprungen: %3\nFehler: %4")
                .arg(texts.counted)
                .arg(decided)
                .arg(int(receipts.size()) - decided - failed)
                .arg(failed),
            parent_);
    else if (failed > 0)
        notify_error("Fehler", QString("%1 konnte nicht gespeichert werden.").arg(texts.action), parent_);
    else if (decided == 0)
        notify_warning(texts.refused, refusal, parent_);
    else
        toast(texts.done, NoticeKind::success, parent_);
}

void ReceiptCommands::accept(const Receipts& receipts)
{
    // The texts are, in order, the action, the label of the count, the title of a refusal and the
    // toast for one document.
    decide(receipts,
        {"Freigabe", "Freigegeben", "Übernahme nicht möglich",
            "Der Eingang wurde für Finanzen-Belege freigegeben."},
        einvoice::accept_for_finance);
}

void ReceiptCommands::reject(const Receipts& receipts)
{
    const char* reason = receipts.size() > 1 ? "bulk_review_decision" : "manual_review_decision";
    // decide() calls with three arguments, so the lambda adds the reason, which was chosen by the
    // size of the selection.
    decide(receipts, {"Ablehnung", "Abgelehnt", "Hinweis", "Der Eingang wurde als abgelehnt markiert."},
        [reason](const auto& store, const std::string& id, const char* source) {
            return einvoice::reject_for_finance(store, id, source, reason);
        });
}

// Checks for a refusal twice: first on the receipt as listed, before the user is bothered, then
// within delete_receipt on the store itself. Returns true only once the document is gone.
bool ReceiptCommands::remove(const Receipt& receipt)
{
    if (const auto refusal = einvoice::refusal_to_delete(receipt.document, receipt.gate); !refusal.empty()) {
        notify_warning("Löschen nicht möglich", to_qt(refusal), parent_);
        return false;
    }
    if (!may_write("Eingang löschen"))
        return false;
    const auto question = "Soll der Eingang „" + receipt.file_name + "“ ("
        + finance::vendor_text(receipt.document)
        + ") inklusive zugehöriger Verknüpfungen und Artefakt-Referenzen gelöscht werden?";
    if (!notify_confirm("Eingang löschen", to_qt(question), parent_, {.loses_data = true}))
        return false;
    std::string refusal;
    if (!write("Eingang löschen", "Eingang konnte nicht gelöscht werden:", [&](auto& store) {
            refusal = finance::delete_receipt(store, receipt.id());
        }))
        return false;
    // write() succeeded, yet nothing was deleted. The listed data had passed the first check, so
    // it may be out of date, and the change is announced here as well.
    if (!refusal.empty()) {
        app_.received_document_changed(receipt.id());
        notify_warning("Löschen nicht möglich", to_qt(refusal), parent_);
        return false;
    }
    app_.received_document_changed(receipt.id());
    toast("Der Eingang wurde gelöscht.", NoticeKind::success, parent_);
    return true;
}

void ReceiptCommands::open_file(const Receipt& receipt)
{
    // Tried in this order, and the first file that opens ends the search. A visual PDF comes
    // before the raw PDF and the image.
    for (const char* kind :
        {sales::KIND_INCOMING_VIS_PDF, sales::KIND_INCOMING_PDF_RAW, sales::KIND_INCOMING_IMAGE_RAW})
        if (sales::open_artifact(receipt.id(), kind))
            return;
    // XML is the second choice, and it is opened only after may_run_scripts has answered no. The
    // order of the tests matters: the path must exist before it is examined, and the examination
    // must precede the opening.
    for (const char* kind : {sales::KIND_XR_XML, sales::KIND_INCOMING_ZUGFERD_XML_EXTRACTED})
        if (const auto xml = sales::resolve_artifact_path(receipt.id(), kind);
            xml && !einvoice::may_run_scripts(*xml) && sales::open_artifact(receipt.id(), kind))
            return;
    // The condition also acts: for an e-invoice it switches to the other view, and the notice then
    // explains why no file appeared.
    if (receipt.is_einvoice() && show_in_einvoices(receipt))
        notify_info(HINT, "Kein lokales Vorschauartefakt gefunden. E-Rechnung-Eingang wurde geöffnet.");
    else
        notify_warning(HINT, "Kein registriertes Artefakt zum Öffnen gefunden.", parent_);
}

bool ReceiptCommands::show_in_einvoices(const Receipt& receipt)
{
    auto* einvoices = app_.neighbour<EInvoiceAccess>();
    if (!einvoices)
        return false;
    // Before the switch, because push_way_back looks at the view that is shown now.
    push_way_back(app_, receipt);
    app_.show_neighbour<EInvoiceAccess>();
    // False can therefore also mean that the view was switched but the document did not open
    // there.
    return einvoices->open_received(receipt.id());
}

void ReceiptCommands::open_in_einvoices(const Receipt& receipt)
{
    if (!show_in_einvoices(receipt))
        notify_warning(HINT, "E-Rechnungs-Eingang konnte nicht geöffnet werden.", parent_);
}

void ReceiptCommands::show_history(const Receipt& receipt)
{
    if (const auto store = app_.repositories().repo())
        show_receipt_history(*store, receipt.id(), parent_);
}

void ReceiptCommands::open_vendor(const Receipt& receipt)
{
    const auto number = trimmed_at(receipt.document, "vendor_number");
    if (number.empty()) {
        notify_warning(HINT, "Für diesen Beleg ist keine Lieferantennummer hinterlegt.", parent_);
        return;
    }
    if (auto* contacts = app_.ask_neighbour<ContactsAccess>()) {
        // Recorded only once the contacts are available, so that no way back is left behind
        // without a way there.
        push_way_back(app_, receipt);
        contacts->show_contact(ContactType::vendor, number);
    }
}

// Creates nothing itself; it hands a proposal to the contacts, together with the id of the
// receipt. That is why a store for reading is enough.
void ReceiptCommands::make_vendor(const Receipt& receipt)
{
    const auto store = app_.repositories().repo();
    if (!store)
        return;
    // A document that already has a vendor number leads to that vendor instead of a second one.
    if (!trimmed_at(receipt.document, "vendor_number").empty())
        return open_vendor(receipt);
    const auto vendor = vendor_prefill(*store, receipt.document);
    if (parties::vendor_exists(parties::Vendors(*store), vendor))
        notify_info(
            HINT, "Der Lieferant existiert bereits. Bitte vorhandenen Lieferanten zuordnen.", parent_);
    else if (trimmed(vendor.name).empty())
        notify_warning(
            HINT, "Es sind keine ausreichenden Lieferantendaten für die Übernahme vorhanden.", parent_);
    else if (auto* contacts = app_.ask_neighbour<ContactsAccess>()) {
        push_way_back(app_, receipt);
        contacts->create_vendor(vendor, receipt.id());
    }
}

void ReceiptCommands::assign_vendor(const Receipt& receipt)
{
    if (!may_write("Lieferant zuordnen"))
        return;
    const auto vendor = open_contact_picker(parent_, app_.repositories().repo(), ContactTypes::vendors);
    if (!vendor)
        return;
    // The document refers to its vendor by number, so a contact without one cannot be assigned.
    if (trimmed(vendor->number).empty()) {
        notify_info(HINT, "Die Lieferantenauswahl enthielt keine gültige Lieferantennummer.", parent_);
        return;
    }
    if (!write("Lieferant zuordnen", "Lieferant konnte nicht zugeordnet werden:", [&](auto& store) {
            finance::assign_vendor(store, receipt.id(), vendor->number, vendor->name);
        }))
        return;
    app_.received_document_changed(receipt.id());
    toast(
        to_qt("Lieferant " + vendor->number + " wurde dem Beleg zugeordnet."), NoticeKind::success, parent_);
}

// Copies in two stages: the first question covers counterparty and currency, and a No there ends
// the command. The next two concern the amount and a note, and a No there merely leaves that part
// out.
void ReceiptCommands::copy_from_payment(const Receipt& receipt)
{
    const QString title = "Bankdaten übernehmen";
    if (!may_write("Daten aus Bankbuchung übernehmen"))
        return;
    const auto repo = app_.repositories().repo();
    // No value and an empty value mean different things: the first that there is no store or not
    // exactly one linked payment, the second that the payment holds nothing to copy.
    const auto payment = repo ? finance::payment_data(*repo, receipt.id()) : std::nullopt;
    if (!payment) {
        notify_info(title,
            "Die Aktion ist nur verfügbar, wenn genau eine Bankbuchung mit dem Beleg verknüpft ist.",
            parent_);
        return;
    }
    if (payment->empty()) {
        notify_info(
            title, "In der verknüpften Bankbuchung sind keine übernehmbaren Daten vorhanden.", parent_);
        return;
    }
    // For display only: 119.5 becomes "119.50", and a missing amount becomes an empty text that
    // the question shows as a dash. The copy itself works on *payment.
    const auto amount = payment->amount ? fmt::format("{:.2f}", *payment->amount) : std::string();
    const auto question = fmt::format("Verknüpfte Bankbuchung: {}\nGegenpartei -> Lieferant (roh): {}\n"
                                      "Währung: {}\nBetrag (optional): {}\n\n"
                                      "Pflichtübernahme: Gegenpartei + Währung (sofern vorhanden).",
        text_or(payment->transaction_id, "—"), text_or(payment->counterparty, "—"),
        text_or(payment->currency, "—"), text_or(amount, "—"));
    if (!notify_confirm("Daten aus Bankbuchung übernehmen", to_qt(question), parent_))
        return;
    finance::PaymentCopy what;
    // Without an amount the question is skipped and the flag stays false.
    what.amount = payment->amount
        && notify_confirm("Betrag übernehmen",
            to_qt(fmt::format(
                "Soll zusätzlich der Betrag {} {} übernommen werden?", amount, payment->currency)),
            parent_);
    what.note = notify_confirm("Referenznotiz ergänzen",
        "Soll eine kurze Referenznotiz zur übernommenen Bankbuchung ergänzt werden?", parent_);
    bool copied = false;
    if (!write("Daten aus Bankbuchung übernehmen", "Übernahme aus Bankbuchung fehlgeschlagen:",
            [&](auto& store) { copied = finance::copy_from_payment(store, receipt.id(), *payment, what); }))
        return;
    // write() also succeeds if the document already had these values, so copied decides whether
    // there is a change to announce.
    if (copied)
        app_.received_document_changed(receipt.id());
    else
        notify_info(title, "Es wurden keine neuen Daten übernommen.", parent_);
}

// Links nothing itself but opens the matching view of finance for this document. An e-invoice that
// is not released yet is stopped here.
void ReceiptCommands::find_payment(const Receipt& receipt)
{
    if (!receipt.is_in_books()) {
        notify_info(HINT,
            "Diese E-Rechnung ist noch nicht für Finanzen freigegeben. Erst danach lässt sie sich mit einer "
            "Bankbuchung verknüpfen.",
            parent_);
        return;
    }
    if (auto* finance = app_.ask_neighbour<FinanceAccess>())
        finance->open({.view = FinanceView::matching,
            .step = FinanceStep::match_document,
            .document_id = receipt.id()});
}

void ReceiptCommands::unlink(const Receipt& receipt, const Json& payment)
{
    if (payment.is_null()) {
        notify_info("Info", "Bitte eine Bankbuchung in der Liste markieren.", parent_);
        return;
    }
    // The right to write is checked first, so that nobody confirms a removal that cannot be
    // carried out.
    if (!may_write("Zuordnung löschen")
        || !notify_confirm("Zuordnung löschen",
            to_qt(fmt::format("Möchten Sie diese Zuordnung entfernen?\n\n{} | {} | {}",
                text_at(payment, "date"), text_at(payment, "amount"), text_at(payment, "purpose"))),
            parent_, {.loses_data = true}))
        return;
    if (write("Zuordnung löschen", "Konnte Zuordnung nicht löschen:", [&](auto& store) {
            // The link is addressed by payment, document and target type rather than by an id of
            // its own, so the row passed in must carry "bank_transaction_id".
            finance::BankLinks(store).delete_bank_tx_link_by_target(
                as_int(get(payment, "bank_transaction_id")), receipt.id(), finance::TARGET_TYPE_INCOMING_DOC);
        })) {
        app_.received_document_changed(receipt.id());
        toast("Zuordnung gelöst.", NoticeKind::success, parent_);
    }
}

// Returns the id of the new document. It is empty if the user cancels, declines a duplicate or
// chooses the import as an e-invoice, and also if writing is not possible or fails. A null payment
// means a receipt without a link.
std::string ReceiptCommands::add_receipt(const Json& payment, QWidget* parent)
{
    parent = parent ? parent : parent_;
    // Not may_write(), which would show its message over parent_ instead of the window that asked.
    if (!app_.ensure_shared_db_write_allowed(QString("Beleg hinzufügen"), parent))
        return {};
    const auto path = QFileDialog::getOpenFileName(parent,
        payment.is_null() ? "Beleg hochladen" : "Beleg hochladen und verknüpfen", {},
        "PDF/Bilder (*.pdf *.png *.jpg *.jpeg *.PDF *.PNG *.JPG *.JPEG)");
    if (path.isEmpty())
        return {};
    const auto choice = ask_how_to_add(path, !payment.is_null(), parent);
    if (choice == Answer::yes)
        import_einvoices(app_, {path}, parent);
    // Yes leaves here too, since the import has just been started above. The question about
    // duplicates is asked only for a mere receipt, because && and || stop at the first test that
    // settles the matter.
    if (choice != Answer::no || !is_wanted(app_, path_from_qt(path), parent))
        return {};
    std::string id;
    if (!write(
            "Beleg hinzufügen", "",
            [&](auto& store) { id = finance::add_receipt(store, path_from_qt(path), payment); }, parent))
        return {};
    app_.received_document_changed(id);
    toast(payment.is_null() ? "Beleg erfolgreich hochgeladen."
                            : "Beleg wurde hochgeladen und mit der Bankbuchung verknüpft.",
        NoticeKind::success, parent);
    return id;
}

}
