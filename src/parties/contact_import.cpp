/*
 * Turns a CSV or XLSX list of customers or vendors into a preview, and a preview into stored
 * contacts. Building the preview reads the file, maps its columns and plans each row against an
 * index of what is stored; problems are collected as issues, not thrown. Running the import
 * applies the strategy for duplicates again and writes in batches, reading the stored contacts
 * anew within each transaction. Both kinds of contact take the same path through templates, which
 * get their differences from a small struct. The same overlay of a row on a stored contact serves
 * the preview for its warnings and the writer for the record.
 */
#include "parties/contact_import.h"

#include "database/failure_text.h"
#include "database/reuse_statements.h"
#include "database/store_sql.h"
#include "foundation/letters.h"
#include "foundation/log.h"
#include "foundation/matching.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "parties/contact_columns.h"
#include "parties/contact_list.h"
#include "parties/countries.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace orvedo::parties {

namespace {

const Logger LOG("contacts_import_service");

// Assumed where a row names no country or an unknown one. It is also the country whose postcodes
// may get their zero back.
constexpr const char* DEFAULT_COUNTRY = "DE";

// What the import asks of either kind of contact.
struct CustomerKind {
    using Record = Customer;
    static auto fields() { return customer_columns(); }
    // A pointer to the member, so that the templates can read and set the number of either kind as
    // `record.*Kind::NUMBER`.
    static constexpr auto NUMBER = &Customer::customer_number;
    static std::string email(const Customer& customer)
    {
        return text_or(customer.email, customer.contact_email);
    }
    static std::string datev_account(const Customer& customer) { return customer.datev_debtor_number; }
    static auto active(const database::SQLiteStore& store) { return Customers(store).list_customers(); }
    static auto archived(const database::SQLiteStore& store)
    {
        return Customers(store).list_archived_customers();
    }
    static constexpr auto read = [](auto& db, const auto& numbers) { return read_customers(db, numbers); };
    static constexpr auto write = write_customer;
    // The IBAN, then what goes with it.
    static constexpr TextField<Customer> ACCOUNT[] = {{"bank_iban", &Customer::bank_iban},
        {"bank_bic", &Customer::bank_bic}, {"bank_account_holder", &Customer::bank_account_holder}};
};

// Must offer the same names as CustomerKind, since the templates below use them for both.
struct VendorKind {
    using Record = Vendor;
    static auto fields() { return vendor_fields(); }
    static constexpr auto NUMBER = &Vendor::vendor_number;
    static std::string email(const Vendor& vendor) { return vendor.contact_email; }
    static std::string datev_account(const Vendor& vendor)
    {
        return text_or(vendor.datev_creditor_account_no, vendor.datev_creditor_number);
    }
    static auto active(const database::SQLiteStore& store) { return Vendors(store).list_vendors(); }
    static auto archived(const database::SQLiteStore& store)
    {
        return Vendors(store).list_archived_vendors();
    }
    static constexpr auto read = [](auto& db, const auto& numbers) { return read_vendors(db, numbers); };
    static constexpr auto write = write_vendor;
    // The IBAN has to be first here, too: forget_bank compares that entry to see whether the
    // account has changed.
    static constexpr TextField<Vendor> ACCOUNT[]
        = {{"iban", &Vendor::iban}, {"bic", &Vendor::bic}, {"bank_name", &Vendor::bank_name}};
};

template <class Work>
auto with_kind(ContactType type, Work work)
{
    // Makes a compile-time kind out of the value. `work` is compiled for both kinds, and both
    // results need a common type.
    return type == ContactType::customer ? work(CustomerKind()) : work(VendorKind());
}

// What is stored already, for finding duplicates.
template <class Record>
struct ExistingIndex {
    // The first contact entered under a number stays, so an active one goes before an archived
    // one.
    std::map<std::string, Record> contacts; // by number, archived ones, too
    // Of active contacts alone.
    std::set<std::pair<std::string, std::string>> names_and_emails; // in lower case
};

template <class Kind>
auto load_existing_index(Kind, const database::SQLiteStore* store)
{
    ExistingIndex<typename Kind::Record> index;
    // Without a database the index is empty, and no row is found to be a duplicate.
    if (!store)
        return index;
    try {
        for (auto& contact : Kind::active(*store)) {
            // Has to come before the next statement, which moves the contact away.
            index.names_and_emails.emplace(
                to_lower(trimmed(contact.name)), to_lower(trimmed(Kind::email(contact))));
            index.contacts.emplace(trimmed(contact.*Kind::NUMBER), std::move(contact));
        }
        for (auto& contact : Kind::archived(*store))
            index.contacts.emplace(trimmed(contact.*Kind::NUMBER), std::move(contact));
    } catch (const std::exception& error) {
        // The preview goes on with what was loaded up to the failure. The writer reads the stored
        // contacts again, so it does not depend on this index.
        LOG.warning("Kontakte-Import: Laden der Dublettenindizes fehlgeschlagen: {}", error.what());
    }
    return index;
}

RowAction planned_action(const ContactImportRowPlan& row, DuplicateStrategy strategy)
{
    // Errors go first: a faulty row is not written, whatever the strategy and whether or not its
    // number is stored.
    if (!row.errors.empty())
        return RowAction::faulty;
    if (!row.duplicate_by_number)
        return RowAction::create;
    return strategy == DuplicateStrategy::update ? RowAction::update : RowAction::skip;
}

bool is_written(const ContactImportRowPlan& row)
{
    return row.action == RowAction::create || row.action == RowAction::update;
}

bool has_only_digits(const std::string& text)
{
    // Empty text is no number; all_of alone would say yes to it.
    return !text.empty() && std::ranges::all_of(text, is_digit);
}

// "1067", as spreadsheet programs leave it of "01067", or "1010" in Vienna.
bool is_short(const std::string& postcode)
{
    return postcode.size() == 4 && has_only_digits(postcode);
}

// Of "01067" and "+49351815" spreadsheet programs leave "1067" and "49351815".
bool is_what_is_left_of(const std::string& stored, const std::string& imported)
{
    // For "01067" the first other character is at 1, and the rest, "1067", is compared. Text of
    // nothing but zeros has no such place and matches nothing.
    const auto begin = stored.find_first_not_of("+0");
    return begin != stored.npos && has_only_digits(imported) && stored.substr(begin) == imported;
}

// "4,93515E+11" was a long number.
bool is_rounded(const std::string& text)
{
    static const std::regex FORM(R"(\d([.,]\d+)?[eE]\+\d+)");
    return matches(text, FORM);
}

// "03. Mai" was "3-5", and "Dez 14" was "12-14".
bool is_date(const std::string& text)
{
    // The last form is a whole date such as "2024-05-03". House numbers like "3-5" or "12 b" fit
    // none of them.
    static const std::regex FORM(
        R"((\d\d\. ?)?(Jan|Feb|Mrz|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez)( \d\d)?|\d{4}-\d\d-\d\d)");
    return matches(text, FORM);
}

// "Hauptstr. 5", "Lindenstr.7, 2. OG", "Am Tor 12 b" and "Weg 3-5" have a house number, "Straße des 17. Juni"
// has none.
bool has_house_number(const std::string& street)
{
    // Of "Lindenstr.7, 2. OG" the part before the comma becomes "Lindenstr. 7", whose last word
    // begins with a digit. The blank after each dot is what separates the two.
    auto words = split(replace_all(split(street, ",").front(), ".", ". "), " ");
    // Takes the "b" off "Am Tor 12 b", so that "12" is judged. Two words are left alone, as the
    // first would otherwise remain without anything behind it.
    if (words.size() > 2 && words.back().size() == 1 && is_ascii_letter(words.back().front()))
        words.pop_back();
    return words.size() > 1 && !words.back().empty() && is_digit(words.back().front());
}

// "Müller" and "Hans Mueller", "Anna Schmitt" and "A. Schmidt", "Meier GmbH" and "Meier GmbH & Co. KG", but
// not "Weg 1" and "Weg 12".
bool may_be_one_name(const std::string& one, const std::string& other)
{
    constexpr size_t BEGINNING = 5; // letters; what follows may be misspelt
    const auto words_of = [](const std::string& name) {
        std::set<std::string> words;
        for (const auto& word : split(collapse_blanks(name), " "))
            words.insert(letters_and_digits(word).substr(0, BEGINNING));
        // Words without letters or digits, such as "&", leave empty text, which would have to be
        // found in the other name.
        words.erase("");
        return words;
    };
    const auto is_initial = [](const std::string& word, const std::string& name) {
        // "A." may be "Anna", but a single digit abbreviates nothing: otherwise "Weg 1" would pass
        // for "Weg 12".
        return word.size() == 1 && !is_digit(word.front()) && name.starts_with(word);
    };
    const auto has_all = [&](const std::set<std::string>& name, const std::set<std::string>& words) {
        return std::ranges::all_of(words, [&](const std::string& word) {
            return std::ranges::any_of(name, [&](const std::string& each) {
                return each == word || is_initial(each, word) || is_initial(word, each);
            });
        });
    };
    const auto a = words_of(one), b = words_of(other);
    // Either name may be the longer one. A name without any words is contained in every other, so
    // it does not count as a different one.
    return has_all(a, b) || has_all(b, a);
}

// Two lists may both count from 1. Who was only renamed has kept his address, telephone number or VAT id.
// Where one side has no address, two others of these that differ tell as much.
template <class Kind>
bool is_somebody_else(const typename Kind::Record& stored, const typename Kind::Record& listed)
{
    // Field names of both kinds of contact; those that a kind lacks simply do not occur in its
    // fields. The BIC is not among them, as all customers of a bank may share it.
    constexpr std::string_view HIS_OWN[]
        = {"email", "contact_email", "phone", "contact_phone", "vat_id", "tax_no", "iban", "bank_iban"};
    const auto differ = [](const std::string& a, const std::string& b) {
        // What is empty on either side is unknown, not different.
        return !trimmed(a).empty() && !trimmed(b).empty() && !is_same_address({.address = a}, {.address = b});
    };
    // The town is compared only where the row has no postcode.
    const bool lives_elsewhere = differ(stored.postcode, listed.postcode)
        || differ(stored.street + " " + stored.house_no, listed.street + " " + listed.house_no)
        || (listed.postcode.empty() && differ(stored.city, listed.city));
    const auto has_address
        = [](const auto& record) { return !trimmed(record.street + record.postcode + record.city).empty(); };
    // Counts details that both sides have. One that is kept is enough to take the two for the same
    // contact, even with another name and address.
    int kept = 0, changed = 0;
    for (const auto& field : Kind::fields()) {
        const auto former = letters_and_digits(stored.*field.member);
        const auto present = letters_and_digits(listed.*field.member);
        if (!former.empty() && !present.empty()
            && std::ranges::find(HIS_OWN, field.name) != std::end(HIS_OWN))
            ++(former == present ? kept : changed);
    }
    // With an address on both sides the address decides alone. Otherwise at least two details must
    // differ, say telephone number and VAT id; a single one may just have been updated.
    const bool is_another = has_address(stored) && has_address(listed) ? lives_elsewhere : changed > 1;
    return is_another && kept == 0 && !may_be_one_name(stored.name, listed.name);
}

// Turns the rows of one file into plans.
template <class Kind>
class Planner {
public:
    using Record = typename Kind::Record;

