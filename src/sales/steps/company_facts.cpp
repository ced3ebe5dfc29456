/*
 * Compares the company on an invoice with the one on the invoice that it names, and reports when
 * they are different taxpayers. The answer holds one finding at most and is empty when there is
 * nothing to compare.
 */
#include "foundation/text.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Shows the VAT id beside the name, or the tax number in its place, so that two companies of the
// same name can be told apart.
std::string described(const parties::Company& company)
{
    return fmt::format("{} ({})", trimmed(company.name), trimmed(text_or(company.vat_id, company.tax_no)));
}

}

// Only who has written an invoice can take it back, and its tax with it.
Facts company_facts(const InvoiceAmongOthers& all)
{
    const auto named = all.named
        ? all.repository.load_document(DocumentType::INVOICE, all.rows[*all.named].id)
        : std::nullopt;
    // Covers both an invoice that names none and a named one that could not be loaded.
    if (!named)
        return {};
    const auto first = load_form(*named).parties.company, own = load_form(all.invoice).parties.company;
    if (!is_other_taxpayer(first, own))
        return {};
    return {
        fmt::format("Die Rechnung {} ist von {}, diese hier von {}. Sind das zwei Unternehmen, darf nur das "
                    "erste sie ändern: Wählen Sie es bitte im Dokumenteditor oben bei „Firma“. Fehlt es "
                    "dort, legen Sie es unter „Stammdaten“ mit einem eigenen Namen an.",
            all.rows[*all.named].number, described(first), described(own))};
}

}
