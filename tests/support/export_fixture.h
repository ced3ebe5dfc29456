/*
 * Prepares invoices, stored files and an export job for the export tests. A test builds an invoice
 * as JSON, changes single paths with a helper, saves it through the repository and then opens a
 * job over the same database. Settings are copied into the job when it is made, so a test has to
 * change them before that.
 */
#pragma once

#include "exports/runs/export_job.h"
#include "exports/runs/export_period.h"
#include "foundation/json_access.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "sales/files/artifact_store.h"
#include "support/store_fixture.h"

namespace orvedo::exports {

// Invoices in a local database, and jobs over them.
class ExportTest : public database::StoreTest {
protected:
    // Takes the path from the base class's store, so that both work on one database.
    std::shared_ptr<sales::SalesRepository> documents_
        = std::make_shared<sales::SalesRepository>(sales::SalesBinding{.db_path = store_.db_path()});

    // An invoice of April 2026 with amounts per rate: {{19, 100}} is 119.00 gross.
    struct Rate {
        // In percent, so 19 and not 0.19.
        double rate;
        double net;
    };
    static Json invoice(
        const std::string& number, std::vector<Rate> rates, const std::string& customer = "K-1")
    {
        auto breakdown = Json::array();
        double net = 0.0;
        double tax = 0.0;
        // Nothing is rounded here. {{19, 100}, {7, 50}} gives net 150, tax 19 + 3.50 = 22.50 and
        // gross 172.50.
        for (const auto& each : rates) {
            breakdown.push_back({{"rate", each.rate}, {"taxable_amount", each.net},
                {"tax_amount", each.net * each.rate / 100}});
            net += each.net;
            tax += each.net * each.rate / 100;
        }
        return {{"meta", {{"doc_type", "INVOICE"}, {"status", "FINAL"}}},
            {"doc", {{"document_number", number}, {"document_date", "2026-04-15"}, {"currency", "EUR"}}},
            {"invoice", {{"number", number}, {"due_date", "2026-04-29"}}},
            {"seller", {{"name", "Hollerbusch & Wiek OHG"}}},
            {"buyer", {{"name", "Kunde " + customer}, {"customer_number", customer}}},
            {"amounts",
                {{"total_gross", net + tax}, {"payable", net + tax}, {"tax_total", tax},
                    {"tax_breakdown", breakdown}}}};
    }
    // Works on a copy, so one base document can serve several variants. The changes apply in
    // order, and a later one wins on the same path.
    static Json with(Json document, std::initializer_list<std::pair<const char*, Json>> changes)
    {
        for (const auto& [path, value] : changes)
            set_path(document, path, value);
        return document;
    }
    // A file as the artifact store keeps it.
    void keep(const std::string& owner, const std::string& kind, const std::string& name,
        const std::string& content)
    {
        // The file and its row must agree: rel_path is the name below the artifacts root. The id
        // joins owner and kind, so a second file of the same kind for one owner would repeat it.
        test::write_text(get_artifacts_root() / name, content);
        run("INSERT INTO artifacts (id, snapshot_id, kind, rel_path, created_at) VALUES (?, ?, ?, ?, '')",
            {owner + kind, owner, kind, name});
    }
    std::string save(Json document) const { return documents_->save_document_snapshot(document).snapshot_id; }

    ExportJob job(const std::string& first = "2026-04-01", const std::string& last = "2026-04-30")
    {
        const auto store = std::make_shared<database::SQLiteStore>(store_.db_path());
        ExportJob job{
            .source = open_export_source(store, documents_, true), .period = read_period(first, last)};
        // Replaces the settings that came with the source by those of the test.
        job.source.settings = settings_;
        return job;
    }

    Json settings_ = with(default_settings(),
        {{"datev.extf700.advisor_number", "12345"}, {"datev.extf700.client_number", "54321"}});
};

// Keeps order and duplicates, so a test can compare the exact sequence of issues.
inline std::vector<std::string> codes(const auto& issues)
{
    std::vector<std::string> result;
    for (const auto& issue : issues)
        result.push_back(issue.code);
    return result;
}

}
