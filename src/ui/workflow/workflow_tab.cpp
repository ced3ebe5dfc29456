/*
 * Runs the workflow page: filter and document list, a panel for the selected document, its
 * commands, a status box and the banner for due series. A reload goes through reload_timer_ to
 * reload, which hands a Question to read; show_listing then puts the answer on the widgets. The
 * stamp of the stock and the filter revisions tell read what it can leave out. Each selection goes
 * through select, which updates commands, buttons and status box at once and the panel after a
 * short wait. Navigation can leave a document in select_next_, and the next listing selects it.
 */
#include "ui/workflow/workflow_tab.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/back_button.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/list_cache.h"
#include "ui/contracts/status_request.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"
#include "ui/workflow/document_filter.h"
#include "ui/workflow/document_panel.h"
#include "ui/workflow/series_actions.h"
#include "ui/workflow/series_banner.h"
#include "ui/workflow/workflow_columns.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QEvent>
#include <QGridLayout>
#include <QPushButton>
#include <QTime>

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

constexpr int SETTLE_MS = 160; // a save tells of itself more than once
// Each new selection starts the wait again, so holding an arrow key down does not read the details
// of every row passed.
constexpr int ARROW_KEYS_MS = 100;
// Pause before the list is asked for again while the local session is changing hands.
constexpr int CHECKOUT_POLL_MS = 140;

// The title gives way where the controls beside it need the room: the main tab says the same.
class TitleRow final : public QWidget {
public:
    explicit TitleRow(const QString& title) : title_(make_label(title, TextRole::page_title))
    {
        setFixedHeight(TITLE_ROW_HEIGHT);
        auto* row = new QHBoxLayout(this);
        row->setContentsMargins(0, 0, 0, 0);
        row->setSpacing(GAP);
        row->addWidget(title_);
    }

    // The cast holds because the constructor installs a QHBoxLayout and nothing here replaces it.
    QHBoxLayout* row() { return static_cast<QHBoxLayout*>(layout()); }

protected:
    bool event(QEvent* event) override
    {
        if (event->type() == QEvent::Resize || event->type() == QEvent::LayoutRequest) {
            const int title = title_->sizeHint().width() + GAP;
            // The row's minimum includes the title just while it is not hidden, so its share is
            // taken off to get the same figure in both states. With a title of 210 and controls of
            // 600 the minimum is 810 or 600, controls is 600 both times, and the title shows from
            // a width of 810. Otherwise hiding the title could bring it back at once.
            const int controls = row()->minimumSize().width() - (title_->isHidden() ? 0 : title);
            title_->setVisible(controls + title <= width());
        }
        return QWidget::event(event);
    }

private:
    QLabel* title_;
};

}

// What the database holds is read again only when it has changed.
WorkflowTab::Listing WorkflowTab::read(sales::SalesRepository* repository, const database::SQLiteStore* store,
    shared_db::SharedCacheService* cache, const Question& question)
{
    if (!repository)
        return {std::make_shared<DocumentStock>(), question.filter_revision, {}};
    // Has to come before the stamp and the use_db test below, since the check may change which
    // backend answers.
    if (!repository->use_db())
        repository->check_backend_availability();
    auto stock = question.stock;
    const auto stamp = sales::stamp_for_view(*repository);
    // An empty stamp proves nothing, so it never counts as current; nor does a stock while the
    // repository works without the database.
    const bool is_current = stock && repository->use_db() && !stamp.empty() && stock->stamp == stamp;
    // No rows means that the shown ones still hold: same data, same filter.
    if (is_current && question.filter_revision == question.shown_revision)
        return {stock, question.filter_revision, std::nullopt};
    // A new stock is made instead of refilling the old one, which the tab still shares and may be
    // using.
    if (!is_current)
        stock = std::make_shared<DocumentStock>(read_stock(*repository, store, cache));
    // A copy, because the question is constant. The customer's former numbers are added here,
    // where the store is at hand, so that documents under an earlier number can be found too.
    auto filter = question.filter;
    if (store)
        filter.archive.former_numbers
            = parties::Customers(*store).list_numbers(filter.archive.customer_number);
    return {stock, question.filter_revision,
        build_rows(keep_fitting(*stock, filter), stock->marks, stock->invoices)};
}

