/*
 * Collects remarks on the tax of an invoice: one on tax beside reverse charge and, unless it is a
 * refund, one on a firm in another EU country that is charged tax here.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/tax_hints.h"
#include "sales/rules/final_check.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Work and goods that stay in Germany are taxed here, whoever pays.
std::string taxed_for_firm_abroad(const Json& invoice)
{
    // Upper case first, so that "de123" is also recognised as a German number. A buyer in Austria
    // with a number starting with DE doesn't count as a firm abroad.
    const auto vat_id = to_upper(trimmed_at(invoice, "buyer.vat_id"));
    const bool is_firm_abroad
        = is_other_eu_country(first_text(invoice, {"buyer.country_code", "buyer.country"})) && !vat_id.empty()
        && !vat_id.starts_with("DE");
    const bool is_small = is_small_business(invoice);
    // One such line is enough. For a small business, lines in category E count too.
    const bool is_taxed_here = std::ranges::any_of(list_at(invoice, "lines"), [&](const Json& line) {
        return is_taxed(line) || (is_small && vat_category_of(line, invoice) == "E");
    });
    // All three conditions must hold for the remark. Category K is suggested only if the seller is
    // no small business.
    return !is_firm_abroad || !is_taxed_here || !goes_to_other_eu_country(invoice)
        ? std::string()
        : fmt::format(
            "Der Kunde ist eine Firma in einem anderen EU-Land ({}). Für die meisten Leistungen schuldet "
            "er die Steuer dort selbst. Ist das hier so, wählen Sie im Dokumenteditor in den Details "
            "der Position die „VAT-Kategorie“ AE{}.",
            vat_id, is_small ? "" : ", für Waren K");
}

}

Facts tax_facts(const InvoiceAmongOthers& all)
{
    Facts facts{taxed_beside_reverse_charge(all.invoice)};
    if (!is_refund(all.own)) // it is taxed as that one was
        facts.push_back(taxed_for_firm_abroad(all.invoice));
    return facts;
}

}
