/*
 * Lists customers and vendors with their finance status and ties together the filter bar, the
 * list, the finance card and the edit dialogs. Filters, saved views and jumps change view_ and
 * then either refresh the rows already there or cause a reload. A reload reads the contacts, shows
 * their rows and selects the contact in wanted_; after that read_figures adds what is owed and
 * builds the rows again. Rows carry an index into contacts_, so the two have to be replaced
 * together. A jump sets the user's own view aside until a later visit to the tab.
 */
#include "ui/contacts/contacts_tab.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/contacts/contact_filter_bar.h"
#include "ui/contacts/contact_saving.h"
#include "ui/contacts/finance_card.h"
#include "ui/contracts/back_button.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QPushButton>

namespace orvedo::ui {

namespace {

constexpr size_t MENU_TEXT = 40;
constexpr int ROOM_FOR_BOTH = 560; // the list and the finance card
constexpr int LEAST_LIST_HEIGHT = 56;

// Lets a column with a tone function be written inside the list below, among the plain
// initialisers.
ColumnDef marked(ColumnDef column, std::function<Tone(const Json& row)> mark)
{
    column.mark = std::move(mark);
    return column;
}

std::vector<ColumnDef> contact_columns()
{
    const auto quality = [](const Json& row) { return row["quality"] == "OK" ? Tone::quiet : Tone::warning; };
    // The dash is tested first, so such a row stays quiet whatever `urgent` says; any other text
    // is shown as danger if `urgent` is true, else as normal.
    const auto finance = [](const Json& row) {
        return row["finance"] == "—" ? Tone::quiet : row["urgent"] == true ? Tone::danger : Tone::normal;
    };
    ColumnDef updated{.id = "updated_at", .label = "Aktualisiert"};
    // For a timestamp in ISO form the first ten characters are the day; the time is left out.
    updated.formatter = [](const Json& value) { return first_characters(as_text(value), 10); };
    return {
        marked({.id = "quality", .label = "Qualität"}, quality),
        marked({.id = "finance", .label = "Finanzstatus"}, finance),
        {.id = "type", .label = "Typ"},
        {.id = "number", .label = "Nummer", .is_main = true},
        {.id = "name", .label = "Name", .stretch = true, .is_main = true},
        {.id = "zip", .label = "PLZ"},
        {.id = "city", .label = "Ort"},
        {.id = "country", .label = "Land"},
        {.id = "email", .label = "E-Mail"},
        std::move(updated),
    };
}

// "&" alone would mark a letter of the menu entry.
QString menu_text(const std::string& text)
{
    // Cut first, then double the "&": the limit counts characters of the text itself, and no "&&"
    // can be cut in half. "A & B" becomes "A && B", which the menu shows as "A & B".
    return to_qt(first_characters(text, MENU_TEXT)).replace('&', "&&");
}

}

// The members are built in the order of the header: view_ and commands_ come before the filter bar
// and the card, which take them. The function given to commands_ reads list_ by way of state(), so
// it must not be called before construction is over.
ContactsTab::ContactsTab(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), editing_(app, this), commands_(app, this, [this] { return state(); }),
      figures_state_(FiguresState::loading), filters_(new ContactFilterBar(view_)),
      list_(named(new DocumentListView(
                      contact_columns(), {.multi_select = true, .show_search = false, .show_status = false}),
          "contacts")),
      card_(new FinanceCard(commands_)),
      count_(named(make_label("Bereit", TextRole::caption), "contact_count")),
      status_(named(make_label({}, TextRole::caption), "contact_status"))
{
    setObjectName("contacts_tab");
    commands_.on_status = [this](const QString& text) { say(text); };
    // With its width ignored, a long message does not force the whole tab to become wider.
    status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    status_->setAlignment(Qt::AlignRight);
    auto* foot = new QHBoxLayout;
    foot->setContentsMargins(GAP_CARD, 0, GAP_CARD, 0);
    foot->addWidget(count_);
    foot->addWidget(status_, 1);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP);
    column->setSpacing(0);
    column->addWidget(build_title_row());
    column->addWidget(filters_);
    column->addSpacing(GAP_CARD);
    column->addWidget(list_, 1);
    column->addSpacing(GAP_CARD);
    column->addWidget(card_);
    column->addSpacing(GAP);
    column->addLayout(foot);
    list_->setMinimumHeight(LEAST_LIST_HEIGHT);
    connect_list();
    connect_filters();
    // Several starts before the timer fires end in one reload. With 0 ms it runs as soon as
    // control is back in the event loop, after the caller has set view_ and wanted_.
    reload_timer_.setSingleShot(true);
    connect(&reload_timer_, &QTimer::timeout, this, guarded("contacts.reload", [this] { reload(); }));

