/*
 * Runs the archive screen: filters above, the invoice list and a panel with preview and actions
 * below. User input, saves and navigation start reload_timer_; its timeout calls reload(), which
 * has reader_ fetch the listing, and show_listing() fills the list and restores the selection.
 * select() is the way by which a row gets into selected_, and after a short wait show_selected()
 * brings buttons and preview in line. shown_ remembers which state of the database and which
 * choice the list stands for, and wanted_ holds an invoice that navigation asked for until the
 * reader has answered.
 */
#include "ui/archive/archive_tab.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "ui/archive/archive_preview.h"
#include "ui/archive/archive_texts.h"
#include "ui/contracts/back_button.h"
#include "ui/contracts/invoice_hand_over.h"
#include "ui/contracts/list_cache.h"
#include "ui/contracts/stored_document.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

using sales::Paper;

const Logger LOG("archive");

constexpr int ONE_LINE_WIDTH = 1180;
constexpr int PANEL_WIDTH = 436;
constexpr int SETTLE_MS = 160; // a save tells of itself more than once
// Holding an arrow key restarts the wait at each row: four rows 50 ms apart lead to one preview,
// 100 ms after the last.
constexpr int ARROW_KEYS_MS = 100;
constexpr const char* ALL = "Alle";

}

ArchiveTab::ArchiveTab(AppContext& app, QWidget* parent) : QWidget(parent), app_(app)
{
    setObjectName("archive");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP);
    column->addWidget(build_head());
    // C++ leaves open which of the two is built first, so neither may use widgets of the other
    // while it is built.
    auto* panes = new ListPanes(build_list(), build_panel());
    panes->prefer_list(PANEL_WIDTH);
    column->addWidget(panes, 1);

    for (auto* timer : {&reload_timer_, &preview_timer_})
        timer->setSingleShot(true);
    preview_timer_.setInterval(ARROW_KEYS_MS);
    connect(&reload_timer_, &QTimer::timeout, this, guarded("archive.reload", [this] { reload(); }));
    connect(&preview_timer_, &QTimer::timeout, this, guarded("archive.preview", [this] { show_selected(); }));
    show_selected();
}

ArchiveTab::~ArchiveTab() = default;

QWidget* ArchiveTab::build_head()
{
    auto* box = new QWidget;
    head_ = new QHBoxLayout(box);
    head_->setContentsMargins(0, 0, 0, 0);
    head_->setSpacing(GAP);
    head_->addLayout(build_search(), 1);
    head_->addSpacing(GAP);
    head_->addLayout(build_filters());
    return box;
}

QLayout* ArchiveTab::build_search()
{
    search_ = make_search_field("search");
    search_->setPlaceholderText("Suche: Nummer, Kunde...");
    search_->setMinimumWidth(160);
    search_->setAccessibleName("Suche");
    set_place(search_, Place::bar);
    // Connected to Enter, not to each letter typed. A wait of 0 still goes through the event loop,
    // so this handler ends before reload() runs.
    connect(search_, &QLineEdit::returnPressed, this, [this] { reload_timer_.start(0); });
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(make_label("Rechnungsarchiv", TextRole::page_title));
    row->addSpacing(GAP_PAGE);
    row->addWidget(search_, 1);
    row->addWidget(make_reload_button("find", "Suchen", 100));
    return row;
}

QLayout* ArchiveTab::build_filters()
{
    year_ = named(new QComboBox, "year");
    year_->addItem(ALL, "");
    year_->setMinimumWidth(100);
    status_ = named(new QComboBox, "status");
    status_->setMinimumWidth(120);
    // choice() reads the code behind an entry, not its label; the empty code behind "Alle" leaves
    // the filter off.
    for (const auto& [label, code] : {std::pair(ALL, ""), std::pair("Final", sales::DocumentStatus::FINAL),
             std::pair("Archiviert", sales::DocumentStatus::ARCHIVED)})
        status_->addItem(label, code);
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(make_label("Filter:", TextRole::muted));
    for (const auto& [caption, field] : {std::pair("Jahr:", year_), std::pair("Status:", status_)}) {
        set_place(field, Place::bar);
        auto* label = make_label(caption, TextRole::muted);
        label->setBuddy(field);
        row->addWidget(label);
        row->addWidget(field);
        // activated comes from the user only: show_years() and show_filters() can refill these
        // boxes without setting off another reload.
        connect(field, &QComboBox::activated, this, [this] { reload_timer_.start(0); });
    }
    row->addWidget(make_reload_button("refresh", "Aktualisieren", 120));
    row->addStretch();
    row->addWidget(new BackButton(app_.navigation()));
    return row;
}

