/*
 * Brings an invoice into the e-invoice form by way of the document editor. hand_over_invoice
 * checks the type, looks for form and editor, and has the invoice loaded if it is not the open
 * one. Only then does it record the way back and switch tabs, so every refusal comes before the
 * switch. One HandOverLog goes along and writes the stages.
 */
#include "ui/contracts/invoice_hand_over.h"

#include "foundation/json_access.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/window_log.h"

#include <QApplication>

namespace orvedo::ui {

namespace {

// Tells support how an invoice gets into the form; written only while the window log is on.
class HandOverLog {
public:
    HandOverLog(const std::string& doc_type, const std::string& number, bool is_zugferd)
        : is_zugferd_(is_zugferd), references_{
                                       {"doc_type", doc_type}, {"doc_id", window_log::short_id(number)}}
    {
    }

    void step(const std::string& name, const Json& members = Json::object()) const
    {
        write((is_zugferd_ ? "WF_ZF_HANDOFF_" : "WF_XR_HANDOFF_") + name, members);
    }
    void tab_switch(const char* event) const
    {
        write(event,
            {{"source", "workflow"}, {"target", is_zugferd_ ? "erechnung_zugferd" : "erechnung_xrechnung"}});
    }
    // Not const like the others: the snapshot id joins references_, so it is in this line and in
    // each later one of the same hand-over.
    void snapshot_loaded(const Json& snapshot)
    {
        references_["snapshot_id"] = window_log::short_id(text_at(snapshot, "meta.snapshot_id"));
        step("SNAPSHOT_LOADED", {{"line_ac", window_log::summarize_line_ac(snapshot)}});
    }
    void load(const char* event, const OpenDocument& document) const
    {
        // "START" logs the context as BEFORE, any other event as AFTER. The pair shows what
        // loading did to the open document.
        const bool starts = std::string_view(event) == "START";
        Json context{{"source", is_zugferd_ ? "workflow_zf_handoff" : "workflow_xr_handoff"}};
        context.update(transfer_context(document));
        write(starts ? "XR_TRANSFER_CONTEXT_BEFORE" : "XR_TRANSFER_CONTEXT_AFTER", context);
        write((is_zugferd_ ? "WF_ZF_HANDOFF_LOAD_SNAPSHOT_" : "XR_LOAD_SNAPSHOT_") + std::string(event));
    }

private:
    void write(const std::string& event, const Json& members = Json::object()) const
    {
        // Asked before the line is put together, so a log that is off costs no copy of references_
        // and no look at the active window.
        if (!window_log::is_enabled())
            return;
        // Later entries win: a member replaces a reference of the same name, and "window" replaces
        // both.
        auto line = references_;
        line.update(members);
        line["window"] = window_log::window_state(QApplication::activeWindow());
        window_log::log_event(event, line);
    }

    bool is_zugferd_;
    Json references_;
};

// Without a number whatever is open is meant.
bool is_open(const OpenDocument& document, const std::string& doc_type, const std::string& number)
{
    // An empty number is replaced by the document's own id, which leaves the type to decide.
    return document.is(doc_type, number.empty() ? document.form().current_doc_id : number);
}

bool load(AppContext& app, DocumentEditorAccess& editor, const std::string& doc_type,
    const std::string& number, HandOverLog& log)
{
    // Without a number nothing will be loaded, so there is nothing to discard and no question to
    // ask.
    if (!number.empty() && !app.confirm_discard_if_needed("Dokument laden"))
        return false;
    const auto repository = app.repositories().sales_repo();
    // Stays empty without a repository, without a number or when the document is not found; the
    // message below tells only the missing number apart.
    const auto stored
        = repository && !number.empty() ? repository->load_document(doc_type, number) : std::nullopt;
    if (!stored) {
        app.notify(number.empty() ? QString("Es ist keine Rechnung geöffnet.")
                                  : "Rechnung " + to_qt(number) + " konnte nicht geladen werden.",
            Notice::error);
        return false;
    }
    log.snapshot_loaded(*stored);
    log.load("START", editor.document());
    const bool is_loaded = editor.open_snapshot(*stored);
    // Written even if the editor refused the snapshot; its answer goes to the caller.
    log.load("END", editor.document());
    return is_loaded;
}

}

bool hand_over_invoice(AppContext& app, const std::string& doc_type, const std::string& number,
    EInvoiceView form, const NavigationPayload& way_back)
{
    // Any other form is logged and named to the user as XRechnung, though open_view gets it as it
    // was passed.
    const bool is_zugferd = form == EInvoiceView::zugferd;
    HandOverLog log(doc_type, number, is_zugferd);
    log.step("START");
    if (doc_type != sales::DocumentType::INVOICE) {
        app.notify("XML-Erzeugung nur für Rechnungen.", Notice::warning);
        log.step("FAIL", {{"error", "doc_type_not_invoice"}});
        return false;
    }
    auto* forms = app.ask_neighbour<EInvoiceAccess>();
    auto* editor = app.document_editor();
    // The order matters: is_open and load use the editor, so both pointers are tested first, and
    // load runs only when the invoice is not open yet.
    if (!forms || !editor
        || (!is_open(editor->document(), doc_type, number) && !load(app, *editor, doc_type, number, log))) {
        // "snapshot_missing" stands for every failure of load, also for a user who chose to keep
        // his unsaved work.
        log.step("FAIL", {{"error", forms && editor ? "snapshot_missing" : "form_missing"}});
        return false;
    }
    // Has to run before show_neighbour, because it takes the tab on display as the place to return
    // to.
    app.push_way_back(way_back);
    log.tab_switch("TAB_SWITCH_START");
    app.show_neighbour<EInvoiceAccess>();
    forms->open_view(form);
    log.tab_switch("TAB_SWITCH_END");
    const QString name = is_zugferd ? "ZUGFeRD" : "XRechnung";
    app.notify("Zur E-Rechnung gewechselt (Rechnungserstellung/" + name + "). Erzeugung bitte dort starten.",
        Notice::info);
    log.step("END");
    return true;
}

Json transfer_context(const OpenDocument& document)
{
    const auto stored = window_log::short_id(document.form().last_saved_snapshot_id);
    // No open document counts as not read-only. For one that cannot be edited both ids are the
    // same; otherwise transfer_saved_snapshot_id stays empty and only last_saved_snapshot_id tells
    // the stored version.
    const bool is_readonly = document.has_active_document() && !document.can_edit();
    return {{"transfer_saved_snapshot_id", is_readonly ? stored : ""}, {"last_saved_snapshot_id", stored},
        {"transfer_readonly", is_readonly}};
}

}