    views_ = ContactsSavedViews::read(app_.repositories().repo().get());
    // Sets the filters and the sort order but reads no contacts; those come with a later reload,
    // such as the one on_tab_activated starts.
    apply_view(view_name_);
    card_->show_contact(nullptr, figures_state_, nullptr);
    filters_->set_figures_known(false);
}

ContactsTab::~ContactsTab() = default;

void ContactsTab::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    // The height of the whole tab decides, not what is left for the list, so folding the card does
    // not change the choice: 559 is scarce, 560 is plenty.
    card_->set_room(height() < ROOM_FOR_BOTH ? FinanceCard::Room::scarce : FinanceCard::Room::plenty);
}

QWidget* ContactsTab::build_title_row()
{
    auto* row = make_title_row(0);
    row->addWidget(make_label("Kontakte", TextRole::page_title));
    row->addStretch();
    row->addWidget(new BackButton(app_.navigation()));
    auto* create = make_button("new_contact", "Neu", Tone::normal, Emphasis::filled, Place::bar);
    auto* transfer = make_button("transfer", "Import/Export", Tone::normal, Emphasis::soft, Place::bar);
    create->setMinimumWidth(90);
    transfer->setMinimumWidth(130);
    row->addWidget(create);
    row->addWidget(transfer);
    build_menus(create, transfer);
    // The constructor needs the widget that holds the row, as it adds widgets to its column.
    return row->parentWidget();
}

void ContactsTab::build_menus(QPushButton* create, QPushButton* transfer)
{
    auto* kinds = new QMenu(create);
    connect(kinds->addAction("Kunde"), &QAction::triggered, this, guarded("contacts.create", [this] {
        show_saved(editing_.create_customer(), "Kunde gespeichert: ");
    }));
    connect(kinds->addAction("Lieferant"), &QAction::triggered, this, guarded("contacts.create", [this] {
        show_saved(editing_.create_vendor(), "Lieferant gespeichert: ");
    }));

    auto* transfers = new QMenu(transfer);
    auto* exports = transfers->addMenu("Export");
    auto* imports = transfers->addMenu("Import");
    for (const auto& variant : contact_variants()) {
        if (variant.export_as == ContactExport::vendors_reduced_csv)
            for (auto* menu : {exports, imports})
                menu->addSeparator();
        // The handlers keep a reference to the variant, not a copy: the entries of
        // contact_variants() have to live as long as the menus.
        connect(exports->addAction(variant.label), &QAction::triggered, this,
            guarded("contacts.export", [this, &variant] { editing_.export_list(variant); }));
        connect(imports->addAction(variant.label), &QAction::triggered, this,
            guarded("contacts.import", [this, &variant] { import(variant); }));
    }
    for (const auto& [button, menu] : {std::pair(create, kinds), std::pair(transfer, transfers)})
        connect(button, &QPushButton::clicked, this,
            [button = button, menu = menu] { menu->popup(below(*button)); });
}