    Planner(const ContactList& list, const HeaderMapping& mapping, const database::SQLiteStore* store)
        : index_(load_existing_index(Kind(), store)), has_plain_number_(mapping.plain_number)
    {
        const auto column_of = [&](const std::string& header) {
            // The header is looked up without a check, so the mapping must come from this very
            // list, after join_names has renamed its columns.
            return *std::ranges::find(list.columns, header, &ContactList::Column::header);
        };
        for (const auto& [target, header] : mapping.columns)
            columns_.emplace(target, column_of(header));
        if (!mapping.person.empty())
            person_ = column_of(mapping.person);
    }

    // The order matters. Reading settles the name and whether a country is named, which number_of
    // and add_zero need; add_zero also finds the stored contact by row.number. The payload is
    // taken after these corrections, and the action after the checks. Each row is to be planned
    // once, because its number is remembered as seen.
    ContactImportRowPlan plan(const std::vector<std::string>& cells, int row_no, DuplicateStrategy strategy)
    {
        ContactImportRowPlan row;
        row.row_no = row_no;
        auto record = read(cells, row);
        // Goes into the record as well, so that the payload is stored under the completed number.
        row.number = record.*Kind::NUMBER = number_of(record);
        add_zero(record, row);
        row.name = record.name;
        row.email = Kind::email(record);
        row.postcode = record.postcode;
        row.city = record.city;
        row.country = record.country;
        row.datev_account = Kind::datev_account(record);
        row.payload = record;
        check(row);
        row.action = planned_action(row, strategy);
        return row;
    }

