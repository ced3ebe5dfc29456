/*
 * Creates, edits, completes, imports and exports contacts for the contacts tab. Customers and
 * vendors share one path: edit_until_saved opens the dialog and save() checks for duplicates,
 * settles whether the input means the opened contact or another, and writes it; a refusal leads
 * back to the dialog with the input kept. The small overloads for each record type supply what
 * differs. After a customer was saved, the party list and a matching open draft are told. A new
 * vendor can also be entered in the received document that it came from.
 */
#include "ui/contacts/contact_editing.h"

#include "finance/incoming/receipt_changes.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/same_contact.h"
#include "sales/parties/party_records.h"
#include "sales/parties/present_parties.h"
#include "ui/contacts/contact_dialog.h"
#include "ui/contacts/contact_saving.h"
#include "ui/contacts/import_dialog.h"
#include "ui/contacts/vendor_enrichment.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/party_access.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

#include <QFileDialog>
#include <sqlite3.h>

namespace orvedo::ui {

namespace {

using parties::ContactType;
using parties::Customer;
using parties::ListStructure;
using parties::Vendor;

const Logger LOG("contacts_tab");
const QString TITLE = QStringLiteral("Kontakte");

// Each row serves both directions: import() reads the type, structure and file type, export_list()
// only the last value. These have to agree within a row, as nothing checks them against each
// other.
constexpr ContactVariant VARIANTS[] = {
    {"Kunden – reduziert CSV", ContactType::customer, ListStructure::reduced, "csv",
        ContactExport::customers_reduced_csv},
    {"Kunden – vollständig CSV", ContactType::customer, ListStructure::full, "csv",
        ContactExport::customers_full_csv},
    {"Kunden – vollständig XLSX", ContactType::customer, ListStructure::full, "xlsx",
        ContactExport::customers_full_xlsx},
    {"Lieferanten – reduziert CSV", ContactType::vendor, ListStructure::reduced, "csv",
        ContactExport::vendors_reduced_csv},
    {"Lieferanten – vollständig CSV", ContactType::vendor, ListStructure::full, "csv",
        ContactExport::vendors_full_csv},
    {"Lieferanten – vollständig XLSX", ContactType::vendor, ListStructure::full, "xlsx",
        ContactExport::vendors_full_xlsx},
};

// Chosen by overload on the record type, so that save() can stay one template.
struct SavingTexts {
    const char* action; // as the write guard names it
    const char* failure;
};
constexpr SavingTexts texts_for(const Customer&)
{
    return {"Kunde speichern", "Kunde konnte nicht gespeichert werden:\n"};
}
constexpr SavingTexts texts_for(const Vendor&)
{
    return {"Lieferant speichern", "Lieferant konnte nicht gespeichert werden:\n"};
}

// The two overloads give edit_until_saved one name for both dialogs.
std::optional<Customer> ask(QWidget* parent, const Customer& customer, bool is_typed)
{
    return edit_customer(parent, customer, is_typed);
}
std::optional<Vendor> ask(QWidget* parent, const Vendor& vendor, bool is_typed)
{
    return edit_vendor(parent, vendor, is_typed);
}

// Unlike the vendor's key, this one carries the id as well.
ContactKey contact_key(const Customer& customer)
{
    return {ContactType::customer, customer.customer_number, customer.name, customer.id};
}
ContactKey contact_key(const Vendor& vendor)
{
    return {ContactType::vendor, vendor.vendor_number, vendor.name};
}

// Whether the contact who was opened has served as the pattern for another.
template <class Record>
Answer ask_who_it_is(const Record& opened, const Record& typed, const std::string& hint, QWidget* parent)
{
    // Name and number as the user knows them: „Nord“ (1007), or only „Nord“ when the number is
    // blank.
    const auto label = [](const Record& record) {
        const auto key = contact_key(record);
        return "„" + trimmed(key.name) + "“" + (trimmed(key.number).empty() ? "" : " (" + key.number + ")");
    };
    // Yes means another contact, no means the same one with new details; save() relies on this
    // assignment. Cancelling is a third answer and decides neither.
    return notify_question(TITLE,
        to_qt(hint + "Geöffnet war " + label(opened) + ". Ist " + label(typed)
            + " ein weiterer Kontakt oder derselbe mit neuen Angaben?"),
        parent, {.yes = "Weiterer Kontakt", .no = "Derselbe"});
}

// Tells a database that cannot be written from other failures. An exception that does not come
// from SQLiteCpp counts as another failure.
bool is_read_only(const std::exception& error)
{
    const auto* sqlite = dynamic_cast<const SQLite::Exception*>(&error);
    return sqlite && sqlite->getErrorCode() == SQLITE_READONLY;
}

}

std::span<const ContactVariant> contact_variants()
{
    return VARIANTS;
}

// Null means that the user has already been told, so callers simply return.
std::shared_ptr<database::SQLiteStore> ContactEditing::store()
{
    auto store = app_.repositories().repo();
    if (!store)
        notify_error(TITLE, "Repository nicht verfügbar.", parent_);
    return store;
}

std::optional<ContactKey> ContactEditing::create_customer()
{
    return edit_until_saved<Customer>(nullptr, {});
}

// Reads the contact again before the dialog opens and uses that state twice: as the start of the
// input and as `before`, against which save() compares.
std::optional<ContactKey> ContactEditing::edit(const Contact& contact)
{
    const auto repo = store();
    if (!repo)
        return std::nullopt;
    // As it is stored now: a colleague may have changed it since the list was read.
    if (const auto* listed = contact.customer()) {
        // Falls back to the row of the list when no active customer is found under its key, so the
        // dialog opens in either case.
        const auto before = parties::Customers(*repo).find_active_customer(key_of(*listed)).value_or(*listed);
        return edit_until_saved(&before, before);
    }
    // A contact that is not a customer must be a vendor; the pointer is not checked.
    const auto& listed = *contact.vendor();
    const auto before = parties::Vendors(*repo).get_vendor_by_number(listed.vendor_number).value_or(listed);
    return edit_until_saved(&before, before);
}

std::optional<ContactKey> ContactEditing::create_vendor(Vendor prefill, const std::string& incoming_id)
{
    const auto saved = edit_until_saved<Vendor>(nullptr, std::move(prefill));
    // The vendor is stored by now and its key is returned whatever happens here. An empty id means
    // that no document is waiting for it.
    if (saved && !incoming_id.empty())
        enter_in_document(incoming_id, *saved);
    return saved;
}

// Adds details from the prefill to a stored vendor. Once that vendor is found a key is always
// returned, even if there is nothing to add, the user declines or he cancels the dialog; nullopt
// means that there was no vendor to work on.
std::optional<ContactKey> ContactEditing::complete_vendor(const std::string& number, const Vendor& prefill)
{
    const auto repo = store();
    if (!repo)
        return std::nullopt;
    if (trimmed(number).empty()) {
        notify_warning(TITLE, "Keine Lieferantennummer für die Ergänzung angegeben.", parent_);
        return std::nullopt;
    }
    const auto stored = parties::Vendors(*repo).get_vendor_by_number(number);
    if (!stored) {
        notify_warning(TITLE, to_qt("Lieferant " + number + " wurde nicht gefunden."), parent_);
        return std::nullopt;
    }
    const auto enrichment = build_vendor_enrichment(*stored, prefill);
    if (enrichment.empty()) {
        notify_info("DKB Vorschlag", "Keine ergänzbaren Felder gefunden.", parent_);
        return contact_key(*stored);
    }
    if (!notify_confirm("DKB Lieferanten-Ergänzung", to_qt(enrichment.question()), parent_))
        return contact_key(*stored);
    // The stored record is `before` and the enriched one the input, so the user sees the additions
    // and can change them before anything is saved.
    return edit_until_saved(&*stored, enrichment.enriched).value_or(contact_key(*stored));
}

// What was typed stays until it is stored or given up.
template <class Record>
std::optional<ContactKey> ContactEditing::edit_until_saved(const Record* before, Record input)
{
    // The loop ends when the dialog is cancelled, as ask() then yields nullopt. From the second
    // round on is_refused is true, and the dialog asks before it discards input that has not been
    // typed anew.
    for (bool is_refused = false; const auto typed = ask(parent_, input, is_refused); is_refused = true) {
        // The next round starts from this, not from the record that was opened.
        input = *typed;
        const auto outcome = save(before, input);
        if (outcome == Outcome::saved)
            return contact_key(input);
        if (outcome == Outcome::given_up)
            break;
    }
    return std::nullopt;
}

// Tells three results apart: saved, refused, which brings the dialog back with the input, and
// given_up, which ends the editing. A null `before` means a new contact.
template <class Record>
ContactEditing::Outcome ContactEditing::save(const Record* before, const Record& input)
{
    auto repo = store();
    if (!repo)
        return Outcome::refused;
    // Has three values. True means the opened contact; false means another one, which is saved as
    // new without a question if there are no duplicates; an empty value means that the code cannot
    // tell, so the user is asked.
    const auto is_same = is_same_contact(before, input);
    // From here on `meant` is the contact to be changed, or null to create one. It is handed to
    // the duplicate check, to save_contact and to tell_others.
    const auto* meant = is_same == true ? before : nullptr;
    const auto reasons = duplicate_reasons(*repo, meant, input);
    const auto hint
        = reasons.empty() ? std::string() : "Mögliche Dublette erkannt:\n- " + join(reasons, "\n- ") + "\n\n";
    // Who has typed over a contact is asked who it is, where only he knows or there is a question anyway.
    if (before && !meant && !(is_same && reasons.empty())) {
        const auto answer = ask_who_it_is(*before, input, hint, parent_);
        // Back to the dialog: without an answer it is open whether to change a contact or create
        // one.
        if (answer == Answer::cancel)
            return Outcome::refused;
        meant = answer == Answer::no ? before : nullptr;
    } else if (!reasons.empty() && !notify_confirm(TITLE, to_qt(hint + "Trotzdem speichern?"), parent_)) {
        // Declining to save a possible duplicate ends the editing, unlike cancelling the question
        // above.
        return Outcome::given_up;
    }
    const auto texts = texts_for(input);
    // Permission to write is sought only after the questions have been answered, and this store
    // replaces the one used for the duplicate check.
    repo = store_for_writing(app_, texts.action, parent_);
    if (!repo)
        return Outcome::refused;
    try {
        // An empty text means success; any other is the reason to show to the user. Exceptions are
        // kept for technical failures.
        if (const auto refusal = save_contact(*repo, meant, input); !refusal.empty()) {
            notify_warning(TITLE, to_qt(refusal), parent_);
            return Outcome::refused;
        }
    } catch (const std::exception& error) {
        LOG.error("KontakteTab: Speichern fehlgeschlagen: {}", error.what());
        // The guard knows why nothing can be written, unless it is not its doing.
        if (!is_read_only(error) || app_.ensure_shared_db_write_allowed(QString(texts.action), parent_))
            notify_error(TITLE, QString(texts.failure) + reason_of(error), parent_);
        // The input survives a failed write too, and the user can try again from the dialog.
        return Outcome::refused;
    }
    // Vendors are left out at compile time, as tell_others takes customers only.
    if constexpr (std::is_same_v<Record, Customer>)
        tell_others(meant, input);
    return Outcome::saved;
}

// A draft of this very customer follows in what was changed here, unless it says something of its own.
void ContactEditing::tell_others(const Customer* before, const Customer& saved)
{
    auto* parties = app_.neighbour<PartyAccess>();
    auto* editor = app_.document_editor();
    const bool is_open = editor && editor->document().has_active_document();
    // With a document open, the list gets an empty key instead of that of the saved customer.
    if (parties)
        parties->on_customers_stored(is_open ? parties::PartyKey() : parties::key_of(saved));
    if (!is_open || !editor->document().can_edit())
        return;
    // A copy: the document sees no change until set_parties is called at the end.
    auto draft = editor->document().parties();
    const auto key = customer_key(draft);
    // The draft still names the customer as he was before the change, so his former key has to
    // match; a renumbered customer would not be found by the new one. A newly created customer has
    // only the saved key.
    const auto& known = before ? *before : saved;
    if (!means_the_same(key, parties::key_of(known)))
        return;
    // The former state shows which texts of the draft came from the customer. For a new one, an
    // empty record takes its place.
    const auto former = before ? sales::form_from_customer(*before) : Customer();
    const auto buyer = sales::follow_change(draft.buyer, former, sales::form_from_customer(saved));
    // Without a difference the document is not touched at all.
    if (buyer == draft.buyer)
        return;
    // Needs the old buyer as well as the new one, so it must run before draft.buyer is
    // overwritten.
    draft.filled_buyer.follow(draft.buyer, buyer);
    draft.buyer = buyer;
    editor->document().set_parties(draft);
}

// Runs after the vendor has been stored, as a separate write with its own permission. A failure is
// logged and shown, but does not undo the vendor.
void ContactEditing::enter_in_document(const std::string& incoming_id, const ContactKey& vendor)
{
    const auto repo = store_for_writing(app_, "Lieferantenzuordnung speichern", parent_);
    if (!repo)
        return;
    try {
        // The rest of the program is told only when the call reports that it entered something.
        if (finance::enter_new_vendor(*repo, incoming_id, vendor.number, vendor.name))
            app_.received_document_changed(incoming_id);
    } catch (const std::exception& error) {
        LOG.warning("KontakteTab: Lieferant nicht im Beleg eingetragen: {}", error.what());
        notify_warning(TITLE,
            QString("Der Lieferant ist gespeichert, konnte aber nicht im Beleg eingetragen werden:\n")
                + reason_of(error),
            parent_);
    }
}

std::optional<parties::ContactImportResult> ContactEditing::import(const ContactVariant& variant)
{
    // Checked before the file dialog, so that nobody picks a file for an import that may not
    // write.
    if (!app_.ensure_shared_db_write_allowed(QString("Kontakte importieren"), parent_))
        return std::nullopt;
    const bool csv = variant.file_type == std::string_view("csv");
    const auto path = QFileDialog::getOpenFileName(parent_,
        csv ? "Kontakte-Import (CSV-Datei wählen)" : "Kontakte-Import (XLSX-Datei wählen)", {},
        csv ? "CSV-Datei (*.csv)" : "Excel-Datei (*.xlsx)");
    // After a cancelled file dialog store() is not called, so its error message does not appear
    // and the import ends quietly.
    const auto repo = path.isEmpty() ? nullptr : store();
    if (!repo)
        return std::nullopt;
    // The variant states what the file has to contain, so the user's choice in the menu is handed
    // over as an expectation.
    const auto result = import_contacts(parent_, parties::ContactsImportService(repo),
        {.file_path = from_qt(path),
            .expected_contact_type = variant.type,
            .expected_structure = variant.structure},
        variant.label);
    // The customers are announced as changed only when the import gave a result, and without
    // naming one of them.
    if (auto* parties = app_.neighbour<PartyAccess>(); result && parties)
        parties->on_customers_stored();
    return result;
}

void ContactEditing::export_list(const ContactVariant& variant)
{
    // The export itself is left to the neighbour, which is shown first. Without one nothing
    // happens here.
    if (auto* exports = app_.ask_neighbour<ExportAccess>()) {
        app_.show_neighbour<ExportAccess>();
        exports->export_contacts(variant.export_as);
    }
}

}
