/*
 * Stores the rows of the table customers and finds the one whom a document or a choice means.
 * Whole customers are read through read_customers, whose column list and read_customer have to
 * keep the same order. Writing goes from customer_row to store_row, which updates or inserts,
 * moves replaced values into the former columns and appends to the journal; the audit trail
 * follows. find_meant_customer gathers candidates by number, then by name, and leaves the choice
 * to find_meant. Deleting sets a flag, so a lookup has to say whether it wants deleted rows.
 */
#include "parties/customers.h"

#include "database/store_sql.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "parties/countries.h"
#include "parties/meant_customer.h"
#include "parties/record_audit.h"

#include <algorithm>
#include <fmt/format.h>
#include <set>

namespace orvedo::parties {

using namespace database;

namespace {

// A row with NULL in is_deleted counts as active; a bare comparison with 0 would leave it out.
constexpr const char* ACTIVE = "COALESCE(is_deleted, 0) = 0";

// Whoever may only read finds a shared database as its writers' version has left it: without newer columns.
bool keeps_former_ones(SQLite::Database& db)
{
    // This column answers for all three: where it exists, read_numbered and read_namesakes also
    // name former_numbers and former_names in their SQL.
    return column_exists(db, "customers", "former_addresses");
}

// As `read_customer` takes them.
std::string columns_to_read(SQLite::Database& db)
{
    std::set<std::string> present;
    for (const auto& name : column_names(db, "customers"))
        present.insert(to_lower(name));
    std::vector<std::string> columns;
    // A missing column is selected as NULL instead of being left out, so that the positions after
    // it stay as read_customer counts them.
    const auto add = [&](const char* name) { columns.emplace_back(present.contains(name) ? name : "NULL"); };
    for (const auto& field : customer_columns())
        add(field.name);
    // These follow the fields of customer_columns in the order in which read_customer takes them;
    // a change here needs the same one there.
    for (const auto* name : {"id", "is_deleted", "former_numbers", "former_names", "former_addresses"})
        add(name);
    return join(columns, ", ");
}

void read_customer(SQLite::Statement& row, Customer& customer)
{
    int column = 0;
    for (const auto& field : customer_columns())
        customer.*field.member = row.getColumn(column++).getString();
    customer.id = row.getColumn(column++).getString();
    customer.is_deleted = row.getColumn(column++).getInt() != 0;
    for (auto* former : {&customer.former.numbers, &customer.former.names, &customer.former.addresses})
        *former = row.getColumn(column++).getString();
    if (customer.postcode.empty())
        customer.postcode = customer.zip;
    customer.country_code = stored_country_code(customer);
}

std::vector<Customer> read_customers(
    SQLite::Database& db, const std::string& condition, const Values& values = {})
{
    // The condition becomes part of the SQL as it stands and may carry an ORDER BY; data belongs
    // in values, which are bound.
    SQLite::Statement rows(
        db, fmt::format("SELECT {} FROM customers WHERE {}", columns_to_read(db), condition));
    bind_values(rows, values);
    std::vector<Customer> customers;
    while (rows.executeStep())
        read_customer(rows, customers.emplace_back());
    return customers;
}

std::vector<Customer> read_customers(
    const SQLiteStore& store, const std::string& condition, const Values& values = {})
{
    auto db = store.conn();
    return read_customers(db, condition, values);
}

// The row for the table and for the audit trail. An empty postcode is taken from zip, an empty
// country_code from country; store_row adds the former values.
Json customer_row(const Customer& customer)
{
    auto row = columns_of(customer, customer_columns());
    set_path_if_empty(row, "postcode", row["zip"]);
    set_path_if_empty(row, "country_code", row["country"]);
    // The number is unique: many customers may have none, but only one an empty one.
    if (is_empty(row["customer_number"]))
        row["customer_number"] = nullptr;
    return row;
}

std::string journal_id(const Customer& customer)
{
    return text_or(trimmed(customer.customer_number), customer.name);
}

// Who is stored in the place of this customer.
std::optional<Customer> find_stored(SQLite::Database& db, const Customer& customer)
{
    if (!customer.id.empty())
        return first(read_customers(db, "id = ?", {customer.id}));
    if (trimmed(customer.customer_number).empty()) // an older row may hold the empty number: somebody else
        return std::nullopt;
    return first(read_customers(db, "customer_number = ?", {customer.customer_number}));
}

// With "K1" in the list, going from K2 to K3 gives the lines "K1" and "K2". A value that is
// already there is not added again, and trimming drops the line break where list or former value
// is empty.
std::string with_line(const std::string& lines, const std::string& former, const std::string& now)
{
    const auto known = split(lines, "\n");
    const bool is_new = former != now && std::ranges::find(known, former) == known.end();
    return is_new ? trimmed(lines + "\n" + former) : lines;
}

// How many of e-mail, telephone and VAT id are the same, of those that both have.
struct Reached {
    int alike = 0;
    int otherwise = 0;
};

Reached compare_reach(const PartyKey& a, const PartyKey& b)
{
    Reached reached;
    for (const auto member : {&PartyKey::email, &PartyKey::phone, &PartyKey::vat_id}) {
        const auto one = letters_and_digits(a.*member), other = letters_and_digits(b.*member);
        // A field that is empty on either side counts for neither. The same e-mail with two
        // different telephones gives 1 alike and 1 otherwise.
        if (!one.empty() && !other.empty())
            ++(one == other ? reached.alike : reached.otherwise);
    }
    return reached;
}

// Who is to be forgotten, in one step or in several: his name says so, or he has another one than he had and
// nothing left by which he is found. Who moves keeps his name, though his new address may be unknown yet.
bool is_erased(const Customer& before, const PartyKey& was, const PartyKey& is)
{
    const auto name = letters_and_digits(is.name);
    if (name.find("geloescht") != name.npos || name.find("anonymisiert") != name.npos)
        return true;
    const auto is_bare = [](const PartyKey& key) {
        return is_same_address(key, {}) && (key.email + key.phone + key.vat_id).empty();
    };
    // A former name counts as renaming, too: the name may have been overwritten in an earlier step
    // and the address only now.
    const bool is_renamed = !equals_ignoring_case(is.name, was.name) || !before.former.names.empty();
    // Who had nothing but a name and no former address loses nothing: "Meier" corrected to "Maier"
    // is no erasure then, and "Meier" is kept as a former name.
    return is_renamed && is_bare(is) && !(is_bare(was) && before.former.addresses.empty());
}

// What documents say of him since he is stored otherwise than `before`.
Json former_values(const Customer& before, const Customer& customer)
{
    const auto was = key_of(before), is = key_of(customer);
    // A number may go to somebody else, and who has none be typed over: the documents of the former one are
    // not his. Who marries and moves keeps something.
    const bool is_another = is.number == was.number && !equals_ignoring_case(is.name, was.name)
        && !is_same_address(is, was) && is_reached_otherwise(is, was);
    // For another person all three stay empty and are stored as NULL, so that the history of the
    // one before goes, too. Where e-mail, telephone and VAT id can't be compared, he still counts
    // as the same one.
    FormerCustomer former;
    // NO_NUMBER stands for the time without a number: who gets K7 as his first has "-" written
    // down; who had none and has none adds no line.
    if (!is_another) // also who is forgotten: the invoices that have to be kept bear his numbers
        former.numbers
            = with_line(before.former.numbers, text_or(was.number, NO_NUMBER), text_or(is.number, NO_NUMBER));
    // For an erased customer names and addresses are left empty, which also removes those kept
    // from earlier changes.
    if (!is_another && !is_erased(before, was, is)) {
        former.names = with_line(before.former.names, was.name, is.name);
        former.addresses
            = with_line(before.former.addresses, collapse_blanks(was.address), collapse_blanks(is.address));
    }
    return {{"former_numbers", text_or_null(former.numbers)}, {"former_names", text_or_null(former.names)},
        {"former_addresses", text_or_null(former.addresses)}};
}

// With all that belongs to it but the audit trail. Answers his id.
std::string store_row(SQLite::Database& db, Json row, const Customer& customer, const Customer* before)
{
    auto id = before ? before->id : std::string();
    if (before) {
        // The row is a copy of its own, so the former values reach the table but not the row that
        // the callers give to the audit trail.
        row.update(former_values(*before, customer));
        update_row(db, "customers", row, "id", id);
    } else {
        id = std::to_string(insert_row(db, "customers", row, Stamps::created_and_updated));
    }
    append_journal(db, "customers", journal_id(customer));
    return id;
}

std::vector<Customer> read_numbered(SQLite::Database& db, const std::string& number)
{
    // The comparison lets SQLite take the index.
    constexpr const char* HAD_IT
        = " OR (former_numbers > '' AND"
          " instr(char(10) || former_numbers || char(10), char(10) || ?1 || char(10)))";
    return number.empty()
        ? std::vector<Customer>()
        : read_customers(
            db, std::string("customer_number = ?1") + (keeps_former_ones(db) ? HAD_IT : ""), {number});
}

// Those who are or were called so, letter case aside.
std::vector<Customer> read_namesakes(SQLite::Database& db, const std::string& name)
{
    // Names are compared here and not in SQL, because SQLite by itself folds ASCII letters only.
    // The first query goes through all rows with few columns, the second reads the matching
    // customers whole.
    const auto wanted = fold(trimmed(name));
    const auto is_name = [&](const std::string& own) { return fold(trimmed(own)) == wanted; };
    std::vector<Json> ids;
    if (wanted.empty())
        return {};
    SQLite::Statement rows(db,
        fmt::format("SELECT id, name, {} FROM customers", keeps_former_ones(db) ? "former_names" : "NULL"));
    while (rows.executeStep())
        if (is_name(rows.getColumn(1).getString())
            || std::ranges::any_of(split(rows.getColumn(2).getString(), "\n"), is_name))
            ids.emplace_back(rows.getColumn(0).getInt64());
    return read_customers(db, "id IN (SELECT value FROM json_each(?)) ORDER BY id", {Json(ids)});
}

// How an address is written must not make another one of it: letters and digits alone, "str" for "Straße".
std::u32string comparable(const std::string& address)
{
    std::u32string letters;
    // Folding comes first, as the replacement looks for the folded spelling. "Hauptstraße 5" and
    // "Hauptstr. 5" both end as "hauptstr5".
    for (const char32_t letter : to_code_points(replace_all(fold(address), "strasse", "str")))
        if (is_letter_or_digit(letter))
            letters += letter;
    return letters;
}

void set_customer_deleted(const SQLiteStore& store, const Customer& customer, bool deleted)
{
    const bool has_row = !customer.id.empty();
    const auto& key = has_row ? customer.id : customer.customer_number;
    // Without id and number nobody can be marked, and the journal gets no entry either.
    if (key.empty())
        return;
    in_transaction(store, [&](SQLite::Database& db) {
        execute(db,
            fmt::format(
                "UPDATE customers SET is_deleted = ? WHERE {} = ?", has_row ? "id" : "customer_number"),
            {int(deleted), key});
        append_journal(db, "customers", journal_id(customer), deleted ? "DELETE" : "UPSERT");
    });
}

}

std::string stored_country_code(const Customer& customer)
{
    const auto& code = customer.country_code;
    // Another code than DE stands as it is. With DE or none the country decides; if no code is
    // found for it, DE stays, and without a code the text of the country is answered.
    return code.empty() || code == "DE"
        ? country_code_of(customer.country).value_or(text_or(code, customer.country))
        : code;
}

// The values go in by position, in the order of PartyKey. The address includes postcode and city,
// so the same street in another town is another address.
PartyKey key_of(const Customer& customer)
{
    return {trimmed(customer.customer_number), customer.id, trimmed(customer.name), customer.city,
        join({customer.street, customer.house_no, text_or(customer.postcode, customer.zip), customer.city},
            " "),
        trimmed(customer.department), text_or(trimmed(customer.email), trimmed(customer.contact_email)),
        text_or(trimmed(customer.phone), trimmed(customer.contact_phone)), trimmed(customer.vat_id)};
}

std::string name_with_department(const Customer& customer)
{
    const auto department = trimmed(customer.department);
    return customer.name.empty() || department.empty() ? customer.name : customer.name + " · " + department;
}

bool is_same_address(const PartyKey& a, const PartyKey& b)
{
    // Two addresses without any letter or digit are the same; comparing with an empty key thus
    // asks whether there is an address at all.
    return comparable(a.address) == comparable(b.address);
}

std::optional<bool> is_reached_alike(const PartyKey& a, const PartyKey& b)
{
    const auto reached = compare_reach(a, b);
    // Counts of 2 and 0 give true, 1 and 1 false, 0 and 0 nothing. Callers take == true to demand
    // a match and != false to let the unknown pass.
    return reached.alike + reached.otherwise == 0 ? std::nullopt : std::optional(reached.otherwise == 0);
}

bool is_reached_otherwise(const PartyKey& a, const PartyKey& b)
{
    const auto reached = compare_reach(a, b);
    // Not the reverse of is_reached_alike: with 1 alike and 1 otherwise both say false.
    return reached.alike == 0 && reached.otherwise > 0;
}

std::vector<Customer> read_customers(SQLite::Database& db, const std::vector<std::string>& customer_numbers)
{
    // One JSON array holds all numbers, so their count doesn't run into SQLite's limit for
    // parameters.
    return read_customers(
        db, "customer_number IN (SELECT value FROM json_each(?))", {Json(customer_numbers)});
}

std::optional<Customer> read_customer(SQLite::Database& db, const std::string& id)
{
    return first(read_customers(db, "id = ?", {id}));
}

// Unlike upsert_customer it does not look for the stored customer: the caller passes him as
// before, or null to insert a row, and has all of it in his own transaction.
void write_customer(SQLite::Database& db, const Customer& customer, const Customer* before)
{
    const auto row = customer_row(customer);
    store_row(db, row, customer, before);
    audit_saved_record(
        db, "customer", customer.customer_number, before ? customer_row(*before) : Json(), row);
}

bool is_archived_customer(SQLite::Database& db, const std::string& customer_number)
{
    return query_value(db, "SELECT is_deleted FROM customers WHERE customer_number = ?", {customer_number})
        == 1;
}

std::string Customers::upsert_customer(const Customer& customer)
{
    const auto row = customer_row(customer);
    std::string id;
    // Looking up and storing share one transaction, so that the former values come from the very
    // row that is replaced.
    const auto before = in_transaction(store_, [&](SQLite::Database& db) {
        auto stored = find_stored(db, customer);
        id = store_row(db, row, customer, stored ? &*stored : nullptr);
        return stored;
    });
    audit_saved_record(
        store_, "customer", customer.customer_number, before ? customer_row(*before) : Json(), row);
    return id;
}

std::optional<Customer> Customers::find_customer(const std::string& customer_number) const
{
    return first(read_customers(store_, "customer_number = ?", {customer_number}));
}

std::vector<std::string> Customers::list_numbers(const std::string& customer_number) const
{
    const auto number = trimmed(customer_number);
    if (number.empty())
        return {};
    std::vector<std::string> numbers{number};
    // A former number is left out when somebody bears it today, archived or not. If he has an old
    // number back, that somebody is himself, and it isn't listed twice.
    if (const auto customer = find_customer(number); customer && !customer->former.numbers.empty())
        for (auto& former : split(customer->former.numbers, "\n"))
            if (former != NO_NUMBER && !find_customer(former))
                numbers.push_back(std::move(former));
    return numbers;
}

std::optional<Customer> Customers::find_meant_customer(const PartyKey& key) const
{
    auto db = store_.conn();
    const auto number = trimmed(key.number);
    // With an id and no number the row alone is asked, and if it is gone nobody is meant. With
    // both, the row has to bear that number; otherwise the search goes on below.
    if (!key.id.empty())
        if (auto chosen = first(read_customers(db, "id = ?", {key.id}));
            number.empty() || (chosen && trimmed(chosen->customer_number) == number))
            return chosen;
    // The pointer from find_meant leads into known, which ends with this call, so the customer is
    // copied out.
    const auto find_among = [&](std::vector<Customer> known) {
        std::vector<Customer*> each;
        for (auto& customer : known)
            each.push_back(&customer);
        const auto* meant = find_meant(std::move(each), key);
        return meant ? std::optional(*meant) : std::nullopt;
    };
    // Names are tried when the number leads to nobody, also when it leads to several who can't be
    // told apart.
    auto numbered = find_among(read_numbered(db, number));
    return numbered ? numbered : find_among(read_namesakes(db, key.name));
}

std::optional<Customer> Customers::find_active_customer(const PartyKey& key) const
{
    auto customer = find_meant_customer(key);
    // Archived customers take part in the search, so that one who is meant but archived gives
    // nothing instead of somebody similar.
    return customer && !customer->is_deleted ? customer : std::nullopt;
}

std::vector<Customer> Customers::find_namesakes(const std::string& name) const
{
    auto db = store_.conn();
    auto known = read_namesakes(db, name);
    // Also brought by read_namesakes, and dropped here: archived ones and those who had the name
    // formerly.
    std::erase_if(known, [&](const Customer& each) {
        return each.is_deleted || !equals_ignoring_case(trimmed(each.name), trimmed(name));
    });
    return known;
}

std::vector<Customer> Customers::list_customers() const
{
    return read_customers(store_, fmt::format("{} ORDER BY name", ACTIVE));
}

std::vector<PartyEntry> Customers::list_customer_names() const
{
    auto db = store_.conn();
    // The plus keeps the index out: to read the table in its order and sort takes half as long as to look up
    // every row.
    SQLite::Statement rows(db,
        fmt::format("SELECT customer_number, id, name, city, department, street FROM customers WHERE {}"
                    " ORDER BY +name, id",
            ACTIVE));
    std::vector<PartyEntry> names;
    names.reserve(db.execAndGet("SELECT COUNT(*) FROM customers").getUInt());
    while (rows.executeStep()) {
        const auto text = [&](int column) { return rows.getColumn(column).getString(); };
        names.push_back({.key = {text(0), text(1), text(2), text(3), {}, text(4)}, .street = text(5)});
    }
    return names;
}

Similar Customers::exists_similar_customer(const SimilarQuery& query) const
{
    auto db = store_.conn();
    return find_similar(db, {"customers", "customer_number", "email", "zip"}, query);
}

void Customers::delete_customer(const std::string& customer_number)
{
    set_customer_deleted(store_, Customer{.customer_number = customer_number}, true);
}

void Customers::delete_customer(const Customer& customer)
{
    set_customer_deleted(store_, customer, true);
}

void Customers::restore_customer(const std::string& customer_number)
{
    set_customer_deleted(store_, Customer{.customer_number = customer_number}, false);
}

void Customers::restore_customer(const Customer& customer)
{
    set_customer_deleted(store_, customer, false);
}

std::vector<Customer> Customers::list_deleted_customers() const
{
    return read_customers(store_, "is_deleted = 1 ORDER BY name");
}

// Reads the labels once; later changes need a new object. Kept are those that say more than the
// name. Customers without a number share the empty key, which label refuses.
CustomerLabels::CustomerLabels(const database::SQLiteStore& store)
{
    for (auto& entry : labelled(Customers(store).list_customer_names()))
        if (entry.label != trimmed(entry.key.name))
            by_number_.emplace(trimmed(entry.key.number), std::move(entry.label));
}

std::string CustomerLabels::label(const std::string& customer_number, const std::string& name) const
{
    const auto found = by_number_.find(trimmed(customer_number));
    // The label has to start with the document's name: "Stadt Ulm · Bauamt" serves a document for
    // "Stadt Ulm", while one written under an earlier name keeps that name.
    return found != by_number_.end() && !found->first.empty() && found->second.starts_with(name + " · ")
        ? found->second
        : name;
}

}
