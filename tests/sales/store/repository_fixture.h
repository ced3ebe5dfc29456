/*
 * Gives the sales store tests a repository on temporary application data, builders for sample
 * documents and a direct look at the audit rows in the repository's database.
 */
#pragma once

#include "foundation/json_access.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::sales {

// A user with an empty local database.
class RepositoryTest : public testing::Test {
protected:
    static Json document(
        const std::string& type, const std::string& number, const std::string& status = "DRAFT")
    {
        // A type other than INVOICE or OC falls through to "offer", so "OFFER" needs no case of
        // its own.
        const std::string block = type == "INVOICE" ? "invoice" : type == "OC" ? "oc" : "offer";
        return {{"meta", {{"doc_type", type}, {"status", status}}},
            {"doc", {{"document_number", number}, {"status", status}, {"document_date", "2026-03-01"}}},
            {block, {{"number", number}}}, {"dates", {{"issue", "2026-03-01"}}},
            {"buyer", {{"name", "Müller & Söhne"}, {"customer_number", "K-7"}}},
            {"lines", {{{"description", "Kabel verlegen"}, {"quantity", 2}}}},
            {"amounts", {{"subtotal_net", 100.0}, {"tax_total", 19.0}, {"total_gross", 119.0}}}};
    }
    static Json invoice(const std::string& number, const std::string& status = "DRAFT")
    {
        return document("INVOICE", number, status);
    }

    // Reads through a connection of its own, so it sees what the repository has committed, lowest
    // id first.
    std::vector<Json> audit_rows()
    {
        auto db = database::open_connection(repository_.db_path(), database::Access::read);
        return database::query(db, "SELECT * FROM audit_events ORDER BY id");
    }

    // Must stay declared above repository_: members are built in this order and destroyed in
    // reverse, so the temporary data outlives the repository.
    test::TemporaryAppData data_;
    SalesRepository repository_;
};

}