void ContactsTab::connect_filters()
{
    connect(
        filters_, &ContactFilterBar::changed, this, guarded("contacts.filter", [this] { take_filters(); }));
    // start() without a number uses the last interval, which is 0 throughout this class.
    connect(filters_, &ContactFilterBar::reload_wanted, &reload_timer_, qOverload<>(&QTimer::start));
    connect(filters_, &ContactFilterBar::view_chosen, this,
        guarded("contacts.view", [this](const QString& name) { choose_view(from_qt(name)); }));
    connect(
        filters_, &ContactFilterBar::save_wanted, this, guarded("contacts.view", [this] { save_view(); }));
    connect(filters_, &ContactFilterBar::rename_wanted, this,
        guarded("contacts.view", [this] { rename_view(); }));
    connect(filters_, &ContactFilterBar::delete_wanted, this,
        guarded("contacts.view", [this] { delete_view(); }));
}

void ContactsTab::connect_list()
{
    list_->on_select = [this](const std::vector<Json>&) { show_selection(); };
    list_->on_double_click = [this](const Json&) { edit_selected(); };
    list_->on_context_menu = [this](const QPoint& position, const Json& row) {
        // A copy, not a reference: the open menu runs its own event loop, in which a reload may
        // replace contacts_.
        const auto contact = contact_of(row);
        // The menu entries act on the selection held by the list and by commands_, not on the
        // copy, so commands_ is brought up to date before the menu opens.
        show_selection();
        show_menu(position, contact);
    };
    list_->set_filter_fn([this](const Json& row) { return shows(view_, contact_of(row), figures_.get()); });
}

// Works only for rows built from the present contacts_: a row of an earlier list could name
// another contact, and an index past the end throws. The reference lasts until contacts_ is
// replaced.
const Contact& ContactsTab::contact_of(const Json& row) const
{
    return contacts_->at(row["index"].get<size_t>());
}

// Of several selected rows the first one counts. The pointer leads into contacts_, so copy the
// contact before anything that may reload.
const Contact* ContactsTab::selected() const
{
    const auto rows = list_->get_selected();
    return rows.empty() ? nullptr : &contact_of(rows.front());
}

void ContactsTab::say(const QString& text)
{
    status_->setText(text);
}

void ContactsTab::reload()
{
    const auto store = app_.repositories().repo();
    // Without a repository the rebind empties the tab. It starts the reload timer only if there is
    // a repository, so the two do not keep calling each other. The message comes last so that it
    // stays.
    if (!store) {
        on_runtime_repo_rebind();
        say("Repository nicht verfügbar");
        return;
    }
    struct Listing {
        std::shared_ptr<const std::vector<Contact>> contacts;
        std::string problem;
        std::vector<Json> rows;
    };
    // The work gets its own copies of the view and of the shared pointers, as the user may change
    // the members while it runs. The figures of the last read serve until read_figures has new
    // ones, so the finance column does not go blank in between.
    list_reader_.ask(
        [store, view = view_, figures = figures_] {
            auto read = read_contacts(*store, view.status);
            auto rows = build_contact_rows(read.contacts, view, figures.get());
            return Listing{std::make_shared<const std::vector<Contact>>(std::move(read.contacts)),
                std::move(read.problem), std::move(rows)};
        },
        [this](Listing& listing) {
            // Must come before show_rows: the filter and the selection look up the new rows in
            // contacts_ by index.
            contacts_.swap(listing.contacts);
            if (!listing.problem.empty())
                say(to_qt(listing.problem));
            show_rows(std::move(listing.rows));
            // Taken out before use, so each wish is tried once. If no row fits and another view
            // would show the contact, list_contact switches to it, sets the wish again and starts
            // the next reload, which makes the figures needless here. If the contact is missing
            // then too, view_ already equals view_showing and the search ends, so this cannot go
            // round for ever.
            const auto wanted = std::exchange(wanted_, std::nullopt);
            if (wanted && !select(*wanted) && view_ != view_showing(*wanted))
                list_contact(*wanted);
            else
                read_figures();
        },
        [this](const std::exception& error) {
            say(QString("Kontakte konnten nicht geladen werden: ") + reason_of(error));
        });
}

