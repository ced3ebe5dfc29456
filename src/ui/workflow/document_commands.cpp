/*
 * Carries out the commands for the document selected in the list. The selection is a JSON row that
 * at() reads. Most commands first check it and tell the user why they cannot go on, then hand the
 * work to a dialog, the editor or the store. Afterwards linking, marking a series and a refused
 * conversion reload the view, while a deletion is announced to the whole application. Where a
 * dialog may outlast the selection, the values needed later are copied first.
 */
#include "ui/workflow/document_commands.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "platform/desktop.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/finance_access.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/stored_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/workflow/link_dialog.h"
#include "ui/workflow/series_actions.h"
#include "ui/workflow/series_dialog.h"

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("workflow");

// Whoever only copies a wrong invoice has the customer pay twice.
const char* way_to_change(const std::string& doc_type)
{
    return doc_type == DocumentType::INVOICE
        ? "Ändern kann diese Rechnung nur eine Korrekturrechnung oder eine Stornorechnung, die sie als "
          "„Vorl. RE-Nr“ nennt. „Als Vorlage“ macht den Entwurf dafür: Wählen Sie dort diese "
          "Rechnungsvariante. Bliebe es eine gewöhnliche Rechnung, müsste der Kunde beide bezahlen."
        : "„Als Vorlage“ macht ein neues Dokument daraus.";
}

// Names the action when remove asks for write access.
const char* deletion_label(const std::string& doc_type)
{
    if (doc_type == DocumentType::OFFER)
        return "Angebot löschen";
    return doc_type == DocumentType::OC ? "Auftragsbestätigung löschen" : "Dokument löschen";
}

// Offers and confirmations may be deleted, but an order rests on those that led to something.
QString told_followers(
    const sales::SalesRepository& repository, const std::string& type, const std::string& id)
{
    // Only links that lead away from the document count, and those set by hand do not. Without any
    // the result is empty, so the caller can append it as it is.
    QStringList names;
    for (const auto& next : repository.list_document_links(type, id))
        if (next.direction == "out" && next.link.link_type != "MANUAL")
            names << to_qt(sales::get_doc_type_label(next.linked_doc_type) + " " + next.linked_doc_number);
    return names.isEmpty() ? QString()
                           : "\n\nDaraus entstanden: " + names.join(", ")
            + ".\nWas zu einem Auftrag gehört, müssen Sie sechs Jahre aufbewahren.";
}

// Else one Enter there would store again what was just deleted. What was typed since the last save stays.
void close_in_editor(AppContext& app, const std::string& type, const std::string& id)
{
    auto* editor = app.document_editor();
    if (editor && editor->document().is(type, id) && !editor->document().has_unsaved_changes())
        editor->close_document();
}

}

std::string DocumentCommands::at(std::string_view key) const
{
    return text_at(selected_, key);
}

bool DocumentCommands::is_invoice() const
{
    return at("doc_type") == DocumentType::INVOICE;
}

bool DocumentCommands::is_series() const
{
    // A sort value above zero marks the row as the template of a series; remove warns about the
    // end of the series on this ground.
    return number_at(selected_, "series_sort") > 0;
}

// Looked up anew on every call, so whoever needs several papers should keep the result. Without a
// selection or a repository the papers are empty.
sales::DocumentPapers DocumentCommands::papers() const
{
    const auto repository = app_.repositories().sales_repo();
    return selected_.is_null() || !repository
        ? sales::DocumentPapers()
        : sales::find_papers(*repository, at("doc_type"), at("id"), at("snapshot_id"));
}

bool DocumentCommands::can_edit() const
{
    // The rules go by status_raw; "status" is the text for the user and serves only in messages.
    return !selected_.is_null() && sales::can_edit(at("doc_type"), at("status_raw"));
}

bool DocumentCommands::can_delete() const
{
    return !selected_.is_null() && sales::can_delete(at("doc_type"), at("status_raw"));
}

// Returns whether there is a selection and has told the user if not, so a caller only needs to
// return.
bool DocumentCommands::ask_for_selection(const QString& title, const QString& text) const
{
    if (selected_.is_null())
        notify_warning(title, text, window_);
    return !selected_.is_null();
}

// The user has already been told when this returns nothing. A missing repository and a missing
// document give the same message.
std::optional<Json> DocumentCommands::load() const
{
    const auto repository = app_.repositories().sales_repo();
    auto document = repository ? repository->load_document(at("doc_type"), at("id")) : std::nullopt;
    if (!document)
        notify_error("Fehler", to_qt("Dokument " + at("id") + " konnte nicht geladen werden"), window_);
    return document;
}

void DocumentCommands::start_offer()
{
    attempt(window_, {"Fehler", "Angebot erstellen fehlgeschlagen: "},
        [this] { integration_.open_new_document(DocumentType::OFFER); });
}

