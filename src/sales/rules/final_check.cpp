/*
 * Lists in German what a document still lacks before it can become final, and words separate
 * warnings about tax and IBANs. `missing_for_final` gathers unreadable numbers, then a service
 * period that ends before it starts, then the gaps that `FinalCheck` finds, where invoices pass
 * all checks and other documents only those on tax. An empty list means that nothing was found.
 * The remaining functions each look at one question and return a sentence, or an empty text when
 * there is nothing to say. The document is only read.
 */
#include "sales/rules/final_check.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/document_facts.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/normalized.h"
#include "sales/document/stored_number.h"
#include "sales/document/tax_hints.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

using Paths = std::initializer_list<std::string_view>;

// The letter prints a sentence for these by itself.
constexpr std::string_view CATEGORIES_WITH_REASON[] = {"AE", "G", "K"};
constexpr std::string_view ZERO_RATED = "Z"; // taxed at 0 %, such as photovoltaics: no exemption

// An untaxed item of this category contradicts itself, so its rate counts as missing. `is_exempt`
// leaves the category out, so one line is not reported both for its rate and for its reason.
constexpr std::string_view TAXED = "S";

// A rate that was never chosen comes back as 0 from a stored document.
bool lacks_tax(const Json& item, const Json& document)
{
    return !is_taxed(item) && vat_category_of(item, document) == TAXED;
}

// Positions count from 1, and lines that do not match count too: if the second and fourth of four
// lines match, the result is 2 and 4.
template <class Condition>
std::vector<size_t> positions_that(const Json& document, const Condition& holds)
{
    std::vector<size_t> positions;
    size_t position = 0;
    for (const auto& line : list_at(document, "lines"))
        if (++position; holds(line))
            positions.push_back(position);
    return positions;
}

// Serves for one run, because the run moves the list of gaps out. It keeps a reference to the
// document, which must outlive it.
class FinalCheck {
public:
    explicit FinalCheck(const Json& document) : document_(document), kind_(resolve_invoice_kind(document)) { }

    // Offers and order confirmations may lack what an invoice needs, but not their tax.
    std::vector<std::string> run_for_offer()
    {
        check_taxes();
        return std::move(missing_);
    }

    // No check stops the others, so the user sees all gaps at once, in the order of these calls.
    std::vector<std::string> run()
    {
        require("Name der eigenen Firma", {"seller.name"});
        require_address("der eigenen Firma", "seller");
        require("Steuernummer oder USt-IdNr. der eigenen Firma",
            {"seller.vat_id", "seller.tax_no", "seller.tax_number"});
        require("Kunde", {"buyer.name"});
        require_address("des Kunden", "buyer");
        if (document_date(document_).empty())
            missing_.emplace_back("Rechnungsdatum");
        check_service_date();
        // `begin_draft` removes this number, so a draft copied from a correction is held up here
        // until the number is entered again.
        if (kind_.variant == "CANCELLATION_INVOICE" || kind_.variant == "CORRECTION_INVOICE")
            require(
                "Nummer der Rechnung, die storniert oder berichtigt wird (unter „Referenzen“: „Vorl. RE-Nr“)",
                {"invoice.preceding_number"});
        if (list_at(document_, "lines").empty())
            missing_.emplace_back("Positionen");
        check_descriptions();
        check_taxes();
        check_vat_ids();
        check_prepayments();
        return std::move(missing_);
    }

private:
    // A text of blanks alone counts as missing.
    bool has(Paths paths) const { return !trimmed(first_text(document_, paths)).empty(); }

    void require(std::string name, Paths paths)
    {
        if (!has(paths))
            missing_.push_back(std::move(name));
    }

    // The joined paths are temporary strings and Paths holds only views of them. They last until
    // the call ends, so such a list must not be kept in a variable.
    void require_address(const std::string& whose, const std::string& party)
    {
        const auto country = trimmed(first_text(document_, {party + ".country_code", party + ".country"}));
        // Without a country the address is treated as a German one. Outside the EU a postcode is
        // not demanded, as some countries have none.
        const bool has_postcodes = country.empty() || country == "DE" || is_other_eu_country(country);
        std::vector<std::string> empty;
        if (!has({party + ".street", party + ".address_line1"}))
            empty.emplace_back("Straße");
        if (has_postcodes && !has({party + ".postcode", party + ".zip"}))
            empty.emplace_back("Postleitzahl");
        if (!has({party + ".city"}))
            empty.emplace_back("Ort");
        // Street and city missing gives "Straße und Ort des Kunden"; with the postcode missing
        // too, it is "Anschrift des Kunden".
        if (!empty.empty())
            missing_.push_back((empty.size() == 3 ? "Anschrift" : join(empty, " und ")) + " " + whose);
    }