bool ContactsTab::select(const ContactKey& key)
{
    return list_->select_where([&](const Json& row) { return key.fits(contact_of(row)); });
}

void ContactsTab::read_figures()
{
    const auto store = app_.repositories().repo();
    const auto sales = app_.repositories().sales_repo();
    // Used both when a repository is missing and when the read fails: the contacts stay listed,
    // just without finance data. The rows are built from contacts_ as it is at that moment, so
    // their indexes fit. figures_ is cleared first because the list's filter reads it.
    const auto do_without = [this] {
        figures_.reset();
        figures_state_ = FiguresState::failed;
        filters_->set_figures_known(false);
        show_rows(build_contact_rows(*contacts_, view_, nullptr));
    };
    if (!store || !sales)
        return do_without();
    struct Listing {
        std::shared_ptr<const std::vector<Contact>> contacts;
        std::shared_ptr<const ContactFigures> figures;
        std::vector<Json> rows;
    };
    // The work holds on to the contacts it started with. They come back in the listing, so the
    // answer can be compared with contacts_ by pointer: rows indexed for an older list must not be
    // shown over a newer one.
    figures_reader_.ask(
        [store, sales, contacts = contacts_, view = view_] {
            std::vector<parties::Vendor> vendors;
            for (const auto& contact : *contacts)
                if (contact.vendor())
                    vendors.push_back(*contact.vendor());
            const auto figures
                = std::make_shared<const ContactFigures>(read_contact_figures(*store, *sales, vendors));
            return Listing{contacts, figures, build_contact_rows(*contacts, view, figures.get())};
        },
        [this](Listing& listing) {
            if (listing.contacts != contacts_)
                return; // read anew meanwhile, and with them their figures
            figures_ = listing.figures;
            figures_state_ = FiguresState::ready;
            filters_->set_figures_known(true);
            show_rows(std::move(listing.rows));
        },
        [do_without](const std::exception&) { do_without(); });
}

// contacts_ and figures_ must already belong to these rows. Remembering the view here gives
// take_filters something to compare the next change with.
void ContactsTab::show_rows(std::vector<Json> rows)
{
    shown_view_ = view_;
    list_->show_rows(std::move(rows));
    show_selection();
}

void ContactsTab::show_selection()
{
    const auto* contact = selected();
    // commands_ gets a copy of the contact, or nothing, so it does not depend on how long
    // contacts_ lives.
    commands_.select(contact ? std::optional(*contact) : std::nullopt);
    card_->show_contact(contact, figures_state_, figures_.get());
    const auto count = list_->get_selected().size();
    count_->setText(to_qt(counted(list_->shown_count(), "Kontakt angezeigt", "Kontakte angezeigt"))
        + (count > 0 ? QString(" · %1 ausgewählt").arg(count) : QString()));
}

// Compares view_, as the filter bar has left it, with the view shown last, and does the least that
// is needed. A new status or finance sort needs rows that are read and ordered anew; a mere change
// of the search text just runs the filter over the rows already there.
void ContactsTab::take_filters()
{
    if (view_.type != shown_view_.type) {
        // The two standard views follow the type: choosing "Lieferanten" while ACTIVE_CUSTOMERS is
        // named switches to ACTIVE_VENDORS, and the other way round. Under any other name the
        // changed type is kept as a filter of that view.
        const char* other = view_.type == "Lieferanten" && view_name_ == ACTIVE_CUSTOMERS ? ACTIVE_VENDORS
            : view_.type == "Kunden" && view_name_ == ACTIVE_VENDORS                      ? ACTIVE_CUSTOMERS
                                                                                          : nullptr;
        if (other && views_.find(other))
            apply_view(other);
    }
    const bool sorts_anew = view_.finance_sort != shown_view_.finance_sort;
    if (view_.status != shown_view_.status || sorts_anew) {
        shown_view_ = view_;
        if (sorts_anew)
            sort_list();
        reload();
    } else {
        shown_view_ = view_;
        list_->refresh();
        show_selection();
    }
}

