#include "ui/workflow/workflow_tab.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/workflow/document_filter.h"
#include "ui/workflow/document_panel.h"
#include "ui/workflow/status_change.h"
#include "ui/workflow/workflow_columns.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QMenu>
#include <QPushButton>
#include <QTime>

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

constexpr int TITLE_ROW_HEIGHT = 52;
constexpr int SETTLE_MS = 160; // a save tells of itself more than once

// On a worker.
std::vector<Json> read_rows(sales::SalesRepository* repository, const WorkflowFilter& filter)
{
    if (!repository)
        return {};
    if (!repository->use_db())
        repository->check_backend_availability();
    const auto documents = read_documents(*repository, filter);
    return build_rows(documents, sales::read_document_marks(*repository));
}

}

WorkflowTab::WorkflowTab(AppContext& app, QWidget* parent) : QWidget(parent), app_(app), commands_(app, this)
{
    setObjectName("workflow");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP);
    column->setSpacing(GAP);
    column->addWidget(build_title_row());
    column->addWidget(build_content(), 1);
    column->addWidget(build_status_bar());
    connect_list();
    select(nullptr);

    reload_timer_.setSingleShot(true);
    connect(&reload_timer_, &QTimer::timeout, this, guarded("workflow.reload", [this] { reload(); }));
    connect(filter_, &DocumentFilter::changed, this, [this] { reload_after(0); });
}

WorkflowTab::~WorkflowTab() = default;

QPushButton* WorkflowTab::add_command(QLayout* row, QPushButton* button, void (DocumentCommands::*command)())
{
    row->addWidget(button);
    connect(button, &QPushButton::clicked, this,
        guarded("workflow.command", [this, command] { (commands_.*command)(); }));
    return button;
}

QWidget* WorkflowTab::build_title_row()
{
    auto* box = new QWidget;
    box->setFixedHeight(TITLE_ROW_HEIGHT);
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    row->addWidget(make_label("Dokumenten-Workflows", TextRole::page_title));
    row->addSpacing(GAP_PAGE);
    add_command(row, make_button("new_offer", "Neues Angebot", Tone::success, Emphasis::filled, Place::bar),
        &DocumentCommands::start_offer);
    add_command(row,
        make_button("convert_offer", "Neue AB aus Angebot", Tone::info, Emphasis::soft, Place::bar),
        &DocumentCommands::convert_offer);
    add_command(row,
        make_button("convert_confirmation", "Neue Rechnung aus AB", Tone::accent, Emphasis::soft, Place::bar),
        &DocumentCommands::convert_confirmation);
    row->addSpacing(GAP);
    status_ = named(new QComboBox, "status_menu");
    status_->setAccessibleName("Status des ausgewählten Dokuments");
    status_->setMinimumWidth(130);
    set_place(status_, Place::bar);
    connect(status_, &QComboBox::activated, this,
        guarded("workflow.status", [this] { choose_status(status_->currentData().toString()); }));
    row->addWidget(status_);
    row->addStretch();
    auto* reload = make_icon_button("reload", "🔄", "Liste neu laden", Tone::normal, Place::bar);
    connect(reload, &QPushButton::clicked, this, [this] { reload_after(0); });
    row->addWidget(reload);
    return box;
}

QWidget* WorkflowTab::build_content()
{
    return new ListPanes(build_list(), build_panel());
}

QWidget* WorkflowTab::build_list()
{
    auto* card = new QFrame;
    card->setProperty("role", "card");
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(0, GAP, 0, 0);
    column->setSpacing(GAP);

    auto* title = make_label("Dokumente", TextRole::card_title);
    title->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    column->addWidget(title);

    filter_ = new DocumentFilter(app_);
    filter_->row()->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    auto* columns = make_button("arrange_columns", "Spalten");
    connect(columns, &QPushButton::clicked, this, guarded("workflow.columns", [this] { arrange_columns(); }));
    filter_->row()->addWidget(columns);
    column->addWidget(filter_);

    list_ = named(
        new DocumentListView(workflow_columns(), {.show_search = false, .show_status = false}), "documents");
    list_->setProperty("role", "plain"); // the card around it has the border
    column->addWidget(list_, 1);
    return card;
}

