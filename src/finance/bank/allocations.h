#pragma once

#include "database/store.h"

#include <map>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

// What the links between bank transactions and documents add up to: one query each, however long the lists.
namespace orvedo::finance {

// What payments have moved for one document.
struct LinkedMoney {
    // Received less paid, in cents of the document's own currency. A returned direct debit takes back what
    // the payment brought.
    long long cents = 0;
    // A payment in another currency cannot be set off: linked with its whole amount it settles the document,
    // a part of it lowers nothing.
    bool settles = false;
};

// What a document asks for in all, whatever has been paid on it: money to come in; below zero, money to go
// out.
struct AmountDue {
    long long cents = 0;
    std::string currency = "EUR";
    bool is_known = true; // false for a receipt without an amount: it takes any payment
};
// What is still to be paid, in cents and without sign. A cent too little is paid.
long long open_cents(const AmountDue& due, const LinkedMoney& linked);

// As far as it is linked with one document.
struct LinkedPayment {
    std::string currency;
    std::string day; // 2026-01-31, on which the bank booked it
    long long cents = 0; // below zero for money paid
    bool is_whole = false;
    bool reopens = false; // it went back after the invoice was archived
};

class LinkedPayments {
public:
    // Of all documents of that type.
    static LinkedPayments read(SQLite::Database& db, const std::string& target_type);
    static LinkedPayments read(const database::SQLiteStore& store, const std::string& target_type);
    // Of one.
    static LinkedPayments read(
        SQLite::Database& db, const std::string& target_type, const std::string& target_id);

    LinkedMoney of(const std::string& target_id, std::string_view currency) const;
    bool has(const std::string& target_id) const { return payments_.contains(target_id); }
    std::span<const LinkedPayment> list(const std::string& target_id) const;

private:
    void add(SQLite::Statement& rows);

    std::unordered_map<std::string, std::vector<LinkedPayment>> payments_; // by document id
};

// Payments made that no document covers yet.
struct UnmatchedPayments {
    int count = 0;
    std::string last_date; // 2026-01-31
};
// By the receiver's IBAN as `normalize_bank_match_iban` writes it.
std::map<std::string, UnmatchedPayments> read_unmatched_payments(const database::SQLiteStore& store);

}