QPushButton* ArchiveTab::make_reload_button(const char* name, const char* text, int width)
{
    auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
    button->setMinimumWidth(width);
    connect(button, &QPushButton::clicked, this, [this] { reload_timer_.start(0); });
    return button;
}

void ArchiveTab::resizeEvent(QResizeEvent* event)
{
    head_->setDirection(width() < ONE_LINE_WIDTH ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    QWidget::resizeEvent(event);
}

QWidget* ArchiveTab::build_list()
{
    auto* card = new QFrame;
    card->setProperty("role", "card");
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(0, GAP, 0, 0);
    column->setSpacing(GAP);
    auto* title = make_label("Rechnungen", TextRole::card_title);
    title->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    list_ = named(
        new DocumentListView(archive_columns(), {.show_search = false, .show_status = false}), "invoices");
    list_->setProperty("role", "plain"); // the card around it has the border
    list_->on_select
        = [this](const std::vector<Json>& rows) { select(rows.empty() ? Json() : rows.front()); };
    // The row has to be in selected_ first, which is where use_as_template() looks.
    list_->on_double_click = [this](const Json& row) {
        select(row);
        use_as_template();
    };
    column->addWidget(title);
    column->addWidget(list_, 1);
    return card;
}

QWidget* ArchiveTab::build_panel()
{
    auto* card = new QFrame;
    card->setProperty("role", "card");
    open_ = make_button("open_menu", "Öffnen", Tone::normal, Emphasis::filled);
    template_ = make_button("use_as_template", "Als Vorlage", Tone::quiet);
    way_ = make_button("way_menu", "→", Tone::quiet);
    way_->setAccessibleName("Zu anderen Bereichen");
    open_->setMinimumWidth(140);
    template_->setMinimumWidth(140);
    way_->setMinimumWidth(70);
    connect(open_, &QPushButton::clicked, this, guarded("archive.open", [this] { show_open_menu(); }));
    connect(
        template_, &QPushButton::clicked, this, guarded("archive.template", [this] { use_as_template(); }));
    connect(way_, &QPushButton::clicked, this, guarded("archive.way", [this] { show_way_menu(); }));
    auto* buttons = new FlowLayout(nullptr, GAP);
    for (auto* button : {open_, template_, way_})
        buttons->addWidget(button);

    preview_ = new ArchivePreview(app_);
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP);
    column->addWidget(make_label("Vorschau & Aktionen", TextRole::card_title));
    column->addLayout(buttons);
    column->addWidget(preview_, 1);
    return card;
}

// A hidden list is read when the user comes back to it.
void ArchiveTab::on_documents_changed()
{
    if (isVisible())
        reload_timer_.start(SETTLE_MS);
}

// The rows of the former database must not be acted upon any more.
void ArchiveTab::on_runtime_repo_rebind()
{
    reader_.forget();
    // An equal stamp in the new database would otherwise make reload() skip the reading and leave
    // the list empty.
    shown_ = {};
    wanted_ = nullptr;
    list_->set_data({});
    list_->refresh();
    select(nullptr);
    if (isVisible())
        reload_timer_.start(0);
}

ArchiveChoice ArchiveTab::choice() const
{
    // In the order of ArchiveChoice's members: filters() and state() take the three apart by
    // position.
    return {from_qt(year_->currentData().toString()), from_qt(status_->currentData().toString()),
        trimmed(from_qt(search_->text()))};
}

FilterState ArchiveTab::filters() const
{
    const auto [year, status, search] = choice();
    return {{"year", year}, {"status", status}, {"search", search.empty() ? Json() : Json(search)}};
}

void ArchiveTab::show_filters(const Json& filters)
{
    const auto year = to_qt(text_at(filters, "year"));
    // The box knows the years of the last listing, and before the first one none: a year that
    // comes from elsewhere has to be added before it can be chosen.
    if (year_->findData(year) < 0)
        year_->addItem(year, year);
    select_entry(year_, year);
    select_entry(status_, to_qt(text_at(filters, "status")));
    search_->setText(to_qt(text_at(filters, "search")));
}