QWidget* WorkflowTab::build_panel()
{
    panel_ = named(new DocumentPanel, "document_panel");
    auto* row = panel_->commands();
    open_ = add_command(row, make_button("open_document", "Öffnen"), &DocumentCommands::edit);
    pdf_ = add_command(row, make_button("show_pdf", "PDF erstellen"), &DocumentCommands::show_pdf);
    template_
        = add_command(row, make_button("use_as_template", "Als Vorlage"), &DocumentCommands::use_as_template);
    delete_ = add_command(
        row, make_button("delete_document", "Löschen", Tone::danger), &DocumentCommands::remove);
    row->addStretch();
    return panel_;
}

QWidget* WorkflowTab::build_status_bar()
{
    auto* bar = new QWidget;
    auto* row = new QHBoxLayout(bar);
    row->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    count_ = named(make_label("0 Dokumente", TextRole::caption), "document_count");
    updated_ = named(make_label({}, TextRole::caption), "last_update");
    row->addWidget(count_);
    row->addStretch();
    row->addWidget(updated_);
    return bar;
}

void WorkflowTab::connect_list()
{
    list_->on_select
        = [this](const std::vector<Json>& rows) { select(rows.empty() ? Json() : rows.front()); };
    list_->on_double_click = [this](const Json& row) {
        select(row);
        commands_.edit();
    };
    list_->on_context_menu = [this](const QPoint& position, const Json& row) {
        select(row);
        show_menu(position);
    };
    list_->on_column_layout_changed = save_workflow_columns;
    list_->apply_column_layout(load_workflow_columns());
}

void WorkflowTab::arrange_columns()
{
    if (list_->open_column_config_dialog(this, "Workflow-Spalten konfigurieren"))
        reload_after(0);
}

// A hidden list is read when the user comes back to it.
void WorkflowTab::on_documents_changed()
{
    if (isVisible())
        reload_after(SETTLE_MS);
}

void WorkflowTab::reload_after(int delay_ms)
{
    reload_timer_.start(delay_ms);
}

void WorkflowTab::reload()
{
    is_outdated_ = is_loading_;
    if (is_loading_)
        return;
    is_loading_ = true;
    const auto finish = [this] {
        is_loading_ = false;
        if (is_outdated_)
            reload();
        return !is_loading_;
    };
    list_reader_.submit([repository = app_.repositories().sales_repo(),
                            filter = filter_->filter()] { return read_rows(repository.get(), filter); },
        [this, finish](std::vector<Json>& rows) {
            if (finish())
                show_rows(std::move(rows));
        },
        [this, finish](const std::exception& error) {
            LOG.error("Dokumentenliste nicht geladen: {}", error.what());
            if (finish())
                notify_error(
                    "Fehler", QString("Dokumentenliste konnte nicht geladen werden: ") + error.what(), this);
        });
}

void WorkflowTab::show_rows(std::vector<Json> rows)
{
    count_->setText(QString::number(rows.size()) + " Dokumente verfügbar");
    updated_->setText("Letzte Aktualisierung: " + QTime::currentTime().toString("HH:mm:ss"));
    list_->set_data(std::move(rows));
    list_->refresh();
    select(nullptr);
    select_again();
}

void WorkflowTab::select_again()
{
    const auto wanted = std::exchange(select_next_, nullptr);
    if (wanted.is_null())
        return;
    const auto type = text_at(wanted, "doc_type");
    const auto find = [&](const char* key) {
        const auto value = trimmed_at(wanted, key);
        return !value.empty() && list_->select_where([&](const Json& row) {
            return trimmed_at(row, key) == value && (type.empty() || text_at(row, "doc_type") == type);
        });
    };
    if (!find("id") && !find("number"))
        list_->select_by_index(0);
}

void WorkflowTab::select(Json row)
{
    if (row == selected_ && selection_ > 0)
        return;
    selected_ = std::move(row);
    commands_.select(selected_);
    refresh_panel();
    refresh_commands();
    refresh_statuses();
}

