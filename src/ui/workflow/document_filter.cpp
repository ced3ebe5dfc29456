/*
 * Builds the filter line with its two lists and the search field, and keeps the filter that says
 * which documents are shown. What the user types or picks goes through apply(), which reads the
 * controls into filter_ and emits changed(). An extended search and a restored view set the
 * controls first and then put into filter_ what these can't show. So filter_ may hold more than
 * the controls do, and the next apply() drops that surplus. A jump into this view parks the user's
 * own choices in own_ until take_choices_back() restores them.
 */
#include "ui/workflow/document_filter.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/contact_picker.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"
#include "ui/workflow/extended_search.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

namespace orvedo::ui {

namespace {

constexpr int TYPING_PAUSE_MS = 300;
constexpr int LIST_WIDTH = 120;
constexpr int MOST_LIST_WIDTH = 260;
constexpr int LEAST_SEARCH_WIDTH = 160;

// As views are remembered and handed over between tabs.
struct TypeChoice {
    // The label is shown, the name is written into remembered views, and doc_type is the item's
    // data that goes into the filter.
    const char* label;
    const char* name;
    const char* doc_type;
};
// The constructor fills the type list in this order, and state() uses the list's current index to
// find the name here. Sorting the list or adding items to it elsewhere would break that match.
constexpr TypeChoice TYPES[] = {
    {"Alle", "all", ""},
    {"Rechnungen", "Rechnungen", sales::DocumentType::INVOICE},
    {"Angebote", "Angebote", sales::DocumentType::OFFER},
    {"ABs", "ABs", sales::DocumentType::OC},
};

// What an extended search asks for beyond the controls, or the way from a contact to his invoices.
struct Detail {
    const char* name;
    std::string& value;
};
// The entries refer to strings inside the given filter, so one table serves state() for reading
// and restore() for writing. The filter has to outlive the result.
std::vector<Detail> details_of(WorkflowFilter& filter)
{
    auto& archive = filter.archive;
    return {{"search", archive.search}, {"customer", archive.customer},
        {"customer_number", archive.customer_number}, {"date_from", filter.date_from},
        {"date_to", filter.date_to}};
}
struct Limit {
    const char* name;
    std::optional<double> WorkflowFilter::*value;
};
// Apart from the texts above because a limit may be unset: state() writes only those that are set,
// so a limit of 0 stays distinct from none.
constexpr Limit LIMITS[]
    = {{"amount_from", &WorkflowFilter::amount_from}, {"amount_to", &WorkflowFilter::amount_to}};

// findData() returns -1 for a value that no entry carries; max() turns that into 0, the first
// entry. So a filled list always has a current entry, which state() needs as an index.
void choose(QComboBox* list, const QString& value)
{
    list->setCurrentIndex(std::max(list->findData(value), 0));
}

QComboBox* make_list(const char* name, const QString& description)
{
    auto* list = named(new QComboBox, name);
    list->setAccessibleName(description);
    list->setMinimumWidth(LIST_WIDTH);
    set_place(list, Place::card);
    return list;
}

}

DocumentFilter::DocumentFilter(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), row_(new QHBoxLayout), type_(make_list("filter_type", "Dokumenttyp")),
      status_(make_list("filter_status", "Status")), search_(make_search_field("filter_search"))
{
    for (const auto& type : TYPES)
        type_->addItem(type.label, type.doc_type);
    status_->addItem("Alle", "");
    for (const auto& status : sales::get_all_statuses())
        status_->addItem(to_qt(sales::get_status_label(status)), to_qt(status));
    search_->setPlaceholderText("Nummer oder Kunde...");
    search_->setAccessibleName("Suche");
    set_place(search_, Place::card);

    // In a narrow window the search moves below the lists, with all its buttons.
    auto* lines = new FlowLayout(this, GAP);
    for (auto* list : {type_, status_}) {
        list->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        list->setMaximumWidth(MOST_LIST_WIDTH);
        lines->addWidget(list);
    }
    auto* search = new QWidget;
    search->setLayout(row_);
    search->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    lines->addWidget(search);
    row_->setContentsMargins(0, 0, 0, 0);
    row_->setSpacing(GAP);
    search_->setMinimumWidth(LEAST_SEARCH_WIDTH);
    row_->addWidget(search_, 1);
    const auto add_button
        = [this](const char* name, const char* symbol, const char* description, auto action) {
              auto* button = make_icon_button(name, symbol, description);
              row_->addWidget(button);
              connect(button, &QPushButton::clicked, this, guarded(name, std::move(action)));
          };
    add_button("filter_apply", "🔍", "Suchen", [this] { apply(); });
    add_button("filter_extended", "…", "Erweiterte Suche", [this] { search_extended(); });
    add_button("filter_clear", "✖", "Filter zurücksetzen", [this] { clear(); });
    add_button("filter_customer", "👤", "Kunde auswählen", [this] { pick_customer(); });

    // Each keystroke restarts the timer, so the filter is applied once, 300 ms after the last one:
    // keys at 0, 100 and 250 ms lead to one apply() at 550 ms.
    typing_.setSingleShot(true);
    typing_.setInterval(TYPING_PAUSE_MS);
    connect(&typing_, &QTimer::timeout, this, guarded("workflow.filter", [this] { apply(); }));
    // textEdited comes only from the user's typing, not from setText(), so set_controls() doesn't
    // start the pause. The same holds for activated below, which setCurrentIndex() doesn't emit.
    connect(search_, &QLineEdit::textEdited, &typing_, qOverload<>(&QTimer::start));
    connect(search_, &QLineEdit::returnPressed, this, guarded("workflow.filter", [this] { apply(); }));
    for (auto* list : {type_, status_})
        connect(list, &QComboBox::activated, this, guarded("workflow.filter", [this] { apply(); }));
}

// Reads the controls alone: dates, amounts, customer and customer number stay at their defaults.
WorkflowFilter DocumentFilter::chosen() const
{
    WorkflowFilter filter;
    filter.doc_type = from_qt(type_->currentData().toString());
    if (const auto status = from_qt(status_->currentData().toString()); !status.empty())
        filter.archive.status = {status};
    filter.archive.search = trimmed(from_qt(search_->text()));
    return filter;
}

void DocumentFilter::apply()
{
    // Enter, a list or a button may come while the pause still runs; without the stop, changed()
    // would be emitted a second time for the same input.
    typing_.stop();
    filter_ = chosen();
    emit changed();
}

// Changes only what is seen. The caller still has to set filter_ and emit changed(), or call
// apply(), which does both.
void DocumentFilter::set_controls(const QString& type, const QString& status, const QString& search)
{
    choose(type_, type);
    choose(status_, status);
    search_->setText(search);
}

void DocumentFilter::clear()
{
    set_controls({}, {}, {});
    apply();
}

// The customer number comes first and is named itself; the other details only give a general hint.
// The amounts are tested for being set, so a limit of 0 counts too.
QString DocumentFilter::note() const
{
    if (const auto& number = filter_.archive.customer_number; !number.empty())
        return "nur Kundennummer " + to_qt(number);
    const bool is_extended = !filter_.archive.customer.empty() || !filter_.date_from.empty()
        || !filter_.date_to.empty() || filter_.amount_from || filter_.amount_to;
    return is_extended ? QStringLiteral("erweiterte Suche") : QString();
}

Json DocumentFilter::state() const
{
    const auto status = from_qt(status_->currentData().toString());
    Json state
        = {{"search_text", from_qt(search_->text())}, {"filter_type", TYPES[type_->currentIndex()].name},
            {"filter_status", status.empty() ? "all" : status}};
    // While the pause runs, filter_ lags behind the search field. chosen() then gives what is
    // about to apply, and that no longer has the details of an earlier extended search.
    auto filter = typing_.isActive() ? chosen() : filter_;
    auto& details = state["details"] = Json::object();
    for (const auto& [name, value] : details_of(filter))
        details[name] = value;
    for (const auto& [name, value] : LIMITS)
        if (filter.*value)
            details[name] = *(filter.*value);
    return state;
}

void DocumentFilter::restore(const Json& state)
{
    const auto name = text_at(state, "filter_type");
    const auto* type = std::ranges::find_if(TYPES, [&](const TypeChoice& each) { return each.name == name; });
    set_controls(type == std::end(TYPES) ? "" : type->doc_type,
        to_qt(to_upper(trimmed_at(state, "filter_status"))), to_qt(text_at(state, "search_text")));
    // A pause left over from typing would end in apply() and wipe the details that are put in
    // below.
    typing_.stop();
    filter_ = chosen();
    // Has to follow chosen(), which replaces the whole filter. A state without details leaves just
    // what the controls say.
    if (const auto& details = get(state, "details"); details.is_object()) {
        // The const belongs to the binding, not to the string it refers to, so the assignment
        // writes into filter_.
        for (const auto& [name, value] : details_of(filter_))
            value = text_at(details, name);
        for (const auto& [name, value] : LIMITS)
            if (!is_missing(details, name))
                filter_.*value = number_at(details, name);
    }
    emit changed();
}

// The search with all that belongs to it counts as one choice.
FilterState DocumentFilter::choices() const
{
    auto state = this->state();
    Json search = {{"search_text", state["search_text"]}, {"details", state["details"]}};
    const bool has_none = search["search_text"] == "" && std::ranges::all_of(search["details"], is_unset);
    // Null stands for no search at all; take_choices_back() turns it into an empty object again.
    return {{"filter_type", state["filter_type"]}, {"filter_status", state["filter_status"]},
        {"search", has_none ? Json() : std::move(search)}};
}

void DocumentFilter::show_instead(const Json& state)
{
    // Must be read before restore() overwrites the controls and filter_. own_ gets both the former
    // choices and those of the jump.
    const auto now = choices();
    restore(state);
    own_.set_aside(now, choices());
}

// No control shows the customer number, so it travels in the details and appears through note():
// "10001" gives "nur Kundennummer 10001".
void DocumentFilter::show_customer_invoices(const std::string& customer_number)
{
    show_instead({{"filter_type", "Rechnungen"}, {"details", {{"customer_number", customer_number}}}});
}

void DocumentFilter::take_choices_back()
{
    // Without this, each ordinary visit would go through restore(), which emits changed() although
    // nothing differs.
    if (!own_.are_aside())
        return;
    const auto own = own_.take_back(choices());
    // The parked search already has the shape of a state, with search_text and details, so only
    // type and status have to be added before restore() can read it.
    auto state = own.at("search").is_null() ? Json::object() : own.at("search");
    state["filter_type"] = own.at("filter_type");
    state["filter_status"] = own.at("filter_status");
    restore(state);
}

void DocumentFilter::pick_customer()
{
    attempt(this, {"Kontakt-Picker", "Kundenauswahl fehlgeschlagen: "}, [this] {
        const auto customer = open_contact_picker(this, app_.repositories().repo(), ContactTypes::customers);
        // A cancelled choice, or a contact with neither name nor number, leaves the filter as it
        // is.
        if (!customer || (customer->name.empty() && customer->number.empty()))
            return;
        search_->setText(to_qt(text_or(customer->key.name, customer->number))); // as documents name him
        apply();
    });
}

void DocumentFilter::search_extended()
{
    const auto wanted = ask_extended_search(this);
    if (!wanted)
        return;
    // A pending apply() would replace the extended filter by what the controls show.
    typing_.stop();
    const auto& archive = wanted->archive;
    // The controls can show only part of the result: the first status, and the customer where no
    // search text was given. filter_ takes all of it below.
    set_controls(to_qt(wanted->doc_type), archive.status.empty() ? QString() : to_qt(archive.status.front()),
        to_qt(archive.search.empty() ? archive.customer : archive.search));
    filter_ = *wanted;
    emit changed();
}

}