void ContactsTab::apply_view(const std::string& name)
{
    if (const auto* view = views_.find(name))
        show_view(name, *view);
}

// Puts a view into the filter bar and sets the sort order, but does not reload; callers have to
// see to that.
void ContactsTab::show_view(const std::string& name, const ContactsSavedView& view)
{
    view_name_ = name;
    view_ = view;
    filters_->show_view();
    filters_->show_view_names(views_.names(), view_name_);
    sort_list();
}

// With its search and filters it counts as one choice.
FilterState ContactsTab::own_view() const
{
    return {{"view", {{"name", view_name_}, {"filters", to_json(view_)}}}};
}

// own_ gets the view before the jump and the one after it, so own_view has to be called on both
// sides of show_view. Noting the visit keeps on_tab_activated from undoing the jump within that
// same visit.
void ContactsTab::show_instead(const std::string& name, const ContactsSavedView& view)
{
    const auto own = own_view();
    show_view(name, view);
    own_.set_aside(own, own_view());
    sent_in_ = app_.visit();
}

// Does nothing unless a view was set aside. The list itself is not read again here; both callers
// start the timer for that afterwards.
void ContactsTab::take_view_back()
{
    if (!own_.are_aside())
        return;
    const auto own = own_.take_back(own_view()).at("view");
    show_view(text_at(own, "name"), view_from_json(get(own, "filters")));
}

void ContactsTab::on_tab_activated()
{
    // Before the first jump sent_in_ is empty and so differs from any visit; take_view_back then
    // finds nothing set aside.
    if (app_.visit() != sent_in_)
        take_view_back();
    reload_timer_.start(0);
}

// A sort by figures brings the rows in its order; a click on a heading sorts them anew.
void ContactsTab::sort_list()
{
    // The list's own sorting is switched off here, else it would undo the order in which
    // build_contact_rows delivers the rows.
    if (view_.finance_sort != STANDARD_SORT)
        list_->set_sort({}, SortDirection::none);
    else
        list_->set_sort(
            view_.sort_column, view_.sort_desc ? SortDirection::descending : SortDirection::ascending);
}

void ContactsTab::choose_view(const std::string& name)
{
    apply_view(name);
    reload();
}

// `next` is looked up only after the change, as a new or renamed view does not exist before it. If
// it is not there, the first view is taken, so names() must not be empty. `done` is said after
// choose_view, because its reload may set a message of its own. If storing fails, the change still
// holds in views_ and the user is warned.
void ContactsTab::change_views(
    const std::function<void(ContactsSavedViews&)>& change, const std::string& next, const QString& done)
{
    const bool stored = views_.change(app_.repositories().repo().get(), change);
    choose_view(views_.find(next) ? next : views_.names().front());
    say(done);
    if (!stored)
        notify_warning("Ansichten",
            "Die Änderung konnte nicht gespeichert werden und gilt nur, bis das Programm beendet wird.",
            this);
}

// What is on display when a question is asked is meant, whatever is when it is answered.
void ContactsTab::save_view()
{
    const auto view = view_;
    const auto name = ask_text(this,
        {.title = "Ansicht speichern",
            .prompt = "Name der Ansicht:",
            .initial = to_qt(text_or(view_name_, "Neue Ansicht"))});
    if (name)
        change_views([name = from_qt(*name), view](auto& views) { views.put(name, view); }, from_qt(*name),
            "Ansicht gespeichert: " + *name);
}

void ContactsTab::rename_view()
{
    if (ContactsSavedViews::is_default(view_name_)) {
        notify_info("Ansichten", "Standardansichten können nicht umbenannt werden.", this);
        return;
    }
    const auto before = view_name_;
    const auto name
        = ask_text(this, {.title = "Ansicht umbenennen", .prompt = "Neuer Name:", .initial = to_qt(before)});
    if (name)
        change_views([before, after = from_qt(*name)](auto& views) { views.rename(before, after); },
            from_qt(*name), "Ansicht umbenannt: " + *name);
}

