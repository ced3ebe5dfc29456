#include "ui/contracts/invoice_hand_over.h"

#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

bool is_open(const DocumentEditorAccess& editor, const std::string& doc_type, const std::string& number)
{
    return editor.has_active_document() && from_qt(editor.current_doc_type()) == doc_type
        && (number.empty() || from_qt(editor.current_doc_id()) == number);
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
    if (doc_type != sales::DocumentType::INVOICE) {
        app.notify("XML-Erzeugung nur für Rechnungen.", Notice::warning);
        return false;
    }
    auto* forms = app.ask_neighbour<EInvoiceAccess>();
    auto* editor = app.document_editor();
    if (!forms || !editor || (!is_open(*editor, doc_type, number) && !load(app, *editor, doc_type, number)))
        return false;
    app.navigation().push(from_qt(app.current_tab()), way_back);
    app.select_tab("E-Rechnung");
    forms->open_view(form);
    const QString name = form == EInvoiceView::zugferd ? "ZUGFeRD" : "XRechnung";
    app.notify("Zur E-Rechnung gewechselt (Rechnungserstellung/" + name + "). Erzeugung bitte dort starten.",
        Notice::info);
    return true;
}

}
