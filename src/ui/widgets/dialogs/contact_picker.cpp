/*
 * Lets the user pick a customer or vendor from one searchable list. load_contacts() reads both
 * kinds into a common record and sorts them, and the dialog shows them as rows that carry their
 * index in that vector. Filtering and taking go from the row back to the record through this
 * index. The result is set only when a row is taken, so a cancelled dialog returns nothing.
 */
#include "ui/widgets/dialogs/contact_picker.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/widget_habits.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("contact_picker");

constexpr const char* CUSTOMER = "customer";
constexpr const char* VENDOR = "vendor";

// A list that cannot be read leaves the dialog usable with the other one.
template <class Load>
void try_to(const char* what, Load load)
{
    try {
        load();
    } catch (const std::exception& error) {
        LOG.warning("{} not listed: {}", what, error.what());
    }
}

// The customer number serves both as contact_id and as number. Since it may be empty, the key is
// what identifies the customer.
ContactPick pick_customer(const parties::Customer& customer)
{
    return {CUSTOMER, customer.customer_number, key_of(customer), customer.customer_number,
        name_with_department(customer), customer.email, parties::to_json(customer)};
}

// The key stays empty for a vendor, who is known by his number alone.
ContactPick pick_vendor(const parties::Vendor& vendor)
{
    return {VENDOR, vendor.vendor_number, {}, vendor.vendor_number, vendor.name, vendor.contact_email,
        parties::to_json(vendor)};
}

// contacts_ and the rows of list_ belong together: "index" in a row is a position in contacts_,
// valid until the next load().
class ContactPickerDialog final : public QDialog {
public:
    ContactPickerDialog(QWidget* parent, std::shared_ptr<database::SQLiteStore> store, ContactTypes types)
        : QDialog(parent), store_(std::move(store)), types_(types), type_(named(new QComboBox, "type")),
          search_(make_search_field("search"))
    {
        setObjectName(QStringLiteral("contact_picker"));
        setWindowTitle(QStringLiteral("Kontakt auswählen"));
        resize(760, 520);

        list_ = new DocumentListView(
            {{.id = "type", .label = "Typ"}, {.id = "number", .label = "Nummer", .is_main = true},
                {.id = "name", .label = "Name", .stretch = true, .is_main = true},
                {.id = "email", .label = "E-Mail"}},
            {.show_search = false});
        list_->setObjectName(QStringLiteral("contacts"));
        list_->on_double_click = [this](const Json&) { take(); };
        // Runs for rows while the list filters, and reads needle_ rather than the search field.
        // Whoever changes the search must set needle_ before the refresh.
        list_->set_filter_fn([this](const Json& row) {
            return matches_contact(contacts_[get(row, "index").get<size_t>()], needle_);
        });

        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
        column->setSpacing(GAP);
        column->addLayout(make_filters());
        column->addWidget(list_, 1);
        column->addLayout(make_buttons());
        load();
        search_->setFocus();
    }

    std::optional<ContactPick> pick() const { return pick_; }

private:
    QHBoxLayout* make_filters()
    {
        // Its empty data reaches the list as an empty filter value for "contact_type"; the other
        // two entries carry the very strings that load() puts into the rows.
        type_->addItem(QStringLiteral("Alle"), QString());
        if (types_ != ContactTypes::vendors)
            type_->addItem(QStringLiteral("Kunden"), QLatin1String(CUSTOMER));
        if (types_ != ContactTypes::customers)
            type_->addItem(QStringLiteral("Lieferanten"), QLatin1String(VENDOR));
        type_->setMinimumWidth(140);
        search_->setPlaceholderText(QStringLiteral("Suche Name/Nummer/E-Mail"));
        search_->setAccessibleName(QStringLiteral("Suche"));
        auto* reload = make_icon_button("reload", QStringLiteral("↻"), QStringLiteral("Neu laden"));
        // activated comes only from the user's choice, so filling the box here does not start a
        // filter before the list has rows.
        connect(type_, &QComboBox::activated, this, guarded("contacts.type", [this] { filter(); }));
        connect(search_, &QLineEdit::textChanged, this, guarded("contacts.search", [this] { filter(); }));
        connect(reload, &QPushButton::clicked, this, guarded("contacts.reload", [this] { load(); }));

        auto* label = make_label(QStringLiteral("Typ:"), TextRole::muted);
        label->setBuddy(type_);
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addWidget(label);
        row->addWidget(type_);
        row->addWidget(search_, 1);
        row->addWidget(reload);
        return row;
    }