void ContactsTab::delete_view()
{
    if (ContactsSavedViews::is_default(view_name_)) {
        notify_info("Ansichten", "Standardansichten können nicht gelöscht werden.", this);
        return;
    }
    const auto name = view_name_;
    if (notify_confirm(
            "Ansicht löschen", to_qt("Ansicht '" + name + "' wirklich löschen?"), this, {.loses_data = true}))
        change_views([name](auto& views) { views.remove(name); }, ACTIVE_CUSTOMERS,
            to_qt("Ansicht gelöscht: " + name));
}

void ContactsTab::show_menu(const QPoint& position, const Contact& contact)
{
    QMenu menu(this);
    menu.addAction("Öffnen", this, guarded("contacts.edit", [this] { edit_selected(); }));
    menu.addAction(
        "Belege anzeigen", this, guarded("contacts.invoices", [this] { commands_.show_invoices(); }));
    menu.addSeparator();
    // A contact that is no customer must be a vendor: vendor() is used here without a test.
    const auto email = contact.customer() ? contact.customer()->email : contact.vendor()->contact_email;
    const std::pair<const char*, std::string> texts[]
        = {{"Name", contact.name()}, {"Nummer", contact.number()}, {"E-Mail", email}};
    // Blank values get no entry. The label is shortened by menu_text, while the whole trimmed
    // value is copied.
    for (const auto& [label, text] : texts)
        if (const auto value = trimmed(text); !value.empty())
            menu.addAction(
                QString(label) + " kopieren: " + menu_text(value), this, [this, value] { copy(value); });
    menu.exec(position);
}

void ContactsTab::copy(const std::string& text)
{
    QGuiApplication::clipboard()->setText(to_qt(text));
    say("Kopiert: " + to_qt(first_characters(text, 60)));
}

void ContactsTab::edit_selected()
{
    const auto* contact = selected();
    if (!contact) {
        notify_warning("Kontakte", "Bitte zuerst einen Kontakt auswählen.", this);
        return;
    }
    const auto copy = *contact; // the list may be read anew while the dialog is open
    show_saved(editing_.edit(copy), copy.customer() ? "Kunde gespeichert: " : "Lieferant gespeichert: ");
}

void ContactsTab::show_saved(const std::optional<ContactKey>& saved, const QString& message)
{
    // Without a key there is nothing to show: list, selection and status line stay as they are.
    if (!saved)
        return;
    // Has to be set before the reload, whose answer selects this contact and, if the present
    // filters hide it, switches to a view that shows it.
    wanted_ = saved;
    say(message + to_qt(saved->name));
    reload();
}

// The plainest view that contains the contact: its type, no search, and the archived status if it
// is archived. Without a repository it counts as not archived. reload compares view_ with this to
// tell whether switching views could still help.
ContactsSavedView ContactsTab::view_showing(const ContactKey& key) const
{
    const auto store = app_.repositories().repo();
    ContactsSavedView view;
    view.type = key.type == ContactType::customer ? "Kunden" : "Lieferanten";
    if (store && is_archived(*store, key.type, key.number))
        view.status = "Archiviert";
    return view;
}

// Whatever the list was filtered by, it shows the contact after the next reload.
void ContactsTab::list_contact(const ContactKey& key)
{
    const auto view = view_showing(key);
    // Archived is tested first: an archived vendor gets the name ARCHIVED_CONTACTS, while
    // view.type still limits the list to "Lieferanten".
    show_instead(view.status == "Archiviert"           ? ARCHIVED_CONTACTS
            : key.type == parties::ContactType::vendor ? ACTIVE_VENDORS
                                                       : ACTIVE_CUSTOMERS,
        view);
    wanted_ = key;
    reload_timer_.start(0);
}