// The functions given to commands_ use list_ and panel_, which do not exist yet at this point.
// They may be called once the body below has built both.
WorkflowTab::WorkflowTab(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), commands_(app, this,
                                      {.state = [this] { return state(); },
                                          .listed = [this] { return list_->get_all_filtered(); },
                                          .reload = [this] { reload_after(0); },
                                          .show_attachments = [this] { panel_->show_attachments(); }})
{
    setObjectName("workflow");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP);
    column->setSpacing(GAP);
    column->addWidget(build_title_row());
    series_ = new SeriesBanner([this] {
        draft_due_series(app_, this);
        reload_after(0);
    });
    column->addWidget(series_);
    // C++ leaves open which of the two arguments is built first, so build_list and build_panel
    // must not rely on members set by the other.
    column->addWidget(new ListPanes(build_list(), build_panel()), 1);
    column->addWidget(build_status_bar());
    connect_list();

    // Single shot, so several requests in a row end in one run after the last of them.
    for (auto* timer : {&reload_timer_, &info_timer_})
        timer->setSingleShot(true);
    info_timer_.setInterval(ARROW_KEYS_MS);
    connect(&reload_timer_, &QTimer::timeout, this, guarded("workflow.reload", [this] { reload(); }));
    connect(&info_timer_, &QTimer::timeout, this, guarded("workflow.info", [this] { read_info(); }));
    connect(filter_, &DocumentFilter::changed, this, [this] {
        // A changed filter does not change the database stamp. With revision 5 asked and 4 shown,
        // read builds new rows from the stock it already has.
        ++filter_revision_;
        reload_after(0);
    });
    // Set by hand this once: with nothing selected yet, select(nullptr) would see no change and
    // return before reaching these calls.
    refresh_commands();
    refresh_statuses();
}

WorkflowTab::~WorkflowTab() = default;

QPushButton* WorkflowTab::add_command(QPushButton* button, void (DocumentCommands::*command)())
{
    connect(button, &QPushButton::clicked, this,
        guarded("workflow.command", [this, command] { (commands_.*command)(); }));
    return button;
}

QPushButton* WorkflowTab::add_menu(
    QPushButton* button, std::vector<MenuEntry> (*entries)(DocumentCommands& commands))
{
    // The entries are made at each click, so the menu fits the document selected at that moment.
    connect(button, &QPushButton::clicked, this,
        guarded("workflow.menu", [this, button, entries] { show_menu(entries(commands_), *button); }));
    // refresh_commands switches the buttons collected here on and off with the selection.
    menus_.push_back(button);
    return button;
}

