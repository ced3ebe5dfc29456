#pragma once

#include "foundation/json.h"
#include "foundation/time.h"

#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

// The master-data records and the invoice of the first program generation. A text that is absent is empty;
// as JSON it is null.
namespace orvedo::database {

struct ValidationError : std::invalid_argument {
    using std::invalid_argument::invalid_argument;
};

// A buyer. `zip` and `postcode` both hold the postcode: older records know only the first.
struct Customer {
    std::string customer_number;
    std::string name;
    std::string street;
    std::string house_no;
    std::string zip;
    std::string postcode;
    std::string city;
    std::string country = "DE";
    std::string country_code = "DE";
    std::string vat_id;
    std::string tax_no;
    std::string email;
    std::string phone;
    std::string fax;
    std::string website;
    std::string contact_name;
    std::string contact_email;
    std::string contact_phone;
    std::string address_addition;
    std::string department;
    std::string datev_debtor_number;
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string bank_account_holder;
    std::string bank_iban;
    std::string bank_bic;
    Json extra; // members that other programs added, if any; kept, never stored

    bool operator==(const Customer&) const = default;
};

// One of the user's own companies, the seller of every document.
struct Supplier {
    std::string name;
    std::string profile_name;
    std::string company_profile_id;
    std::string address;
    std::string street;
    std::string house_no;
    std::string zip;
    std::string postcode;
    std::string city;
    std::string country = "DE";
    std::string country_code = "DE";
    std::string address_addition;
    std::string commercial_register; // "register" in JSON and in the database
    std::string legal_registration_id;
    std::string legal_form;
    std::string hr_no;
    std::string vat_id;
    std::string tax_number;
    bool small_business = false;
    std::string global_id;
    std::string global_id_scheme;
    std::string endpoint_id;
    std::string endpoint_scheme;
    std::string contact_email;
    std::string contact_phone;
    std::string email;
    std::string phone;
    std::string fax;
    std::string website;
    std::string contact_person;
    std::string department;
    std::string bank;
    std::string bank_name;
    std::string bank_account_holder;
    std::string iban;
    std::string bic;
    std::string datev_creditor_number;
    std::string logo_path;
    Json extra;

    bool operator==(const Supplier&) const = default;
};

// An allowance or a charge, of a line or of the whole invoice. Only `amount` counts in totals.
struct AllowanceCharge {
    double amount = 0.0;
    std::optional<double> base_amount;
    std::optional<double> percentage;
    std::string tax_category_code = "S";
    std::optional<double> tax_rate = 19.0;
    std::string reason;
    std::string reason_code;

    double vat_value() const;
};

struct LineItem {
    std::string description;
    double quantity = 0.0;
    std::string unit;
    double unit_price = 0.0;
    double tax_rate = 19.0;
    std::vector<AllowanceCharge> allowances;
    std::vector<AllowanceCharge> charges;
    double total = 0.0; // net, set by compute()

    void compute();
    double vat_amount() const;
};

struct Invoice {
    std::string invoice_number;
    Date invoice_date {};
    std::optional<Date> due_date;
    std::optional<Date> service_date;
    Customer customer;
    Supplier supplier;
    std::vector<LineItem> items;
    std::string intro_text;
    std::string payment_text;
    double subtotal = 0.0;
    double tax_amount = 0.0;
    double total = 0.0;
    std::vector<AllowanceCharge> document_allowances;
    std::vector<AllowanceCharge> document_charges;

    // Tax is rounded for each line, allowance and charge before it is summed.
    void recompute_totals();
};

// The text members of a record under the names they have as JSON and as columns.
template <class Record>
struct TextField {
    const char* name;
    std::string Record::*member;
};
std::span<const TextField<Customer>> customer_fields();
// All but `profile_name`, `company_profile_id` and `postcode`, which are no columns of the profile table.
std::span<const TextField<Supplier>> supplier_columns();

// A record without the member `name` is refused with a ValidationError.
Customer customer_from_json(const Json& record);
Supplier supplier_from_json(const Json& record);
Json to_json(const Customer& customer);
Json to_json(const Supplier& supplier);
Json to_json(const AllowanceCharge& item);
Json to_json(const Invoice& invoice);

}
