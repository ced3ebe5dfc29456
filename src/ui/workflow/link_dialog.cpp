/*
 * Lets the user pick a target from a searchable list and stores a link from the given source
 * document to it. The constructor fills the list and the link types. The button and a double click
 * both end in link(), which reads the current selection, asks for write access and hands the link
 * to the repository. Only a stored link accepts the dialog; a missing selection, a refusal or a
 * failure leaves it open for another try.
 */
#include "ui/workflow/link_dialog.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

// The code is empty where the two documents decide.
constexpr std::pair<const char*, const char*> LINK_TYPES[] = {{"", "Automatisch"},
    {"OFFER_TO_OC", "Angebot → Auftragsbestätigung"}, {"OC_TO_INVOICE", "Auftragsbestätigung → Rechnung"},
    {"OFFER_TO_INVOICE", "Angebot → Rechnung"}, {"MANUAL", "Andere"}};

}

// The parameter is moved into source_, so everything below has to read the member; the parameter
// no longer holds the document.
LinkDialog::LinkDialog(AppContext& app, Json source, std::vector<Json> targets, QWidget* parent)
    : QDialog(parent), app_(app), source_(std::move(source)), type_(named(new QComboBox, "link_type"))
{
    setObjectName("link_documents");
    setWindowTitle("Dokumente verknüpfen");
    resize(640, 460);
    targets_
        = named(new DocumentListView(
                    {{.id = "number", .label = "Nummer", .is_main = true}, {.id = "type", .label = "Typ"},
                        {.id = "customer", .label = "Kunde", .stretch = true, .is_main = true}},
                    {.show_status = false, .search_placeholder = "Ziel suchen: Nummer, Kunde ..."}),
            "targets");
    targets_->set_data(std::move(targets));
    targets_->refresh();
    // The German label is what the user sees, the code is kept as item data. link() stores the
    // code, so labels can be reworded freely.
    for (const auto& [code, label] : LINK_TYPES)
        type_->addItem(label, code);

    auto* source_name
        = make_label(to_qt("Quelle: " + text_at(source_, "type") + " " + text_at(source_, "number")),
            TextRole::card_title);
    auto* link_button = make_button("link", "Verknüpfen", Tone::accent, Emphasis::filled, Place::dialog);
    auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
    link_button->setDefault(true);
    connect(link_button, &QPushButton::clicked, this, guarded("workflow.link", [this] { link(); }));
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    // The row handed over is ignored because link() takes the selection, the same way the button
    // does.
    targets_->on_double_click = [this](const Json&) { link(); };

    auto* foot = new QHBoxLayout;
    foot->setSpacing(GAP);
    foot->addWidget(make_label("Link-Typ:", TextRole::muted));
    foot->addWidget(type_);
    foot->addStretch();
    foot->addWidget(link_button);
    foot->addWidget(cancel);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(source_name);
    column->addWidget(targets_, 1);
    column->addLayout(foot);
    targets_->focus_search();
}

void LinkDialog::link()
{
    // Checked before write access is requested, so that nobody is asked for it without a target.
    const auto selected = targets_->get_selected();
    if (selected.empty()) {
        notify_warning("Verknüpfen", "Bitte ein Ziel-Dokument auswählen.", this);
        return;
    }
    // Only the first selected row is linked.
    const auto& target = selected.front();
    if (!app_.ensure_shared_db_write_allowed(QStringLiteral("Dokumenten-Verknüpfung speichern"), this))
        return;
    // The values are matched by position: type and id of the source, type and id of the target,
    // both numbers, then the chosen link type, which is empty for "Automatisch". The closing
    // "manual" is fixed and does not depend on that choice.
    sales::DocumentLink link{text_at(source_, "doc_type"), text_at(source_, "id"),
        text_at(target, "doc_type"), text_at(target, "id"), text_at(source_, "number"),
        text_at(target, "number"), from_qt(type_->currentData().toString()), "manual"};
    // There are three results: true closes the dialog, false gives a warning, and an exception is
    // logged and shown with its reason.
    try {
        if (app_.repositories().sales_repo()->create_document_link(link))
            accept();
        else
            notify_warning("Hinweis", "Verknüpfung konnte nicht erstellt werden.", this);
    } catch (const std::exception& error) {
        LOG.error("Verknüpfung fehlgeschlagen: {}", error.what());
        notify_error("Verknüpfung fehlgeschlagen", reason_of(error), this);
    }
}

}
