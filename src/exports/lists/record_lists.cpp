/*
 * Exports whole sets of records instead of a period's movements: vendors, customers and the
 * journal of one document type. Vendors go into a folder with a CSV and, on request, a
 * spreadsheet. Journal and customers become a single file at job.target, or at a usual place if
 * none is given, and the extension of that target chooses between spreadsheet and plain CSV. The
 * choice of format also decides how headings read, and in the journal how amounts are written.
 */
#include "exports/lists/record_lists.h"

#include "exports/runs/listed_documents.h"
#include "exports/runs/package.h"
#include "finance/dunning/stored_letters.h"
#include "foundation/decimal.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/vendors.h"
#include "platform/file.h"
#include "sales/document/lifecycle.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>
#include <span>

namespace orvedo::exports {

namespace {

// A person gets German headings and numeric amounts, a program gets fixed keys and amounts as
// text.
enum class Reader { person, program };

ListTable journal_table(std::span<const sales::ArchiveRow> rows, Reader reader)
{
    // Both sets of headings describe the same cells, so their order has to stay alike.
    ListTable table{{"doc_id", "number", "date", "customer", "amount", "status", "due_date", "currency"}, {}};
    if (reader == Reader::person)
        table.columns = {"Doc-ID", "Nummer", "Datum", "Kunde", "Betrag", "Status", "Fällig", "Währung"};
    for (const auto& row : rows) {
        // For a program, 1234.5 is written as "1234.50", always with two decimals; a spreadsheet
        // keeps the number, so that it can be added up.
        const auto amount = signed_amount(row, row.gross);
        table.rows.push_back({row.id, row.number, row.date, row.customer,
            reader == Reader::person ? XlsxCell(amount) : XlsxCell(Decimal::from_double(amount).to_fixed(2)),
            row.status, row.due_date, row.currency});
    }
    return table;
}

// Selection goes by the filter alone; the job's period is not asked. An unknown type throws before
// export_journal has written anything.
std::vector<sales::ArchiveRow> journal_rows(
    const ExportJob& job, const std::string& doc_type, const sales::ArchiveFilter& filter)
{
    if (doc_type == sales::DocumentType::INVOICE || doc_type == sales::DocumentType::OFFER
        || doc_type == sales::DocumentType::OC)
        return find_documents(job.source, doc_type, filter);
    if (doc_type != "DUNNING")
        throw ExportError("Ungültiger Dokumenttyp: " + doc_type);
    // The list of letters takes no filter, so it is applied here, while find_documents gets it as
    // an argument.
    auto rows = finance::list_letter_rows(*job.source.store);
    std::erase_if(rows, [&](const auto& row) { return !archive_filter_matches(row, filter); });
    return rows;
}

// Matched to the columns by position, not by key: the order has to be that of the reduced customer
// table, which must not have more columns than there are entries here.
constexpr std::pair<const char*, const char*> CUSTOMER_HEADINGS[] = {{"customer_number", "Kundennummer"},
    {"name", "Name"}, {"street", "Straße"}, {"zip", "PLZ"}, {"city", "Stadt"}, {"country", "Land"},
    {"vat_id", "USt-ID"}, {"tax_no", "Steuernr."}, {"email", "E-Mail"}, {"phone", "Telefon"}};

// ".XLSX" counts as well. Any other extension, or none, leads to CSV.
bool is_spreadsheet(const std::filesystem::path& target)
{
    return equals_ignoring_case(from_path(target.extension()), ".xlsx");
}

void write_spreadsheet(const ExportJob& job, const ListTable& table, const char* sheet)
{
    // The writer gets the headings at once and the rows one by one, with a chance to cancel before
    // each. The file is complete only after finish, which a cancelled run does not reach.
    XlsxWriter writer(job.target, sheet, table.columns);
    for (const auto& row : table.rows) {
        job.check_cancelled();
        writer.add_row(row);
    }
    writer.finish();
}

// Read by other programs, too: without byte-order mark.
void write_plain_csv(const ExportJob& job, const ListTable& table)
{
    // The only chance to cancel lies before the write, because the whole text goes out in one
    // call.
    job.check_cancelled();
    platform::write_file_atomic(job.target, csv_text(table));
}

// `reduced` marks the columns that the short list has, too; the full list takes all of them.
// `text` is a plain function pointer, so the lambdas below cannot capture anything.
struct VendorColumn {
    const char* name;
    bool reduced;
    std::string (*text)(const parties::Vendor& vendor);
};

// The order here is the order in the file. A vendor whose id is 0 shows its number as vendor_id,
// and the country falls back to the country code and then to DE.
constexpr VendorColumn VENDOR_COLUMNS[] = {
    {"vendor_id", false,
        [](const parties::Vendor& v) { return v.id ? std::to_string(v.id) : v.vendor_number; }},
    {"vendor_number", true, [](const parties::Vendor& v) { return v.vendor_number; }},
    {"name", true, [](const parties::Vendor& v) { return v.name; }},
    {"street", true, [](const parties::Vendor& v) { return v.street + " " + v.house_no; }},
    {"postcode", true, [](const parties::Vendor& v) { return v.postcode; }},
    {"city", true, [](const parties::Vendor& v) { return v.city; }},
    {"country", true,
        [](const parties::Vendor& v) { return text_or(v.country, text_or(v.country_code, "DE")); }},
    {"vat_id", false, [](const parties::Vendor& v) { return v.vat_id; }},
    {"email", true, [](const parties::Vendor& v) { return v.contact_email; }},
    {"phone", true, [](const parties::Vendor& v) { return v.contact_phone; }},
    {"creditor_number", true,
        [](const parties::Vendor& v) {
            return text_or(v.datev_creditor_number, v.datev_creditor_account_no);
        }},
    {"payment_terms", false, [](const parties::Vendor& v) { return v.payment_terms_supplier; }},
    {"iban", false, [](const parties::Vendor& v) { return v.iban; }},
    {"bic", false, [](const parties::Vendor& v) { return v.bic; }},
};

ListTable vendor_table(const ExportJob& job, bool full_export)
{
    auto vendors = parties::Vendors(*job.source.store).list_vendors();
    // Sorted by name regardless of case; vendors of the same name keep their order.
    std::ranges::stable_sort(
        vendors, {}, [](const parties::Vendor& vendor) { return to_lower(vendor.name); });
    ListTable table;
    for (const auto& column : VENDOR_COLUMNS)
        if (full_export || column.reduced)
            table.columns.emplace_back(column.name);
    for (const auto& vendor : vendors) {
        auto& row = table.rows.emplace_back();
        // The same test as for the headings, or cells would slip under the wrong column. Trimming
        // also removes the blank that the street column leaves when there is no house number.
        for (const auto& column : VENDOR_COLUMNS)
            if (full_export || column.reduced)
                row.emplace_back(trimmed(column.text(vendor)));
    }
    return table;
}

}

ExportOutcome export_vendors_creditors(const ExportJob& job, bool include_xlsx, bool full_export)
{
    const auto folder
        = open_list_folder(job, "Lieferanten_Kreditoren_Export_", "Lieferanten-/Kreditoren-Export");
    const auto table = vendor_table(job, full_export);
    folder.add_text("lieferanten_kreditoren.csv", to_csv(table));
    if (include_xlsx)
        folder.add_text("lieferanten_kreditoren.xlsx", to_xlsx(table, {"Lieferanten_Kreditoren", 0xE8F5E9}));
    ExportOutcome outcome{.path = folder.finish()};
    outcome.lines = {"CSV: " + from_path(outcome.path / "lieferanten_kreditoren.csv"),
        "XLSX: " + (include_xlsx ? from_path(outcome.path / "lieferanten_kreditoren.xlsx") : "-"),
        fmt::format("Datensätze: {}", table.rows.size())};
    return outcome;
}

ExportOutcome export_journal(
    const ExportJob& given, const std::string& doc_type, const sales::ArchiveFilter& filter)
{
    // The job is copied because the caller's is const and may lack a target. The target has to be
    // settled first, since its extension chooses the format.
    auto job = given;
    if (job.target.empty())
        job.target = usual_target(job.source.settings, "export_journal_" + doc_type + "_");
    const auto rows = journal_rows(job, doc_type, filter);
    if (is_spreadsheet(job.target))
        write_spreadsheet(job, journal_table(rows, Reader::person), "Journal");
    else
        write_plain_csv(job, journal_table(rows, Reader::program));
    return {.path = job.target};
}

ExportOutcome export_customers(const ExportJob& given, CustomerFields fields)
{
    auto job = given;
    if (job.target.empty())
        job.target = usual_target(job.source.settings, "export_kunden_");
    auto table = customer_table(load_customers(job.source), fields);
    if (!is_spreadsheet(job.target)) {
        write_plain_csv(job, table);
        return {.path = job.target};
    }
    // Reached only for a spreadsheet: CSV has already gone out with the keys as headings. The full
    // table keeps its keys here, too, since the German headings fit only the reduced one.
    if (fields == CustomerFields::reduced)
        for (size_t i = 0; i < table.columns.size(); ++i)
            table.columns[i] = CUSTOMER_HEADINGS[i].second;
    write_spreadsheet(job, table, "Kundenstamm");
    return {.path = job.target};
}

}