void WorkflowTab::refresh_panel()
{
    const int selection = ++selection_;
    const auto repository = app_.repositories().sales_repo();
    if (selected_.is_null() || !repository) {
        panel_->clear();
        return;
    }
    info_reader_.submit([repository, row = selected_] { return read_document_info(*repository, row); },
        [this, selection](const DocumentInfo& info) {
            if (selection == selection_)
                panel_->show_info(info);
        });
}

void WorkflowTab::refresh_commands()
{
    const bool has_selection = !selected_.is_null();
    open_->setEnabled(commands_.can_edit());
    pdf_->setText(commands_.has_pdf() ? "PDF öffnen" : "PDF erstellen");
    pdf_->setEnabled(has_selection);
    template_->setEnabled(has_selection);
    delete_->setEnabled(commands_.can_delete());
}

void WorkflowTab::refresh_statuses()
{
    status_->clear();
    status_->setEnabled(!selected_.is_null());
    if (selected_.is_null()) {
        status_->addItem("Status");
        return;
    }
    const auto type = text_at(selected_, "doc_type");
    auto statuses = sales::DocumentLifecycleManager::get_allowed_status_values(type);
    const auto current = sales::validate_status(type, text_at(selected_, "status_raw"));
    std::erase(statuses, current);
    statuses.insert(statuses.begin(), current);
    for (const auto& status : statuses)
        status_->addItem(to_qt(status_label(status)), to_qt(status));
}

void WorkflowTab::choose_status(const QString& target)
{
    if (selected_.is_null())
        return;
    const auto type = to_qt(text_at(selected_, "doc_type"));
    const auto id = to_qt(text_at(selected_, "id"));
    auto* editor = app_.document_editor();
    const bool is_open = editor && editor->has_active_document() && editor->current_doc_type() == type
        && editor->current_doc_id() == id;
    if (is_open && editor->has_unsaved_changes())
        notify_warning("Status",
            "Das Dokument ist mit ungespeicherten Änderungen im Dokumenteditor geöffnet.\n\n"
            "Bitte speichern Sie es dort zuerst.",
            this);
    else if (change_status_for_document(type, id, status_->itemData(0).toString(), target)) {
        // Its next save would bring the former status back.
        if (is_open)
            reopen(*editor);
        return;
    }
    refresh_statuses();
}

void WorkflowTab::reopen(DocumentEditorAccess& editor)
{
    const auto stored = app_.repositories().sales_repo()->load_document(
        from_qt(editor.current_doc_type()), from_qt(editor.current_doc_id()));
    if (stored)
        editor.open_snapshot(*stored);
}

bool WorkflowTab::change_status_for_document(
    const QString& doc_type, const QString& doc_id, const QString& current, const QString& target)
{
    const auto code = [](const QString& text) { return to_upper(trimmed(from_qt(text))); };
    const sales::StatusChange change{code(doc_type), trimmed(from_qt(doc_id)),
        current.trimmed().isEmpty() ? sales::DocumentStatus::DRAFT : code(current), code(target)};
    if (!change_status(app_, change, this))
        return false;
    if (change.from == change.to || change.to.empty())
        return true;
    select_next_ = {{"doc_type", change.doc_type}, {"id", change.doc_id}, {"number", change.doc_id}};
    app_.dispatcher().post([&app = app_] { app.documents_changed(); });
    return true;
}

void WorkflowTab::show_menu(const QPoint& position)
{
    QMenu menu(this);
    for (auto* button : {open_, pdf_, template_, delete_}) {
        auto* entry = menu.addAction(button->text(), button, &QPushButton::click);
        entry->setEnabled(button->isEnabled());
    }
    menu.exec(position);
}

void WorkflowTab::apply_navigation_payload(const NavigationPayload& payload)
{
    if (trimmed_at(payload, "action") == "contacts_customer_invoices") {
        // Never the invoices of everybody in place of one customer's.
        if (const auto customer = trimmed_at(payload, "customer_number"); !customer.empty())
            filter_->show_customer_invoices(customer);
        else
            LOG.warning("Rechnungen eines Kunden ohne Kundennummer angefordert");
        return;
    }
    if (const auto id = trimmed_at(payload, "invoice_id"), number = trimmed_at(payload, "invoice_number");
        !id.empty() || !number.empty())
        select_next_ = {{"id", id}, {"number", number}};
    filter_->restore(payload);
}

}
