/*
 * Checks the import of customers and vendors from CSV files and workbooks. A file becomes a
 * preview, which maps the headings to fields and plans an action for each row. Executing the
 * preview with a strategy for duplicates then writes the good rows. Most tests store a contact,
 * import a list and compare the contact with what should have remained. The main rule is that a
 * list may correct and extend stored data, but must not destroy what it leaves out or what a
 * spreadsheet program has spoilt.
 */
#include "parties/contact_import.h"

#include "database/store_sql.h"
#include "foundation/files/csv.h"
#include "foundation/files/text_encoding.h"
#include "foundation/files/xlsx_writer.h"
#include "foundation/paths.h"
#include "foundation/text.h"
#include "parties/contact_columns.h"
#include "platform/file.h"
#include "support/small_disk.h"
#include "support/store_fixture.h"

#include <fmt/format.h>
#include <random>

namespace orvedo::parties {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The ten columns of the short customer list. Rows given to customer_file() follow this order, so
// a full one has nine semicolons.
constexpr std::string_view CUSTOMER_HEADER
    = "Kundennummer;Name;Straße;PLZ;Ort;Land;USt-ID;Steuernummer;E-Mail;Telefon";

class ContactImportTest : public database::StoreTest {
protected:
    // The service wants a shared pointer, but the fixture owns the store. The deleter does
    // nothing, so the store is not destroyed twice.
    std::shared_ptr<database::SQLiteStore> shared_{&store_, [](auto*) {}};
    ContactsImportService service_{shared_};
    Customers customers_{store_};
    Vendors vendors_{store_};