void DocumentCommands::convert_offer()
{
    convert(DocumentType::OFFER, DocumentType::OC, "Bitte wählen Sie ein Angebot aus der Liste aus.");
}

void DocumentCommands::convert_confirmation()
{
    convert(DocumentType::OC, DocumentType::INVOICE,
        "Bitte wählen Sie eine Auftragsbestätigung aus der Liste aus.");
}

void DocumentCommands::convert(const char* source_type, const char* target_type, const QString& advice)
{
    // The row has to be of the source type: with an invoice selected, convert_offer shows its
    // advice and creates nothing.
    if (at("doc_type") != source_type) {
        notify_warning("Auswahl erforderlich", advice, window_);
        return;
    }
    // A refused source may have another status than the list says.
    if (!integration_.create_from_template_with_status_validation(source_type, to_qt(at("id")), target_type))
        view_.reload();
}

void DocumentCommands::edit()
{
    if (!ask_for_selection("Hinweis", "Kein Dokument ausgewählt."))
        return;
    // The reason names the status and the way that is left for this type of document, which for an
    // invoice differs from the rest.
    if (!can_edit()) {
        notify_warning("Bearbeitung nicht möglich",
            to_qt("Das Dokument hat den Status „" + sales::get_status_label(at("status_raw"))
                + "“. Bearbeiten lassen sich nur Entwürfe.\n\n" + way_to_change(at("doc_type"))),
            window_);
        return;
    }
    app_.open_document(to_qt(at("doc_type")), to_qt(at("id")));
}

void DocumentCommands::use_as_template()
{
    if (ask_for_selection("Hinweis", "Kein Dokument ausgewählt."))
        open_as_template(app_, at("doc_type"), at("id"), window_);
}

void DocumentCommands::link()
{
    if (!ask_for_selection("Auswahl erforderlich", "Bitte zuerst ein Dokument auswählen."))
        return;
    // A copy, so that the filter and the dialog work with the same document even if the selection
    // changes meanwhile.
    const auto source = selected_;
    auto targets = view_.listed();
    // A document cannot be its own target. Type and id are compared together, so a document of
    // another type with the same id stays in the list.
    std::erase_if(targets, [&](const Json& row) {
        return text_at(row, "doc_type") == text_at(source, "doc_type")
            && text_at(row, "id") == text_at(source, "id");
    });
    // The list is the source of the targets: what the view does not list cannot be linked here.
    // The dialog is not opened for an empty choice.
    if (targets.empty())
        notify_info("Keine Ziele", "Keine verknüpfbaren Dokumente in der aktuellen Liste.", window_);
    else if (LinkDialog(app_, source, std::move(targets), window_).exec() == QDialog::Accepted)
        view_.reload();
}

void DocumentCommands::open_paper(sales::Paper paper)
{
    open_stored_file(papers()[paper], window_);
}

void DocumentCommands::show_folder()
{
    const auto files = papers();
    // Without any paper there is no folder to show, and nothing happens.
    if (!files.first().empty())
        platform::show_in_folder(files.first());
}

void DocumentCommands::hand_over(EInvoiceView form)
{
    // Here the form decides only how a failure is worded; both forms take the same way below.
    const auto failure = form == EInvoiceView::zugferd
        ? FailureText{"Fernsteuerung fehlgeschlagen", "E-Rechnung-Handler konnte nicht gestartet werden:\n"}
        : FailureText{"Fehler", "XRechnung-Erstellung fehlgeschlagen: "};
    attempt(
        window_, failure, [&] { hand_over_invoice(app_, at("doc_type"), at("id"), form, view_.state()); });
}

void DocumentCommands::show_in_finance()
{
    auto* finance = app_.ask_neighbour<FinanceAccess>();
    if (!finance)
        return;
    // Comes before finance is opened, so that the way back leads to the view as it stands now.
    // Without a finance neighbour nothing is pushed.
    app_.push_way_back(view_.state());
    FinanceTarget target;
    // Only an invoice is taken to the matching view with its id and number; for other documents
    // the target keeps its defaults.
    if (is_invoice()) {
        target.view = FinanceView::matching;
        target.invoice_id = at("id");
        target.invoice_number = at("number");
    }
    finance->open(target);
}

void DocumentCommands::mark_as_series()
{
    if (!ask_for_selection("Hinweis", "Bitte zuerst ein Dokument auswählen."))
        return;
    // Series need repo(), not the sales repository that the other commands use, and it can be
    // missing on its own.
    if (!app_.repositories().repo())
        notify_error("Fehler", "Serienfunktion ist für dieses Datenbackend nicht verfügbar.", window_);
    else if (SeriesDialog(app_, selected_, window_).exec() == QDialog::Accepted)
        view_.reload();
}

