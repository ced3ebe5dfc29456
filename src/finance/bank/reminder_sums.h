#pragma once

#include <SQLiteCpp/Database.h>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace orvedo::finance {

// What a reminder has asked for, in cents.
struct ReminderSum {
    long long total = 0;
    long long charges = 0; // fee and interest, which the invoice does not ask for
};
using ReminderSums = std::unordered_map<std::string, std::vector<ReminderSum>>; // by the invoice's id

// Of all invoices, or of one.
ReminderSums read_reminder_sums(SQLite::Database& db, const std::string& invoice_id = {});

// True for exactly what one of them asked for, as long as the invoice has its own part open.
bool pays_reminder(std::span<const ReminderSum> sums, long long payment, long long open_of_invoice);

}
