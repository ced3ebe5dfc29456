/*
 * Provides sample invoices as editor forms, from a plain one to credit notes, prepayments and
 * foreign buyers, plus a generator of random ones. Each kind starts from the same simple invoice
 * and the same two parties, and its function changes only what makes it special. The forms then
 * pass through the program's own snapshot builder, so a test gets the document that saving in the
 * editor would give. An amount in one kind can thus depend on the base invoice.
 */
#pragma once

#include "sales/form/editor_form.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/snapshot_builder.h"
#include "sales/parties/party_forms.h"

#include <functional>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

// The kinds of invoice that small businesses write, as the editor's forms hold them.
namespace orvedo::test {

struct InvoiceKind {
    const char* name;
    // Receives the forms already filled by simple_invoice and two_parties, so a kind needs to set
    // only its differences.
    std::function<void(sales::EditorForm&, sales::PartyForms&)> fill_in;
    // Set by hand for each kind. A cancellation has it too, unless its mode is "CORRECTION".
    bool is_credit_note = false;
};

inline sales::PositionRow position(
    const char* text, double quantity, double price, double rate = 19, const char* category = "S")
{
    // Fields not set here keep the defaults of PositionRow, so a kind with another unit must set
    // it afterwards.
    sales::PositionRow row;
    row.description = text;
    row.quantity = quantity;
    row.unit_price = price;
    row.tax_rate = rate;
    row.vat_category = category;
    return row;
}

inline sales::PartyForms two_parties()
{
    sales::PartyForms parties;
    auto& company = parties.company;
    company.name = "Druckerei Lang GmbH";
    company.street = "Hafenstraße";
    company.house_no = "12";
    company.postcode = "20457";
    company.city = "Hamburg";
    company.vat_id = "DE123456789";
    company.tax_no = "22/123/45678";
    company.phone = "040 123456";
    company.email = "rechnung@lang.example";
    company.iban = "DE02120300000000202051";
    company.bic = "BYLADEM1001";
    // The buyer has no VAT id here; kinds that need one add it.
    auto& buyer = parties.buyer;
    buyer.name = "Meier & Söhne";
    buyer.street = "Marktplatz";
    buyer.house_no = "3";
    buyer.postcode = "28195";
    buyer.city = "Bremen";
    buyer.email = "einkauf@meier.example";
    return parties;
}

inline sales::EditorForm simple_invoice()
{
    sales::EditorForm form;
    form.doc_number = "RE-2026-0001";
    form.doc_date = "2026-03-02";
    form.service_date = "2026-02-27";
    form.due_date = "2026-03-16";
    form.payment_method = "58 - SEPA-Überweisung";
    form.iban = "DE02120300000000202051";
    form.bic = "BYLADEM1001";
    // 500 × 0.24 is 120.00 net, with 19 percent 22.80 tax and 142.80 gross. Kinds that keep this
    // position rely on that sum.
    form.positions = {position("Visitenkarten", 500, 0.24)};
    return form;
}

// As the editor saves it.
inline Json snapshot_of(const sales::EditorForm& form, const sales::PartyForms& parties)
{
    const sales::FormSource source(form, parties, [] { return Json::object(); });
    // Credit notes and cancellations are built as "INVOICE" too; the variant in the form tells
    // them apart.
    auto build = sales::SnapshotService(source).build_snapshot_from_ui("INVOICE");
    // An exception shows a kind that the builder refuses at once, with its reason, before a test
    // looks at an unusable snapshot.
    if (!build.ok())
        throw std::runtime_error(build.error);
    return std::move(build.snapshot);
}

inline Json snapshot_of(const InvoiceKind& kind)
{
    // New forms for each call keep the changes of one kind out of the next.
    auto form = simple_invoice();
    auto parties = two_parties();
    kind.fill_in(form, parties);
    return snapshot_of(form, parties);
}

inline Json item(
    const char* key, double value, const char* code = "", double rate = 19, const char* category = "S")
{
    // The key is "percent" or "amount" and decides how the value is meant: item("percent", 10) is
    // a tenth, item("amount", 10) is ten units of currency.
    return {{key, value}, {"reason_code", code}, {"tax_rate", rate}, {"tax_category_code", category}};
}

inline void sell_to(sales::PartyForms& parties, const char* country, const char* vat_id, const char* city,
    const char* postcode)
{
    // Name and street stay those of the German buyer. An empty VAT id removes one that was set
    // before.
    parties.buyer.country_code = country;
    parties.buyer.vat_id = vat_id;
    parties.buyer.city = city;
    parties.buyer.postcode = postcode;
}

inline void prepay(sales::EditorForm& form, const char* gross, const char* invoice)
{
    sales::PrepaymentRow row;
    row.description = "Abschlag";
    row.invoice_reference = invoice;
    row.date = "2026-01-15";
    row.tax_rate = "19";
    // Gross and rate are text, as typed into the form, so a kind can also try a decimal comma.
    row.amount_gross = gross;
    form.prepay_rows.push_back(row);
}

inline const std::vector<InvoiceKind>& invoice_kinds()
{
    // Built at the first call and kept until the program ends, so references to a kind stay valid.
    static const std::vector<InvoiceKind> KINDS = {
        {"two VAT rates",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // The two tax groups are 3 × 19.99 = 59.97 at 19 percent and 2 × 4.50 = 9.00 at 7
                // percent.
                form.positions = {position("Plakate", 3, 19.99), position("Bücher", 2, 4.5, 7)};
            }},
        {"one discount for two VAT rates, and a position taken back",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // The discount follows the sign of its line: 10 percent of -30.00 is -3.00, which
                // leaves -27.00. The 19 percent positions then come to 59.97 - 27.00 = 32.97.
                auto returned = position("Rückgabe", -1, 30);
                returned.line_allowances = Json::array({item("percent", 10, "95")});
                form.positions = {position("Plakate", 3, 19.99), position("Bücher", 2, 4.5, 7), returned};
                form.allowances = Json::array({item("percent", 3, "95")});
            }},
        {"discounts and surcharges",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // 1000 × 0.119 is 119.00, though the unit price has three decimals and would be
                // wrong if it were rounded to cents first.
                auto row = position("Flyer", 1000, 0.119);
                row.line_allowances = Json::array({item("percent", 10, "95"), item("amount", 2.5, "ZZZ")});
                row.line_charges = Json::array({item("amount", 5, "PAC"), item("percent", 2, "FC")});
                form.positions = {row, position("Broschüren", 10, 8, 7)};
                // 3.333 percent seldom gives whole cents, so this tests rounding. The second
                // discount names 7 percent and belongs to the other tax group.
                form.allowances = Json::array({item("percent", 3.333, "65"), item("amount", 4, "ZZZ", 7)});
                form.charges = Json::array({item("amount", 12.9, "INS"), item("percent", 1.5)});
            }},
        {"a surcharge at a rate that no position has",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.positions = {position("Bücher", 10, 8, 7)};
                // The positions come to 80.00 at 7 percent. The surcharge alone opens the group at
                // 19 percent, with 12.90 net and 2.45 tax.
                form.charges = Json::array({item("amount", 12.9, "FC", 19)});
            }},
        {"a free position",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // A line can come to nothing in two ways, by a discount of 100 percent or by a
                // price of 0. Only the 60.00 for the first position remain.
                auto gift = position("Muster", 1, 20);
                gift.line_allowances = Json::array({item("percent", 100)});
                form.positions = {position("Plakate", 3, 20), position("Beratung", 1, 0), gift};
            }},
        {"three decimals",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // 12.345 × 0.415 = 5.123175 and 2.125 × 3.333 = 7.082625, so both lines need
                // rounding.
                auto trip = position("Anfahrt", 12.345, 0.415);
                trip.unit = "km";
                trip.unit_code = "KMT";
                form.positions = {position("Papier", 2.125, 3.333), trip};
            }},
        {"something taken back",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // Here the price is negative and not the quantity: 60.00 - 12.50 = 47.50.
                form.positions = {position("Plakate", 3, 20), position("Rücknahme", 1, -12.5)};
            }},
        {"small business",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                parties.company.small_business = true;
                parties.company.vat_id = "";
                // The lines still name 19 and 7 percent although the company is marked as a small
                // business, so the builder has to deal with both. Without tax the sum is 150.00 -
                // 15.00 = 135.00.
                form.positions = {position("Fotos", 2, 50), position("Abzüge", 1, 50, 7, "E")};
                form.allowances = Json::array({item("percent", 10)});
            }},
        {"reverse charge",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                sell_to(parties, "AT", "ATU12345678", "Wien", "1010");
                // 8 × 90 = 720.00 without tax, marked by the category "AE" on the position itself.
                form.positions = {position("Gestaltung", 8, 90, 0, "AE")};
            }},
        {"reverse charge by its sentence alone",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                parties.buyer.vat_id = "DE987654321";
                form.text_reversecharge = "Steuerschuldnerschaft des Leistungsempfängers";
                // The categories stay at "S", so only the rate of 0 and the sentence point to
                // reverse charge. At 0 percent there are 1120.00 - 20.00 = 1100.00; the 50.00
                // beside them are taxed at 19 percent.
                form.positions = {position("Estrich", 40, 28, 0), position("Anfahrt", 1, 50)};
                form.allowances = Json::array({item("amount", 20, "95", 0)});
            }},
        {"supply to another EU country",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                sell_to(parties, "FR", "FR12345678901", "Lyon", "69001");
                form.positions = {position("Maschine", 1, 4200, 0, "K")};
            }},
        {"exempt and zero-rated positions, foreign currency",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.currency = "USD";
                // Two groups share the rate 0 and differ only by category: "E" has 90.00 plus the
                // surcharge of 10.00, "Z" has 900.00. Grouping by rate alone would merge them.
                form.positions = {position("Druck", 1, 80), position("Unterricht", 2, 45, 0, "E"),
                    position("Solaranlage", 1, 900, 0, "Z")};
                form.charges = Json::array({item("amount", 10, "", 0, "E")});
            }},
        {"outside the scope of VAT",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                sell_to(parties, "CH", "CHE123456789", "Basel", "4051");
                form.positions = {position("Schadenersatz", 1, 300, 0, "O")};
                // The discount must carry the category "O" like the position, which leaves 290.00
                // in a single group.
                form.allowances = Json::array({item("amount", 10, "", 0, "O")});
            }},
        {"export",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                // A buyer without a VAT id, unlike the Swiss one above.
                sell_to(parties, "CH", "", "Basel", "4051");
                form.positions = {position("Maschine", 1, 4200, 0, "G")};
            }},
        {"credit note",
            [](sales::EditorForm& form, sales::PartyForms&) { form.invoice_variant = "CREDIT_NOTE"; }, true},
        {"credit note with a negative quantity",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CREDIT_NOTE";
                // The minus sign meets a document that already reverses an invoice, so this shows
                // whether the sign is handled once or twice.
                form.positions = {position("Druck", -1, 1000)};
            },
            true},
        {"cancellation as credit note",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // No mode is set, and the flag below expects the form's default to give a credit
                // note.
                form.invoice_variant = "CANCELLATION_INVOICE";
                form.invoice_preceding_number = "RE-2026-0000";
                form.invoice_preceding_date = "2026-02-01";
            },
            true},
        {"cancellation as correction",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CANCELLATION_INVOICE";
                form.invoice_storno_mode = "CORRECTION";
                form.invoice_preceding_number = "RE-2026-0000";
                // Written the German way, while the other kinds use 2026-02-01 for the same day;
                // the form may hold either.
                form.invoice_preceding_date = "01.02.2026";
            }},
        {"cancelled final invoice",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CANCELLATION_INVOICE";
                form.invoice_storno_mode = "CORRECTION";
                form.invoice_preceding_number = "RE-2026-0000";
                form.invoice_preceding_date = "2026-02-01";
                // 1000.00 less 10 percent is 900.00, less 50.00 is 850.00 net. With 161.50 tax
                // that makes 1011.50 gross, of which 500.00 were prepaid.
                auto row = position("Druck", 1, 1000);
                row.line_allowances = Json::array({item("percent", 10, "95")});
                form.positions = {row};
                form.allowances = Json::array({item("amount", 50, "65")});
                prepay(form, "500", "AR-1");
            }},
        {"cancelled final invoice that came to nothing",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CANCELLATION_INVOICE";
                form.invoice_storno_mode = "CORRECTION";
                form.invoice_preceding_number = "RE-2026-0000";
                form.invoice_preceding_date = "2026-02-01";
                // Both lines are 127.33 gross, 107 × 1.19 and 119 × 1.07, so the total is exactly
                // 0. Net and tax are not: they are -12.00 and 12.00.
                form.positions = {position("Druck", 1, 107), position("Bücher", -1, 119, 7)};
                prepay(form, "500", "AR-1");
            }},
        {"correction",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CORRECTION_INVOICE";
                form.invoice_preceding_number = "RE-2026-0000";
                form.invoice_preceding_date = "2026-02-01";
            }},
        {"correction of a paid invoice",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "CORRECTION_INVOICE";
                form.invoice_preceding_number = "RE-2026-0000";
                form.invoice_preceding_date = "2026-02-01";
                // 100 + 42.80 is the 142.80 gross of the simple invoice, so nothing is open any
                // more. A change to that invoice's position must change these numbers too.
                form.settled_before = {{"paid", 100}, {"credited", 42.8}};
            }},
        {"down payment",
            [](sales::EditorForm& form, sales::PartyForms&) { form.invoice_variant = "DOWN_PAYMENT"; }},
        {"final invoice",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "FINAL_INVOICE";
                form.einvoice_note = "Vielen Dank für Ihren Auftrag.";
                form.positions = {position("Druck", 1, 1000)};
                prepay(form, "500", "AR-1");
                // The decimal comma is intended. Of 1190.00 gross, 500.00 + 100.50 are prepaid and
                // 589.50 remain.
                prepay(form, "100,50", "AR-2");
            }},
        {"overpaid final invoice",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.invoice_variant = "FINAL_INVOICE";
                // The simple invoice comes to 142.80, so 357.20 more was prepaid than is due.
                prepay(form, "500", "AR-1");
            }},
        {"invoice to an authority",
            [](sales::EditorForm& form, sales::PartyForms& parties) {
                parties.buyer.global_id = "04011000-12345-34";
                parties.buyer.endpoint_id = "04011000-12345-34";
                parties.buyer.endpoint_scheme = "0204";
                form.del_name = "Stadtbücherei";
                form.del_street = "Am Wall";
                form.del_house_no = "201";
                form.del_zip = "28195";
                form.del_city = "Bremen";
                form.service_period_end = "2026-02-28";
                // With an end of the period set, this is its beginning: the whole of February. The
                // base's 27 February would leave two days.
                form.service_date = "2026-02-01";
                form.po_ref = "B-77";
                form.so_ref = "A-12";
                form.contract_ref = "V-5";
                form.project_ref = "P-9";
                form.einvoice_note = "Vielen Dank für Ihren Auftrag.";
                form.payment_terms_text = "Zahlbar in 14 Tagen ohne Abzug";
                form.attachments_mode = "SEPARATE";
                // Covers the three forms of an entry: a bare path, a link, and an object with
                // path, file name and the wish to embed it in the XML.
                form.attachments_list
                    = Json::array({"/tmp/Aufmaß.pdf", {{"uri", "https://lang.example/plan"}},
                        {{"path", "plan.pdf"}, {"filename", "plan.pdf"}, {sales::EMBED_IN_XML, true}}});
            }},
        {"discount for early payment",
            [](sales::EditorForm& form, sales::PartyForms&) {
                // The part between the # signs is meant for programs: 2 percent off when paid
                // within 7 days. It follows the readable sentence in the same field.
                form.payment_terms_text = "Zahlbar in 14 Tagen #SKONTO#TAGE=7#PROZENT=2.00#";
            }},
        {"delivery to a site known by its name",
            [](sales::EditorForm& form, sales::PartyForms&) { form.del_name = "Baustelle Nord"; }},
        {"order known only to the seller",
            [](sales::EditorForm& form, sales::PartyForms&) { form.so_ref = "A-12"; }},
        {"direct debit",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.payment_method = "59 - SEPA-Lastschrift";
                form.payment_mandate_id = "M-100";
                form.payment_creditor_id = "DE98ZZZ09999999999";
                // The account to be debited is a field of its own; the seller's account from the
                // base invoice stays in form.iban.
                form.payment_debit_iban = "DE75512108001245126199";
                form.payment_terms_text = "3 % Skonto bei Bankeinzug #SKONTO#TAGE=7#PROZENT=3.00#";
            }},
        {"card",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.payment_method = "54 - Kreditkarte";
                // With blanks, as people type a card number.
                form.payment_card_pan = "4111 1111 1111 1111";
                form.payment_card_holder = "Eva Meier";
            }},
        {"transfer as agreed, without a due date",
            [](sales::EditorForm& form, sales::PartyForms&) {
                form.payment_method = "ZZZ - Sonstiges / Vereinbart";
                // Only the number of days is left to tell when to pay. 14 days after 2 March is 16
                // March, the due date that the base invoice states.
                form.due_date.clear();
                form.terms_payment_days = "14";
            }},
        {"cash",
            [](sales::EditorForm& form, sales::PartyForms&) { form.payment_method = "10 - Barzahlung"; }},
    };
    return KINDS;
}

