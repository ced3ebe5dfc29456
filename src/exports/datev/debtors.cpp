#include "exports/datev/debtors.h"

#include "exports/datev/batch_writer.h"
#include "exports/datev/layouts.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <cmath>

namespace orvedo::exports {

namespace {

constexpr const char* FIELD = "customer.datev_debtor_number";

constexpr const char* MASTER_DATA_TITLES[] = {"Debitorennummer", "Name 1", "Name 2", "Strasse", "PLZ", "Ort",
    "Land", "USt-ID", "Steuernummer", "Zahlungsbedingung", "Skonto %", "Bankleitzahl", "Kontonummer"};

// The number before the first new account.
long long last_before_start(const DatevSettings& settings)
{
    if (is_debtor_account(std::to_string(settings.debtor_start_number), settings.account_length))
        return settings.debtor_start_number - 1;
    return std::llround(std::pow(10, settings.account_length));
}

std::string payment_days(const Json& customer)
{
    for (const char* key : {"payment_terms_days", "payment_days", "payment_terms"})
        if (const auto days = parse_integer(trimmed_at(customer, key)))
            return std::to_string(*days);
    return {};
}

std::string cash_discount(const Json& customer)
{
    const auto& stored = get(customer, "discount_percent");
    const auto percent = sales::stored_number(is_unset(stored) ? get(customer, "skonto") : stored);
    return percent ? datev_amount(*percent) : "";
}

}

DebtorAccounts::DebtorAccounts(const ExportSource& source, const DatevSettings& settings)
    : source_(source), account_length_(settings.account_length), highest_(last_before_start(settings))
{
    const parties::Customers stored(*source.store);
    for (auto& customers : {stored.list_deleted_customers(), stored.list_customers()})
        for (const auto& customer : customers) {
            const auto account = trimmed(customer.datev_debtor_number);
            if (is_debtor_account(account, account_length_))
                highest_ = std::max(highest_, *parse_integer(account));
            customers_[customer.customer_number] = customer;
        }
}

std::string DebtorAccounts::account_for(const DatevInvoiceData& invoice, std::vector<DatevIssue>& issues)
{
    const auto who = text_or(invoice.customer_number, invoice.customer_name);
    const auto stop = [&](const char* code, const std::string& message, const char* field) {
        issues.push_back({code, message, field});
        return std::string();
    };
    if (is_debtor_account(invoice.debtor_number, account_length_))
        return invoice.debtor_number;
    const auto customer = customers_.find(invoice.customer_number);
    if (!invoice.customer_number.empty() && customer != customers_.end())
        if (const auto own = trimmed(customer->second.datev_debtor_number); !own.empty()) {
            if (is_debtor_account(own, account_length_))
                return own;
            return stop("DATEV_DEBTOR_NUMBER_INVALID",
                "Debitorenkonto " + own + " passt nicht zur Sachkontenlänge (" + who + "): Es braucht "
                    + std::to_string(account_length_ + 1) + " Ziffern und beginnt mit 1 bis 6.",
                FIELD);
        }
    if (invoice.customer_number.empty())
        return stop("DATEV_DEBTOR_CUSTOMER_NUMBER_MISSING",
            invoice.invoice_number + ": Ohne Kundennummer kann kein Debitorenkonto vergeben werden (" + who
                + ").",
            "customer.customer_number");
    if (!source_.may_write)
        return stop("DATEV_DEBTOR_PERSIST_FAILED",
            "Debitorenkonto fehlt (" + who + "). Ohne Schreibrecht kann keines vergeben werden.", FIELD);
    const auto account = std::to_string(++highest_);
    if (!is_debtor_account(account, account_length_))
        return stop("DATEV_DEBTOR_NUMBER_GENERATION_OVERFLOW",
            "Auto-generierte Debitorennummer passt nicht zur Sachkontenlänge.",
            "datev.extf700.account_length");

    auto& owner = customers_[invoice.customer_number]; // a new customer when the invoice alone knows him
    owner.customer_number = invoice.customer_number;
    owner.name = text_or(owner.name, text_or(invoice.customer_name, invoice.customer_number));
    owner.datev_debtor_number = account;
    assignments_.push_back({invoice.customer_number, account});
    return account;
}

std::vector<DatevIssue> DebtorAccounts::store()
{
    parties::Customers stored(*source_.store);
    std::vector<DatevIssue> issues;
    for (const auto& assignment : assignments_)
        try {
            // Somebody else may have worked on the customer since the run began.
            auto customer = stored.find_customer(assignment.customer_number)
                                .value_or(customers_.at(assignment.customer_number));
            if (const auto other = trimmed(customer.datev_debtor_number);
                !other.empty() && other != assignment.assigned_debtor_number)
                throw ExportError(
                    "inzwischen hat der Kunde das Konto " + other + ", bitte den Export wiederholen");
            customer.datev_debtor_number = assignment.assigned_debtor_number;
            stored.upsert_customer(customer);
        } catch (const std::exception& error) {
            issues.push_back({"DATEV_DEBTOR_PERSIST_FAILED",
                "Debitorenkonto konnte nicht gespeichert werden (" + assignment.customer_number
                    + "): " + error.what(),
                FIELD});
        }
    return issues;
}

void DebtorAccounts::add_master_data(const DatevInvoiceData& invoice, const std::string& account)
{
    const auto known = customers_.find(invoice.customer_number);
    const auto customer = known == customers_.end() ? parties::Customer() : known->second;
    const auto record = to_json(customer);
    const auto street = customer.street.empty() ? "" : trimmed(customer.street + " " + customer.house_no);
    master_data_[account] = {account, text_or(invoice.customer_name, customer.name), customer.contact_name,
        street, text_or(customer.postcode, customer.zip), customer.city,
        to_upper(text_or(customer.country_code, text_or(customer.country, "DE"))), customer.vat_id,
        customer.tax_no, payment_days(record), cash_discount(record), "", customer.bank_iban};
}

std::string DebtorAccounts::render_master_data(const std::string& encoding_mode) const
{
    std::string text;
    const auto add_line = [&](const auto& fields) {
        std::vector<std::string> line;
        for (const auto& field : fields)
            line.push_back(datev_text(trimmed(field)));
        text += join(line, ";") + "\r\n";
    };
    add_line(MASTER_DATA_TITLES);
    for (const auto& [account, fields] : master_data_)
        add_line(fields);
    return datev_encoded(text, encoding_mode);
}

}
