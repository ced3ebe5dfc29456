/*
 * Exports customers and vendors as CSV and XLSX, imports each list again and expects the database
 * to stay as it was. The fixture fills both tables with awkward texts; the first test collects ten
 * lists, then compares the set of all table cells from before and after each import. All lists are
 * written before the first import, so they show the same contacts. The second test checks that a
 * contact without a number has none in the import preview either.
 */
#include "exports/audit/idea_export.h"
#include "exports/lists/period_lists.h"
#include "exports/lists/record_lists.h"
#include "parties/contact_import.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "support/export_fixture.h"

namespace orvedo::exports {

namespace fs = std::filesystem;

// Each text of a contact is one of these in turn.
constexpr const char* ODD_TEXTS[] = {"Öz & Söhne; \"Nord\"", "=HYPERLINK(\"x\")", "+49 170 123 (mobil)",
    "+49 170", "-5 % Skonto", "@home", "'=quoted", "'n Abend", "007", "12345678901234567890", "1e5",
    "30 Tage\nnetto", "two  blanks", " edges ", "Straße des 17. Juni", "Weg 3 b", "a\tb", "<b>&amp;</b>",
    "🙂 Łódź", "NULL", "_x000D_", "2026-01-02", "1,5", "TRUE", "a,b"};

// Holds 27 customers and 26 vendors: one of each for every one of the 25 texts, and the rows that
// the constructor adds by plain SQL.
class ContactLists : public ExportTest {
protected:
    // Field j of record i gets text (i + j) % 25, so across the 25 records each field meets each
    // text once. Record 24 starts with "a,b" and wraps round to the first text.
    template <class Record>
    static void fill(Record& record, std::span<const parties::TextField<Record>> fields, size_t first)
    {
        for (const auto& field : fields)
            record.*field.member = ODD_TEXTS[first++ % std::size(ODD_TEXTS)];
    }
    ContactLists()
    {
        fs::create_directories(data_.scratch() / "listen");
        parties::Customers customers(store_);
        parties::Vendors vendors(store_);
        for (size_t i = 0; i < std::size(ODD_TEXTS); ++i) {
            parties::Customer customer;
            fill(customer, parties::customer_columns(), i);
            // Set after fill, which may have put one of the odd texts here.
            customer.customer_number = "K-" + std::to_string(i);
            customers.upsert_customer(customer);
            parties::Vendor vendor;
            fill(vendor, parties::vendor_fields(), i);
            vendor.vendor_number = "L-" + std::to_string(i);
            vendors.upsert_vendor(vendor);
        }
        // Older programs and imports fill only some columns.
        run("INSERT INTO customers (customer_number, name, postcode) VALUES ('=1+1', 'Alt', '01067')");
        // The two postcode columns differ, 1010 and 1020, so a list that mixes them up shows as a
        // changed cell.
        run("INSERT INTO customers (customer_number, name, zip, postcode, country, country_code, house_no)"
            " VALUES ('-7', 'Neu', '1010', '1020', 'Österreich', 'AT', '7')");
        // A number read as 7 would no longer match this vendor, and a NULL country that comes back
        // as empty text would count as a change.
        run("INSERT INTO vendors (vendor_number, name, country) VALUES ('007', 'Alt', NULL)");
    }
    // Each cell of both tables, and how often anything was written.
    std::set<std::string> everything() const
    {
        std::set<std::string> cells;
        for (const char* table : {"customers", "vendors"})
            for (const auto& row : select(std::string("SELECT * FROM ") + table))
                for (const auto& [column, value] : row.items())
                    cells.insert(
                        std::string(table) + " " + row["id"].dump() + " " + column + ": " + value.dump());
        // Catches writes that leave the cells alike: one more journal entry gives a count that the
        // set from before lacks.
        cells.insert(select("SELECT count(*) AS changes FROM change_journal").at(0).dump());
        return cells;
    }
};

TEST_F(ContactLists, ChangeNothingWhenTheyAreImportedAgain)
{
    auto work = job();
    std::vector<fs::path> customer_lists;
    std::vector<fs::path> vendor_lists;
    for (const bool full : {false, true}) {
        for (const char* name : {"kunden.csv", "kunden.xlsx"}) {
            work.target = data_.scratch() / ((full ? "alle_" : "") + std::string(name));
            customer_lists.push_back(
                export_customers(work, full ? CustomerFields::full : CustomerFields::reduced).path);
        }
        work.target = data_.scratch() / "listen";
        const auto folder = export_vendors_creditors(work, true, full).path;
        for (const char* name : {"lieferanten_kreditoren.csv", "lieferanten_kreditoren.xlsx"}) {
            // Copied out under a name of its own, because the next pass exports into the same
            // folder.
            fs::copy(folder / name, data_.scratch() / ((full ? "alle_" : "") + std::string(name)));
            vendor_lists.push_back(data_.scratch() / ((full ? "alle_" : "") + std::string(name)));
        }
    }
    customer_lists.push_back(export_minimal_steuerberater(work, false).path / "kunden.csv");
    // The audit list must show all 27 customers too, so each gets an invoice first.
    for (const auto& customer : parties::Customers(store_).list_customers())
        save(invoice("RE " + customer.customer_number, {{19, 100}}, customer.customer_number));
    customer_lists.push_back(export_idea_pruefdaten(work).path / "stammdaten_kunden.csv");

    const parties::ContactsImportService service({&store_, [](auto*) {}});
    const auto import = [&](const fs::path& file, parties::ContactType type, size_t contacts) {
        const auto before = everything();
        auto preview = service.build_preview({.file_path = file.string(), .expected_contact_type = type});
        EXPECT_FALSE(preview.has_blockers) << file;
        const auto result = service.execute_import(preview, parties::DuplicateStrategy::update);
        EXPECT_EQ(size_t(result.updated), contacts) << file;
        for (const auto& cell : everything())
            EXPECT_TRUE(before.contains(cell)) << file << ": " << cell;
    };
    for (const auto& file : customer_lists)
        import(file, parties::ContactType::customer, std::size(ODD_TEXTS) + 2);
    for (const auto& file : vendor_lists)
        import(file, parties::ContactType::vendor, std::size(ODD_TEXTS) + 1);
}

TEST_F(ContactLists, GiveNobodyANumberWhoHasNone)
{
    parties::Customers(store_).upsert_customer({.name = "Ohne Nummer"});
    auto work = job();
    work.target = data_.scratch() / "listen";
    const auto list = export_minimal_steuerberater(work, false).path / "kunden.csv";
    const auto preview
        = parties::ContactsImportService({&store_, [](auto*) {}}).build_preview({.file_path = list.string()});
    const auto row = std::ranges::find(preview.rows, "Ohne Nummer", &parties::ContactImportRowPlan::name);
    // Stops here if the row is missing, since the next line would read past the end.
    ASSERT_NE(row, preview.rows.end());
    EXPECT_EQ(row->number, "");
}

}
