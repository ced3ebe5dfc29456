/*
 * Builds invoice drafts for tests and then disturbs them at random. Each draft starts from a
 * simple invoice between two parties, takes on one kind of invoice and then receives one to five
 * changes. A change types a word from a table into one text field or makes a larger edit to
 * attachments, allowances, prices or taxes. All choices draw from one generator, so the order of
 * the draws and the lengths of the lists decide what a seed yields. Each change also adds to the
 * draft's text, so that a failed test can tell what was typed.
 */
#pragma once

#include "support/invoice_kinds.h"

#include <filesystem>
#include <random>
#include <variant>

namespace orvedo::test {

// Drafts into which somebody typed what the form allows but nobody expects: names for codes, missing numbers,
// wrong dates, categories that don't fit. The same seed gives the same invoices.
class OddInvoices {
public:
    struct Draft {
        sales::EditorForm form;
        sales::PartyForms parties;
        std::string changes; // what was typed, for messages
    };

    // The folder holds a file "plan.pdf" to attach.
    OddInvoices(unsigned seed, std::filesystem::path folder) : random_(seed), folder_(std::move(folder)) { }

    // Each call moves the generator on, so the third draft of a seed is reached only by drawing
    // the two before it.
    Draft next()
    {
        Draft draft{simple_invoice(), two_parties(), {}};
        draft.form.payment_terms_text = "Zahlbar in 14 Tagen"; // ZUGFeRD wants it
        const auto& kind = one_of(invoice_kinds());
        // The kind comes before the changes, so a change can overwrite what the kind filled in.
        kind.fill_in(draft.form, draft.parties);
        draft.changes = kind.name;
        // The count is drawn once, at the start of the loop. Two changes can hit the same field:
        // then the later value stands, while the text lists both.
        for (int i = number(1, 5); i > 0; --i)
            change(draft);
        return draft;
    }

private:
    using Words = std::vector<const char*>;

    // One row of the table: a label for the messages, the text field it stands for and the words
    // that may be typed there.
    struct Field {
        const char* name;
        // The type of the pointer tells which record holds the field, and record_of uses it to
        // find that record in a draft. A field of another struct needs a new alternative here and
        // an overload of record_of.
        std::variant<std::string sales::EditorForm::*, std::string parties::Customer::*,
            std::string parties::Company::*, std::string sales::PositionRow::*,
            std::string sales::PrepaymentRow::*>
            member;
        Words words;
    };