    // Null for an empty or unknown number. The pointer leads into the planner's index and is valid
    // as long as the planner.
    const Record* stored(const ContactImportRowPlan& row) const
    {
        const auto found = index_.contacts.find(row.number);
        return row.number.empty() || found == index_.contacts.end() ? nullptr : &found->second;
    }

private:
    // Lists for spreadsheet programs have an apostrophe before what would be a formula or a number: "'=…",
    // "'01067".
    static std::string cell(
        const std::vector<std::string>& cells, const ContactList::Column& column, ContactImportRowPlan& row)
    {
        auto text = ContactList::cell(cells, column);
        // The digits are gone for good, so the cell counts as empty. For a stored contact that
        // means its own value stays.
        if (is_rounded(text)) {
            row.warnings.push_back(lost(column.header, text));
            return {};
        }
        // "'01067" and "'+49 351" lose the apostrophe, "'s-Gravenhage" keeps it: after it comes
        // neither a sign of a formula nor text made up only of digits and separators.
        if (text.size() < 2 || text[0] != '\''
            || (std::string_view("=+-@").find(text[1]) == text.npos
                && text.find_first_not_of("0123456789 -/().,", 1) != text.npos))
            return text;
        // Kept in full, because a stored value may really begin with an apostrophe; Overlay::same
        // looks here.
        row.with_apostrophe.push_back(text);
        return text.substr(1);
    }

    static std::string lost(const std::string& header, const std::string& text)
    {
        return fmt::format("{}: „{}“ hat die Tabellenkalkulation aus einer anderen Angabe gemacht. Das wird "
                           "nicht übernommen.",
            header, text);
    }

    // Of "0017" spreadsheet programs leave "17".
    std::string number_of(const Record& record) const
    {
        constexpr size_t LONGEST = 10;
        const auto& number = record.*Kind::NUMBER;
        // A number that is stored as listed is left alone. Otherwise "17" is tried as "017",
        // "0017" and so on up to ten digits, and taken if the contact stored there has the same
        // name. The name is the safeguard: "17" and "0017" may be two contacts.
        if (has_only_digits(number) && !index_.contacts.contains(number))
            for (auto whole = "0" + number; whole.size() <= LONGEST; whole.insert(0, "0"))
                if (const auto found = index_.contacts.find(whole); found != index_.contacts.end()
                    && equals_ignoring_case(trimmed(found->second.name), record.name))
                    return whole;
        return number;
    }

    // To the postcode of a German address. "1010 Wien" may be stored with the country that is proposed for
    // everybody.
    void add_zero(Record& record, const ContactImportRowPlan& row) const
    {
        auto& postcode = record.postcode;
        const auto* known = stored(row);
        // "1067" with "DE" becomes "01067". Without a named country it stays, since four digits
        // are complete in Austria, and plan_rows counts it for a hint. It also stays if the stored
        // contact has exactly these four digits.
        if (!is_short(postcode) || !row.names_country || record.country != DEFAULT_COUNTRY
            || (known && known->postcode == postcode))
            return;
        postcode.insert(0, "0");
        if constexpr (std::is_same_v<Record, Customer>)
            record.zip = postcode;
    }