    std::string file(std::string_view text, const std::string& name = "kontakte.csv") const
    {
        const auto path = data_.scratch() / name;
        platform::write_file_atomic(path, text);
        return path.string();
    }
    std::string customer_file(std::string_view rows, std::string_view more_headers = "") const
    {
        return file(std::string(CUSTOMER_HEADER).append(more_headers).append("\r\n").append(rows));
    }
    // The two steps in one. The preview is made without a strategy, and execute_import() applies
    // the one it is given.
    ContactImportResult import(
        const std::string& path, DuplicateStrategy strategy = DuplicateStrategy::update)
    {
        auto preview = service_.build_preview({.file_path = path});
        return service_.execute_import(preview, strategy);
    }
};

// Gives the codes of issues that concern the file as a whole. Those have row number 0, and issues
// of single rows are left out.
std::vector<std::string> codes(const ContactImportPreview& preview)
{
    std::vector<std::string> result;
    for (const auto& issue : preview.issues)
        if (issue.row_no == 0)
            result.push_back(issue.code);
    return result;
}

std::vector<std::string> actions(const ContactImportPreview& preview)
{
    std::vector<std::string> result;
    for (const auto& row : preview.rows)
        result.emplace_back(to_text(row.action));
    return result;
}

TEST_F(ContactImportTest, JudgesAFileByItsHeaders)
{
    const auto type = ContactType::customer;
    const auto full = ListStructure::full;
    // Separated by commas, unlike the customer header, so the separator has to be recognised as
    // well.
    const std::string vendor_header
        = "vendor_number,name,street,postcode,city,country,email,phone,creditor_number";
    // An expected type is kept even when the headings speak against it, and the contradiction
    // becomes an issue: the vendor header read as customers reports a mismatch and still answers
    // customer. Fax or iban is enough to make a list a full one. A blank first line counts as a
    // missing header, although the header follows below. A file with an unsupported ending is not
    // judged and gives back what was expected.
    struct {
        std::string name, text;
        std::optional<ContactType> expected;
        std::optional<ListStructure> structure;
        std::vector<std::string> codes;
        std::optional<ContactType> detected;
        std::optional<ListStructure> detected_structure;
    } cases[] = {
        {"a.csv", std::string(CUSTOMER_HEADER), type, {}, {}, type, ListStructure::reduced},
        {"a.csv", std::string(CUSTOMER_HEADER) + ";Fax;Notiz", type, ListStructure::reduced,
            {"structure_mismatch", "unknown_columns"}, type, full},
        {"a.csv", vendor_header, type, {},
            {"contact_type_mismatch", "missing_required_columns", "missing_columns", "unknown_columns"}, type,
            ListStructure::reduced},
        {"a.csv", vendor_header + ",iban", {}, ListStructure::reduced, {"structure_mismatch"},
            ContactType::vendor, full},
        {"a.csv", vendor_header + ",iban", {}, full, {"missing_columns"}, ContactType::vendor, full},
        {"a.csv", "Name;Land", {}, {}, {"missing_required_columns", "missing_columns"}, type,
            ListStructure::reduced},
        {"a.csv", "Farbe;Form\nrot;rund", {}, {},
            {"unknown_header_schema", "missing_required_columns", "missing_columns", "unknown_columns"}, type,
            ListStructure::reduced},
        {"a.csv", "\n" + std::string(CUSTOMER_HEADER), {}, {}, {"missing_header"}, {}, {}},
        {"a.csv", "", {}, {}, {"missing_header"}, {}, {}},
        {"a.xlsx", "no workbook", {}, {}, {"read_failed"}, {}, {}},
        {"a.txt", std::string(CUSTOMER_HEADER), type, full, {"unsupported_format"}, type, full},
    };
    for (const auto& each : cases) {
        const auto preview = service_.build_preview({.file_path = file(each.text, each.name),
            .expected_contact_type = each.expected,
            .expected_structure = each.structure});
        EXPECT_EQ(codes(preview), each.codes) << each.text;
        EXPECT_EQ(preview.detected_contact_type, each.detected) << each.text;
        EXPECT_EQ(preview.detected_structure, each.detected_structure) << each.text;
    }
    // Everything but letters and digits turns into an underscore, runs of them into one, and none
    // remains at the ends.
    EXPECT_EQ(normalize_header(" Kunden-Nr. "), "kunden_nr");
    EXPECT_EQ(normalize_header("__E-Mail / (privat)"), "e_mail_privat");
}

TEST_F(ContactImportTest, PlansEachRowAndStoresTheGoodOnes)
{
    // The three stored contacts each meet a row below: K1 is a plain duplicate, K2 is archived,
    // and K9 shares name and mail with the listed K3 but not the number.
    customers_.upsert_customer({.customer_number = "K1", .name = "Alt"});
    customers_.upsert_customer({.customer_number = "K2", .name = "Archiv", .email = "x@y.de"});
    customers_.archive_customer("K2");
    customers_.upsert_customer({.customer_number = "K9", .name = "Löwen", .email = "info@loewen.de"});
    const auto path = customer_file("K1;Neu;;01067;;;;;;\r\n"
                                    "\r\n"
                                    "K2;Archiv;;;;;;;;\r\n"
                                    "K3;LÖWEN;;;;Atlantis;;;INFO@loewen.de;\r\n"
                                    "K3;Doppelt;;;;;;;;\r\n"
                                    ";;;;;AT;;;;\r\n");
    auto preview = service_.build_preview({.file_path = path});
    EXPECT_THAT(
        actions(preview), ElementsAre("überspringen", "überspringen", "neu", "fehlerhaft", "fehlerhaft"));
    // Blockers do not stop the import. They concern single rows, and the others are still stored.
    EXPECT_TRUE(preview.has_blockers);
    EXPECT_EQ(preview.importable_count, 1);
    // The blank line is neither planned nor counted, so K2 is row 3, with the header as row 1.
    EXPECT_EQ(preview.rows[1].row_no, 3);
    EXPECT_EQ(preview.rows[1].warnings.front(), "Nummer gehört zu einem archivierten Kontakt.");
    EXPECT_THAT(preview.rows[2].warnings,
        ElementsAre("Land „Atlantis“ ist nicht bekannt; DE wird angenommen.",
            "Mögliche Dublette (Name + E-Mail) erkannt.", "DATEV-Kontonummer ist leer."));
    // The first of two rows with the same number stays good, and just the later one is refused.
    EXPECT_THAT(preview.rows[3].errors, ElementsAre("Nummer mehrfach in Importdatei vorhanden."));
    EXPECT_THAT(preview.rows[4].errors, ElementsAre("Pflichtwert fehlt: Nummer", "Pflichtwert fehlt: Name"));

    // Both skipped rows become updates, which makes three importable rows with the new one. The
    // two faulty rows stay out whatever the strategy is.
    ContactsImportService::apply_duplicate_strategy(preview, DuplicateStrategy::update);
    EXPECT_EQ(preview.importable_count, 3);
    const auto result = service_.execute_import(preview, DuplicateStrategy::update);
    EXPECT_EQ(result.created, 1);
    EXPECT_EQ(result.updated, 2);
    EXPECT_EQ(result.failed, 2);
    EXPECT_EQ(result.total_rows, 5);
    EXPECT_EQ(customers_.find_customer("K1")->postcode, "01067");
    // The update reaches K2 and leaves it in the archive.
    EXPECT_EQ(customers_.list_archived_customers().size(), 1u);
    EXPECT_EQ(text_at(newest_audit(), "action"), "masterdata_customer_created");
}

TEST_F(ContactImportTest, ReadsWhatSpreadsheetProgramsWrite)
{
    // The name holds a separator and quotation marks, so it tests the quoting along with the
    // letters outside ASCII.
    const auto text = std::string(CUSTOMER_HEADER)
        + "\r\nK1;\"Müller; \"\"Söhne\"\"\";Gänsweg 3;01067;Döbeln;Österreich;;;a@b.de;\r\n";
    std::string utf16 = "\xFF\xFE"; // with tabs, as "Unicode-Text" is saved
    // First every semicolon becomes a tab, then the one inside the name is turned back, recognised
    // by the blank and the quotation mark after it. Each character is written with its low byte
    // first, as the mark FF FE announces. None of them needs more than two bytes.
    for (const char32_t letter : to_code_points(replace_all(replace_all(text, ";", "\t"), "\t \"", "; \"")))
        utf16 += {static_cast<char>(letter & 0xFF), static_cast<char>(letter >> 8)};
    const std::string encodings[] = {text, with_byte_order_mark(text), to_windows_1252(text), utf16};
    // Postcode and zip hold the same value, as do the two country fields, although the list has
    // one column for each. "Österreich" is stored as AT.
    Customer expected{.customer_number = "K1",
        .name = "Müller; \"Söhne\"",
        .street = "Gänsweg 3",
        .postcode = "01067",
        .city = "Döbeln",
        .country_code = "AT",
        .email = "a@b.de",
        .zip = "01067",
        .country = "AT"};
    for (const auto& encoding : encodings) {
        // Empties the table so that each encoding creates the customer anew. The number may change
        // with it, so it is read back for the comparison.
        run("DELETE FROM customers");
        EXPECT_EQ(import(file(encoding)).created, 1);
        expected.id = customers_.find_customer("K1").value().id;
        EXPECT_EQ(customers_.find_customer("K1"), expected);
    }

    const auto workbook = data_.scratch() / "kontakte.xlsx";
    // The column without a heading must be passed over and must not shift the ones after it.
    XlsxWriter writer(
        workbook, "Kunden", {"Kundennummer", "Name", "", "Straße", "PLZ", "Ort", "Land", "E-Mail"});
    writer.add_row({"K1", "Müller; \"Söhne\"", "gelb", "Gänsweg 3", "01067", "Döbeln", "AT", "a@b.de"});
    // A numeric cell has to become "10001" without decimals. The row ends early, and its missing
    // cells count as empty.
    writer.add_row({10001.0, "Zwei\nZeilen"});
    writer.finish();
    run("DELETE FROM customers");
    EXPECT_EQ(import(workbook.string()).created, 2);
    expected.id = customers_.find_customer("K1").value().id;
    EXPECT_EQ(customers_.find_customer("K1"), expected);
    EXPECT_EQ(customers_.find_customer("10001")->name, "Zwei Zeilen");
}

TEST_F(ContactImportTest, KeepsWhatASpreadsheetProgramHasDamaged)
{
    // The list below holds this contact as a spreadsheet program leaves it: 0017 became 17, 3-5 a
    // date, 01067 lost its zero, the telephone numbers their plus sign or zero, and the long
    // number its last digits.
    const Customer stored{.customer_number = "0017",
        .name = "Löb",
        .street = "Gänsweg",
        .house_no = "3-5",
        .postcode = "01067",
        .city = "Dresden",
        .phone = "+493518150815",
        .contact_phone = "0351815",
        .global_id = "4012345000009",
        .zip = "01067"};
    constexpr const char* HEADER = "Kundennummer;Name;Straße;Hausnr.;PLZ;Ort;Land;Telefon;Kontakt Telefon;"
                                   "Leitweg-ID;Fax\r\n";
    customers_.upsert_customer(stored);
    const auto before = customers_.find_customer("0017");
    auto preview = service_.build_preview({.file_path = file(std::string(HEADER)
                                               + "17;Löb;Gänsweg;03. Mai;1067;Dresden;DE;493518150815;351815;"
                                                 "4,01235E+12;\r\n")});
    EXPECT_THAT(preview.rows.at(0).warnings,
        testing::Contains(
            HasSubstr("Leitweg-ID: „4,01235E+12“ hat die Tabellenkalkulation aus einer anderen Angabe")));
    EXPECT_EQ(service_.execute_import(preview, DuplicateStrategy::update).updated, 1);
    // Each damaged cell was matched with the stored value it came from, so nothing changes,
    // although the row counts as updated.
    EXPECT_EQ(customers_.find_customer("0017"), before);

    import(file(std::string(HEADER)
        + "17;Kern;Weg;'3-5;'01099;Dresden;DE;4,93518E+11;'0351 815;;'s Fax\r\n"
          "18;\"Huber AG\r\nNiederlassung Ulm\";Kai;7;1099;Dresden;Deutschland\r\n"
          "19;Maier;Ring;1;1010;Wien;AT\r\n"));
    const auto kern = customers_.find_customer("17").value(); // a list that counts from 1, too
    // An apostrophe before a digit is the sign for text in spreadsheets and is dropped, but the
    // one in "'s Fax" belongs to the value. The telephone number 4,93518E+11 has lost digits that
    // nothing stored can give back, so the field stays empty.
    EXPECT_EQ(join({kern.house_no, kern.zip, kern.phone, kern.contact_phone, kern.fax}, "|"),
        "3-5|01099||0351 815|'s Fax");
    EXPECT_EQ(customers_.find_customer("18")->name, "Huber AG Niederlassung Ulm");
    // A German postcode of four digits gets its zero back, so 1099 becomes 01099. With AT, four
    // digits are right and 1010 stays.
    EXPECT_EQ(customers_.find_customer("18")->zip, "01099");
    EXPECT_EQ(customers_.find_customer("19")->zip, "1010");

    // Without a country nobody knows, and DE is only assumed.
    const auto in_vienna = customer_file("20;Berg;Ring 1;1010;Wien");
    // Vienna or a German town whose zero is lost: the preview cannot tell and reports it for the
    // file.
    EXPECT_THAT(codes(service_.build_preview({.file_path = in_vienna})), ElementsAre("short_postcodes"));
    import(in_vienna);
    import(customer_file("20;Berg;Ring 1;1010;Wien;DE;;;;0043 1 55")); // as our own list says then
    // The second list says DE, which would turn 1010 into 01010. The stored postcode has to hold
    // against that.
    EXPECT_EQ(customers_.find_customer("20")->zip, "1010");
}

TEST_F(ContactImportTest, ReadsListsOfOtherPrograms)
{
    const auto rows
        = ";Firma;Ansprechpartner;Straße;Nr.;PLZ;Ort;Telefon\r\n7;Holz AG;Eva Löb;Gänsweg;3a;01067;Ulm;0731";
    // Puts one of two number headings before the same row. Skipping duplicates does not hinder it,
    // as the contact is new.
    auto read = [&](const char* number, ContactType type) {
        auto preview = service_.build_preview(
            {.file_path = file(number + std::string(rows)), .expected_contact_type = type});
        EXPECT_THAT(preview.unknown_columns, IsEmpty());
        EXPECT_EQ(service_.execute_import(preview, DuplicateStrategy::skip).created, 1);
    };
    read("Kd.-Nr.", ContactType::customer);
    read("Lieferantennummer", ContactType::vendor);
    const auto customer = customers_.find_customer("7").value();
    EXPECT_EQ(
        customer.name + customer.contact_name + customer.house_no + customer.phone, "Holz AGEva Löb3a0731");
    // The same telephone column ends in phone for a customer and in contact_phone for a vendor.
    const auto vendor = vendors_.get_vendor_by_number("7").value();
    EXPECT_EQ(
        vendor.name + vendor.contact_name + vendor.house_no + vendor.contact_phone, "Holz AGEva Löb3a0731");
}

// Whoever adds the columns that a list is said to lack, or names them as the window does, has them read.
TEST_F(ContactImportTest, KnowsTheColumnsThatTheProgramSpeaksOf)
{
    const std::pair<ContactType, const char*> lists[]
        = {{ContactType::customer,
               "Kundennummer;Name;Straße;Hausnr.;PLZ;Ort;Land;USt-IdNr.;Steuernr.;E-Mail;Telefon;Fax;Website;"
               "Kontaktperson;Kontakt E-Mail;Kontakt Telefon;Adresszusatz;Abteilung;DATEV Debitor;Leitweg-ID;"
               "Kontoinhaber;IBAN;BIC"},
            {ContactType::vendor,
                "Lieferantennummer;Name;Straße;Hausnr.;PLZ;Ort;Land;USt-IdNr.;Steuernummer;E-Mail;Telefon;"
                "Kontaktperson;IBAN;BIC;Bankname;Zahlungsbedingungen;Skontobedingungen;DATEV-Konto;"
                "DATEV Kreditor-Nr."}};
    for (const auto& [type, header] : lists) {
        const auto preview = service_.build_preview({.file_path = file(header),
            .expected_contact_type = type,
            .expected_structure = ListStructure::full});
        EXPECT_THAT(preview.unknown_columns, IsEmpty());
        EXPECT_THAT(codes(preview), IsEmpty());
        // The customer header has 23 headings and the vendor header 19, and the mapping must have
        // as many entries.
        EXPECT_EQ(preview.mapping.size(), split(header, ";").size()) << "each has a field of its own";
    }
}

TEST_F(ContactImportTest, FindsNameContactAndHouseNumberWhereverTheyStand)
{
    // "Nr." is a house number only directly after the street and when no "Hausnr." exists;
    // otherwise it is unknown. If the street already ends in a number, as "Hauptstr. 5 a" does,
    // the cell is ignored. "Firma" takes the name and pushes "Name" to the contact, unless the
    // company cell is empty or an "Ansprechpartner" is given. First and last names are joined, but
    // "Eva" is not put before "Eva Löb" again.
    const struct {
        const char *header, *row;
        const char* expected; // name, contact, street and house number
        std::vector<std::string> unknown = {};
    } cases[] = {
        {"Nr.;Kundennummer;Firma;Straße", "9;K1;Holz AG;Hauptstr. 5", "Holz AG||Hauptstr. 5|", {"Nr."}},
        {"Kundennummer;Firma;Straße;Nr.", "K1;Holz AG;Hauptstr.;5", "Holz AG||Hauptstr.|5"},
        {"Kundennummer;Firma;Straße;Nr.", "K1;Holz AG;Hauptstr. 5 a;1", "Holz AG||Hauptstr. 5 a|"},
        {"Kundennummer;Firma;Straße;Nr.;Hausnr.", "K1;Holz AG;Weg;1;7", "Holz AG||Weg|7", {"Nr."}},
        {"Kundennummer;Firma;Straße;Nr.;Lieferstraße;Nr.", "K1;Holz AG;Weg;1;Tor;2", "Holz AG||Weg|1",
            {"Lieferstraße"}},
        {"Kundennummer;Name;Firma", "K1;Eva Löb;Holz AG", "Holz AG|Eva Löb||"},
        {"Kundennummer;Name;Firma", "K1;Eva Löb;", "Eva Löb|||"},
        {"Kundennummer;Firma;Name;Ansprechpartner", "K1;Holz AG;Zweig;Ast", "Holz AG|Ast||"},
        {"Kundennummer;Nachname;Vorname", "K1;Löb;Eva", "Eva Löb|||"},
        {"Kundennummer;Vorname;Nachname;Firma", "K1;Eva;Löb;Holz AG", "Holz AG|Eva Löb||"},
        {"Kundennummer;Vorname;Name", "K1;Eva;Eva Löb", "Eva Löb|||"},
        {"Kundennummer;Name;Vorname", "K1;Löb;Eva", "Eva Löb|||"},
        {"Kundennummer;Name;Vorname", "K1;Holz AG;", "Holz AG|||"},
        {"Kundennummer;Firma;Name;Vorname", "K1;Holz AG;Löb;Eva", "Holz AG|Eva Löb||"},
    };
    for (const auto& [header, row, expected, unknown] : cases) {
        const auto preview
            = service_.build_preview({.file_path = file(fmt::format("{}\r\n{}\r\n", header, row))});
        EXPECT_EQ(preview.unknown_columns, unknown) << header;
        EXPECT_FALSE(preview.has_blockers) << header;
        const auto& read = std::get<Customer>(preview.rows.at(0).payload);
        // The bars keep empty parts visible, so a value in the wrong field shows up.
        EXPECT_EQ(join({read.name, read.contact_name, read.street, read.house_no}, "|"), expected)
            << header << " " << row;
    }
    // The empty company cell lets "Eva Löb" be the name, so the row has no contact to offer. The
    // stored telephone number still carries the apostrophe of a spreadsheet.
    customers_.upsert_customer(
        {.customer_number = "K1", .name = "Eva Löb", .phone = "'+49 (mobil)", .contact_name = "Herr Löb"});
    import(file("Kundennummer;Firma;Name;IBAN;BIC;Telefon\r\nK1;;Eva Löb;DE02;BYLA;+49 (mobil)\r\n"));
    const auto customer = customers_.find_customer("K1").value();
    EXPECT_EQ(customer.contact_name, "Herr Löb") << "the row says nothing about him";
    EXPECT_EQ(customer.bank_iban + customer.bank_bic, "DE02BYLA");
    EXPECT_EQ(customer.phone, "+49 (mobil)") << "mends what a former import has left";
}

TEST_F(ContactImportTest, KeepsWhatTheFileDoesNotTell)
{
    // Street and house number are stored apart, while the lists below write them in one cell.
    Customer customer{.customer_number = "K1",
        .name = "Müller",
        .street = "Hauptstr.",
        .house_no = "5",
        .postcode = "1010",
        .country_code = "AT",
        .phone = "1",
        .bank_iban = "AT61",
        .zip = "1010",
        .country = "AT"};
    customer.id = customers_.upsert_customer(customer);
    import(customer_file("K1;Müller;Hauptstr. 5;1010;Wien;;;;;\r\n"));
    // "Hauptstr. 5" is the stored street and number, so the two stay apart and only the city is
    // new. The empty cells for country and telephone erase nothing, and the IBAN has no column at
    // all.
    customer.city = "Wien";
    // Whenever the address changes, the one before is kept as a line of text. The city was still
    // missing in this first one.
    customer.former.addresses = "Hauptstr. 5 1010";
    EXPECT_EQ(customers_.find_customer("K1"), customer);

    import(customer_file("K1;Müller;Neugasse 7;1010;Wien;;;;;\r\n"));
    customer.street = "Neugasse 7";
    // The new street contains its number. Keeping the old 5 would give "Neugasse 7 5".
    customer.house_no.clear();
    customer.former.addresses += "\nHauptstr. 5 1010 Wien";
    EXPECT_EQ(customers_.find_customer("K1"), customer);
}

// Two lists may both count from 1.
TEST_F(ContactImportTest, NamesWhoseNumberSomebodyElseHasInTheList)
{
    // A similar name, the same address or the same telephone number is enough to take both for
    // one. Spelling is forgiven, as in Schmitt and Schmidt or "MUELLER & SOEHNE". A shared surname
    // or the same beginning is not enough: "WEG Weg 1" and "WEG Weg 12" are two. For somebody else
    // there must also be a contradiction in the address, or in both mail and telephone. A
    // different mail alone proves nothing, and neither does an empty row.
    const struct {
        const char *stored, *listed; // name, street, postcode and city
        bool is_other = false;
        const char* reached_by = ";"; // mail and telephone
    } cases[] = {
        {"WEG Lindenstraße 12;Tor 1;01067;Dresden", "Otto Berger;Waldweg 3;04109;Leipzig", true},
        {"WEG Weg 1;Weg 1;01067;Dresden", "WEG Weg 12;Weg 12;01067;Dresden", true},
        {"Otto Müller;Tor 1;01067;Dresden", "Eva Müller;Weg 7;01067;Dresden", true},
        {"Otto Berger;;;Dresden", "Eva Löb;;;Leipzig", true},
        {"Alt GmbH;Hauptstr. 5;01067;Dresden", "Neu AG;Hauptstraße 5;01067;Dresden"},
        {"Alt GmbH;Hauptstr. 5;01067;Dresden", "Neu AG;;;"},
        {"Alt GmbH;Hauptstr. 5;01067;Dresden", "Neu AG;Waldweg 3;04109;Leipzig", false, ";0351 / 47-11"},
        {"Meier GmbH;Hauptstr. 5;01067;Dresden", "Meier GmbH;Waldweg 3;04109;Leipzig"},
        {"Meier GmbH;Hauptstr. 5;01067;Dresden", "Meier GmbH & Co. KG;Waldweg 3;04109;Leipzig"},
        {"Müller & Söhne;Hauptstr. 5;01067;Dresden", "MUELLER & SOEHNE;Waldweg 3;04109;Leipzig"},
        {"Schmitt, Eva;Hauptstr. 5;01067;Dresden", "Eva Schmidt;Hauptstr. 5a;01067;Dresden"},
        {"Otto Berger;Tor 1;01067;Dresden", "Eva Löb;;;", true, "eva@loeb.example;0341 / 815"},
        {"Otto Berger;;;", "Eva Löb;Weg 7;04109;Leipzig", true, "eva@loeb.example;0341 / 815"},
        {"Otto Berger;Tor 1;01067;Dresden", "Eva Löb;;;", false, "eva@loeb.example;0351 / 47-11"},
        {"Otto Berger;Tor 1;01067;Dresden", "Eva Löb;;;", false, "eva@loeb.example;"},
        {"Otto Berger;Tor 1;01067;Dresden", "O. Berger;;;", false, "otto@neu.example;0341 / 815"},
    };
    for (const auto& [stored, listed, is_other, reached_by] : cases) {
        const auto parts = split(stored, ";");
        // Saved again under number 1 in each turn, so the row meets the stored side of its own
        // case. The telephone number equals "0351 / 47-11" once blanks and strokes are gone.
        customers_.upsert_customer({.customer_number = "1",
            .name = parts[0],
            .street = parts[1],
            .postcode = parts[2],
            .city = parts[3],
            .email = "otto@berger.example",
            .phone = "035147-11"});
        const auto preview = service_.build_preview(
            {.file_path = customer_file(fmt::format("1;{};;;;{}\r\n", listed, reached_by))});
        // Holds the stored name when the number belongs to another contact, and is empty
        // otherwise.
        EXPECT_EQ(preview.rows.at(0).somebody_else, is_other ? parts[0] : "") << stored << " " << listed;
    }
}

TEST_F(ContactImportTest, ChangesAnAddressAsAWholeOrNotAtAll)
{
    const Customer stored{.customer_number = "K1",
        .name = "Löb",
        .street = "Gänsweg",
        .house_no = "5",
        .postcode = "01067",
        .city = "Dresden",
        .address_addition = "3. OG",
        .zip = "01067"};
    // The stored address in the order of the comparison: street, house number, postcode, city,
    // country, addition.
    const char* KEPT = "Gänsweg|5|01067|Dresden|DE|3. OG";
    // A complete new address replaces the old one, and the house number and addition of the old
    // one go with it. The street alone with the same town is the stored address told less exactly,
    // so all is kept. "Gänsweg" in Leipzig could be a move or a gap, so nothing changes and the
    // warning names what is missing. The same holds without a postcode, or when a new country
    // comes without a town. An empty addition column clears the addition just when the address is
    // another one.
    const struct {
        const char *header, *row;
        const char* expected;
        const char* missing = "";
    } cases[] = {
        {"Anschrift;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Adresse;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Straße/Nr.;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Strasse + Nr;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Str.;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Straße, Hausnummer;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Straße und Haus-Nr.;PLZ;Ort", "Am Tor 1;04109;Leipzig", "Am Tor 1||04109|Leipzig|DE|"},
        {"Adresse;Str.;Nr.;PLZ;Ort", "Löb, Leipzig;Tor;1;04109;Leipzig", "Tor|1|04109|Leipzig|DE|"},
        {"Straße;PLZ;Ort", "Tor.1;01067;Dresden", "Tor.1||01067|Dresden|DE|"},
        {"Straße;PLZ;Ort", "Tor 1, 2. OG;01067;Dresden", "Tor 1, 2. OG||01067|Dresden|DE|"},
        {"Straße;PLZ;Ort", "Am Bahnhof;01067;Dresden", "Am Bahnhof||01067|Dresden|DE|"},
        {"Straße;PLZ;Ort;Land", "Gänsweg;01067;Dresden;", KEPT},
        {"Straße;PLZ;Ort", "GÄNSWEG 5;01067;Dresden", "GÄNSWEG 5||01067|Dresden|DE|3. OG"},
        {"Straße;PLZ;Ort", "Gänsweg;04109;Leipzig", KEPT, "Hausnummer, Adresszusatz"},
        {"Strassenname;PLZ;Ort", "Am Tor 1;04109;Leipzig", KEPT, "Straße"},
        {"Straße;PLZ;Ort", "Am Tor 1;;Leipzig", KEPT, "PLZ"},
        {"Straße;Land", "Am Tor 1;Schweiz", KEPT, "PLZ, Ort"},
        {"Straße;PLZ;Ort;Land", "Am Tor 1;1010;Wien;AT", "Am Tor 1||1010|Wien|AT|"},
        {"Straße;PLZ;Ort", ";;", KEPT},
        {"Straße;PLZ;Ort;address_addition", "Gänsweg 5;01067;Dresden;", KEPT},
        {"Straße;PLZ;Ort;address_addition", "Gänsweg 5;04109;Leipzig;", "Gänsweg|5|04109|Leipzig|DE|"},
    };
    for (const auto& [header, row, expected, missing] : cases) {
        // Puts the full address back, since the turn before may have changed it.
        customers_.upsert_customer(stored);
        auto preview = service_.build_preview(
            {.file_path = file(fmt::format("Kundennummer;Name;{}\r\nK1;Löb;{}\r\n", header, row))});
        const auto result = service_.execute_import(preview, DuplicateStrategy::update);
        const auto now = customers_.find_customer("K1").value();
        EXPECT_EQ(join({now.street, now.house_no, now.zip, now.city, now.country, now.address_addition}, "|"),
            expected)
            << header << ": " << row;
        EXPECT_EQ(now.postcode, now.zip);
        const auto said
            = fmt::format("Die Anschrift bleibt, wie sie gespeichert ist. In der Liste fehlt: {}", missing);
        // The first character of an empty text is zero, so *missing tells whether a warning is
        // expected. It must then appear once, and the result repeats it with the row number.
        EXPECT_EQ(std::ranges::count(preview.rows[0].warnings, said), *missing ? 1 : 0) << header;
        EXPECT_EQ(join(result.reasons, "\n"), *missing ? "Zeile 2 (K1): " + said : "") << header;
    }
    // The stored street contains its number and a house number stands beside it. Importing the
    // same street again must remove the second one.
    for (const auto* street : {"Tor 1", "Tor.1", "Tor 1, 2. OG"}) {
        customers_.upsert_customer(
            {.customer_number = "K1", .name = "Löb", .street = street, .house_no = "5"});
        import(file(fmt::format("Kundennummer;Name;Straße\r\nK1;Löb;{}\r\n", street)));
        EXPECT_EQ(customers_.find_customer("K1")->house_no, "") << "mends what a former import has left";
    }
}

// Lists that lack columns, and rows that lack cells.
TEST_F(ContactImportTest, LeavesNoAddressThatNobodyHasWritten)
{
    // The order matters: position i here is bit i of the mask below and part i of an address.
    constexpr const char* HEADERS[] = {"Straße", "Hausnr.", "PLZ", "Ort"};
    const std::vector<std::string> texts[]
        = {{"", "Weg", "Weg 1", "Tor", "Tor 2"}, {"", "1", "2"}, {"", "01067", "1010"}, {"", "Ulm", "Wien"}};
    constexpr int CUSTOMERS = 100;
    using Address = std::array<std::string, std::size(HEADERS)>;
    // A fixed seed gives the same addresses in each run. The remainder is used because the
    // standard fixes the numbers of this generator, but not those of its distributions.
    std::mt19937 random(1);
    const auto any_address = [&] {
        Address address;
        for (size_t i = 0; i < address.size(); ++i)
            address[i] = texts[i][random() % texts[i].size()];
        return address;
    };
    // Joins street and house number, so "Weg" with "1" equals "Weg 1". Moving the number between
    // the fields is allowed.
    const auto printed = [](const Address& parts) {
        return trimmed(parts[0] + " " + parts[1]) + "|" + parts[2] + "|" + parts[3];
    };
    // Goes through the 15 lists that have at least one address column. With 5, bits 0 and 2 are
    // set, so the list has "Straße" and "PLZ".
    for (unsigned known = 1; known < 1u << std::size(HEADERS); ++known) {
        run("DELETE FROM customers");
        std::string list = "Kundennummer;Name";
        for (size_t i = 0; i < std::size(HEADERS); ++i)
            list += known >> i & 1 ? fmt::format(";{}", HEADERS[i]) : "";
        std::map<std::string, std::set<std::string>> written; // by number
        // One transaction for all customers spares a commit for each.
        database::in_transaction(store_, [&](SQLite::Database& db) {
            for (int i = 0; i < CUSTOMERS; ++i) {
                const auto number = std::to_string(i);
                const auto stored = any_address();
                write_customer(db,
                    {.customer_number = number,
                        .name = "N",
                        .street = stored[0],
                        .house_no = stored[1],
                        .postcode = stored[2],
                        .city = stored[3],
                        .zip = stored[2]},
                    nullptr);
                auto listed = any_address();
                list += "\r\n" + number + ";N";
                // Parts without a column are cleared, so that listed ends up holding just what the
                // file tells.
                for (size_t part = 0; part < listed.size(); ++part)
                    if (known >> part & 1)
                        list += ";" + listed[part];
                    else
                        listed[part].clear();
                // The two permitted outcomes: the stored address or the listed one. A mixture of
                // both would be an address that nobody has written.
                written[number] = {printed(stored), printed(listed)};
            }
        });
        // A row counts as updated even when its address had to stay.
        EXPECT_EQ(import(file(list)).updated, CUSTOMERS);
        for (const auto& now : customers_.list_customers())
            EXPECT_THAT(written[now.customer_number],
                testing::Contains(printed({now.street, now.house_no, now.zip, now.city})));
    }
}

TEST_F(ContactImportTest, ForgetsTheBankWithItsAccount)
{
    customers_.upsert_customer({.customer_number = "1",
        .name = "N",
        .bank_account_holder = "Löb",
        .bank_iban = "DE02",
        .bank_bic = "BYLA"});
    vendors_.upsert_vendor(
        {.vendor_number = "1", .name = "N", .iban = "DE02", .bic = "BYLA", .bank_name = "Bank"});
    const auto accounts = [&] {
        const auto customer = customers_.find_customer("1").value();
        const auto vendor = vendors_.get_vendor_by_number("1").value();
        return join({customer.bank_iban, customer.bank_bic, customer.bank_account_holder, vendor.iban,
                        vendor.bic, vendor.bank_name},
            "|");
    };
    // Imports the same account once as a customer list and once as a vendor list, as both have to
    // obey the same rule.
    const auto import_account = [&](const char* columns, const char* cells) {
        for (const char* number : {"Kundennummer", "Lieferantennummer"})
            import(file(fmt::format("{};Name;{}\r\n1;N;{}", number, columns, cells)));
    };
    // "DE 02" is the stored account in another spelling. The spelling is taken over, and the BIC,
    // holder and bank name stay.
    import_account("IBAN", "DE 02");
    import_account("IBAN;BIC", ";");
    EXPECT_EQ(accounts(), "DE 02|BYLA|Löb|DE 02|BYLA|Bank");
    // Another account makes the details of the old one wrong. The empty BIC cell, which erased
    // nothing before, now leaves the field empty, and the holder and bank name go too, though no
    // column mentions them.
    import_account("IBAN;BIC", "DE99;");
    EXPECT_EQ(accounts(), "DE99|||DE99||");
}

// The list of vendors that the program exports joins fields that are stored apart.
TEST_F(ContactImportTest, TakesTheProgramsOwnVendorListWithoutAChange)
{
    // Contact person, account number 70001 and country code have no column in the list below, and
    // street and house number share one.
    const Vendor stored{.vendor_number = "L1",
        .name = "Holz & Söhne",
        .street = "Am Wald",
        .house_no = "3a",
        .postcode = "01067",
        .city = "Dresden",
        .country = "Deutschland",
        .country_code = "DE",
        .contact_name = "Frau Ast",
        .contact_email = "ast@holz.de",
        .iban = "DE02",
        .payment_terms_supplier = "30 Tage\nnetto",
        .datev_creditor_account_no = "70001",
        .datev_creditor_number = "K-5"};
    vendors_.upsert_vendor(stored);
    const auto before = to_json(vendors_.get_vendor_by_number("L1").value());

    std::string csv;
    append_csv_row(csv,
        {"vendor_id", "vendor_number", "name", "street", "postcode", "city", "country", "vat_id", "email",
            "phone", "creditor_number", "payment_terms", "iban", "bic"});
    // The mail is the one of the contact person, as the vendor has no other. The quoted line break
    // in the payment terms must come back as it was.
    append_csv_row(csv,
        {"1", "L1", "Holz & Söhne", "Am Wald 3a", "01067", "Dresden", "Deutschland", "", "ast@holz.de", "",
            "K-5", "30 Tage\nnetto", "DE02", ""});
    EXPECT_EQ(import(file(csv)).updated, 1);
    EXPECT_EQ(to_json(vendors_.get_vendor_by_number("L1").value()), before);

    import(file(replace_all(csv, "K-5", "70002")));
    // "K-5" is no account number and could just confirm the stored creditor number. A new value of
    // digits alone goes into both fields.
    EXPECT_EQ(vendors_.get_vendor_by_number("L1")->datev_creditor_account_no, "70002");
    EXPECT_EQ(vendors_.get_vendor_by_number("L1")->datev_creditor_number, "70002");
}

TEST_F(ContactImportTest, NamesTheRowsThatTheDatabaseRefuses)
{
    // Makes the database itself refuse one row in the middle, which the preview cannot foresee.
    // The rows before and after it must still be stored.
    run("CREATE TRIGGER refuse BEFORE INSERT ON customers WHEN NEW.name = 'Nein'"
        " BEGIN SELECT RAISE(ABORT, 'refused'); END");
    const auto path = customer_file("K1;Ja;;;;;;;;\r\nK2;Nein;;;;;;;;\r\nK3;Ja;;;;;;;;\r\n");
    const auto result = import(path);
    EXPECT_EQ(result.created, 2);
    EXPECT_EQ(result.failed, 1);
    EXPECT_THAT(result.reasons, ElementsAre("Zeile 3 (K2): refused"));

    // Without a store a preview is still possible, with all rows as new ones. Executing it fails
    // row by row instead of crashing.
    const ContactsImportService without_store(nullptr);
    auto preview = without_store.build_preview({.file_path = path});
    EXPECT_EQ(without_store.execute_import(preview, DuplicateStrategy::skip).failed, 3);

    const auto folder = get_db_path().parent_path();
    test::on_small_disk(folder, 2, [&] {
        const ContactsImportService full(std::make_shared<database::SQLiteStore>(get_db_path()));
        // The store has opened its database by now, so it is the writing of the rows that fails
        // for lack of room.
        test::fill_disk(folder);
        const auto refused = full.execute_import(preview, DuplicateStrategy::skip);
        EXPECT_EQ(refused.failed, 3);
        // Each refused row has to name the full drive as the reason.
        EXPECT_THAT(refused.reasons, Each(HasSubstr("Auf dem Laufwerk der Datenbank ist kein Platz mehr.")));
    });
}

}
}