void DocumentCommands::draft_next()
{
    attempt(window_, {"Fehler", "Serienentwurf konnte nicht erstellt werden:\n"}, [this] {
        const auto store = app_.repositories().repo();
        // The series is found through the selected document as its source. Without a store the
        // search is skipped, and the user gets the same hint as for a document that is no
        // template.
        const auto series = store
            ? sales::Series(*store).get_series_template_by_source(at("doc_type"), at("id"))
            : std::nullopt;
        if (series)
            draft_series(app_, as_int(get(*series, "id")), sales::DueCheck::waived, window_);
        else
            notify_warning("Hinweis", "Dieses Dokument ist nicht als Serienvorlage markiert.", window_);
    });
}

void DocumentCommands::create_pdf()
{
    if (!ask_for_selection("Keine Auswahl", "Bitte wählen Sie ein Dokument aus."))
        return;
    // The first check needs only the row and spares loading a document whose status rules the
    // export out. The content is checked further down.
    if (!sales::DocumentLifecycleManager::can_export_as_pdf(at("doc_type"), at("status_raw"))) {
        notify_warning("PDF-Export nicht möglich",
            to_qt("Dokument mit Status '" + sales::get_status_label(at("status_raw"))
                + "' kann nicht als PDF exportiert werden."),
            window_);
        return;
    }
    attempt(window_, {"Fehler", "PDF-Erstellung fehlgeschlagen: "}, [this] {
        // Read from the store, because the row in the list does not carry what the validation
        // needs to judge. load() has reported a failure itself.
        const auto document = load();
        if (!document)
            return;
        if (const auto check = sales::DocumentLifecycleManager::validate_pdf_export(*document);
            !check.allowed) {
            notify_error(
                "Validierung fehlgeschlagen", to_qt("PDF-Export nicht möglich:\n" + check.reason), window_);
            return;
        }
        // The editor makes the PDF from the document it has open, so opening comes first. If that
        // is refused, no PDF is made, as the editor could still hold another document.
        if (app_.open_document(to_qt(at("doc_type")), to_qt(at("id"))))
            app_.document_editor()->generate_pdf();
    });
}

void DocumentCommands::remove()
{
    if (!ask_for_selection("Keine Auswahl", "Bitte wählen Sie ein Dokument aus."))
        return;
    const auto status = to_qt(at("status"));
    // Checked before any question, so that a document to be kept never gets as far as the
    // confirmation.
    if (!can_delete()) {
        notify_warning("Löschen nicht möglich",
            "Das Dokument hat den Status „" + status
                + "“ und muss aufbewahrt werden. Löschen lassen sich nur Entwürfe.",
            window_);
        return;
    }
    // Another document may be selected before the questions are answered.
    const auto type = at("doc_type");
    const auto id = at("id");
    const auto name = to_qt("'" + sales::get_doc_type_label(type) + " " + at("number") + "'");
    // Collects what the deletion brings with it, so that one question can name it all: the end of
    // a series, a date that falls due again and the documents that came from this one.
    QString effects = is_series() ? "\n\nDie Serie, die das Dokument als Vorlage hat, endet damit." : "";
    if (const auto stored = app_.repositories().sales_repo()) {
        // There is a day only if the deleted document had settled a date of a series.
        if (const auto day = sales::due_again_without(*stored, type, id))
            effects += to_qt("\n\nDer Serientermin " + to_german(*day) + " wird damit wieder fällig.");
        effects += told_followers(*stored, type, id);
    }
    // Write access is asked for only after the user has confirmed; a "no" to either leaves
    // everything as it was.
    if (!notify_confirm("Löschen bestätigen",
            "Dokument " + name + " wirklich löschen?\n\nStatus: " + status + effects, window_,
            {.ok_text = "Löschen", .cancel_text = "Abbrechen", .loses_data = true})
        || !app_.ensure_shared_db_write_allowed(QString(deletion_label(type)), window_))
        return;
    // Fetched again rather than kept from above, since the questions may have stood open for long.
    const auto repository = app_.repositories().sales_repo();
    if (!repository) {
        notify_error("Fehler", "Repository nicht verfügbar.", window_);
        return;
    }
    try {
        // A plain false and an exception both end here with a message; the editor stays open and
        // no change is announced.
        if (!sales::delete_draft(*repository, type, id)) {
            notify_error("Fehler", "Löschen fehlgeschlagen.", window_);
            return;
        }
    } catch (const std::exception& error) {
        LOG.error("Löschen fehlgeschlagen: {}", error.what());
        notify_error("Fehler", QString("Löschen fehlgeschlagen: ") + reason_of(error), window_);
        return;
    }
    // Only after the deletion has worked, else a failure would have closed a document that still
    // exists.
    close_in_editor(app_, type, id);
    notify_info("Gelöscht", name + " erfolgreich gelöscht!", window_);
    // Comes last, when the editor has let go of the document. The steps since the questions use
    // the copied type, id and name, as the selection may have moved on.
    app_.documents_changed();
}

}