    Record read(const std::vector<std::string>& cells, ContactImportRowPlan& row) const
    {
        Record record;
        // A field without a column becomes empty, just like an empty cell. Where the difference
        // matters, the preview's mapping tells it.
        for (const auto& field : Kind::fields()) {
            const auto column = columns_.find(field.name);
            record.*field.member = column == columns_.end() ? "" : cell(cells, column->second, row);
        }
        // A row without a firm is about the person. If the same column also filled the contact,
        // that is cleared, so that nobody is listed as his own contact. The lookup finds
        // `contact_name`, because map_headers maps some column to it whenever there is a person.
        if (person_ && record.name.empty()) {
            record.name = cell(cells, *person_, row);
            if (columns_.at("contact_name").header == person_->header)
                record.contact_name.clear();
        }
        // With "Hauptstr. 5" as the street, a 17 under "Nr." is not the house number.
        if (has_plain_number_ && has_house_number(record.street))
            record.house_no.clear();
        // After the step above, so that a number which is dropped anyway causes no warning.
        if (is_date(record.house_no)) {
            row.warnings.push_back(lost("Hausnummer", record.house_no));
            record.house_no.clear();
        }

        const auto country = text_or(record.country_code, record.country);
        const auto code = country_code_of(country);
        // False for an unknown country as well as for none. DE is then an assumption: it neither
        // replaces a stored country nor adds a zero to the postcode.
        row.names_country = code.has_value();
        if (!code && !country.empty())
            row.warnings.push_back(
                fmt::format("Land „{}“ ist nicht bekannt; {} wird angenommen.", country, DEFAULT_COUNTRY));
        record.country = record.country_code = code.value_or(DEFAULT_COUNTRY);

        if constexpr (std::is_same_v<Record, Customer>) {
            // Customers have both fields, and the column fills `zip`; the code shared with vendors
            // reads `postcode`.
            record.postcode = record.zip;
        } else {
            // Lists have one column for both as a rule.
            const auto account = record.datev_creditor_account_no;
            // With one column, 70001 ends up in both fields. If both are filled, each keeps its
            // own.
            record.datev_creditor_account_no = text_or(account, record.datev_creditor_number);
            record.datev_creditor_number = text_or(record.datev_creditor_number, account);
        }
        return record;
    }

    void check(ContactImportRowPlan& row)
    {
        if (row.number.empty())
            row.errors.emplace_back("Pflichtwert fehlt: Nummer");
        if (row.name.empty())
            row.errors.emplace_back("Pflichtwert fehlt: Name");
        // The first row with a number stays importable, the later ones are faulty. Completed
        // numbers are compared, so "17" may collide with "0017".
        if (!row.number.empty() && !seen_numbers_.insert(row.number).second)
            row.errors.emplace_back("Nummer mehrfach in Importdatei vorhanden.");

        const auto* known = stored(row);
        row.duplicate_by_number = known != nullptr;
        // An archived contact is a duplicate like any other and may be updated; the user is merely
        // told.
        if (known && known->is_deleted)
            row.warnings.emplace_back("Nummer gehört zu einem archivierten Kontakt.");
        // Asked only of rows whose number is not stored, and a warning only: the row is still
        // planned as a new contact.
        if (!row.duplicate_by_number && !row.name.empty() && !row.email.empty()
            && index_.names_and_emails.contains({to_lower(row.name), to_lower(row.email)}))
            row.warnings.emplace_back("Mögliche Dublette (Name + E-Mail) erkannt.");
        if (row.datev_account.empty())
            row.warnings.emplace_back("DATEV-Kontonummer ist leer.");
    }

    std::map<std::string, ContactList::Column> columns_;
    std::optional<ContactList::Column> person_;
    ExistingIndex<Record> index_;
    bool has_plain_number_;
    std::set<std::string> seen_numbers_;
};

// The way for every issue into the preview, as it keeps has_blockers in step. Row 0 means the file
// as a whole.
void add_issue(
    ContactImportPreview& preview, IssueLevel level, const char* code, std::string message, int row_no = 0)
{
    preview.issues.push_back({level, code, std::move(message), row_no});
    preview.has_blockers |= level == IssueLevel::blocker;
}

void recompute_counters(ContactImportPreview& preview)
{
    // Has to be called again whenever the actions of the rows change.
    preview.importable_count = static_cast<int>(std::ranges::count_if(preview.rows, is_written));
}

const char* word_of(ContactType type)
{
    return type == ContactType::customer ? "Kunde" : "Lieferant";
}

const char* word_of(ListStructure structure)
{
    return structure == ListStructure::reduced ? "reduziert" : "vollständig";
}

ContactType detect_type(const ContactList& list)
{
    // Counts the headers that the table of each kind knows. Many are common to both, so numbers
    // and other special columns decide; a tie goes to customers.
    const auto known = [&](ContactType type) {
        return std::ranges::count_if(
            list.columns, [&](const auto& column) { return is_known_header(type, column.header); });
    };
    return known(ContactType::customer) >= known(ContactType::vendor) ? ContactType::customer
                                                                      : ContactType::vendor;
}

HeaderMapping judge_columns(
    const ContactList& list, const ContactImportRequest& request, ContactImportPreview& preview)
{
    const auto detected = detect_type(list);
    // The user's choice goes before the detected type, and a mismatch is no more than a warning.
    const auto type = request.expected_contact_type.value_or(detected);
    std::vector<std::string> headers;
    for (const auto& column : list.columns)
        headers.push_back(column.header);
    auto mapping = map_headers(type, headers);
    preview.mapping = mapping.columns;
    preview.unknown_columns = mapping.unknown;
    // Its views point into the strings of preview.mapping, which must not change while this is in
    // use.
    Targets mapped;
    for (const auto& column : preview.mapping)
        mapped.insert(column.target);
    const auto structure = detect_structure(type, mapped);
    // Holds the type that was used, not the one that was guessed. plan_rows relies on its being
    // set.
    preview.detected_contact_type = type;
    preview.detected_structure = structure;

    if (mapped.empty())
        add_issue(preview, IssueLevel::blocker, "unknown_header_schema",
            "Spaltenstruktur ist kein erkennbares Orvedo-Kontaktformat.");
    if (detected != type)
        add_issue(preview, IssueLevel::warning, "contact_type_mismatch",
            fmt::format(
                "Datei wirkt wie '{}', Menüauswahl war jedoch '{}'.", word_of(detected), word_of(type)));
    const auto expected = request.expected_structure.value_or(structure);
    if (expected != structure)
        add_issue(preview, IssueLevel::hint, "structure_mismatch",
            fmt::format("Erkannte Struktur: {} (Menü: {}).", word_of(structure), word_of(expected)));
    // Measured by the structure that the user chose, if any: a reduced vendor list opened as a
    // full one is told that the IBAN is missing.
    const auto missing = find_missing_columns(type, expected, mapped);
    if (!missing.needed.empty())
        add_issue(preview, IssueLevel::blocker, "missing_required_columns",
            "Fehlende Pflichtspalten: " + join(missing.needed, ", "));
    if (!missing.usual.empty())
        add_issue(preview, IssueLevel::hint, "missing_columns",
            "Diese Spalten fehlen, die Angaben bleiben leer oder wie gespeichert: "
                + join(missing.usual, ", "));
    if (!preview.unknown_columns.empty())
        add_issue(preview, IssueLevel::hint, "unknown_columns",
            "Unbekannte Zusatzspalten werden ignoriert: " + join(preview.unknown_columns, ", "));
    return mapping;
}

// Lays the columns of a file over a stored contact. An empty cell says nothing: what it lacks may have been
// typed since. What the stored contact would itself write into a column stays as it is: lists join fields
// that are stored apart.
template <class Kind>
class Overlay {
public:
    using Record = typename Kind::Record;

