/*
 * Converts customers, suppliers and invoices to and from JSON and computes an invoice's amounts.
 * Customers and suppliers are driven by tables that pair a JSON key with a text member; one pair
 * of templates walks them in both directions and carries unknown keys along in extra. Invoices are
 * written member by member instead. Amounts build on each other from line to subtotal to tax to
 * total, each rounded before it is used further, so recompute_totals has to run after any change
 * to items or adjustments.
 */
#include "database/models.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"

#include <algorithm>
#include <numeric>

namespace orvedo::database {

namespace {

// The one list for reading, writing and customer_fields(). A text member without an entry here is
// not written, and its key would land in extra when read.
constexpr TextField<Customer> CUSTOMER_FIELDS[] = {
    {"customer_number", &Customer::customer_number},
    {"name", &Customer::name},
    {"street", &Customer::street},
    {"house_no", &Customer::house_no},
    {"zip", &Customer::zip},
    {"postcode", &Customer::postcode},
    {"city", &Customer::city},
    {"country", &Customer::country},
    {"country_code", &Customer::country_code},
    {"vat_id", &Customer::vat_id},
    {"tax_no", &Customer::tax_no},
    {"email", &Customer::email},
    {"phone", &Customer::phone},
    {"fax", &Customer::fax},
    {"website", &Customer::website},
    {"contact_name", &Customer::contact_name},
    {"contact_email", &Customer::contact_email},
    {"contact_phone", &Customer::contact_phone},
    {"address_addition", &Customer::address_addition},
    {"department", &Customer::department},
    {"datev_debtor_number", &Customer::datev_debtor_number},
    {"global_id", &Customer::global_id},
    {"global_id_scheme", &Customer::global_id_scheme},
    {"endpoint_id", &Customer::endpoint_id},
    {"endpoint_scheme", &Customer::endpoint_scheme},
    {"bank_account_holder", &Customer::bank_account_holder},
    {"bank_iban", &Customer::bank_iban},
    {"bank_bic", &Customer::bank_bic},
};

// The first entries of the supplier table, which supplier_columns() leaves out. A further field
// without a column belongs among them, and this number must grow with it; one put elsewhere would
// be handed out as a column.
constexpr size_t NO_COLUMNS = 3;
// The key "register" has a member of another name because that word is reserved in C++.
constexpr TextField<Supplier> SUPPLIER_FIELDS[] = {
    {"profile_name", &Supplier::profile_name},
    {"company_profile_id", &Supplier::company_profile_id},
    {"postcode", &Supplier::postcode},
    {"name", &Supplier::name},
    {"address", &Supplier::address},
    {"street", &Supplier::street},
    {"house_no", &Supplier::house_no},
    {"zip", &Supplier::zip},
    {"city", &Supplier::city},
    {"country", &Supplier::country},
    {"country_code", &Supplier::country_code},
    {"address_addition", &Supplier::address_addition},
    {"register", &Supplier::commercial_register},
    {"legal_registration_id", &Supplier::legal_registration_id},
    {"legal_form", &Supplier::legal_form},
    {"hr_no", &Supplier::hr_no},
    {"vat_id", &Supplier::vat_id},
    {"tax_number", &Supplier::tax_number},
    {"global_id", &Supplier::global_id},
    {"global_id_scheme", &Supplier::global_id_scheme},
    {"endpoint_id", &Supplier::endpoint_id},
    {"endpoint_scheme", &Supplier::endpoint_scheme},
    {"contact_email", &Supplier::contact_email},
    {"contact_phone", &Supplier::contact_phone},
    {"email", &Supplier::email},
    {"phone", &Supplier::phone},
    {"fax", &Supplier::fax},
    {"website", &Supplier::website},
    {"contact_person", &Supplier::contact_person},
    {"department", &Supplier::department},
    {"bank", &Supplier::bank},
    {"bank_name", &Supplier::bank_name},
    {"bank_account_holder", &Supplier::bank_account_holder},
    {"iban", &Supplier::iban},
    {"bic", &Supplier::bic},
    {"datev_creditor_number", &Supplier::datev_creditor_number},
    {"logo_path", &Supplier::logo_path},
};

// Only a name that is null or missing is refused; an empty string passes.
template <class Record, size_t N>
Record from_json(const Json& json, const TextField<Record> (&fields)[N])
{
    if (get(json, "name").is_null())
        throw ValidationError("name is required");
    Record record;
    for (const auto& [key, value] : json.items()) {
        const auto field
            = std::find_if(std::begin(fields), std::end(fields), [&](auto& f) { return key == f.name; });
        // Unknown keys are kept with their JSON type, while known ones are turned into text.
        if (field == std::end(fields))
            record.extra[key] = value;
        else
            record.*field->member = as_text(value);
    }
    return record;
}

template <class Record, size_t N>
Json fields_to_json(const Record& record, const TextField<Record> (&fields)[N])
{
    auto json = Json::object();
    for (const auto& [key, member] : fields)
        json[key] = text_or_null(record.*member);
    // Gives back what from_json did not know, so that loading and saving a record loses no foreign
    // keys.
    for (const auto& [key, value] : record.extra.items())
        set_if_missing(json, key, value);
    return json;
}

template <class Items, class Amount>
double sum(const Items& items, Amount amount)
{
    // The start value must be 0.0: std::accumulate adds in its type, and a plain 0 would cut off
    // the cents at each step.
    return std::accumulate(
        items.begin(), items.end(), 0.0, [&](double total, auto& item) { return total + amount(item); });
}

double amounts(const std::vector<AllowanceCharge>& items)
{
    return sum(items, [](auto& item) { return item.amount; });
}

// Adds tax that is already rounded for each adjustment, as vat_amount does for each line.
double taxes(const std::vector<AllowanceCharge>& items)
{
    return sum(items, [](auto& item) { return item.vat_value(); });
}

// Null says "not given", which a reader must be able to tell from a rate or base of zero.
Json number_or_null(std::optional<double> number)
{
    return number ? Json(*number) : Json();
}

Json date_or_null(std::optional<Date> date)
{
    return date ? Json(to_iso(*date)) : Json();
}

Json to_json(const std::vector<AllowanceCharge>& items)
{
    auto list = Json::array();
    for (const auto& item : items)
        list.push_back(database::to_json(item));
    return list;
}

Json to_json(const std::vector<LineItem>& items)
{
    auto list = Json::array();
    for (const auto& item : items)
        list.push_back({{"description", item.description}, {"quantity", item.quantity},
            {"unit", text_or_null(item.unit)}, {"unit_price", item.unit_price}, {"tax_rate", item.tax_rate},
            {"allowances", to_json(item.allowances)}, {"charges", to_json(item.charges)},
            {"total", item.total}});
    return list;
}

}

// An amount of 50 at 19 percent gives 9.50; without a rate there is no tax.
double AllowanceCharge::vat_value() const
{
    return round2_half_even(amount * tax_rate.value_or(0.0) / 100.0);
}

// 3 pieces at 20.00 with an allowance of 5.00 and a charge of 2.00 give 57.00. Only the amount of
// an adjustment counts here; its percentage and base amount are not evaluated.
void LineItem::compute()
{
    total = round2_half_even(quantity * unit_price - amounts(allowances) + amounts(charges));
}

// Works on the stored total, so compute() must have run: 57.00 at 19 percent gives 10.83.
double LineItem::vat_amount() const
{
    return round2_half_even(total * tax_rate / 100.0);
}

void Invoice::recompute_totals()
{
    // Comes first because both sums below read the total of each line.
    for (auto& item : items)
        item.compute();
    // With one line of 57.00 and a document allowance of 10.00, the subtotal is 47.00.
    subtotal = round2_half_even(sum(items, [](auto& item) { return item.total; })
        - amounts(document_allowances) + amounts(document_charges));
    // The signs follow the subtotal: charges add tax, allowances take it away. For that line and
    // an allowance at 19 percent, 10.83 less 1.90 gives 8.93, and the total becomes 55.93.
    tax_amount = round2_half_even(sum(items, [](auto& item) { return item.vat_amount(); })
        + taxes(document_charges) - taxes(document_allowances));
    total = round2_half_even(subtotal + tax_amount);
}

std::span<const TextField<Customer>> customer_fields()
{
    return CUSTOMER_FIELDS;
}

// The span points into the static table and stays valid for the whole run.
std::span<const TextField<Supplier>> supplier_columns()
{
    return std::span(SUPPLIER_FIELDS).subspan(NO_COLUMNS);
}

Customer customer_from_json(const Json& record)
{
    return from_json(record, CUSTOMER_FIELDS);
}

Supplier supplier_from_json(const Json& record)
{
    auto fields = record;
    // Older callers use the register's own name.
    set_path_if_empty(fields, "register", get(record, "commercial_register"));
    // Left in, both keys would end up in extra, the first as a second copy of the register. The
    // flag is no text, so it is read from the untouched record below.
    fields.erase("commercial_register");
    fields.erase("small_business");
    auto supplier = from_json(fields, SUPPLIER_FIELDS);
    supplier.small_business = flag_at(record, "small_business");
    return supplier;
}

Json to_json(const Customer& customer)
{
    return fields_to_json(customer, CUSTOMER_FIELDS);
}

Json to_json(const Supplier& supplier)
{
    auto json = fields_to_json(supplier, SUPPLIER_FIELDS);
    // Set by hand, since the table holds text members only.
    json["small_business"] = supplier.small_business;
    return json;
}

Json to_json(const AllowanceCharge& item)
{
    return {{"amount", item.amount}, {"base_amount", number_or_null(item.base_amount)},
        {"percentage", number_or_null(item.percentage)},
        {"tax_category_code", text_or_null(item.tax_category_code)},
        {"tax_rate", number_or_null(item.tax_rate)}, {"reason", text_or_null(item.reason)},
        {"reason_code", text_or_null(item.reason_code)}};
}

// The keys must match those that the JSON store reads back. Unlike customers and suppliers, an
// invoice has no place for unknown keys, so a new member needs a line on both sides.
Json to_json(const Invoice& invoice)
{
    return {{"invoice_number", invoice.invoice_number}, {"invoice_date", to_iso(invoice.invoice_date)},
        {"due_date", date_or_null(invoice.due_date)}, {"service_date", date_or_null(invoice.service_date)},
        {"customer", to_json(invoice.customer)}, {"supplier", to_json(invoice.supplier)},
        {"items", to_json(invoice.items)}, {"intro_text", text_or_null(invoice.intro_text)},
        {"payment_text", text_or_null(invoice.payment_text)}, {"subtotal", invoice.subtotal},
        {"tax_amount", invoice.tax_amount}, {"total", invoice.total},
        {"document_allowances", to_json(invoice.document_allowances)},
        {"document_charges", to_json(invoice.document_charges)}};
}

}