void ArchiveTab::on_tab_activated()
{
    // Filters brought by navigation hold for the visit they came with. On a later visit the user's
    // own ones return to the fields, before reload() reads them.
    if (app_.visit() != sent_in_ && own_filters_.are_aside())
        show_filters(own_filters_.take_back(filters()));
    reload_timer_.start(0);
}

void ArchiveTab::reload()
{
    const auto repository = app_.repositories().sales_repo();
    if (!repository)
        return;
    // What the reading needs is captured by value, so it goes on with the choice of this moment
    // even if the user changes a filter meanwhile.
    reader_.ask(
        [repository, store = app_.repositories().repo(), cache = list_cache(app_), choice = choice(),
            shown = shown_]() -> std::optional<ArchiveListing> {
            const auto stamp = sales::stamp_for_view(*repository);
            // No listing comes back when neither the stamp nor the choice has changed, which
            // spares a full reading each time the tab is activated. An empty stamp proves nothing
            // and leads to a full reading.
            if (!stamp.empty() && shown == std::pair(stamp, choice))
                return std::nullopt;
            return read_archive(*repository, store.get(), cache.get(), choice);
        },
        [this, choice = choice()](std::optional<ArchiveListing>& listing) {
            if (listing) {
                // The stamp taken ahead of the rows, not a new one: a save during the reading then
                // shows up as a difference at the next reload.
                shown_ = {listing->stamp, choice};
                show_listing(*listing);
            } else if (!wanted_.is_null()) {
                // The list stands as it is, yet navigation may want another invoice in it. Emptied
                // before use, the wish counts once.
                const auto wanted = std::exchange(wanted_, nullptr);
                select_invoice(text_at(wanted, "id"), text_at(wanted, "number"));
            }
        },
        [this](const std::exception& error) {
            LOG.error("Archiv nicht geladen: {}", error.what());
            notify_error("Fehler", QString("Archiv konnte nicht geladen werden:\n") + reason_of(error), this);
        });
}

void ArchiveTab::show_listing(ArchiveListing& listing)
{
    show_years(listing.years);
    // A wish from navigation goes before the former selection. It is copied before the list is
    // refilled, as on_select may change selected_ on the way.
    const auto wanted = wanted_.is_null() ? selected_ : std::exchange(wanted_, nullptr);
    list_->set_data(std::move(listing.rows));
    list_->refresh();
    if (select_invoice(text_at(wanted, "id"), text_at(wanted, "number")))
        preview_timer_.start(); // payments and files may be new, though the row says the same
    else {
        // The invoice is gone or the filter hides it, for instance one of 2023 after a change to
        // 2024: the actions must not go on working on it.
        list_->clear_selection();
        select(nullptr);
    }
}

void ArchiveTab::show_years(const std::vector<std::string>& years)
{
    const auto chosen = year_->currentData().toString();
    year_->clear();
    year_->addItem(ALL, "");
    for (const auto& year : years)
        year_->addItem(to_qt(year), to_qt(year));
    select_entry(year_, chosen);
}

bool ArchiveTab::select_invoice(const std::string& id, const std::string& number)
{
    // An empty value matches nothing; otherwise a missing number would pick a row that has none
    // either. The number counts only when the ID finds nothing.
    const auto find = [&](const char* key, const std::string& value) {
        return !value.empty()
            && list_->select_where([&](const Json& row) { return text_at(row, key) == value; });
    };
    if (!find("id", id) && !find("number", number))
        return false;
    select(list_->get_selected().front());
    return true;
}

void ArchiveTab::select(Json row)
{
    // The whole row is compared, so the same invoice with a new status or a new payment mark still
    // refreshes the preview.
    if (row == selected_)
        return;
    selected_ = std::move(row);
    preview_timer_.start();
}

void ArchiveTab::show_selected()
{
    const bool has_selection = !selected_.is_null();
    open_->setEnabled(has_selection && !papers().first().empty());
    template_->setEnabled(has_selection);
    way_->setEnabled(has_selection);
    preview_->show_invoice(selected_);
}