    // Keeps references, so the preview, the row and the stored contact must outlive it. The row's
    // payload has to be of this kind of contact, or std::get throws.
    Overlay(const ContactImportPreview& preview, const ContactImportRowPlan& row, const Record& stored)
        : preview_(preview), row_(row), imported_(std::get<Record>(row.payload)), stored_(stored)
    {
        // Done once here, because result and kept_address both build on what it finds.
        compare_address();
    }

    Record result() const
    {
        // Starts from the stored contact, so whatever the list does not say is kept.
        auto record = stored_;
        for (const auto& field : Kind::fields())
            if (const auto& text = imported_.*field.member;
                !text.empty() && !is_composed(field.name) && !same(stored_.*field.member, text))
                record.*field.member = text;
        // After the loop, since it needs to see whether the row has brought another IBAN.
        forget_bank(record);
        // The address changes as a whole or not at all.
        if (names_another_address_ && left_out_.empty())
            lay_address(record);
        if constexpr (std::is_same_v<Record, Vendor>)
            lay_datev_accounts(record);
        return record;
    }

    // Says so when the row names another address, but not the whole of it: letters must not go to the new
    // street in the old town.
    std::string kept_address() const
    {
        return names_another_address_ && !left_out_.empty()
            ? "Die Anschrift bleibt, wie sie gespeichert ist. In der Liste fehlt: " + join(left_out_, ", ")
            : "";
    }

private:
    // These fields are left out of the plain copying; lay_address and lay_datev_accounts handle
    // them as groups.
    static bool is_composed(std::string_view field)
    {
        constexpr std::string_view COMPOSED[] = {"street", "house_no", "zip", "postcode", "city", "country",
            "country_code", "address_addition", "datev_creditor_account_no", "datev_creditor_number"};
        return std::ranges::find(COMPOSED, field) != std::end(COMPOSED);
    }

    // Not symmetrical: the stored text may have the leading zeros, the plus or the apostrophe that
    // the imported one has lost. A stored "01067" is the same as an imported "1067", and so it is
    // not overwritten.
    bool same(const std::string& stored, const std::string& imported) const
    {
        if (stored == imported)
            return true;
        const auto text = collapse_blanks(stored);
        const auto& own = row_.with_apostrophe; // it may be the contact's own
        return text == collapse_blanks(imported) || is_what_is_left_of(text, imported)
            || (text == "'" + imported && std::ranges::find(own, text) != own.end());
    }

    bool has_street() const
    {
        // Compares the fields one by one, then both in one text: "Hauptstr." and "5" are the same
        // as a single "Hauptstr. 5".
        return (same(stored_.street, imported_.street) && same(stored_.house_no, imported_.house_no))
            || same(stored_.street + " " + stored_.house_no,
                trimmed(imported_.street + " " + imported_.house_no));
    }

    // "Hauptstr." where "Hauptstr. 5" is stored, in one field or in two.
    bool lacks_number() const
    {
        if (imported_.street.empty() || !imported_.house_no.empty() || has_house_number(imported_.street)
            || has_street())
            return false;
        // With the blank and the digit behind it, "Hauptstr." is found in "Hauptstr. 5", but not
        // in "Hauptstr. Nord". If nothing follows, std::string gives a null character at that
        // index, which is no digit.
        const auto begin = imported_.street + " ";
        return same(stored_.street, imported_.street)
            || (stored_.street.starts_with(begin) && is_digit(stored_.street[begin.size()]));
    }