    // Built on the first call and kept, so references into the table stay valid. The word lists
    // stand above the table because its rows copy them.
    static const std::vector<Field>& fields()
    {
        // Codes stand beside names, lower case, unknown codes and a region, as typed by hand.
        static const Words COUNTRIES = {"DE", "Österreich", "Deutschland", "D", "at", "Schweiz", "XX", "GR",
            "Spanien", "", "Bayern", "SS"};
        // The empty entry stands twice, so two draws in ten leave the number out.
        static const Words VAT_IDS = {"", "", "DE123456789", "123456789", "de 123 456 789", "ATU12345678",
            "12345", "XY123456789", "EL123456789", "DE"};
        // Covers blank text, characters that XML must escape, line breaks, outer spaces, a
        // character outside the basic plane and the control character 1, which XML 1.0 cannot
        // hold.
        static const Words TEXTS = {"", " ", "A & B <c> \"d\"", "Zeile 1\nZeile 2", "\t", "x\x01y",
            "  Rand  ", "🙂", "#SKONTO#", "-"};
        // Mixes ISO dates with German notation, a word and 2026-02-30, which has the right form
        // but is no day of the calendar.
        static const Words DATES = {"", "2026-02-30", "31.12.25", "2026-03-02", "2026-02-01", "1.4.2026",
            "morgen", "2025-12-31", "2026-12-31"};
        static const Words MEANS = {"PayPal", "Vorkasse", "Überweisung", "58 - SEPA-Überweisung", "", "999",
            "59 - SEPA-Lastschrift", "54 - Kreditkarte", "ZZZ", "Barzahlung", "Scheck", "BANK_TRANSFER", "30",
            "42", "Naturalien", "49", "1", "57"};
        static const Words NUMBERS = {"", "22/123/45678", "HRB 1234", " "};
        static const Words ADDRESSES
            = {"", "a@b.example", "0204", "04011000-12345-34", "4000001000005", "kein Ort"};
        static const Words SCHEMES = {"", "EM", "0204", "9999", "0088", "EM - E-Mail-Adresse", "9930"};
        // The discount lines differ in decimals (2.00 or 2), in an added base amount and in where
        // they stand: alone, after other text or between two lines.
        static const Words TERMS = {"", "30 Tage", "#SKONTO#TAGE=7#PROZENT=2.00#", "#2 %#", "7 Tage # 2 %",
            "14 Tage\n#SKONTO#TAGE=7#PROZENT=2#",
            "Netto\n\n#SKONTO#TAGE=7#PROZENT=2.00#BASISBETRAG=10.00#\nDanke"};
        // A row here is enough to bring a further field into play. It also shifts the draws, so
        // known seeds then give other drafts.
        static const std::vector<Field> FIELDS = {
            {"Land des Käufers", &parties::Customer::country_code, COUNTRIES},
            {"Land des Verkäufers", &parties::Company::country_code, COUNTRIES},
            {"Land der Lieferung", &sales::EditorForm::del_country, COUNTRIES},
            {"Lieferung an", &sales::EditorForm::del_name, TEXTS},
            {"Straße der Lieferung", &sales::EditorForm::del_street, TEXTS},
            {"Ort der Lieferung", &sales::EditorForm::del_city, TEXTS},
            {"PLZ der Lieferung", &sales::EditorForm::del_zip, {"1010", ""}},
            {"Steuervertreter", &sales::EditorForm::tax_rep_name, {"Kanzlei Ost"}},
            {"sein Land", &sales::EditorForm::tax_rep_country, COUNTRIES},
            {"seine USt-IdNr.", &sales::EditorForm::tax_rep_vat_id, VAT_IDS},
            {"USt-IdNr. des Käufers", &parties::Customer::vat_id, VAT_IDS},
            {"USt-IdNr.", &parties::Company::vat_id, VAT_IDS},
            {"Steuernummer", &parties::Company::tax_no, NUMBERS},
            {"Registernummer", &parties::Company::legal_registration_id, NUMBERS},
            {"Zahlungsart", &sales::EditorForm::payment_method, MEANS},
            {"IBAN", &sales::EditorForm::iban, {"", "DE02", "DE02 1203 0000 0000 2020 51", "ABC"}},
            {"IBAN der Firma", &parties::Company::iban, {"", "DE02"}},
            {"BIC", &sales::EditorForm::bic, {"", "XX", "BYLADEM1001"}},
            {"Mandat", &sales::EditorForm::payment_mandate_id, TEXTS},
            {"Leistungsdatum", &sales::EditorForm::service_date, DATES},
            {"Leistungsende", &sales::EditorForm::service_period_end, DATES},
            {"Fälligkeit", &sales::EditorForm::due_date, DATES},
            {"Datum", &sales::EditorForm::doc_date, DATES},
            {"Vorl. RE-Datum", &sales::EditorForm::invoice_preceding_date, DATES},
            {"Vorl. RE-Nr.", &sales::EditorForm::invoice_preceding_number, TEXTS},
            {"Währung", &sales::EditorForm::currency, {"", "eur", "€", "CHF", "XXX", "JPY"}},
            {"Käufer", &parties::Customer::name, TEXTS},
            {"Ort des Käufers", &parties::Customer::city, TEXTS},
            {"Käuferreferenz", &sales::EditorForm::buyer_ref, TEXTS},
            {"Telefon", &parties::Company::phone, {"", "-", "12", " "}},
            {"E-Mail", &parties::Company::email, ADDRESSES},
            {"Adresse des Käufers", &parties::Customer::endpoint_id, ADDRESSES},
            {"ihre Art", &parties::Customer::endpoint_scheme, SCHEMES},
            {"Adresse", &parties::Company::endpoint_id, ADDRESSES},
            {"Art der Adresse", &parties::Company::endpoint_scheme, SCHEMES},
            {"Bemerkung", &sales::EditorForm::einvoice_note, TEXTS},
            {"Bestellnummer", &sales::EditorForm::po_ref, TEXTS},
            {"Zahlungsbedingungen", &sales::EditorForm::payment_terms_text, TERMS},
            {"Nummer", &sales::EditorForm::doc_number, {"", "RE 1", "RE-2026/0001", "1\x02"}},
            {"Art", &sales::EditorForm::invoice_variant,
                {"CREDIT_NOTE", "CORRECTION_INVOICE", "CANCELLATION_INVOICE", "FINAL_INVOICE",
                    "DOWN_PAYMENT"}},
            {"Abschlag", &sales::PrepaymentRow::amount_gross, {"10", "0", "-5", "1000000"}},
            {"Artikel", &sales::PositionRow::description, TEXTS},
            {"Einheit", &sales::PositionRow::unit_code, {"C62", "XYZ", "", "E49", "Stk"}},
            {"Beginn der Position", &sales::PositionRow::period_start, DATES},
            {"Ende der Position", &sales::PositionRow::period_end, DATES},
            {"Befreiungscode", &sales::PositionRow::exempt_code,
                {"VATEX-EU-132", "VATEX-EU-999", "vatex-eu-ae", "§ 4", "VATEX-EU-O"}},
            {"Befreiungsgrund", &sales::PositionRow::exempt_reason, TEXTS},
        };
        return FIELDS;
    }

    // These overloads look only at the type of the second argument, never at its value. They
    // return the record by reference, so that an assignment through the pointer lands in the
    // draft.
    static auto& record_of(Draft& draft, std::string sales::EditorForm::*) { return draft.form; }
    static auto& record_of(Draft& draft, std::string parties::Customer::*) { return draft.parties.buyer; }
    static auto& record_of(Draft& draft, std::string parties::Company::*) { return draft.parties.company; }
    static auto& record_of(Draft& draft, std::string sales::PositionRow::*)
    {
        // Only the first position is ever changed this way, and there must be one.
        return draft.form.positions.front();
    }
    static auto& record_of(Draft& draft, std::string sales::PrepaymentRow::*)
    {
        // Unlike the others this adds a row, so each change of a prepayment amount brings one more
        // prepayment, with just the amount typed.
        return draft.form.prepay_rows.emplace_back();
    }

