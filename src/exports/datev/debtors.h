#pragma once

#include "exports/datev/booking_rows.h"
#include "exports/datev/report.h"
#include "exports/runs/export_job.h"
#include "sales/parties/known_customers.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace orvedo::exports {

// Which account each customer is booked on. All customers are read at the start, deleted ones too: their
// accounts are never given to anybody else. Throws when they cannot be read.
class DebtorAccounts {
public:
    // The job must outlive it. It is asked, once, whether accounts of another length shall be given anew.
    DebtorAccounts(const ExportJob& job, const DatevSettings& settings);

    // The account that the invoice carries, else the customer's own, else a new one. Empty with an issue.
    std::string account_for(const DatevInvoiceData& invoice, std::vector<DatevIssue>& issues);

    const std::vector<DebtorAssignment>& assignments() const { return assignments_; }
    // Keeps the new accounts with their customers: call it before a file names them. Answers what blocks.
    std::vector<DatevIssue> store();

    // Adds the customer to the master data that go with the bookings, by the name on his newest invoice: the
    // first that comes.
    void add_master_data(const DatevInvoiceData& invoice, const std::string& account);
    // Of those, each that customers of several names have: "1400001 (Anna, Berta)". Two colleagues may have
    // given it in their working copies.
    std::vector<std::string> shared_accounts() const;
    std::string render_master_data(const std::string& encoding_mode) const;

private:
    using Customer = parties::Customer;

    Customer* find(const DatevInvoiceData& invoice);
    bool gives_anew(const Customer& customer);
    void keep_account(SQLite::Database& db, const Customer& changed) const;
    std::string next_account(const DatevInvoiceData& invoice, std::vector<DatevIssue>& issues);

    const ExportJob& job_;
    int account_length_;
    long long highest_ = 0;
    std::optional<bool> gives_anew_; // what the user has answered
    sales::KnownCustomers customers_;
    std::vector<Customer*> changed_; // beside the assignments
    std::vector<DebtorAssignment> assignments_;
    std::map<std::string, std::vector<std::string>> master_data_; // by account
};

}