    bool has_postcode() const
    {
        if constexpr (std::is_same_v<Record, Customer>) // lists show either of them
            if (same(text_or(stored_.zip, stored_.postcode), imported_.postcode))
                return true;
        return same(stored_.postcode, imported_.postcode);
    }

    bool has_country() const
    {
        // Looks first at the field that corresponds to the column of the list. Both sides are
        // compared as codes, and a stored country without a code equals none.
        const auto& shown = preview_.maps("country_code") ? text_or(stored_.country_code, stored_.country)
                                                          : text_or(stored_.country, stored_.country_code);
        return country_code_of(shown) == imported_.country_code;
    }

    // Unless the row tells it, it stays with the house, however the list spells the street.
    bool has_addition() const requires std::is_same_v<Record, Customer>
    {
        return same(stored_.address_addition, imported_.address_addition)
            || (imported_.address_addition.empty() && is_same_address(key_of(stored_), key_of(imported_)));
    }

    // A part may differ, be left out, or both. The stored address is replaced if at least one part
    // differs and none is left out.
    void compare_part(const char* name, bool differs, bool is_left_out)
    {
        names_another_address_ |= differs;
        if (is_left_out)
            left_out_.emplace_back(name);
    }

    void compare_address()
    {
        const auto& row = imported_;
        const bool without_number = lacks_number();
        const bool same_street = without_number || has_street();
        const bool same_postcode = has_postcode();
        const bool same_city = same(stored_.city, row.city);
        compare_part("Straße", !same_street && !(row.street + row.house_no).empty(),
            row.street.empty() && !stored_.street.empty());
        // Does not count as another address by itself. "Hauptstr." in the same town changes
        // nothing and says nothing; together with a new town it keeps the old address and is named
        // as missing.
        compare_part("Hausnummer", false, without_number);
        compare_part("PLZ", !same_postcode && !row.postcode.empty(), !same_postcode && row.postcode.empty());
        compare_part("Ort", !same_city && !row.city.empty(), !same_city && row.city.empty());
        // The same town is in the same country; elsewhere DE is assumed, as for new contacts.
        const bool other_town = !same_city && (!same_postcode || row.postcode.empty())
            && !(stored_.postcode + stored_.city).empty();
        // Example: the stored contact lives in Vienna, and the row says "Berlin" without a
        // country. Nothing tells whether Austria still holds, so the country is reported as left
        // out.
        const bool is_abroad = !stored_.country.empty() && !has_country();
        compare_part(
            "Land", row_.names_country && !has_country(), !row_.names_country && other_town && is_abroad);
        if constexpr (std::is_same_v<Record, Customer>) {
            // An addition that is stored but has no column bars a change only while the street is
            // the same. With a new street it goes away together with the old one.
            const bool same_addition = has_addition();
            compare_part("Adresszusatz", !same_addition && !row.address_addition.empty(),
                !same_addition && same_street && !preview_.maps("address_addition"));
        }
    }

    // Overwrites just the parts that differ, so stored spellings survive. The comparisons look at
    // the stored contact, not at the record being changed.
    void lay_address(Record& record) const
    {
        if (!has_street()) {
            record.street = imported_.street;
            record.house_no = imported_.house_no;
        }
        if (!has_postcode())
            record.postcode = imported_.postcode;
        if (!same(stored_.city, imported_.city))
            record.city = imported_.city;
        if (row_.names_country && !has_country())
            record.country = record.country_code = imported_.country_code;
        if constexpr (std::is_same_v<Record, Customer>) {
            // Follows the postcode set above, as a customer's two fields must not drift apart.
            if (!has_postcode())
                record.zip = record.postcode;
            if (!has_addition())
                record.address_addition = imported_.address_addition;
        }
    }

    // It belongs to the account.
    void forget_bank(Record& record) const
    {
        const auto iban = Kind::ACCOUNT[0].member;
        // With another IBAN, a BIC or holder that the row does not give would be that of the old
        // account. An IBAN that merely has other blanks is no change.
        if (compact(record.*iban) != compact(stored_.*iban))
            for (const auto& [name, member] : Kind::ACCOUNT)
                if ((imported_.*member).empty())
                    (record.*member).clear();
    }

    // From a list with one of the two columns, read has put the same value into both fields. If
    // either stored field has that value already, nothing is changed: with account 70001 and
    // number 4711 stored, a listed 70001 would otherwise wipe out 4711.
    void lay_datev_accounts(Record& record) const requires std::is_same_v<Record, Vendor>
    {
        const bool accounts = preview_.maps("datev_creditor_account_no");
        const bool numbers = preview_.maps("datev_creditor_number");
        const auto& imported = imported_.datev_creditor_number;
        if (imported.empty())
            return;
        const bool one_column = accounts != numbers;
        if (one_column
            && (same(stored_.datev_creditor_number, imported)
                || same(stored_.datev_creditor_account_no, imported)))
            return;
        record.datev_creditor_account_no = imported_.datev_creditor_account_no;
        record.datev_creditor_number = imported_.datev_creditor_number;
    }