    QHBoxLayout* make_buttons()
    {
        auto* take_button = make_button("take", QStringLiteral("Übernehmen"), Tone::info, Emphasis::filled);
        auto* cancel = make_button("cancel", QStringLiteral("Abbrechen"), Tone::quiet);
        // Return in the search field therefore triggers take(), which accepts a single remaining
        // row without a click.
        take_button->setDefault(true);
        connect(take_button, &QPushButton::clicked, this, [this] { take(); });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addStretch();
        for (QPushButton* button : {take_button, cancel}) {
            button->setMinimumWidth(120);
            row->addWidget(button);
        }
        return row;
    }

    void load()
    {
        // From here until set_data() the list still holds rows with indexes into the former
        // vector, so nothing may filter or read the list in between.
        contacts_ = load_contacts(store_.get(), types_);
        std::vector<Json> rows;
        for (size_t index = 0; index < contacts_.size(); ++index) {
            const ContactPick& contact = contacts_[index];
            // "index" and "contact_type" have no column. The first leads back to the record, the
            // second is what the type filter compares, since "type" holds the German word.
            rows.push_back({{"type", contact.contact_type == CUSTOMER ? "Kunde" : "Lieferant"},
                {"number", contact.number}, {"name", contact.name}, {"email", contact.email},
                {"index", index}, {"contact_type", contact.contact_type}});
        }
        list_->set_data(std::move(rows));
        // After a reload the type and the search text that are still set apply to the new rows.
        filter();
    }

    void filter()
    {
        needle_ = from_qt(search_->text());
        list_->set_filter("contact_type", from_qt(selected_entry(type_)));
        list_->refresh();
    }

    void take()
    {
        // With nothing selected, a search that leaves one row is clear enough, and that row is
        // taken. With none or several left the dialog stays open.
        if (list_->get_selected().empty() && list_->shown_count() == 1)
            list_->select_by_index(0);
        const auto rows = list_->get_selected();
        if (rows.empty())
            return;
        // Copied before the dialog closes, so the caller can read it through pick() after exec()
        // has returned.
        pick_ = contacts_[get(rows.front(), "index").get<size_t>()];
        accept();
    }

    std::shared_ptr<database::SQLiteStore> store_;
    ContactTypes types_;
    QComboBox* type_;
    QLineEdit* search_;
    DocumentListView* list_;
    std::vector<ContactPick> contacts_;
    std::string needle_;
    std::optional<ContactPick> pick_;
};

}

// Without a store the result is empty, not an error.
std::vector<ContactPick> load_contacts(const database::SQLiteStore* store, ContactTypes types)
{
    std::vector<ContactPick> contacts;
    if (!store)
        return contacts;
    if (types != ContactTypes::vendors) {
        // Each kind is read in its own try_to(), so a failure here does not keep the vendors from
        // being listed.
        try_to("Customers", [&] {
            for (const parties::Customer& customer : parties::Customers(*store).list_customers())
                contacts.push_back(pick_customer(customer));
        });
    }
    if (types != ContactTypes::customers) {
        try_to("Vendors", [&] {
            for (const parties::Vendor& vendor : parties::Vendors(*store).list_active_vendors())
                contacts.push_back(pick_vendor(vendor));
        });
    }
    std::vector<std::pair<std::string, size_t>> order;
    // The zero byte sorts before every other character, so a name comes before its longer forms
    // whatever the numbers are: "Meier" with 90 stands before "Meier AG" with 10. Numbers compare
    // as text, which puts "10" before "9". For equal names and numbers the index decides and keeps
    // the order of loading, customers first.
    for (size_t i = 0; i < contacts.size(); ++i)
        order.emplace_back(to_lower(contacts[i].name) + '\0' + to_lower(contacts[i].number), i);
    std::sort(order.begin(), order.end());
    std::vector<ContactPick> sorted;
    // Each index occurs once, so every record can be moved out of the old vector.
    for (const auto& [key, index] : order)
        sorted.push_back(std::move(contacts[index]));
    return sorted;
}

bool matches_contact(const ContactPick& contact, const std::string& search_text)
{
    // The three fields are searched as one text joined by spaces, so a search may run across them:
    // "17 mei" finds number 17 with the name Meier. A blank search matches everyone.
    const std::string needle = to_lower(trimmed(search_text));
    return needle.empty()
        || to_lower(contact.number + " " + contact.name + " " + contact.email).find(needle)
        != std::string::npos;
}

std::optional<ContactPick> open_contact_picker(
    QWidget* parent, std::shared_ptr<database::SQLiteStore> store, ContactTypes types)
{
    // The window that contains the caller becomes the parent, not the small widget from which the
    // picker was opened.
    ContactPickerDialog dialog(parent ? parent->window() : nullptr, std::move(store), types);
    dialog.exec();
    return dialog.pick();
}

}
