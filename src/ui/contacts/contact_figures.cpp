/*
 * Reads the finance figures, hands out the summary of a single contact and shortens it to the text
 * for the list. read_contact_figures() fills both maps in one go; customers are then looked up by
 * `finance::figures_key`, vendors by their number.
 */
#include "ui/contacts/contact_figures.h"

#include "foundation/text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

template <class Summary>
Summary find_summary(const std::map<std::string, Summary>& summaries, const std::string& key)
{
    // The key is trimmed for the look-up only. A contact without an entry is no error: it gets a
    // default-made summary.
    const auto found = summaries.find(trimmed(key));
    return found == summaries.end() ? Summary() : found->second;
}

std::string marker(std::initializer_list<std::pair<const char*, int>> counts)
{
    // Counts of zero are left out: OP 2, ÜF 0 and M 1 give "OP:2 | M:1", and the dash stands in
    // when none is left.
    std::vector<std::string> parts;
    for (const auto& [label, count] : counts)
        if (count > 0)
            parts.push_back(fmt::format("{}:{}", label, count));
    return text_or(join(parts, " | "), "—");
}

}

CustomerFinanceSummary ContactFigures::customer(const parties::Customer& customer) const
{
    return find_summary(customers, finance::figures_key(customer));
}

VendorFinanceSummary ContactFigures::vendor(const std::string& number) const
{
    return find_summary(vendors, number);
}

ContactFigures read_contact_figures(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, std::span<const parties::Vendor> vendors, Date today)
{
    return {finance::read_customer_figures(store, repository, today),
        finance::read_vendor_figures(store, vendors)};
}

std::string finance_marker(const CustomerFinanceSummary& summary)
{
    return marker(
        {{"OP", summary.open_items_count}, {"ÜF", summary.overdue_count}, {"M", summary.max_dunning_level}});
}

std::string finance_marker(const VendorFinanceSummary& summary)
{
    return marker({{"Belege unverknüpft", summary.incoming_docs_unlinked_count},
        {"Bank-TX offen", summary.unmatched_bank_tx_count}});
}

}
