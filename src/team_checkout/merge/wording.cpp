/*
 * Puts row changes into short German entries that set the value there beside the value here.
 * describe_differences sends an update whose row holds a document to compare_documents and other
 * updates to compare_rows, while an insert or a removal is told only for a main table. Everything
 * found passes through compare, which leaves out what looks equal once shown and what the list
 * already holds. Entries keep the order in which they were found.
 */
#include "team_checkout/merge/wording.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/company.h"
#include "parties/customer.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/position_row.h"
#include "sales/worth/archive_row.h"
#include "team_checkout/merge/records.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

using Kind = RowChange::Kind;

// Of all tables but those of customers and companies, which have lists of their own.
constexpr std::pair<std::string_view, const char*> COLUMNS[]
    = {{"customer_number", "Kundennummer"}, {"vendor_number", "Lieferantennummer"}, {"name", "Name"},
        {"street", "Straße"}, {"house_no", "Hausnr."}, {"postcode", "PLZ"}, {"city", "Ort"},
        {"country_code", "Land"}, {"contact_name", "Kontaktperson"}, {"contact_email", "Kontakt E-Mail"},
        {"contact_phone", "Kontakt Telefon"}, {"vat_id", "USt-ID"}, {"tax_no", "Steuernummer"},
        {"iban", "IBAN"}, {"bic", "BIC"}, {"bank_name", "Bank"}, {"account_holder", "Kontoinhaber"},
        {"datev_creditor_number", "DATEV Kreditor"}, {"payment_terms_supplier", "Zahlungsbedingungen"},
        {"discount_terms_supplier", "Skontobedingungen"}, {"profile_name", "Bankkonto"}, {"value", "Wert"},
        {"note", "Notiz"}, {"invoice_number", "Rechnungsnummer"}, {"invoice_date", "Rechnungsdatum"},
        {"due_date", "Fällig am"}, {"amount_gross", "Betrag"}, {"template_label", "Name der Serie"},
        {"next_due_date", "Nächster Termin der Serie"}, {"end_date", "Ende der Serie"},
        {"interval_unit", "Abstand der Serie"}, {"interval_value", "Abstand der Serie"}};

// Several members share a label. If two of them change from the same text to the same text,
// compare keeps one entry for both.
constexpr std::pair<std::string_view, const char*> TEXTS[]
    = {{"intro_text", "Einleitung"}, {"footer_text", "Schlusstext"}, {"payment_text", "Zahlungstext"},
        {"notes", "Bemerkungen"}, {"small_business_note", "Steuerhinweis"},
        {"reverse_charge_note", "Steuerhinweis"}, {"export_note", "Steuerhinweis"}};

constexpr const char* NOTHING = "–";

// Only a value of ten characters, the length of 2024-03-05, is tried as a date. A longer timestamp
// stays text, and a blank value becomes the dash.
std::string shown(const std::string& value)
{
    const auto date = value.size() == 10 ? parse_date(value) : std::nullopt;
    return date ? to_german(*date) : text_or(trimmed(value), NOTHING);
}

using Differences = std::vector<Difference>;

void compare(Differences& found, const char* what, const std::string& there, const std::string& here)
{
    // The shown forms are compared, not the raw ones: a value with a trailing blank is no
    // difference from the same value without it.
    const Difference difference{what, shown(there), shown(here)};
    if (difference.there != difference.here && std::ranges::find(found, difference) == found.end())
        found.push_back(difference);
}

std::string position_text(const Json& line)
{
    try {
        const auto row = sales::position_from_line(line);
        // Only the first line of the description is used. Without a line break find gives npos,
        // and substr then takes all of it.
        return fmt::format("{} {} {} zu {}", shortest_text(row.quantity), row.unit,
            row.description.substr(0, row.description.find('\n')), format_money(row.unit_price));
    } catch (const std::exception&) { // its price is no number
        return text_at(line, "description");
    }
}

// Those that the other version has not.
std::string own_positions(const Json& document, const Json& other)
{
    // Lines are compared whole, so a new price lists the line on both sides, while a mere change
    // of order lists nothing. With A, B, C there and A, C, D here, the side there shows 2. B and
    // the side here 3. D.
    const Json& others = list_at(other, "lines");
    std::vector<std::string> texts;
    int number = 0;
    for (const Json& line : list_at(document, "lines")) {
        // Shared lines are counted too, so the number is the place that the position has in its
        // own document.
        ++number;
        if (std::ranges::find(others, line) == others.end())
            texts.push_back(fmt::format("{}. {}", number, position_text(line)));
    }
    return join(texts, "\n");
}

void compare_documents(Differences& found, const Json& there, const Json& here)
{
    const auto row_of = [](const Json& document) {
        return sales::extract_archive_row(document, sales::document_type(document));
    };
    const auto theirs = row_of(there);
    const auto ours = row_of(here);
    const auto sum = [](const auto& row) { return format_money(row.gross) + " " + row.currency; };
    compare(found, "Status", sales::get_status_label(theirs.status), sales::get_status_label(ours.status));
    compare(found, "Kunde", theirs.customer, ours.customer);
    compare(found, "Datum", theirs.date, ours.date);
    compare(found, "Fällig am", theirs.due_date, ours.due_date);
    compare(found, "Summe", sum(theirs), sum(ours));
    compare(found, "Positionen", own_positions(there, here), own_positions(here, there));
    const Json& texts_there = object_at(there, "texts");
    const Json& texts_here = object_at(here, "texts");
    // Both sides are gone through, since a text may exist on one of them only. A changed text
    // found in both is compared twice, and compare drops the second, equal result.
    for (const Json* texts : {&texts_there, &texts_here})
        for (const auto& [member, text] : texts->items()) {
            const auto* known
                = std::ranges::find(TEXTS, member, &std::pair<std::string_view, const char*>::first);
            compare(found, known == std::end(TEXTS) ? "Text" : known->second,
                as_text(get(texts_there, member)), as_text(get(texts_here, member)));
        }
}

void compare_rows(Differences& found, const RowChange& change)
{
    const auto compare_column = [&](std::string_view column, const char* label) {
        // An update sets only the columns in after; the others stay as stored and are no
        // difference, even if they have a label. A field without a word of its own is passed over.
        if (label && change.after.contains(column))
            compare(found, label, text_at(change.before, column), text_at(change.after, column));
    };
    if (change.table == COMPANY)
        for (const auto& field : parties::COMPANY_FIELDS)
            compare_column(field.column, field.word);
    else if (change.table == "customers")
        for (const auto& field : parties::CUSTOMER_FIELDS)
            compare_column(field.key, field.word);
    else
        for (const auto& [column, label] : COLUMNS)
            compare_column(column, label);
}

}

std::vector<Difference> describe_differences(const std::vector<RowChange>& changes)
{
    Differences found;
    for (const auto& change : changes) {
        if (change.kind == Kind::update) {
            if (const Json document = document_in(change.row); !document.is_null())
                compare_documents(found, document_in(change.former_row()), document);
            else
                compare_rows(found, change);
        } else if (is_main_table(change.table)) {
            // The kind is seen from this side: a removal means that the entry still exists there
            // and is deleted here, an insert the reverse.
            const bool is_gone = change.kind == Kind::remove;
            compare(found, "Eintrag", is_gone ? "vorhanden" : "gelöscht", is_gone ? "gelöscht" : "vorhanden");
        }
    }
    if (found.empty())
        found.push_back({"Weitere Angaben", "wie in der Firma", "hier geändert"});
    return found;
}

}
