/*
 * Finds or assigns the account that a customer is booked on, and writes the master data that go
 * with the bookings. The constructor reads the customers and sets the counter highest_, from which
 * new accounts are counted up. account_for is then called per invoice and changes customers in
 * memory only; changed_ points at them until store writes them in one transaction. Because of
 * that, store has to succeed before a file that names the accounts goes out. add_master_data
 * collects a line per account, which shared_accounts and render_master_data read at the end.
 */
#include "exports/datev/debtors.h"

#include "database/failure_text.h"
#include "database/store_sql.h"
#include "exports/datev/batch_writer.h"
#include "exports/datev/layouts.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/stored_number.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <set>

namespace orvedo::exports {

namespace {

constexpr const char* FIELD = "customer.datev_debtor_number";

// The order must match the fields that add_master_data puts together, as nothing else ties a value
// to its column.
constexpr const char* MASTER_DATA_TITLES[] = {"Debitorennummer", "Name 1", "Name 2", "Strasse", "PLZ", "Ort",
    "Land", "USt-ID", "Steuernummer", "Zahlungsbedingung", "Skonto %", "Bankleitzahl", "Kontonummer"};

// The number before the first new account.
long long last_before_start(const DatevSettings& settings)
{
    // One less than the start, because next_account counts up before it uses the number: a start
    // of 10000 is itself given first.
    if (is_debtor_account(std::to_string(settings.debtor_start_number), settings.account_length))
        return settings.debtor_start_number - 1;
    // Used when the start in the settings does not fit the length. For a length of 4 this is
    // 10000, so the first new account is 10001. llround brings the floating-point power back to a
    // whole number.
    return std::llround(std::pow(10, settings.account_length));
}

// The first key that holds a whole number wins; text that does not parse is passed over, and
// without any the column stays empty.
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
    // The older key counts only when discount_percent is unset; a value there that is no number
    // gives an empty column.
    const auto percent = sales::stored_number(is_unset(stored) ? get(customer, "skonto") : stored);
    return percent ? datev_amount(*percent) : "";
}

}

DebtorAccounts::DebtorAccounts(const ExportJob& job, const DatevSettings& settings)
    : job_(job), account_length_(settings.account_length), highest_(last_before_start(settings)),
      customers_(*job.source.store)
{
    // New accounts start above the highest one in use, so gaps below it are not filled. Accounts
    // that do not fit the length are left out, or a single overlong one would push the counter out
    // of range.
    for (const auto& customer : customers_.all())
        if (const auto account = trimmed(customer.datev_debtor_number);
            is_debtor_account(account, account_length_))
            highest_ = std::max(highest_, *parse_integer(account));
}

parties::Customer* DebtorAccounts::find(const DatevInvoiceData& invoice)
{
    return customers_.find(invoice.customer_number, invoice.customer_name, invoice.buyer);
}

bool DebtorAccounts::gives_anew(const Customer& customer)
{
    // Asked at the first customer whose account does not fit, and the answer holds for the whole
    // run. Without the right to write the question is not put and the answer is no.
    if (!gives_anew_)
        gives_anew_ = job_.source.may_write
            && job_.ask("Gespeicherte Debitorenkonten passen nicht zur Sachkontenlänge, zum Beispiel "
                + customer.datev_debtor_number + " (" + customer.name
                + "). Sollen solche Konten neu vergeben werden?\n\n"
                  "Die neuen Konten stehen in den Stammdaten, die zum Buchungsstapel gehören.");
    return *gives_anew_;
}

std::string DebtorAccounts::account_for(const DatevInvoiceData& invoice, std::vector<DatevIssue>& issues)
{
    // An account on the invoice that does not fit is no issue: the customer's own is tried next.
    if (is_debtor_account(invoice.debtor_number, account_length_))
        return invoice.debtor_number;
    auto* customer = find(invoice);
    if (const auto own = customer ? trimmed(customer->datev_debtor_number) : ""; !own.empty()) {
        if (is_debtor_account(own, account_length_))
            return own;
        // Only an account that exists but does not fit needs consent; a customer without one gets
        // his first unasked.
        if (!gives_anew(*customer)) {
            issues.push_back({"DATEV_DEBTOR_NUMBER_INVALID",
                "Debitorenkonto " + own + " passt nicht zur Sachkontenlänge (" + customer->name
                    + "): Es braucht " + std::to_string(account_length_ + 1)
                    + " Ziffern und beginnt mit 1 bis 6. Der Export kann es nach Rückfrage neu vergeben.",
                FIELD});
            return {};
        }
    }
    const auto account = next_account(invoice, issues);
    if (account.empty())
        return {};
    if (!customer) { // the invoice alone knows him
        auto buyer = sales::customer_of(invoice.buyer);
        // Someone without a number takes the account as his number, and without a name the number
        // as his name.
        buyer.customer_number = text_or(invoice.customer_number, account);
        buyer.name = text_or(invoice.customer_name, buyer.customer_number);
        customer = &customers_.add(buyer);
    }
    // Set at once, so the next invoice that finds this customer gets the same account. The pointer
    // is kept until store, so customers must not move in memory when others are added.
    customer->datev_debtor_number = account;
    changed_.push_back(customer);
    assignments_.push_back({customer->customer_number, account});
    return account;
}