    // Both ends are included. The standard fixes the sequence of mt19937 but not how the
    // distribution uses it, so a seed may give other numbers with another standard library.
    int number(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
    template <class Item>
    const Item& one_of(const std::vector<Item>& items)
    {
        // The list must not be empty, or the range would run from 0 to -1. The result refers into
        // the list: when that is a temporary, the value has to be copied within the same
        // statement, as the callers do.
        return items[size_t(number(0, int(items.size()) - 1))];
    }

    void change(Draft& draft)
    {
        // Thirteen equally likely numbers: 0 to 4 choose one larger edit each, and the other eight
        // set a field of the table.
        switch (number(0, 12)) {
        case 0:
            return attach(draft);
        case 1:
            return adjust(draft);
        case 2:
            return price(draft);
        case 3:
            return tax_all(draft);
        case 4:
            // The row is added first and fetched again with back(), as push_back may move the
            // rows. It gets a tax of its own, so one invoice can mix categories.
            draft.form.positions.push_back(position("Weiteres", 2, 7.5));
            return tax(draft, draft.form.positions.back());
        default:
            const auto& field = one_of(fields());
            const std::string typed = one_of(field.words);
            // The visitor is compiled once for each pointer type, which picks the matching
            // record_of. For the IBAN of the company, for example, it writes to
            // draft.parties.company.iban.
            std::visit([&](auto member) { record_of(draft, member).*member = typed; }, field.member);
            draft.changes += std::string("; ") + field.name + " = '" + typed + "'";
        }
    }

    // Adds to the list, so several attachments can gather in one draft, even two with the same
    // name.
    void attach(Draft& draft)
    {
        // Of these names the constructor asks only for plan.pdf to be in the folder. The others
        // vary the ending or have none.
        const std::string name = one_of(Words{"plan.pdf", "plan.html", "ohne", "fehlt.pdf"});
        draft.form.attachments_mode = "SEPARATE";
        draft.form.attachments_list.push_back({{"path", (folder_ / name).string()}, {"filename", name},
            {sales::EMBED_IN_XML, number(0, 1) == 0}});
        draft.changes += "; Anhang " + name;
    }

    void adjust(Draft& draft)
    {
        // The value runs from -5.00 to 120.00, so a percentage can be negative or above 100. The
        // braces evaluate from left to right, which keeps the order of the draws fixed.
        const Json item = {{number(0, 1) == 0 ? "percent" : "amount", number(-500, 12000) / 100.0},
            {"reason_code", one_of(Words{"", "95", "FC", "ZZZ", "Rabatt"})},
            {"reason", one_of(Words{"", "Treue", " "})},
            {"tax_rate", one_of(std::vector{19.0, 7.0, 0.0, 5.5})},
            {"tax_category_code", one_of(Words{"S", "S", "S", "Z", "E", "AE", "K", "G", "O"})}};
        (number(0, 1) == 0 ? draft.form.allowances : draft.form.charges).push_back(item);
        draft.changes += "; Rabatt oder Zuschlag " + item.dump();
    }

    // Replaces the first position's values: the quantity lies between -3.000 and 100.000, the unit
    // price between -10.0000 and 1000.0000. Negative and zero values are meant to occur.
    void price(Draft& draft)
    {
        auto& row = draft.form.positions.front();
        row.quantity = number(-3000, 100000) / 1000.0;
        row.unit_price = number(-100000, 10000000) / 10000.0;
        draft.changes += "; " + std::to_string(row.quantity) + " x " + std::to_string(row.unit_price);
    }

    void tax(Draft& draft, sales::PositionRow& row)
    {
        row.vat_category = one_of(Words{"S", "Z", "E", "AE", "K", "G", "O", "L", "M", "B", "s"});
        const bool is_taxed = row.vat_category == "S" || row.vat_category == "L" || row.vat_category == "M";
        // One draw in four gives 7 % whatever the category, so an exempt row can carry a rate.
        // Otherwise S, L and M get 19 % and the rest 0 %; the lower-case "s" counts among the
        // rest.
        row.tax_rate = number(0, 3) == 0 ? 7.0 : is_taxed ? 19.0 : 0.0;
        draft.changes += "; " + row.vat_category + " " + std::to_string(int(*row.tax_rate)) + " %";
    }

    // Draws once for the first row and copies the result to all, so that the whole invoice has one
    // category and rate. Separate draws would nearly always mix them. The text names the tax once.
    void tax_all(Draft& draft)
    {
        auto& positions = draft.form.positions;
        tax(draft, positions.front());
        for (auto& row : positions) {
            row.vat_category = positions.front().vat_category;
            row.tax_rate = positions.front().tax_rate;
        }
    }

    std::mt19937 random_;
    std::filesystem::path folder_;
};

}