void ContactsTab::show_contact(ContactType type, const std::string& number)
{
    // The tab is shown first, so that show_instead notes the visit that this jump begins and not
    // the one before it.
    app_.show_tab(*this);
    list_contact({type, number, {}});
}

void ContactsTab::create_vendor(const parties::Vendor& prefill, const std::string& incoming_id)
{
    app_.show_tab(*this);
    show_saved(editing_.create_vendor(prefill, incoming_id), "Lieferant gespeichert: ");
}

void ContactsTab::complete_vendor(const std::string& number, const parties::Vendor& prefill)
{
    app_.show_tab(*this);
    // Unlike show_saved, this switches the view in any case and leaves the status line alone.
    if (const auto vendor = editing_.complete_vendor(number, prefill))
        list_contact(*vendor);
}

// Counterpart of apply_navigation_payload. With nothing selected the type reads "customer", but
// number and name are empty, so no contact is looked for on the way back.
NavigationPayload ContactsTab::state() const
{
    const auto* contact = selected();
    return {{"contact_type", contact && contact->vendor() ? "vendor" : "customer"},
        {"contact_number", contact ? contact->number() : ""},
        {"contact_name", contact ? contact->name() : ""}, {"contact_id", contact ? contact->id() : ""},
        {"search_text", view_.search}, {"view_name", view_name_}, {"view", to_json(view_)}};
}

void ContactsTab::apply_navigation_payload(const NavigationPayload& payload)
{
    // A stored view replaces all filters. Without one, the present filters stay and just the
    // search text is taken over, if there is any.
    auto view = view_;
    if (const auto& stored = get(payload, "view"); stored.is_object())
        view = view_from_json(stored);
    else if (const auto search = text_at(payload, "search_text"); !search.empty())
        view.search = search;
    show_instead(text_at(payload, "view_name", view_name_), view);
    // Either a number or a name is enough to look for a contact; an id alone is not. A type that
    // does not start with "customer" counts as vendor.
    if (const auto number = trimmed_at(payload, "contact_number"), name = text_at(payload, "contact_name");
        !number.empty() || !name.empty())
        wanted_ = ContactKey{text_at(payload, "contact_type").starts_with("customer") ? ContactType::customer
                                                                                      : ContactType::vendor,
            number, name, text_at(payload, "contact_id")};
    reload_timer_.start(0);
}

void ContactsTab::import(const ContactVariant& variant)
{
    const auto result = editing_.import(variant);
    if (!result)
        return;
    reload();
    say(QString("Kontakte-Import abgeschlossen: %1 neu, %2 aktualisiert, %3 übersprungen, %4 fehlerhaft")
            .arg(result->created)
            .arg(result->updated)
            .arg(result->skipped)
            .arg(result->failed));
}

void ContactsTab::on_received_document_changed(const std::string&)
{
    // A hidden tab can wait: on_tab_activated reloads it anyway.
    if (isVisible())
        reload_timer_.start(0);
}

void ContactsTab::on_runtime_repo_rebind()
{
    list_reader_.forget();
    figures_reader_.forget();
    take_view_back();
    // A new vector instead of clearing the old one, which running work may still be reading. The
    // new pointer also makes read_figures drop an answer that belongs to the former contacts.
    contacts_ = std::make_shared<std::vector<Contact>>();
    figures_.reset();
    figures_state_ = FiguresState::loading;
    filters_->set_figures_known(false);
    views_ = ContactsSavedViews::read(app_.repositories().repo().get());
    // The other repository may not know the view by this name.
    if (!views_.find(view_name_))
        view_name_ = views_.names().front();
    filters_->show_view_names(views_.names(), view_name_);
    // Also empties the selection, so commands_ and the card let go of a contact from the former
    // repository.
    show_rows({});
    if (app_.repositories().repo())
        reload_timer_.start(0);
}

}
