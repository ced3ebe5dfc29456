#include "ui/workflow/document_commands.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/store/artifact_store.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

using sales::DocumentType;

const Logger LOG("workflow");

const char* deletion_label(const std::string& doc_type)
{
    if (doc_type == DocumentType::OFFER)
        return "Angebot löschen";
    return doc_type == DocumentType::OC ? "Auftragsbestätigung löschen" : "Dokument löschen";
}

bool remove_document(sales::SalesRepository& repository, const std::string& type, const std::string& id)
{
    if (type == DocumentType::OFFER)
        return repository.delete_offer(id);
    return type == DocumentType::OC ? repository.delete_oc(id) : repository.delete_document(type, id);
}

}

std::string DocumentCommands::at(std::string_view key) const
{
    return text_at(selected_, key);
}

bool DocumentCommands::can_edit() const
{
    return !selected_.is_null() && sales::can_edit(at("doc_type"), at("status_raw"));
}

bool DocumentCommands::can_delete() const
{
    return !selected_.is_null() && sales::can_delete(at("doc_type"), at("status_raw"));
}

bool DocumentCommands::has_pdf() const
{
    return number_at(selected_, "pdf_sort") > 0;
}

bool DocumentCommands::ask_for_selection(const QString& title, const QString& text) const
{
    if (selected_.is_null())
        notify_warning(title, text, window_);
    return !selected_.is_null();
}

std::optional<Json> DocumentCommands::load() const
{
    const auto repository = app_.repositories().sales_repo();
    auto document = repository ? repository->load_document(at("doc_type"), at("id")) : std::nullopt;
    if (!document)
        notify_error("Fehler", to_qt("Snapshot nicht gefunden: " + at("doc_type") + " " + at("id")), window_);
    return document;
}

void DocumentCommands::start_offer()
{
    integration_.open_new_document(DocumentType::OFFER);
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
    if (at("doc_type") != source_type) {
        notify_warning("Auswahl erforderlich", advice, window_);
        return;
    }
    integration_.create_from_template_with_status_validation(source_type, to_qt(at("id")), target_type);
}

void DocumentCommands::edit()
{
    if (!ask_for_selection("Hinweis", "Kein Dokument ausgewählt."))
        return;
    if (!can_edit()) {
        notify_warning("Bearbeitung nicht möglich",
            to_qt("Das Dokument hat den Status „" + sales::get_status_label(at("status_raw"))
                + "“. Bearbeiten lassen sich nur Entwürfe.\n\n„Als Vorlage“ macht ein neues Dokument "
                  "daraus."),
            window_);
        return;
    }
    app_.open_document(to_qt(at("doc_type")), to_qt(at("id")));
}

void DocumentCommands::use_as_template()
{
    if (!ask_for_selection("Hinweis", "Kein Dokument ausgewählt."))
        return;
    const auto document = load();
    auto* editor = app_.document_editor();
    if (!document || !editor || !app_.confirm_discard_if_needed("Als Vorlage laden"))
        return;
    if (!editor->open_draft(sales::SalesRepository::build_template_from_snapshot(*document))) {
        notify_error("Fehler", "Laden als Vorlage fehlgeschlagen.", window_);
        return;
    }
    app_.select_tab("Dokumenteditor");
    app_.notify("Dokument als Vorlage geladen", Notice::ok);
}

void DocumentCommands::show_pdf()
{
    if (!has_pdf()) {
        create_pdf();
        return;
    }
    const auto document = load();
    if (document && !sales::open_artifact(text_at(*document, "meta.snapshot_id"), sales::KIND_PDF)
        && notify_confirm("PDF nicht gefunden",
            "Die Datei ist nicht mehr da. Soll das PDF neu erstellt werden?", window_,
            {.ok_text = "PDF erstellen", .cancel_text = "Abbrechen"}))
        create_pdf();
}

void DocumentCommands::create_pdf()
{
    if (!ask_for_selection("Keine Auswahl", "Bitte wählen Sie ein Dokument aus."))
        return;
    if (!sales::DocumentLifecycleManager::can_export_as_pdf(at("doc_type"), at("status_raw"))) {
        notify_warning("PDF nicht möglich",
            to_qt("Für ein Dokument mit dem Status „" + sales::get_status_label(at("status_raw"))
                + "“ gibt es kein PDF."),
            window_);
        return;
    }
    const auto document = load();
    if (!document)
        return;
    if (const auto check = sales::DocumentLifecycleManager::validate_pdf_export(*document); !check.allowed) {
        notify_error("Validierung fehlgeschlagen", to_qt("PDF nicht möglich:\n" + check.reason), window_);
        return;
    }
    if (app_.open_document(to_qt(at("doc_type")), to_qt(at("id"))))
        app_.document_editor()->generate_pdf();
}

void DocumentCommands::remove()
{
    if (!ask_for_selection("Keine Auswahl", "Bitte wählen Sie ein Dokument aus."))
        return;
    const auto type = at("doc_type");
    const auto status = to_qt(at("status"));
    if (!can_delete()) {
        notify_warning("Löschen nicht möglich",
            "Das Dokument hat den Status „" + status
                + "“ und muss aufbewahrt werden. Löschen lassen sich nur Entwürfe.",
            window_);
        return;
    }
    const auto name = to_qt(sales::get_doc_type_label(type) + " " + at("number"));
    if (!notify_confirm("Löschen", name + " endgültig löschen?", window_,
            {.ok_text = "Löschen", .cancel_text = "Abbrechen", .loses_data = true}))
        return;
    const auto repository = app_.repositories().sales_repo();
    if (!repository) {
        notify_error("Fehler", "Repository nicht verfügbar.", window_);
        return;
    }
    if (!app_.ensure_shared_db_write_allowed(QString(deletion_label(type)), window_))
        return;
    try {
        if (!remove_document(*repository, type, at("id"))) {
            notify_error("Fehler", "Löschen fehlgeschlagen.", window_);
            return;
        }
    } catch (const std::exception& error) {
        LOG.error("Löschen fehlgeschlagen: {}", error.what());
        notify_error("Fehler", QString("Löschen fehlgeschlagen: ") + error.what(), window_);
        return;
    }
    notify_info("Gelöscht", name + " ist gelöscht.", window_);
    app_.documents_changed();
}

}
