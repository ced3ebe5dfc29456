/*
 * Times how long the editor and the e-invoice form take to show a long document, and what one
 * change in a position costs. The cases share one main window, which window() makes at its first
 * call and keeps until the program ends. A document is opened in the editor, then the tab in
 * question is selected. No event loop runs here, so the cases process the waiting events
 * themselves.
 */
#include "program.h"
#include "support/sample_documents.h"
#include "ui/editor/document_editor.h"
#include "ui/einvoice/einvoice_tab.h"
#include "ui/shell/main_window.h"
#include "ui/shell/start/eula_store.h"
#include "ui/widgets/positions/positions_table.h"

#include <benchmark/benchmark.h>

// The e-invoice form is a second view of the editor's document: it may take half as long again to show 200
// positions, and a key press in one of them must not be felt.
namespace {

using namespace orvedo;

constexpr int POSITIONS = 200;

ui::App& window()
{
    // The application has to be started first, because Qt allows no widget before it exists.
    static ui::App* window = [] {
        start_program();
        ui::mark_accepted();
        auto* app = new ui::App({{"Dokumenteditor",
                                     [](ui::AppContext& context, QWidget* parent) {
                                         return new ui::DocumentEditor(context, parent);
                                     }},
            {"E-Rechnung", [](ui::AppContext& context, QWidget* parent) {
                 return new ui::EInvoiceTab(context, {}, parent);
             }}});
        app->resize(1440, 900);
        app->show();
        return app;
    }();
    return *window;
}

void show_document(benchmark::State& state, const char* tab)
{
    const auto document = orvedo::test::long_invoice(POSITIONS);
    auto& app = window();
    for (auto _ : state) {
        // Each round begins on another tab, so that selecting the wanted one really has to show
        // it. This change of tab is timed too, equally for both views.
        app.select_tab("Dashboard");
        app.neighbour<ui::DocumentEditor>()->open_snapshot(document);
        // Handles what opening the document has queued before the tab is changed.
        QApplication::processEvents();
        app.select_tab(tab);
        QApplication::processEvents();
    }
}

void show_in_editor(benchmark::State& state)
{
    show_document(state, "Dokumenteditor");
}

void show_in_einvoice_form(benchmark::State& state)
{
    show_document(state, "E-Rechnung");
}

void press_key_in_a_position(benchmark::State& state)
{
    auto& app = window();
    app.neighbour<ui::DocumentEditor>()->open_snapshot(orvedo::test::long_invoice(POSITIONS));
    app.select_tab("E-Rechnung");
    QApplication::processEvents();
    // Looked up once, after the tab has been shown, so the search is not timed.
    auto* table = app.neighbour<ui::EInvoiceTab>()->findChild<ui::PositionsTable*>();
    for (auto _ : state)
        table->on_change();
}

BENCHMARK(show_in_editor)->Unit(benchmark::kMillisecond);
BENCHMARK(show_in_einvoice_form)->Unit(benchmark::kMillisecond);
BENCHMARK(press_key_in_a_position)->Unit(benchmark::kMicrosecond);

}
