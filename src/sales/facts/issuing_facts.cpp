#include "sales/facts/issuing_facts.h"

#include "sales/facts/invoice_among_others.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <algorithm>

namespace orvedo::sales {

namespace {

// As the user reads them, one after the other.
constexpr Facts (*IN_ORDER[])(const InvoiceAmongOthers&) = {
    claim_facts,
    replacement_facts,
    payment_facts,
    company_facts,
    order_facts,
    twin_facts,
    former_job_facts,
    former_period_facts,
    deduction_facts,
    down_payment_facts,
    forgotten_payment_facts,
    deducted_tax_facts,
    tax_facts,
    outdated_party_facts,
    term_facts,
};

}

Facts facts_before_issuing(const SalesRepository& repository, const Json& invoice)
{
    // As it would be stored: a draft doesn't know what was paid and corrected since.
    auto stored = invoice;
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    note_preceding_effect(db, stored);
    const InvoiceAmongOthers all(repository, stored);
    Facts facts;
    for (const auto part : IN_ORDER)
        for (auto& fact : part(all))
            if (!fact.empty() && std::ranges::count(facts, fact) == 0)
                facts.push_back(std::move(fact));
    return facts;
}

}