// Looked up anew at each call, as files can be written while the invoice stays selected.
sales::DocumentPapers ArchiveTab::papers() const
{
    const auto repository = app_.repositories().sales_repo();
    return repository ? sales::find_papers(*repository, sales::DocumentType::INVOICE,
               text_at(selected_, "id"), text_at(selected_, "snapshot_id"))
                      : sales::DocumentPapers();
}

void ArchiveTab::show_open_menu()
{
    const auto files = papers();
    std::vector<MenuEntry> entries;
    // The entries hold references to the papers of archive_papers(), so these have to outlive the
    // menu.
    for (const auto& paper : archive_papers())
        entries.push_back({paper.label, files.has(paper.which), [this, &paper] { open(paper); }});
    show_menu(entries, *open_);
}

void ArchiveTab::show_way_menu()
{
    show_menu({{"Zur E-Rechnung", true,
                   [this] {
                       attempt(this, {"Fehler", "Wechsel zur E-Rechnung fehlgeschlagen:\n"}, [this] {
                           hand_over_invoice(app_, sales::DocumentType::INVOICE, text_at(selected_, "id"),
                               EInvoiceView::zugferd, state());
                       });
                   }},
                  {"Zu Finanzen: Offene Posten", true, [this] { show_in_finance(FinanceView::open_items); }},
                  {"Zu Finanzen: Mahnwesen", true, [this] { show_in_finance(FinanceView::dunning); }}},
        *way_);
}

void ArchiveTab::open(const ArchivePaper& paper)
{
    const auto file = papers()[paper.which];
    // `shown` is both the message and the switch: without it, or when the preview cannot show the
    // file, open_stored_file() takes over.
    if (paper.shown && preview_->show_file(file)) {
        app_.notify(paper.shown, Notice::ok);
        return;
    }
    const bool is_pdf = paper.which == Paper::pdf;
    QString missing = paper.missing;
    if (is_pdf)
        missing += "\n\nDokument-ID: " + to_qt(text_at(selected_, "id"));
    // The call has to stand first: behind is_pdf it would not run for the other papers.
    if (open_stored_file(file, this, {paper.missing_title, missing}) && is_pdf)
        app_.notify("Rechnungs-PDF geöffnet", Notice::ok);
}

void ArchiveTab::use_as_template()
{
    if (!selected_.is_null())
        open_as_template(app_, sales::DocumentType::INVOICE, text_at(selected_, "id"), this,
            "Rechnung als Vorlage geladen");
}

void ArchiveTab::show_in_finance(FinanceView view)
{
    auto* finance = app_.ask_neighbour<FinanceAccess>();
    // Leave before push_way_back(), or a way back would be stored for a move that never took
    // place.
    if (!finance)
        return;
    app_.push_way_back(state());
    FinanceTarget target;
    target.view = view;
    target.invoice_id = text_at(selected_, "id");
    target.invoice_number = text_at(selected_, "number");
    attempt(this, {"Archiv", "Finanzen-Deep-Link fehlgeschlagen:\n"}, [&] { finance->open(target); });
}

// Uses the names that apply_navigation_payload() and show_filters() read, so that handing the
// payload back restores a selected invoice along with the filters.
NavigationPayload ArchiveTab::state() const
{
    const auto [year, status, search] = choice();
    return {{"target_invoice_id", text_at(selected_, "id")},
        {"target_invoice_number", text_at(selected_, "number")}, {"year", year}, {"status", status},
        {"search", search}};
}

void ArchiveTab::apply_navigation_payload(const NavigationPayload& payload)
{
    const auto id = trimmed_at(payload, "target_invoice_id");
    const auto number = trimmed_at(payload, "target_invoice_number");
    // Without a target the payload changes nothing, its filters included.
    if (id.empty() && number.empty())
        return;
    // Only noted here: the row may not be in the list until the reload below has been answered.
    wanted_ = {{"id", id}, {"number", number}};
    if (!is_missing(payload, "search")) {
        // Read before show_filters() writes over the fields. own_filters_ gets both sets, the
        // user's and the one now shown; sent_in_ marks the visit for on_tab_activated().
        const auto own = filters();
        show_filters(payload);
        own_filters_.set_aside(own, filters());
        sent_in_ = app_.visit();
    }
    reload_timer_.start(0);
}

}