    void check_descriptions()
    {
        // A line without text is reported only if it has a price. A price that yields no number
        // counts as zero here, so an empty row passes.
        for (const auto position : positions_that(document_, [](const Json& line) {
                 return trimmed(first_text(line, {"name", "description"})).empty()
                     && !stored_number(get(line, "unit_price")).value_or(Decimal()).is_zero();
             }))
            missing_.push_back(fmt::format("Beschreibung der Position {}", position));
    }

    // A down payment comes before the service; a correction refers to the invoice that named it.
    void check_service_date()
    {
        const auto& lines = list_at(document_, "lines");
        // The check for empty is needed because `all_of` holds for no lines at all. One line
        // without a readable start is enough to make the document's own date necessary.
        const bool in_every_line = !lines.empty() && std::ranges::all_of(lines, [](const Json& line) {
            return parse_date(trimmed_at(line, "period_start")).has_value();
        });
        if ((kind_.variant == "STANDARD" || kind_.variant == "FINAL_INVOICE") && !in_every_line)
            require("Datum oder Zeitraum der Leistung",
                {"invoice.service_date", "invoice.service_period_start", "doc.service_date", "service_date",
                    "dates.service", "delivery.date"});
    }

    void check_taxes()
    {
        for (const auto position : positions_without_tax(document_))
            missing_.push_back(fmt::format("MwSt-Satz der Position {}, oder bei 0 % der Grund dafür (in "
                                           "ihren Details: „VAT-Kategorie“)",
                position));
        // One note in the texts covers all exempt lines, so none of them then needs a reason of
        // its own.
        const bool has_reason = is_small_business(document_)
            || has({"texts.small_business_note", "texts.reverse_charge_note", "texts.export_note"});
        size_t position = 0;
        // The position is raised before the condition is tested, so lines that pass are counted
        // and the number matches the document.
        for (const auto& line : list_at(document_, "lines"))
            if (++position; !has_reason && is_exempt(line)
                && trimmed(first_text(line, {"vat_exempt_reason_text", "exempt_reason"})).empty())
                missing_.push_back(fmt::format("Grund der Steuerbefreiung für Position {}", position));
        // These have no position, so the message names them by their reason.
        for (const auto* key : {"allowances", "charges"})
            for (const auto& item : list_at(document_, key))
                if (lacks_tax(item, document_))
                    missing_.push_back(fmt::format("MwSt-Satz für „{}“ (Rabatte/Zuschläge)",
                        first_text(item, {"reason", "reason_text"})));
    }

    // Tells which untaxed lines need a written reason. "E" is in none of the exceptions and needs
    // one; "Z" and "AE" do not.
    bool is_exempt(const Json& line) const
    {
        const auto category = vat_category_of(line, document_);
        return !is_taxed(line) && category != TAXED && category != ZERO_RATED
            && std::ranges::count(CATEGORIES_WITH_REASON, category) == 0;
    }

    // Without it the sale is taxed. A German buyer's may follow with the e-invoice.
    void check_vat_ids()
    {
        const bool is_abroad
            = is_other_eu_country(first_text(document_, {"buyer.country_code", "buyer.country"}));
        // Category "K" counts in either case, a line whose tax the recipient owes only with
        // `or_service`. For a buyer in Germany such a line therefore asks for neither number; for
        // one in Austria it asks for the buyer's, and for the seller's unless that is a small
        // business.
        const auto has_line = [&](bool or_service) {
            return std::ranges::any_of(list_at(document_, "lines"), [&](const Json& line) {
                const auto category = vat_category_of(line, document_);
                return category == "K" || (or_service && recipient_owes_tax(category));
            });
        };
        if (has_line(is_abroad && !is_small_business(document_))) // that may have none
            require("USt-IdNr. der eigenen Firma, ohne die nichts steuerfrei in andere EU-Länder geht",
                {"seller.vat_id", "tax_representative.vat_id"});
        if (has_line(is_abroad))
            require("USt-IdNr. des Kunden, der die Steuer in seinem Land schuldet", {"buyer.vat_id"});
    }

    // § 14 (5) UStG: the final invoice names the tax on each down payment.
    void check_prepayments()
    {
        const auto& lines = list_at(document_, "lines");
        const bool has_tax = std::ranges::any_of(lines, is_taxed);
        size_t row = 0;
        for (const auto& entry : list_at(document_, "prepayments")) {
            ++row;
            const auto payment = read_prepayment(entry, {});
            // A gross amount with neither net nor tax means that its split is unknown. Gross 1190
            // with both at zero is reported; gross 500 with net 500 and no tax passes as untaxed.
            // If no line is taxed, there is no tax to name.
            if (has_tax && payment.paid.tax.is_zero() && payment.paid.net.is_zero()
                && !payment.paid.gross.is_zero())
                missing_.push_back(fmt::format("MwSt-Satz des Abschlags {}", row));
        }
    }

