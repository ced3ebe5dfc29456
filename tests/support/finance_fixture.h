/*
 * Prepares a local database with one default bank account for the finance tests. A test saves
 * invoices through the repository, books transactions on the account and links them as payments.
 * The repository and the store share one database file.
 */
#pragma once

#include "database/rows.h"
#include "database/store.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::finance {

// Invoices and an account in one local database.
class FinanceTest : public testing::Test {
protected:
    // The order of the members matters: data_ redirects the application-data folder first, the
    // repository then opens its database, the store takes over its path, and the bank profile is
    // written through the store.
    test::TemporaryAppData data_;
    sales::SalesRepository repository_;
    database::SQLiteStore store_{repository_.db_path()};
    long long profile_
        = BankImports(store_).upsert_bank_profile({{"profile_name", "Giro"}, {"is_default", true}});
    int booked_ = 0;

    Json invoice(const std::string& number, double gross, const std::string& due = "2026-03-15") const
    {
        return {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}, {"document_date", "2026-03-01"}, {"currency", "EUR"}}},
            {"invoice", {{"number", number}, {"due_date", due}}},
            {"buyer", {{"name", "Müller & Söhne"}, {"customer_number", "K-7"}}},
            {"amounts", {{"total_gross", gross}, {"payable", gross}}}};
    }
    void save(Json snapshot) { repository_.save_document_snapshot(snapshot); }

    long long book(double amount, Json more = Json::object())
    {
        // The counter gives each booking its own fingerprint, "1", "2" and so on, so that the
        // upsert adds a row. Fields in `more` are merged last and override these defaults.
        Json transaction = {{"bank_profile_id", profile_}, {"tx_fingerprint", std::to_string(++booked_)},
            {"booking_date", "2026-03-20"}, {"amount", amount},
            {"direction", amount < 0 ? "DEBIT" : "CREDIT"}};
        transaction.update(more);
        EXPECT_TRUE(BankTransactions(store_).upsert_bank_transaction(transaction));
        auto db = store_.conn();
        // The highest id belongs to this booking only because a new row was added.
        return database::query_value(db, "SELECT max(id) FROM bank_transactions").get<long long>();
    }
    long long pay(const std::string& invoice, double amount)
    {
        const auto id = book(amount);
        // The link carries the amount without its sign: pay(number, -50) books a DEBIT of -50 and
        // links 50.
        BankLinks(store_).create_bank_tx_link(id, invoice, std::abs(amount));
        return id;
    }
    void run(const std::string& sql, const database::Values& values = {}) const
    {
        auto db = store_.conn();
        database::execute(db, sql, values);
    }
};

}