    const ContactImportPreview& preview_;
    const ContactImportRowPlan& row_;
    const Record& imported_;
    const Record& stored_;
    bool names_another_address_ = false;
    std::vector<std::string> left_out_; // parts of it that the row does not say
};

void plan_rows(const ContactList& list, const HeaderMapping& mapping, const database::SQLiteStore* store,
    DuplicateStrategy strategy, ContactImportPreview& preview)
{
    // The type must have been set by judge_columns.
    with_kind(*preview.detected_contact_type, [&]<class Kind>(Kind) {
        Planner<Kind> planner(list, mapping, store);
        // The header is row 1, so the first contact is row 2.
        int row_no = 1;
        for (const auto& cells : list.rows) {
            // The reference is good until the next row is added, which may move all of them.
            auto& row = preview.rows.emplace_back(planner.plan(cells, ++row_no, strategy));
            if (const auto* stored = planner.stored(row)) {
                if (auto text = Overlay<Kind>(preview, row, *stored).kept_address(); !text.empty())
                    row.warnings.push_back(std::move(text));
                if (is_somebody_else<Kind>(*stored, std::get<typename Kind::Record>(row.payload))) {
                    row.somebody_else = stored->name;
                    row.warnings.push_back(
                        "Unter dieser Nummer ist jemand anderes gespeichert: " + stored->name);
                }
            }
        }
    });
    const auto short_ones = std::ranges::count_if(preview.rows, [](const ContactImportRowPlan& row) {
        // Duplicates are left out, and the count is reported once for the whole list instead of
        // row by row. Such postcodes may be complete ones from abroad, so they are not changed.
        return !row.names_country && !row.duplicate_by_number && is_short(row.postcode);
    });
    if (short_ones > 0)
        add_issue(preview, IssueLevel::hint, "short_postcodes",
            fmt::format("Anschriften ohne Land, deren PLZ vier Stellen hat: {}. Fehlt ihnen die 0 am Anfang, "
                        "tragen Sie bitte in der Spalte „Land“ DE ein: Dann wird sie ergänzt.",
                short_ones));
    // Comes last, when the warnings about stored contacts have been added, too. A single error in
    // a row is enough to give the preview a blocker.
    for (const auto& row : preview.rows) {
        for (const auto& error : row.errors)
            add_issue(preview, IssueLevel::blocker, "row_error", error, row.row_no);
        for (const auto& warning : row.warnings)
            add_issue(preview, IssueLevel::warning, "row_warning", warning, row.row_no);
    }
}

// Stores the rows of a file that holds contacts of one kind.
template <class Kind>
class Writer {
public:
    using Record = typename Kind::Record;

    Writer(const ContactImportPreview& preview, DuplicateStrategy strategy)
        : preview_(preview), strategy_(strategy)
    {
    }

    ContactImportResult write(const database::SQLiteStore* store)
    {
        // Others wait for the database while a transaction writes, so a long list is several.
        constexpr size_t BATCH = 2000;
        const std::span all(preview_.rows);
        // 4500 rows make batches of 2000, 2000 and 500. Each is committed by itself, so a batch
        // that fails leaves the others stored.
        for (size_t begin = 0; begin < all.size(); begin += BATCH)
            write_batch(store, all.subspan(begin, std::min(BATCH, all.size() - begin)));
        return result_;
    }

private:
    using Rows = std::span<const ContactImportRowPlan>;

    // Counts only what is committed.
    void write_batch(const database::SQLiteStore* store, Rows rows)
    {
        // Counts and reasons grow while the transaction runs; if it fails, they have to go back to
        // this state.
        const auto before = result_;
        try {
            // Thrown inside the try, so that each row to be written is reported as failed with
            // this text.
            if (!store)
                throw database::StoreError("Es ist keine Datenbank geöffnet.");
            auto connection = store->conn();
            // What a savepoint may have to bring back would be written to a file of its own.
            connection.exec("PRAGMA temp_store = MEMORY");
            database::in_transaction(connection, [&](SQLite::Database& db) {
                // Read within the transaction instead of taken from the preview, whose contacts
                // may have changed since.
                const auto stored = read_stored(db, rows);
                const database::ReuseStatements reuse(db);
                SQLite::Statement begin(db, "SAVEPOINT contact");
                SQLite::Statement end(db, "RELEASE contact");
                for (const auto& row : rows) {
                    // Rows that are not written count as skipped or failed, as planned, so that
                    // the counters cover every row.
                    if (!is_written(row)) {
                        count(row.action);
                        continue;
                    }
                    run(begin);
                    write_row_or_undo(db, row, stored);
                    // Needed after a failure, too: ROLLBACK TO undoes the changes but leaves the
                    // savepoint in place.
                    run(end);
                }
            });
        } catch (const std::exception& error) {
            // Nothing of this batch is stored, so the rows that seemed written are now reported as
            // failed.
            result_ = before;
            for (const auto& row : rows) {
                if (is_written(row))
                    fail(row, error);
                else
                    count(row.action);
            }
        }
    }

    using Stored = std::map<std::string, Record>; // by number

    static Stored read_stored(SQLite::Database& db, Rows rows)
    {
        std::vector<std::string> numbers;
        for (const auto& row : rows)
            if (is_written(row))
                numbers.push_back(row.number);
        Stored stored;
        for (auto& record : Kind::read(db, numbers))
            stored.emplace(record.*Kind::NUMBER, std::move(record));
        return stored;
    }

    static void run(SQLite::Statement& statement)
    {
        // A prepared statement must be reset before it can run again.
        statement.exec();
        statement.reset();
    }

    void write_row_or_undo(SQLite::Database& db, const ContactImportRowPlan& row, const Stored& stored)
    {
        try {
            const auto before = stored.find(row.number);
            count(write_row(db, row, before == stored.end() ? nullptr : &before->second));
        } catch (const std::exception& error) {
            // Undoes this row alone; the batch goes on. If SQLite has already rolled back the
            // whole transaction, this throws as well, and write_batch reports the batch as failed.
            db.exec("ROLLBACK TO contact");
            fail(row, error);
        }
    }

