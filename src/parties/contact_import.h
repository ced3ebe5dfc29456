#pragma once

#include "parties/contact_type.h"
#include "parties/customers.h"
#include "parties/vendors.h"

#include <filesystem>
#include <memory>
#include <variant>

// Customers or vendors out of a CSV or XLSX file: first a preview of what would happen to each row, then the
// rows are stored.
namespace orvedo::parties {

// Whether a list has only the usual columns or more.
enum class ListStructure { reduced, full };
// What happens to a row whose number is stored already.
enum class DuplicateStrategy { skip, update };
enum class RowAction { create, update, skip, faulty };
enum class IssueLevel { hint, warning, blocker };

// "neu", "aktualisieren", "überspringen", "fehlerhaft".
const char* to_text(RowAction action);
// "HINT", "WARN", "BLOCKER".
const char* to_text(IssueLevel level);

struct ContactImportIssue {
    IssueLevel level;
    std::string code;
    std::string message;
    int row_no = 0; // 0 when it concerns the whole file
};

struct ContactImportRowPlan {
    int row_no = 0; // the header counts as 1, blank rows not at all
    std::string number;
    std::string name;
    std::string email;
    std::string postcode;
    std::string city;
    std::string country;
    std::string datev_account;
    RowAction action = RowAction::create;
    bool duplicate_by_number = false;
    std::string somebody_else; // who has that number, when he is hardly the one of the row
    bool names_country = false; // else DE is assumed for a new contact
    std::vector<std::string> with_apostrophe; // cells as they stood: "'=…" is read as "=…"
    std::vector<std::string> errors;
    std::vector<std::string> warnings;
    std::variant<Customer, Vendor> payload;
};

struct ContactImportPreview {
    struct Column {
        std::string target; // field of the contact
        std::string header; // as it stands in the file
    };

    std::string file_path;
    std::string file_format;
    // Unknown while the file could not be read and nothing was expected.
    std::optional<ContactType> detected_contact_type;
    std::optional<ListStructure> detected_structure;
    std::vector<Column> mapping;
    std::vector<std::string> unknown_columns;
    std::vector<ContactImportIssue> issues; // of the file, then row by row
    std::vector<ContactImportRowPlan> rows;
    int importable_count = 0;
    bool has_blockers = false;

    int row_count() const { return static_cast<int>(rows.size()); }
    bool maps(std::string_view target) const;
};

struct ContactImportResult {
    int created = 0;
    int updated = 0;
    int skipped = 0;
    int failed = 0;
    int total_rows = 0;
    std::vector<std::string> reasons; // why a row, or its address, was not stored
};

struct ContactImportRequest {
    std::string file_path;
    std::optional<ContactType> expected_contact_type;
    std::optional<ListStructure> expected_structure;
    DuplicateStrategy duplicate_strategy = DuplicateStrategy::skip;
};

class ContactsImportService {
public:
    // Without a store no duplicates are found and nothing can be written.
    explicit ContactsImportService(std::shared_ptr<database::SQLiteStore> store)
        : store_(std::move(store)) { }

    // What is wrong with the file stands in the issues.
    ContactImportPreview build_preview(const ContactImportRequest& request) const;
    // Plans the rows anew; the issues stay.
    static void apply_duplicate_strategy(ContactImportPreview& preview, DuplicateStrategy strategy);
    // Stores the good rows, whatever is wrong with others. A stored contact keeps the fields that the file
    // has no column for. Ask the write guard before.
    ContactImportResult execute_import(ContactImportPreview& preview, DuplicateStrategy strategy) const;

private:
    std::shared_ptr<database::SQLiteStore> store_;
};

}