std::string DebtorAccounts::next_account(const DatevInvoiceData& invoice, std::vector<DatevIssue>& issues)
{
    const auto who = text_or(invoice.customer_number, invoice.customer_name);
    // Without a number or a name nobody could tell later whom the account belongs to.
    if (who.empty()) {
        issues.push_back({"DATEV_DEBTOR_CUSTOMER_NUMBER_MISSING",
            invoice.invoice_number
                + ": Ohne Kundennummer und Namen kann kein Debitorenkonto vergeben werden.",
            "invoice.customer_number"});
        return {};
    }
    if (!job_.source.may_write) {
        issues.push_back({"DATEV_DEBTOR_PERSIST_FAILED",
            "Debitorenkonto fehlt (" + who
                + "). Ohne Schreibrecht kann keines vergeben werden: Bitte fordern Sie es an und starten "
                  "Sie den Export dann noch einmal.",
            FIELD});
        return {};
    }
    // For a buyer without a number, accounts that are already somebody's customer number are
    // skipped, as two customers would then share it.
    do
        ++highest_;
    // It becomes the number of a new customer who has none.
    while (invoice.customer_number.empty() && customers_.count(std::to_string(highest_)) > 0);
    const auto account = std::to_string(highest_);
    if (is_debtor_account(account, account_length_))
        return account;
    // Stepping back keeps the failed number from counting as given. For a length of 4, 70000 does
    // not fit, as accounts begin with 1 to 6, and the message names 69999.
    issues.push_back({"DATEV_DEBTOR_NUMBER_GENERATION_OVERFLOW",
        fmt::format("Nach dem Debitorenkonto {} gibt es kein höheres mehr. Bitte tragen Sie beim Kunden ({}) "
                    "unter „DATEV Debitor“ selbst eines ein.",
            --highest_, who),
        FIELD});
    return {};
}

std::vector<DatevIssue> DebtorAccounts::store()
{
    if (changed_.empty())
        return {};
    // Follows the customer being written, so that the message can name the one it failed on; the
    // first stands in if the transaction does not even begin.
    auto name = changed_.front()->name;
    try {
        // Thousands may get their first account: with a transaction for each that takes minutes.
        database::in_transaction(*job_.source.store, [&](SQLite::Database& db) {
            for (const auto* changed : changed_) {
                name = changed->name;
                keep_account(db, *changed);
            }
        });
        return {};
    } catch (const std::exception& error) {
        return {{"DATEV_DEBTOR_PERSIST_FAILED",
            "Debitorenkonto konnte nicht gespeichert werden (" + name
                + "): " + database::describe_failure(error),
            FIELD}};
    }
}

void DebtorAccounts::keep_account(SQLite::Database& db, const Customer& changed) const
{
    // Somebody else may have worked on the customer since the run began.
    const auto stored = changed.id.empty()
        ? database::first(parties::read_customers(db, {changed.customer_number}))
        : parties::read_customer(db, changed.id);
    // Starts from the stored record and replaces the account alone, so that other changes made
    // meanwhile are kept. The copy in memory is written whole only for a customer who is not
    // stored yet.
    auto customer = stored.value_or(changed);
    // Only a fitting account given meanwhile counts as a conflict; one that does not fit is what
    // the run replaces. The exception reaches store, which turns it into a blocker.
    if (const auto other = trimmed(customer.datev_debtor_number);
        is_debtor_account(other, account_length_) && other != changed.datev_debtor_number)
        throw ExportError("inzwischen hat der Kunde das Konto " + other + ", bitte den Export wiederholen");
    customer.datev_debtor_number = changed.datev_debtor_number;
    parties::write_customer(db, customer, stored ? &*stored : nullptr);
}

void DebtorAccounts::add_master_data(const DatevInvoiceData& invoice, const std::string& account)
{
    // The first call for an account wins, so invoices must come newest first.
    if (master_data_.contains(account))
        return;
    const auto* known = find(invoice);
    static const Customer NOBODY;
    const auto& customer = known ? *known : NOBODY;
    // A house number without a street is left out.
    const auto street = customer.street.empty() ? "" : trimmed(customer.street + " " + customer.house_no);
    // The column for the Bankleitzahl stays empty, since the IBAN goes into the one for the
    // account.
    master_data_[account] = {account, text_or(invoice.customer_name, customer.name), customer.contact_name,
        street, text_or(customer.postcode, customer.zip), customer.city,
        to_upper(text_or(customer.country_code, text_or(customer.country, "DE"))), customer.vat_id,
        customer.tax_no, payment_days(customer.extra), cash_discount(customer.extra), "", customer.bank_iban};
}

std::vector<std::string> DebtorAccounts::shared_accounts() const
{
    std::map<std::string, std::set<std::string>> names;
    // The names are a set, so two records with the same name do not count as shared. Only accounts
    // in the master data are looked at.
    for (const auto& customer : customers_.all())
        if (const auto account = trimmed(customer.datev_debtor_number); master_data_.contains(account))
            names[account].insert(trimmed(customer.name));
    std::vector<std::string> shared;
    for (const auto& [account, owners] : names)
        if (owners.size() > 1)
            shared.push_back(account + " (" + join({owners.begin(), owners.end()}, ", ") + ")");
    return shared;
}

// Lines are sorted by account as text, as the map keeps them, and end in CR LF. An unknown
// encoding throws from datev_encoded.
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
