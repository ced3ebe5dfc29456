/*
 * Gathers the warnings for an invoice that is about to be issued, in one list without blanks or
 * repeats.
 */
#include "sales/steps/issuing_facts.h"

#include "sales/steps/invoice_among_others.h"
#include "sales/steps/outdated_party_facts.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <algorithm>

namespace orvedo::sales {

Facts facts_before_issuing(const SalesRepository& repository, const Json& invoice)
{
    // As it would be stored: a draft doesn't know what was paid and corrected since.
    auto stored = invoice;
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    // Alters the copy, so it has to come before InvoiceAmongOthers, which the checks read.
    note_preceding_effect(db, stored);
    const InvoiceAmongOthers all(repository, stored);
    Facts facts;
    // The order here is the order in the result, and of two equal sentences the first one stays.
    for (auto& part : {claim_facts(all), company_facts(all), order_facts(all), former_job_facts(all),
             down_payment_facts(all), deducted_tax_facts(all), tax_facts(all),
             facts_of_outdated_parties(repository, stored), term_facts(all)})
        for (auto& fact : part)
            if (!fact.empty() && std::ranges::count(facts, fact) == 0)
                facts.push_back(fact);
    return facts;
}

}
