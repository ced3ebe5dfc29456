/*
 * Shows the recorded history of one received document in a modal dialog. The entries are read from
 * the store once, before the dialog opens, so later ones do not appear while it is open. The
 * function returns when the user has closed it.
 */
#include "ui/finance/incoming/history_dialog.h"

#include "finance/incoming/receipt_history.h"
#include "foundation/text.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QDialog>
#include <QPushButton>

namespace orvedo::ui {

void show_receipt_history(const database::SQLiteStore& store, const std::string& document_id, QWidget* parent)
{
    QDialog dialog(parent);
    dialog.setObjectName("receipt_history");
    dialog.setWindowTitle(to_qt("Inbox-Historie - " + document_id));
    dialog.resize(800, 500);
    // Created without a parent; adding it to the column below hands it to the dialog, which
    // deletes it at the end of the function.
    auto* list = named(
        new DocumentListView({{.id = "ts", .label = "Zeitpunkt (UTC)"}, {.id = "action", .label = "Aktion"},
                                 {.id = "details", .label = "Details", .stretch = true}},
            {.show_search = false,
                .show_status = false,
                .empty_text = "Zu diesem Beleg ist noch nichts vermerkt."}),
        "history");
    std::vector<Json> rows;
    // A missing time or detail becomes a dash, while the action is shown as recorded.
    for (const auto& row : finance::read_receipt_history(store, document_id))
        rows.push_back(
            {{"ts", text_or(row.ts, "—")}, {"action", row.action}, {"details", text_or(row.details, "—")}});
    list->set_data(std::move(rows));
    list->refresh();

    auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
    close->setMinimumWidth(120);
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::accept);
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label(to_qt("Historie für Beleg " + document_id), TextRole::card_title));
    // The stretch of 1 gives the list the spare height when the dialog grows, while the button
    // keeps its own.
    column->addWidget(list, 1);
    column->addWidget(close, 0, Qt::AlignRight);
    // Blocks until the dialog is closed, which is why it can live on the stack.
    dialog.exec();
}

}
