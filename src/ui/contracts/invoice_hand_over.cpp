#include "ui/contracts/invoice_hand_over.h"

#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/window_log.h"

#include <QApplication>

namespace orvedo::ui {

namespace {

// Without a number whatever is open is meant.
bool is_open(const OpenDocument& document, const std::string& doc_type, const std::string& number)
{
    return document.is(doc_type, number.empty() ? document.form().current_doc_id : number);
}

bool load(
    AppContext& app, DocumentEditorAccess& editor, const std::string& doc_type, const std::string& number)
{
    if (!number.empty() && !app.confirm_discard_if_needed("Dokument laden"))
        return false;
    const auto repository = app.repositories().sales_repo();
    const auto stored
        = repository && !number.empty() ? repository->load_document(doc_type, number) : std::nullopt;
    if (!stored) {
        app.notify(number.empty() ? QString("Es ist keine Rechnung geöffnet.")
                                  : "Rechnung " + to_qt(number) + " konnte nicht geladen werden.",
            Notice::error);
        return false;
    }
    return editor.open_snapshot(*stored);
}

}

bool hand_over_invoice(AppContext& app, const std::string& doc_type, const std::string& number,
    EInvoiceView form, const NavigationPayload& way_back)
{
    const bool is_zugferd = form == EInvoiceView::zugferd;
    const auto log = [&](const char* step, Json members = Json::object()) {
        members["doc_type"] = doc_type;
        members["doc_id"] = window_log::short_id(number);
        members["window"] = window_log::window_state(QApplication::activeWindow());
        window_log::log_event(
            (is_zugferd ? "WF_ZF_HANDOFF_" : "WF_XR_HANDOFF_") + std::string(step), members);
    };
    log("START");
    if (doc_type != sales::DocumentType::INVOICE) {
        app.notify("XML-Erzeugung nur für Rechnungen.", Notice::warning);
        log("FAIL", {{"error", "doc_type_not_invoice"}});
        return false;
    }
    auto* forms = app.ask_neighbour<EInvoiceAccess>();
    auto* editor = app.document_editor();
    if (!forms || !editor
        || (!is_open(editor->document(), doc_type, number) && !load(app, *editor, doc_type, number))) {
        log("FAIL", {{"error", forms && editor ? "snapshot_missing" : "form_missing"}});
        return false;
    }
    app.navigation().push(from_qt(app.current_tab()), way_back);
    app.select_tab("E-Rechnung");
    forms->open_view(form);
    const QString name = is_zugferd ? "ZUGFeRD" : "XRechnung";
    app.notify("Zur E-Rechnung gewechselt (Rechnungserstellung/" + name + "). Erzeugung bitte dort starten.",
        Notice::info);
    log("END");
    return true;
}

}