    // Answers what has become of the row; a colleague may have stored the number since the preview.
    RowAction write_row(SQLite::Database& db, const ContactImportRowPlan& row, const Record* before)
    {
        // Covers rows planned as new whose number has been stored since the preview.
        if (before && strategy_ == DuplicateStrategy::skip)
            return RowAction::skip;
        if (before) {
            const Overlay<Kind> overlay(preview_, row, *before);
            // An unchanged contact is not written, though it still counts as updated.
            if (const auto record = overlay.result(); record != *before)
                Kind::write(db, record, before);
            // A reason without a failure: the other fields of the row are stored, and the user
            // learns why the address is not.
            if (const auto text = overlay.kept_address(); !text.empty())
                result_.reasons.push_back(reason(row, text));
        } else {
            // Also reached by a row planned as an update whose contact no longer exists.
            Kind::write(db, std::get<Record>(row.payload), nullptr);
        }
        return before ? RowAction::update : RowAction::create;
    }

    void count(RowAction action)
    {
        // Indexed by the value of the action, so the order must follow that of RowAction; the
        // words in to_text depend on it likewise.
        int ContactImportResult::*const counters[] = {&ContactImportResult::created,
            &ContactImportResult::updated, &ContactImportResult::skipped, &ContactImportResult::failed};
        ++(result_.*counters[static_cast<size_t>(action)]);
    }

    void fail(const ContactImportRowPlan& row, const std::exception& error)
    {
        // The log gets the plain message and the result a described one for the user.
        LOG.error("Kontakte-Import: Persistenzfehler (row {}): {}", row.row_no, error.what());
        result_.reasons.push_back(reason(row, database::describe_failure(error)));
        ++result_.failed;
    }

    static std::string reason(const ContactImportRowPlan& row, std::string_view text)
    {
        return fmt::format("Zeile {} ({}): {}", row.row_no, row.number, text);
    }

    const ContactImportPreview& preview_;
    DuplicateStrategy strategy_;
    // Initialised from preview_, which therefore has to be declared before it.
    ContactImportResult result_{.total_rows = preview_.row_count()};
};

}

const char* to_text(RowAction action)
{
    constexpr const char* WORDS[] = {"neu", "aktualisieren", "überspringen", "fehlerhaft"};
    return WORDS[static_cast<size_t>(action)];
}

const char* to_text(IssueLevel level)
{
    constexpr const char* WORDS[] = {"HINT", "WARN", "BLOCKER"};
    return WORDS[static_cast<size_t>(level)];
}

// Tells a column that the list lacks from one whose cell is empty; Overlay needs the difference.
bool ContactImportPreview::maps(std::string_view target) const
{
    return std::ranges::find(mapping, target, &Column::target) != mapping.end();
}

ContactImportPreview ContactsImportService::build_preview(const ContactImportRequest& request) const
{
    const auto path = expand_path(request.file_path);
    ContactImportPreview preview;
    preview.file_path = from_path(path);
    preview.file_format = to_lower(from_path(path.extension()));
    if (preview.file_format.starts_with('.'))
        preview.file_format.erase(0, 1);
    // Set at once, so that a preview which ends early still carries the user's choice.
    // judge_columns replaces both.
    preview.detected_contact_type = request.expected_contact_type;
    preview.detected_structure = request.expected_structure;

    if (preview.file_format != "csv" && preview.file_format != "xlsx") {
        preview.file_format = text_or(preview.file_format, "unknown");
        add_issue(preview, IssueLevel::blocker, "unsupported_format", "Nur CSV und XLSX werden unterstützt.");
        return preview;
    }
    ContactList list;
    try {
        list = preview.file_format == "csv" ? read_csv_list(path) : read_xlsx_list(path);
    } catch (const std::exception& error) {
        add_issue(preview, IssueLevel::blocker, "read_failed",
            fmt::format("Datei konnte nicht gelesen werden: {}", error.what()));
        return preview;
    }
    if (list.columns.empty()) {
        add_issue(preview, IssueLevel::blocker, "missing_header", "Datei enthält keine Header-Zeile.");
        return preview;
    }
    // Before the columns are judged, because mapping and planner look for the joined header.
    join_names(list);
    const auto mapping = judge_columns(list, request, preview);
    plan_rows(list, mapping, store_.get(), request.duplicate_strategy, preview);
    recompute_counters(preview);
    return preview;
}

// Needs neither the file nor the database: errors and duplicates were settled when the rows were
// planned, and the action follows from them and the strategy.
void ContactsImportService::apply_duplicate_strategy(
    ContactImportPreview& preview, DuplicateStrategy strategy)
{
    for (auto& row : preview.rows)
        row.action = planned_action(row, strategy);
    recompute_counters(preview);
}

ContactImportResult ContactsImportService::execute_import(
    ContactImportPreview& preview, DuplicateStrategy strategy) const
{
    // The strategy given here counts, even if the preview was built with another one.
    apply_duplicate_strategy(preview, strategy);
    // A preview without a type ended before any row was planned, so the kind chosen for it makes
    // no difference.
    return with_kind(preview.detected_contact_type.value_or(ContactType::customer),
        [&]<class Kind>(Kind) { return Writer<Kind>(preview, strategy).write(store_.get()); });
}

}
