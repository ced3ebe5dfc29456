#pragma once

#include "database/store.h"
#include "foundation/time.h"

#include <string>
#include <string_view>
#include <vector>

namespace orvedo::sales {

class SalesRepository;

// The series has already drafted its document of that period.
struct DuplicateSeriesPeriod : database::StoreError {
    using StoreError::StoreError;
};

struct SeriesRun {
    std::string status; // "created", "skipped" or "failed"
    std::string created_doc_type;
    std::string created_doc_id;
    std::string snapshot_id;
    std::string message;
    std::string run_date; // today when empty
};

// Documents that come again at an interval, and their runs.
class Series {
public:
    explicit Series(const database::SQLiteStore& store) : store_(store) { }

    long long upsert_series_template(const Json& series);
    std::optional<Json> get_series_template(long long series_id) const;
    std::optional<Json> get_series_template_by_source(
        const std::string& source_doc_type, const std::string& source_doc_id) const;
    database::Records list_due_series_templates(int limit = 5, const std::string& as_of_date = {}) const;

    database::Records list_series_runs(long long series_id, int limit = 10) const;
    // Moves the series on to its next due date when the run was created or skipped.
    long long register_series_run(long long series_id, const SeriesRun& run);
    // For the audit trail, after `enter_series_run`.
    void audit_series_run(long long series_id, long long run_id, const SeriesRun& run) const;
    long long skip_series_template_due(
        long long series_id, const std::string& reason = "manuell übersprungen");
    // After a restored backup: a document that bears the number of a series counts as its run, so that
    // nothing is billed a second time.
    void count_as_run(const std::string& doc_type, const std::string& doc_id);

    // Called by nothing yet.
    std::optional<Json> get_series_last_run(long long series_id) const;

private:
    const database::SQLiteStore& store_;
};

// The same within the caller's transaction, so that a run and its document are stored together. Throws
// DuplicateSeriesPeriod.
long long enter_series_run(SQLite::Database& db, long long series_id, const SeriesRun& run);

// Deletes a document. When a series has drafted it, that period is due again: else nobody would bill it.
bool delete_draft(SalesRepository& repository, const std::string& doc_type, const std::string& doc_id);
// That day, for whoever is asked before. Nothing while the series pauses.
std::optional<Date> due_again_without(
    const SalesRepository& repository, const std::string& doc_type, const std::string& doc_id);

// "RE-7-02" is the second draft of the series of RE-7, in a team checkout "RE-7-02-M".
struct SeriesNumber {
    std::string marked;
    long long count = 0;
};
std::optional<SeriesNumber> read_series_number(std::string number);

// An invoice that a series has drafted, and the one that was marked for it.
struct DraftedInvoice {
    std::string id;
    std::string marked;
    std::string interval_unit;
    std::string period_key;
};
// All of the series to which that invoice belongs, as either of the two.
std::vector<DraftedInvoice> find_drafted_invoices(SQLite::Database& db, const std::string& invoice_id);

// The due date (2024-01-31) one interval on. Units are "week", "quarter" and "year", all others are months; a
// day that the target month lacks becomes its last. Throws StoreError when the text is no such date.
std::string advance_series_due_date(std::string_view due_date, std::string_view unit, int interval);

// The period in which a series drafts one document: "2024-11", "2024-W48", "2024-Q4" or "2024".
std::string series_period_key(std::string_view due_date, std::string_view unit);

}
