/*
 * Loads customers and vendors from the store, decides which of them a view shows and turns them
 * into the rows of the list. read_contacts() prepares a search text for each contact, which
 * shows() later matches against the view. build_contact_rows() applies the order of the view but
 * not its filters, and each row carries the place of its contact in the vector. Figures come as a
 * pointer: while it is null, finance filters and sorting have no effect and the finance marker
 * stays empty.
 */
#include "ui/contacts/contact_rows.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <numeric>

namespace orvedo::ui {

using parties::Customer;
using parties::Vendor;

namespace {

const Logger LOG("contacts_tab");

// A text of nothing but blanks counts as missing.
bool all_filled(std::initializer_list<std::string> texts)
{
    return std::ranges::none_of(texts, [](const std::string& text) { return trimmed(text).empty(); });
}

std::string master_data_marker(const std::string& number, const std::string& name, const std::string& datev)
{
    const bool complete = all_filled({number, name});
    const bool has_datev = all_filled({datev});
    return complete && has_datev ? "OK"
        : complete               ? "DATEV fehlt"
        : has_datev              ? "Pflicht fehlt"
                                 : "Pflicht + DATEV fehlt";
}

// Without an electronic address the e-invoice names his e-mail address.
bool is_ready_for_einvoice(const Customer& customer)
{
    const bool has_mail = !trimmed(customer.email).empty() || !trimmed(customer.contact_email).empty();
    // The address may stand in either of two members for postcode and country. With an electronic
    // address its scheme is required and an e-mail address does not make up for it; without one,
    // either of the two e-mail addresses is enough.
    return all_filled({customer.street, text_or(customer.postcode, customer.zip), customer.city,
               text_or(customer.country_code, customer.country)})
        && (trimmed(customer.endpoint_id).empty() ? has_mail : all_filled({customer.endpoint_scheme}));
}

// The members that customers and vendors call alike.
template <class Record>
Json common_cells(const Record& record, const char* type, const std::string& number,
    const std::string& postcode, const std::string& email)
{
    // `updated_at` stays empty for customers; cells_of() fills it in for vendors.
    return {{"type", type}, {"number", number}, {"name", record.name}, {"zip", postcode},
        {"city", record.city}, {"country", text_or(record.country_code, record.country)}, {"email", email},
        {"updated_at", ""}};
}

Json cells_of(const Contact& contact)
{
    if (const auto* customer = contact.customer()) {
        auto cells = common_cells(*customer, "Kunde", customer->customer_number,
            text_or(customer->zip, customer->postcode), customer->email);
        // search_text() reads the cells too, so the search goes by the name as the list shows it.
        cells["name"] = name_with_department(*customer);
        return cells;
    }
    // The record is one of two kinds, so when it is no customer the pointer to the vendor cannot
    // be null.
    const auto& vendor = *contact.vendor();
    auto cells
        = common_cells(vendor, "Lieferant", vendor.vendor_number, vendor.postcode, vendor.contact_email);
    cells["updated_at"] = vendor.updated_at;
    return cells;
}

std::string search_text(const Contact& contact)
{
    const auto cells = cells_of(contact);
    std::vector<std::string> texts;
    // These cells must stay strings, as get() throws on anything else. They are joined in this
    // order with a blank between: number "K-1" and name "Meyer" begin the text "k-1 meyer", so a
    // search for "1 mey" finds the contact as well.
    for (const char* key : {"number", "name", "email", "city", "zip", "country"})
        texts.push_back(cells[key].get<std::string>());
    return to_lower(join(texts, " "));
}

template <class Record>
void add_contacts(std::vector<Contact>& contacts, std::vector<Record> records)
{
    for (auto& record : records) {
        // The record is moved into the list first and the search text is made from the stored
        // contact, since `record` is no longer usable after the move.
        auto& contact = contacts.emplace_back(Contact{std::move(record), {}});
        contact.search_text = search_text(contact);
    }
}

std::string marker_of(const Contact& contact, const ContactFigures* figures)
{
    // Empty means that the figures are not known yet, unlike the dash, which means that there is
    // nothing to do.
    if (!figures)
        return {};
    const auto* customer = contact.customer();
    return customer ? finance_marker(figures->customer(*customer))
                    : finance_marker(figures->vendor(contact.number()));
}

bool is_urgent(const Contact& contact, const ContactFigures* figures)
{
    // Vendors are never urgent; for customers one overdue item or an active dunning is enough.
    if (!figures || !contact.customer())
        return false;
    const auto summary = figures->customer(*contact.customer());
    return summary.overdue_count > 0 || summary.dunning_active();
}

// Greater comes first; equal contacts keep their order.
template <class Key>
void sort_by(std::vector<size_t>& order, const std::vector<Contact>& contacts, const ContactFigures& figures,
    Key CustomerFinanceSummary::*key)
{
    // The keys are fetched once per contact and stand at the same places as the contacts, so
    // comparing needs no look-up. Vendors get an empty key. Keys of 0, 50 and 20 turn the order 0,
    // 1, 2 into 1, 2, 0.
    std::vector<Key> keys;
    for (const auto& contact : contacts)
        keys.push_back(contact.customer() ? figures.customer(*contact.customer()).*key : Key());
    std::ranges::stable_sort(order, [&](size_t a, size_t b) { return keys[a] > keys[b]; });
}

std::vector<size_t> sorted(
    const std::vector<Contact>& contacts, const std::string& finance_sort, const ContactFigures* figures)
{
    // Places are sorted instead of contacts, so the vector stays as it is. Without figures, and
    // for any other sort such as STANDARD_SORT, the stored order remains.
    std::vector<size_t> order(contacts.size());
    std::iota(order.begin(), order.end(), size_t(0));
    if (!figures)
        return order;
    if (finance_sort == "overdue_amount_total desc")
        sort_by(order, contacts, *figures, &CustomerFinanceSummary::overdue_amount_total);
    else if (finance_sort == "open_amount_total desc")
        sort_by(order, contacts, *figures, &CustomerFinanceSummary::open_amount_total);
    else if (finance_sort == "last_dunning_date desc")
        sort_by(order, contacts, *figures, &CustomerFinanceSummary::last_dunning_date);
    return order;
}

}

StoredContacts read_contacts(const database::SQLiteStore& store, const std::string& status)
{
    const parties::Customers customers(store);
    const parties::Vendors vendors(store);
    // The status has a say only here: shows() does not look at it, so another status calls for
    // reading again. Anything but the two known words reads vendors with `Which::all` and
    // customers as for "Aktiv".
    const bool archived = status == "Archiviert";
    const auto which = archived ? parties::Vendors::Which::archived
        : status == "Aktiv"     ? parties::Vendors::Which::active
                                : parties::Vendors::Which::all;
    StoredContacts read;
    // Half of the list is better than none.
    const auto add = [&](const char* whom, const auto& list) {
        // The query runs in here and not where add() is called, so that its failure is caught as
        // well and the other kind of contact is still read.
        try {
            add_contacts(read.contacts, list());
        } catch (const std::exception& error) {
            LOG.error("KontakteTab: {} konnten nicht geladen werden: {}", whom, error.what());
            read.problem = fmt::format("{} konnten nicht geladen werden: {}", whom, error.what());
        }
    };
    add("Kunden",
        [&] { return archived ? customers.list_archived_customers() : customers.list_customers(); });
    add("Lieferanten", [&] { return vendors.list_vendors(which); });
    return read;
}

bool shows(const ContactsSavedView& view, const Contact& contact, const ContactFigures* figures)
{
    if ((view.type == "Kunden" && !contact.customer()) || (view.type == "Lieferanten" && !contact.vendor()))
        return false;
    // An empty search is found in every text and so lets everybody pass. The search text is
    // already in lower case, so only the typed words need converting: " K-1 " becomes "k-1".
    if (contact.search_text.find(to_lower(trimmed(view.search))) == std::string::npos)
        return false;
    if (!figures || !(view.finance_has_open || view.finance_overdue || view.finance_dunning))
        return true;
    // The finance filters ask about customers, so a single one of them takes all vendors off the
    // list.
    if (!contact.customer())
        return false;
    const auto summary = figures->customer(*contact.customer());
    // Filters that are set must all hold: with open and overdue both set, a customer with 2 open
    // items and none overdue stays out.
    return (!view.finance_has_open || summary.open_items_count > 0)
        && (!view.finance_overdue || summary.overdue_count > 0)
        && (!view.finance_dunning || summary.dunning_active());
}

std::vector<Json> build_contact_rows(
    const std::vector<Contact>& contacts, const ContactsSavedView& view, const ContactFigures* figures)
{
    std::vector<Json> rows;
    rows.reserve(contacts.size());
    for (const size_t index : sorted(contacts, view.finance_sort, figures)) {
        const auto& contact = contacts[index];
        auto row = cells_of(contact);
        row["quality"]
            = std::visit([](const auto& record) { return quality_marker(record); }, contact.record);
        row["finance"] = marker_of(contact, figures);
        row["urgent"] = is_urgent(contact, figures);
        // The place in `contacts`, not the position of the row. It leads back to the contact only
        // as long as that vector is unchanged.
        row["index"] = index;
        // The type comes first because the two tables number their rows separately: id 7 in both
        // gives "Kunde7" and "Lieferant7".
        row["id"] = text_at(row, "type") + contact.id(); // without a number, two may share a name
        rows.push_back(std::move(row));
    }
    return rows;
}

std::string quality_marker(const Customer& customer)
{
    const auto marker
        = master_data_marker(customer.customer_number, customer.name, customer.datev_debtor_number);
    if (is_ready_for_einvoice(customer))
        return marker;
    // "OK" is dropped, so complete master data without e-invoice data gives just "E-Rech. fehlt".
    return (marker == "OK" ? "" : marker + " + ") + "E-Rech. fehlt";
}

std::string quality_marker(const Vendor& vendor)
{
    // Either of the two DATEV numbers will do, and the e-invoice is not asked about for vendors.
    return master_data_marker(vendor.vendor_number, vendor.name,
        text_or(vendor.datev_creditor_account_no, vendor.datev_creditor_number));
}

}
