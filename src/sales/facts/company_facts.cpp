/*
 * Warns when this invoice and an earlier one that it concerns come from different taxpayers. The
 * company in the form of this invoice is compared with the one in the stored document of the
 * other. An invoice that it names decides alone. Without one, each chain that is deducted here is
 * compared and can add its own message.
 */
#include "foundation/text.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/parties/change/outdated_parties.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string described(const parties::Company& company)
{
    return fmt::format("{} ({})", trimmed(company.name), trimmed(text_or(company.vat_id, company.tax_no)));
}

}

// Only who has written an invoice can take it back, and its tax with it. What he has asked for in advance he
// owes, unless somebody has taken over the job.
Facts company_facts(const InvoiceAmongOthers& all)
{
    const auto own = load_form(all.invoice).parties.company;
    // Gives the description of the other company, or an empty text when there is nothing to object
    // to. If the document cannot be loaded, the own company stands in for its writer, so the
    // comparison is of one company with itself.
    const auto other_writer = [&](Place place) {
        const auto document = all.repository.load_document(DocumentType::INVOICE, all.rows[place].id);
        const auto writer = document ? load_form(*document).parties.company : own;
        return is_other_taxpayer(writer, own) ? described(writer) : std::string();
    };
    if (all.named) {
        const auto first = other_writer(*all.named);
        return first.empty()
            ? Facts()
            : Facts{fmt::format(
                "Die Rechnung {} ist von {}, diese hier von {}. Sind das zwei Unternehmen, darf nur das "
                "erste sie ändern: Wählen Sie es bitte im Dokumenteditor oben bei „Firma“. Fehlt es dort, "
                "legen Sie es unter „Stammdaten“ mit einem eigenen Namen an.",
                all.rows[*all.named].number, first, described(own))};
    }
    Facts facts;
    // One message for each chain, however many of its rows are deducted.
    for (const auto& [chain, cents] : all.deducted())
        if (const auto first = other_writer(chain); !first.empty())
            facts.push_back(fmt::format(
                "Der Abschlag {} ist von {}, diese Rechnung von {}. Hat das zweite Unternehmen den Auftrag "
                "nicht übernommen, wählen Sie bitte im Dokumenteditor oben bei „Firma“ das erste.",
                all.rows[chain].number, first, described(own)));
    return facts;
}

}