    const Json& document_;
    InvoiceKind kind_;
    // Each entry is a phrase that can follow "Es fehlt: ", which `missing_for_final` puts before
    // it.
    std::vector<std::string> missing_;
};

}

std::vector<std::string> missing_for_final(const Json& document)
{
    auto findings = unreadable_numbers(document);
    const bool is_invoice = document_type(document) == DocumentType::INVOICE;
    // A single service date also serves as the start. If either date is missing or unreadable, the
    // comparison is left out.
    const auto start
        = parse_date(first_text(document, {"invoice.service_period_start", "invoice.service_date"}));
    const auto end = parse_date(trimmed_at(document, "invoice.service_period_end"));
    // A service that starts and ends on the same day passes.
    if (is_invoice && start && end && *end < *start)
        findings.push_back(fmt::format(
            "Die Leistung endet am {}, vor ihrem Beginn am {}.", to_german(*end), to_german(*start)));
    // Both runs return their list by value, so it outlives the temporary `FinalCheck` while the
    // loop reads it.
    for (auto& name : is_invoice ? FinalCheck(document).run() : FinalCheck(document).run_for_offer())
        findings.push_back("Es fehlt: " + name);
    return findings;
}

// `check_taxes` uses this too, so a caller gets the same positions that the final check names.
std::vector<size_t> positions_without_tax(const Json& document)
{
    return positions_that(document, [&](const Json& line) { return lacks_tax(line, document); });
}

std::string taxed_beside_reverse_charge(const Json& document)
{
    if (trimmed_at(document, "texts.reverse_charge_note").empty() || is_small_business(document))
        return {};
    std::vector<std::string> numbers;
    for (const auto position : positions_that(document, is_taxed))
        numbers.push_back(std::to_string(position));
    return numbers.empty()
        ? std::string()
        : fmt::format("Auf der Rechnung steht, dass der Kunde die Umsatzsteuer schuldet. "
                      "Trotzdem berechnet sie MwSt: Position {}. Was sie ausweist, schuldet "
                      "die eigene Firma dem Finanzamt.",
            join(numbers, ", "));
}

// An empty IBAN is no fault here; `fault_of_account` has its own sentence for that. The check runs
// on the compacted form, while the message shows the IBAN as it was entered, so that the user
// recognises it.
std::string fault_of_iban(const std::string& iban)
{
    return trimmed(iban).empty() || is_iban(compact(iban))
        ? std::string()
        : fmt::format("Die IBAN „{}“ der eigenen Firma ist ungültig, vermutlich ist sie vertippt. Kunden "
                      "können darauf nichts überweisen.",
            trimmed(iban));
}

std::string fault_of_account(const Json& invoice)
{
    // The account matters only if the customer is to transfer money, so a settled invoice or
    // another way of payment ends the check.
    if (payment_way(document_payment_means(invoice)) != PaymentWay::transfer
        || !nothing_to_pay(invoice).empty())
        return {};
    const auto iban = trimmed(first_text(invoice, {"payment.bank.iban", "seller.iban"}));
    return iban.empty() ? "Der Kunde soll überweisen, auf der Rechnung steht aber keine IBAN."
                        : fault_of_iban(iban);
}

// The customer's account matters in two cases: an open amount is collected by direct debit, or
// money goes back by transfer. The first reads "payment.debit_iban", the second "buyer.bank_iban".
std::string fault_of_customer_account(const Json& invoice)
{
    const auto settled = nothing_to_pay(invoice);
    // An invoice with nothing left to pay is not collected, even if its means of payment is direct
    // debit.
    const bool is_debit
        = settled.empty() && payment_way(document_payment_means(invoice)) == PaymentWay::direct_debit;
    if (!is_debit && settled != "PAYMENT_REFUND_TRANSFER")
        return {};
    const auto iban = trimmed_at(invoice, is_debit ? "payment.debit_iban" : "buyer.bank_iban");
    // A missing IBAN gives no sentence here, only one that is present and invalid.
    return iban.empty() || is_iban(compact(iban))
        ? std::string()
        : fmt::format("Die IBAN „{}“ des Kunden ist ungültig, vermutlich ist sie vertippt. Sie steht so auf "
                      "der Rechnung.",
            iban);
}

}
