/*
 * Lists the recorded statement imports in a dialog of its own. The constructor does all the work:
 * it builds the list, reads the runs once and shows them. The column ids are the keys looked up in
 * those rows, and an import made later appears only when the dialog is opened anew.
 */
#include "ui/finance/payments/feed/import_history.h"

#include "finance/bank/bank_imports.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QPushButton>

namespace orvedo::ui {

namespace {

ColumnDef number_column(const char* id, const char* label)
{
    return {.id = id, .label = label, .anchor = Anchor::right};
}

std::vector<ColumnDef> history_columns()
{
    ColumnDef profile{.id = "csv_profile_label", .label = "Profil"};
    // An import without a profile label shows a dash instead of an empty cell.
    profile.formatter = [](const Json& value) { return text_or(as_text(value), "—"); };
    ColumnDef status{.id = "status", .label = "Status", .anchor = Anchor::center, .is_main = true};
    status.chip = [](const Json& row) {
        const auto word = text_at(row, "status");
        // Whatever is neither SUCCESS nor WARNING takes the danger colour, an unknown word
        // included.
        return word == "SUCCESS" ? Tone::success : word == "WARNING" ? Tone::warning : Tone::danger;
    };
    return {{.id = "created_at", .label = "Datum"}, {.id = "file_name", .label = "Datei", .stretch = true},
        std::move(profile), std::move(status), number_column("counts_total", "Gesamt"),
        number_column("counts_imported", "Neu"), number_column("counts_duplicates", "Dubletten"),
        number_column("counts_errors", "Fehler")};
}

}

BankImportHistoryDialog::BankImportHistoryDialog(AppContext& app, QWidget* parent) : QDialog(parent)
{
    setObjectName("import_history");
    setWindowTitle("Import Historie");
    // Closing frees the dialog, so whoever opens it with new and show() has nothing to delete.
    setAttribute(Qt::WA_DeleteOnClose);
    resize(900, 400);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    auto* list = named(
        new DocumentListView(history_columns(),
            {.show_search = false, .show_status = false, .empty_text = "Noch kein Kontoauszug importiert."}),
        "imports");
    column->addWidget(list, 1);
    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    close->setMinimumWidth(120);
    connect(close, &QPushButton::clicked, this, &QDialog::close);
    column->addWidget(close, 0, Qt::AlignRight);

    // Without a store the list gets no data; refresh() runs all the same, so that the empty text
    // can appear.
    if (const auto store = app.repositories().repo())
        list->set_data(finance::BankImports(*store).list_bank_import_runs());
    list->refresh();
}

}