QWidget* WorkflowTab::build_title_row()
{
    auto* box = new TitleRow("Dokumenten-Workflows");
    auto* row = box->row();
    row->addSpacing(GAP);
    row->addWidget(
        add_command(make_button("new_offer", "Neues Angebot", Tone::success, Emphasis::filled, Place::bar),
            &DocumentCommands::start_offer));
    row->addWidget(add_command(
        make_button("convert_offer", "Neue AB aus Angebot", Tone::info, Emphasis::soft, Place::bar),
        &DocumentCommands::convert_offer));
    row->addWidget(add_command(
        make_button("convert_confirmation", "Neue Rechnung aus AB", Tone::accent, Emphasis::soft, Place::bar),
        &DocumentCommands::convert_confirmation));
    row->addSpacing(GAP);
    status_ = named(new QComboBox, "status_menu");
    status_->setAccessibleName("Status ändern");
    status_->setToolTip("Status ändern");
    status_->setMinimumWidth(130);
    open_before_choosing(status_);
    set_place(status_, Place::bar);
    // Qt sends activated for a choice by the user, not when refresh_statuses refills the box; a
    // signal for every index change would start a status change by itself.
    connect(status_, &QComboBox::activated, this,
        guarded("workflow.status", [this] { choose_status(status_->currentData().toString()); }));
    row->addWidget(status_);
    row->addStretch();
    row->addWidget(new BackButton(app_.navigation()));
    auto* reload = make_icon_button("reload", "🔄", "Liste neu laden", Tone::normal, Place::bar);
    connect(reload, &QPushButton::clicked, this, [this] { reload_after(0); });
    row->addWidget(reload);
    return box;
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
    filter_->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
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
    panel_ = named(new DocumentPanel(app_,
                       {.open_linked = [this](const auto& type, const auto& id) { open_linked(type, id); },
                           .attachments_changed =
                               [this] {
                                   // The panel is brought up to date directly; the reload is for
                                   // the mark and count in the list's row.
                                   panel_->show_attachments();
                                   reload_after(0);
                               }}),
        "document_panel");
    edit_ = add_command(make_button("open_document", "Bearbeiten", Tone::quiet), &DocumentCommands::edit);
    link_ = add_command(make_button("link_document", "Verknüpfen...", Tone::quiet), &DocumentCommands::link);
    template_ = add_command(
        make_button("use_as_template", "Als Vorlage", Tone::quiet), &DocumentCommands::use_as_template);
    auto* buttons = new FlowLayout(nullptr, GAP_ROW);
    for (auto* button : {edit_, link_, template_,
             add_menu(make_button("series_menu", "Serienrechnung ▾", Tone::quiet), series_entries),
             add_menu(make_button("open_menu", "Öffnen ▾"), open_entries),
             add_menu(make_button("create_menu", "Erstellen ▾"), create_entries),
             add_menu(make_button("more_menu", "Weitere ▾"), more_entries)})
        buttons->addWidget(button);
    panel_->commands()->addLayout(buttons, 0, 0);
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
    // An empty selection becomes a null Json, which select takes as nothing selected.
    list_->on_select
        = [this](const std::vector<Json>& rows) { select(rows.empty() ? Json() : rows.front()); };
    list_->on_double_click = [this](const Json& row) {
        // Must come before edit, which works on the document that commands_ was last given.
        select(row);
        commands_.edit();
    };
    list_->on_context_menu = [this](const QPoint& position, const Json& row) {
        // The menu's commands act on the selected document, so the row under the pointer has to be
        // selected before the menu opens.
        select(row);
        show_menu(open_entries(commands_), position, this);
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
    // Starting a running timer sets it anew, so the latest delay replaces the earlier one. Three
    // saves at 0, 50 and 100 ms give one read at about 260 ms.
    reload_timer_.start(delay_ms);
}

// The rows of the former database must not be acted upon any more.
void WorkflowTab::on_runtime_repo_rebind()
{
    // First the reader drops what it was asked, so that an answer from the former database cannot
    // fill the emptied list again.
    list_reader_.forget();
    // A stamp from the former database says nothing about the new one, so the stock goes and the
    // next read starts from scratch.
    stock_.reset();
    filter_->take_choices_back();
    select_next_ = nullptr;
    list_->set_data({});
    list_->refresh();
    select(nullptr);
    reload_after(0);
}

void WorkflowTab::reload()
{
    // The first function works on copies and touches no member of the tab, so it does not matter
    // if filter, stock or repository change while it runs. The question records what was asked and
    // what was shown at that time.
    list_reader_.ask(
        [repository = app_.repositories().sales_repo(), store = app_.repositories().repo(),
            cache = list_cache(app_),
            question = Question{stock_, filter_->filter(), filter_revision_, shown_revision_}] {
            return read(repository.get(), store.get(), cache.get(), question);
        },
        [this](Listing& listing) { show_listing(std::move(listing)); },
        [this](const std::exception& error) {
            LOG.error("Dokumentenliste nicht geladen: {}", error.what());
            notify_error(
                "Fehler", QString("Dokumentenliste konnte nicht geladen werden: ") + reason_of(error), this);
        });
}

void WorkflowTab::show_listing(Listing&& listing)
{
    // The list must not change while the team's working copy changes hands.
    if (const auto state = app_.multi_user_state(); state && state->local_session_transition_active) {
        // The listing is dropped with stock_ and shown_revision_ untouched, so the next read
        // compares against what is really on screen and loses no change.
        reload_after(CHECKOUT_POLL_MS);
        return;
    }
    updated_->setText("Letzte Aktualisierung: " + QTime::currentTime().toString("HH:mm:ss"));
    // Swapped and not assigned: the former stock leaves with the listing instead of being released
    // in the middle of this function.
    stock_.swap(listing.stock);
    // Takes the revision the rows were made for, not the present one. If the filter went from 4 to
    // 5 during the read, 4 is noted here and the next reload still builds rows.
    shown_revision_ = listing.filter_revision;
    series_->show_count(stock_->due_series);
    if (!listing.rows) {
        // The rows stay, but a document wanted by navigation may be among them. The exchange uses
        // the wish up, so it cannot pull the selection back later.
        if (!select_next_.is_null())
            select_document(std::exchange(select_next_, nullptr));
        return;
    }
    const auto note = filter_->note();
    // Has to come before set_data, which is given the rows by move.
    count_->setText(to_qt(counted(listing.rows->size(), "Dokument verfügbar", "Dokumente verfügbar"))
        + (note.isEmpty() ? note : " · " + note));
    // A wish from navigation goes before the present selection; without one, the selected document
    // is looked for again among the new rows.
    const auto wanted = select_next_.is_null() ? selected_ : std::exchange(select_next_, nullptr);
    list_->set_data(std::move(*listing.rows));
    list_->refresh();
    // A document that has left the list takes the selection along: the next command must not hit another.
    if (select_document(wanted))
        info_timer_.start(); // links and files may be new, though the row says the same
    else {
        list_->clear_selection();
        select(nullptr);
    }
}

bool WorkflowTab::select_document(const Json& wanted)
{
    // Looks for the id first and for the number if that fails. Empty values are not looked for, as
    // they would match any row that lacks the member. A type, when given, has to match as well,
    // since documents of different types may share a number.
    const auto type = text_at(wanted, "doc_type");
    const auto find = [&](const char* key) {
        const auto value = trimmed_at(wanted, key);
        return !value.empty() && list_->select_where([&](const Json& row) {
            return trimmed_at(row, key) == value && (type.empty() || text_at(row, "doc_type") == type);
        });
    };
    if (!find("id") && !find("number"))
        return false;
    // Takes the full row from the list, because wanted may hold no more than type, id and number.
    select(list_->get_selected().front());
    return true;
}

void WorkflowTab::open_linked(const std::string& doc_type, const std::string& doc_id)
{
    if (select_document({{"doc_type", doc_type}, {"id", doc_id}}))
        return;
    attempt(this, {"Öffnen fehlgeschlagen", "Verknüpftes Dokument konnte nicht angezeigt werden:\n"}, [&] {
        // Missing from the list can mean filtered out or not stored at all. The repository decides
        // which, so that the user learns whether changing the filter will help.
        const auto repository = app_.repositories().sales_repo();
        if (repository && repository->document_exists(doc_type, doc_id))
            notify_info("Hinweis",
                "Verknüpftes Dokument ist nicht in der aktuellen Listenansicht sichtbar.\n"
                "Bitte Filter anpassen und erneut auswählen.",
                this);
        else
            notify_warning("Dokument nicht gefunden",
                to_qt("Verknüpftes Dokument konnte nicht geladen werden: "
                    + sales::get_doc_type_label(doc_type) + " " + doc_id),
                this);
    });
}

void WorkflowTab::select(Json row)
{
    // Rows are compared by content, so an unchanged row after a reload neither clears the panel
    // nor resets the status box.
    if (row == selected_)
        return;
    selected_ = std::move(row);
    // Before refresh_commands, which asks commands_ whether this document can be edited.
    commands_.select(selected_);
    refresh_commands();
    refresh_statuses();
    if (selected_.is_null()) {
        // Both the waiting read and one already asked for are called off; a late answer would
        // otherwise fill the panel just cleared.
        info_timer_.stop();
        info_reader_.forget();
        panel_->clear();
    } else {
        // Keeps the details of the former document from standing beside the new selection during
        // the wait.
        panel_->wait_for_info();
        info_timer_.start();
    }
}

void WorkflowTab::read_info()
{
    const auto repository = app_.repositories().sales_repo();
    // The timer can fire after a rebind has left no repository.
    if (selected_.is_null() || !repository)
        return;
    info_reader_.ask([repository, store = app_.repositories().repo(),
                         row = selected_] { return read_document_info(*repository, store.get(), row); },
        [this](DocumentInfo& info) { panel_->show_info(std::move(info)); });
}

void WorkflowTab::refresh_commands()
{
    const bool has_selection = !selected_.is_null();
    // Editing depends on the document itself, while the other buttons need no more than a
    // selection.
    edit_->setEnabled(commands_.can_edit());
    for (auto* button : {link_, template_})
        button->setEnabled(has_selection);
    for (auto* menu : menus_)
        menu->setEnabled(has_selection);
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
    // Normal flow of the box: the current status stands first and so is what the closed box
    // displays. It is erased before it is inserted, or it would be listed twice: allowed a, b, c
    // with b current gives b, a, c. Each item shows the label and carries the code, which
    // choose_status gets as its target.
    const auto current = sales::validate_status(type, text_at(selected_, "status_raw"));
    std::erase(statuses, current);
    statuses.insert(statuses.begin(), current);
    for (const auto& status : statuses)
        status_->addItem(to_qt(sales::get_status_label(status)), to_qt(status));
}

void WorkflowTab::choose_status(const QString& target)
{
    if (selected_.is_null())
        return;
    const auto type = text_at(selected_, "doc_type");
    // The starting status goes through validate_status just as in refresh_statuses, so it is the
    // same code as the first entry of the box.
    const sales::StatusChange change{type, text_at(selected_, "id"),
        sales::validate_status(type, text_at(selected_, "status_raw")), from_qt(target),
        text_at(selected_, "snapshot_id")};
    auto* editor = app_.document_editor();
    // The status would be changed in the stored document while the editor holds a different state
    // of it, so the user has to save or close there first.
    if (editor && editor->document().is(change.doc_type, change.doc_id)
        && editor->document().has_unsaved_changes())
        notify_warning("Status",
            "Das Dokument ist mit ungespeicherten Änderungen im Dokumenteditor geöffnet.\n\n"
            "Bitte speichern oder schließen Sie es dort zuerst.",
            this);
    else if (request_status(app_, change, this))
        return; // the list is read anew
    // After a refusal the box still displays the status that was chosen; filling it again puts the
    // current one back. The reload fetches what others may have changed meanwhile.
    refresh_statuses();
    reload_after(0);
}

void WorkflowTab::draft_series(long long series_id)
{
    // The qualifier is needed: inside the class the plain name finds this method and not the free
    // function.
    ui::draft_series(app_, series_id, sales::DueCheck::required, this);
}

NavigationPayload WorkflowTab::state() const
{
    // The filter's state with the selected document added. apply_navigation_payload reads the same
    // keys for type, id and number, so coming back can select the document again; the invoice keys
    // are used for offers and confirmations too.
    NavigationPayload state = filter_->state();
    state["doc_type"] = text_at(selected_, "doc_type");
    state["invoice_id"] = text_at(selected_, "id");
    state["invoice_number"] = text_at(selected_, "number");
    state["customer_number"] = text_at(selected_, "customer_number");
    return state;
}

void WorkflowTab::on_tab_activated()
{
    // A filter set by navigation holds for the visit it came with. On a visit without a payload
    // the numbers differ, and the user's own choices return.
    if (app_.visit() != sent_in_)
        filter_->take_choices_back();
    reload_after(0);
}

void WorkflowTab::apply_navigation_payload(const NavigationPayload& payload)
{
    // Noted before anything is evaluated, so that on_tab_activated leaves alone what this payload
    // sets in the filter.
    sent_in_ = app_.visit();
    if (trimmed_at(payload, "action") == "contacts_customer_invoices") {
        // Never the invoices of everybody in place of one customer's.
        if (const auto customer = trimmed_at(payload, "customer_number"); !customer.empty())
            filter_->show_customer_invoices(customer);
        else
            LOG.warning("Rechnungen eines Kunden ohne Kundennummer angefordert");
        return;
    }
    // Either id or number is enough. The document is not selected here but by the next
    // show_listing, once the rows for the new filter are there.
    if (const auto id = trimmed_at(payload, "invoice_id"), number = trimmed_at(payload, "invoice_number");
        !id.empty() || !number.empty())
        select_next_ = {{"doc_type", text_at(payload, "doc_type")}, {"id", id}, {"number", number}};
    filter_->show_instead(payload);
}

}
