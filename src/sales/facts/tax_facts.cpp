#include "foundation/json_access.h"
#include "foundation/text.h"
#include "parties/countries.h"
#include "sales/document/lifecycle.h"
#include "sales/document/stored_number.h"
#include "sales/document/tax_hints.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/rules/final_check.h"
#include "sales/store/document_reader.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string country_code(const std::string& country)
{
    return parties::country_code_of(country).value_or("DE");
}

std::string country_of_buyer(const Json& invoice)
{
    return country_code(first_text(invoice, {"buyer.country_code", "buyer.country"}));
}

// Outside the union nobody has a VAT id, and the number that he has stands in either field.
std::string number_of_firm(const Json& invoice, bool is_in_union)
{
    return to_upper(trimmed(is_in_union ? text_at(invoice, "buyer.vat_id")
                                        : first_text(invoice, {"buyer.vat_id", "buyer.tax_no"})));
}

// Work and goods that stay in Germany are taxed here, whoever pays.
std::string taxed_for_firm_abroad(const Json& invoice)
{
    const auto country = country_of_buyer(invoice);
    const bool is_in_union = is_other_eu_country(country);
    const auto number = number_of_firm(invoice, is_in_union);
    const auto law = reverse_charge_hint(country);
    if (law == reverse_charge_hint("DE") || number.empty() || number.starts_with("DE")
        || law != reverse_charge_hint(country_code(country_of_delivery(invoice))))
        return {};
    const bool is_small = is_small_business(invoice);
    const bool names_no_reason = is_small && is_in_union; // elsewhere nobody asks for one
    const bool is_taxed_here = std::ranges::any_of(list_at(invoice, "lines"), [&](const Json& line) {
        return is_taxed(line) || (names_no_reason && vat_category_of(line, invoice) == "E");
    });
    return !is_taxed_here
        ? std::string()
        : fmt::format("Der Kunde ist eine Firma {} ({}). Für die meisten Leistungen schuldet er die Steuer "
                      "dort selbst. Ist das hier so, wählen Sie im Dokumenteditor in den Details der "
                      "Position die „VAT-Kategorie“ AE{}.",
            is_in_union ? "in einem anderen EU-Land" : "außerhalb der EU", number,
            is_small          ? ""
                : is_in_union ? ", für Waren K"
                              : ", für Waren G");
}

bool leaves_tax_to_customer(const Json& invoice)
{
    return std::ranges::any_of(list_at(invoice, "lines"), [&](const Json& line) {
        return !is_taxed(line) && recipient_owes_tax(vat_category_of(line, invoice));
    });
}

// At home only firms can owe it, such as builders for building work. The invoice may be a copy of one of
// theirs. Whoever has owed it before is a firm, though nobody has stored its numbers. Abroad the number must
// be there.
std::string owed_by_private_customer(const InvoiceAmongOthers& all)
{
    if (!first_text(all.invoice, {"buyer.vat_id", "buyer.tax_no"}).empty()
        || reverse_charge_hint(country_of_buyer(all.invoice)) != reverse_charge_hint("DE")
        || is_small_business(all.invoice) || !leaves_tax_to_customer(all.invoice))
        return {};
    const auto his = all.last_to_customer(
        [&](Place place) { return all.chains.stands(place) && !is_refund(all.rows[place]); });
    bool has_owed = false;
    read_documents(all.repository, DocumentType::INVOICE, his,
        [&](const std::string&, const Json& other) { has_owed = has_owed || leaves_tax_to_customer(other); });
    if (has_owed)
        return {};
    return "Auf der Rechnung steht, dass der Kunde die Umsatzsteuer schuldet (§ 13b UStG). Das gilt nur für "
           "Firmen, und zu ihm ist weder USt-IdNr. noch Steuernummer gespeichert. Ist er eine Privatperson, "
           "wählen Sie bitte im Dokumenteditor in den Details der Position die „VAT-Kategorie“ S und danach "
           "den Steuersatz: Sonst schuldet die eigene Firma die Steuer.";
}

bool is_postage(const Json& charge)
{
    const auto reason = to_lower(first_text(charge, {"reason", "reason_text"}));
    return std::ranges::any_of(std::array{"versand", "porto", "fracht", "shipping"},
        [&](const char* word) { return reason.find(word) != std::string::npos; });
}

// A discount is taxed as what it makes cheaper, and postage as the goods. Other surcharges may be sales of
// their own, such as the service with food, though hardly beside goods that a firm gets without tax. What is
// untaxed for everybody is no part of the sale: a voucher, a tax on visitors.
std::string taxed_unlike_positions(const Json& invoice)
{
    std::vector<Json> lines; // what costs nothing may have any rate
    std::ranges::copy_if(list_at(invoice, "lines"), std::back_inserter(lines),
        [](const Json& line) { return number_at(line, "net_amount") != 0; });
    const auto is_untaxed_for_firm = [&](const Json& item) {
        const auto category = vat_category_of(item, invoice);
        return !is_taxed(item) && (recipient_owes_tax(category) || category == "K" || category == "G");
    };
    const auto has_rate_of = [&](const Json& item) {
        const auto rate = [](const Json& each) {
            return first_number(each, {"tax_rate", "vat_rate", "vatrate"});
        };
        return std::ranges::count(lines, rate(item), rate) > 0;
    };
    std::vector<std::string> names;
    const auto check = [&](const Json& item, bool is_part_of_sale, const char* name) {
        const bool may_differ = is_taxed(item)
            ? !is_part_of_sale && !std::ranges::all_of(lines, is_untaxed_for_firm)
            : !is_untaxed_for_firm(item);
        if (number_at(item, "amount") != 0 && !may_differ && !lines.empty() && !has_rate_of(item))
            names.push_back(fmt::format("„{}“", text_or(first_text(item, {"reason", "reason_text"}), name)));
    };
    for (const auto& discount : list_at(invoice, "allowances"))
        check(discount, true, "Rabatt");
    for (const auto& charge : list_at(invoice, "charges"))
        check(charge, is_postage(charge), "Zuschlag");
    return names.empty()
        ? std::string()
        : fmt::format(
            "Anders besteuert als die Positionen: {}. Wählen Sie dafür bitte im Dokumenteditor unter "
            "„Rabatte/Zuschläge“ dieselbe „MwSt“ wie bei ihnen.",
            join(names, ", "));
}

// Whoever gives back tax that he never charged loses it.
std::string credited_without_charge(const InvoiceAmongOthers& all)
{
    const auto tax = signed_cents(all.own, all.own.tax);
    const auto is_charged = [&](Place place) {
        return !all.chains.invoices[place].replaced_by
            && signed_amount(all.rows[place], all.rows[place].tax) > 0;
    };
    if (!all.named || tax >= 0
        || std::ranges::any_of(all.chains.members(all.chains.chain_of(*all.named)), is_charged))
        return {};
    return fmt::format(
        "Die Rechnung {} enthält keine Umsatzsteuer, hier werden aber {} davon gutgeschrieben. "
        "Wählen Sie bitte bei den Positionen dieselbe Steuer wie dort.",
        all.rows[*all.named].number, money(tax, all.own.currency));
}

}

Facts tax_facts(const InvoiceAmongOthers& all)
{
    Facts facts{taxed_beside_reverse_charge(all.invoice), credited_without_charge(all)};
    if (!is_refund(all.own)) // it is taxed as that one was
        facts.insert(facts.end(),
            {taxed_for_firm_abroad(all.invoice), owed_by_private_customer(all),
                taxed_unlike_positions(all.invoice)});
    return facts;
}

}