// Invoices with discounts, surcharges and lines that are taken back, the same ones in every run.
class RandomInvoices {
public:
    // Each call draws from the same generator, so an invoice depends on the calls before it. One
    // more draw in here changes all invoices after it.
    sales::EditorForm next()
    {
        auto form = simple_invoice();
        form.payment_method = "10 - Barzahlung"; // no payment code to draw
        form.positions.clear();
        for (int i = number(1, 6); i > 0; --i) {
            // Whole numbers are drawn and then divided, which limits the decimals: quantities run
            // from 0.001 to 20.000 and prices from -99.99 to 999.99.
            auto row = position("Leistung", number(1, 20000) / 1000.0, number(-9999, 99999) / 100.0, rate());
            // About one line in four gets a discount and one in six a surcharge, so many lines
            // have neither.
            if (number(0, 3) == 0)
                row.line_allowances = Json::array({adjustment()});
            if (number(0, 5) == 0)
                row.line_charges = Json::array({adjustment()});
            form.positions.push_back(row);
        }
        // The count is drawn once, before the loop, and gives none, one or two discounts.
        for (int i = number(0, 2); i > 0; --i)
            form.allowances.push_back(adjustment());
        for (int i = number(0, 2); i > 0; --i)
            form.charges.push_back(adjustment());
        return form;
    }

private:
    int number(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
    // One draw in three gives 7 percent, the other two give 19.
    double rate() { return number(0, 2) == 0 ? 7 : 19; }
    Json adjustment()
    {
        // Up to 20 percent or up to 9.99. A fixed amount can exceed a tiny line: 0.05 less 9.99 is
        // below zero, which the tested code must also handle.
        return number(0, 1) == 0
            ? Json{{"percent", number(1, 20000) / 1000.0}, {"tax_rate", rate()}, {"tax_category_code", "S"}}
            : Json{{"amount", number(1, 999) / 100.0}, {"tax_rate", rate()}, {"tax_category_code", "S"}};
    }

    // A fixed seed makes a failing invoice appear again at the same call of a new object.
    std::mt19937 random_{20260131};
};

}
