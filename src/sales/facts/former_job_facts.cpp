/*
 * Finds references and delivery places in a copied invoice that seem left over from another job of
 * the same customer. The three texts of this invoice are compared with those of the customer's
 * earlier bills, and each collects the jobs in which it stands as well. A text found in exactly
 * one other job is reported.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/store/document_reader.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <set>

namespace orvedo::sales {

namespace {

struct TypedForJob {
    const char* name;
    std::string text;
    std::set<std::string> jobs = {}; // in which it stands as well
};

// Skips what is missing: street "Ring", number "5" and city "Graz" without a name become "Ring 5,
// Graz". No delivery gives an empty text.
std::string place_of_delivery(const Json& invoice)
{
    const auto& delivery = object_at(invoice, "delivery");
    std::vector<std::string> parts{trimmed_at(delivery, "name"),
        trimmed(trimmed_at(delivery, "street") + " " + trimmed_at(delivery, "house_no")),
        trimmed_at(delivery, "city")};
    std::erase(parts, std::string());
    return join(parts, ", ");
}

// The order counts: texts of two invoices are compared by position, and former_job_facts clears
// the last one as the place of delivery.
std::array<TypedForJob, 3> typed_for_job(const Json& invoice)
{
    return {{{"Bestellung", trimmed_at(invoice, "reference.purchase_order_ref")},
        {"Projekt", trimmed_at(invoice, "reference.project_reference")},
        {"Lieferung an", place_of_delivery(invoice)}}};
}

// Whoever has asked for a down payment goes on with that job.
std::vector<std::string> bills_of_customer(const InvoiceAmongOthers& all)
{
    // Takes only the first row of a chain, so a bill and its corrections count once. One that is
    // cancelled in full has no sum left and is passed over.
    return all.last_to_customer([&](Place place) {
        return all.rows[place].variant != "DOWN_PAYMENT" && all.chains.chain_of(place) == place
            && all.sum_of(place) > 0;
    });
}

}

// A copy for the same customer brings along what was typed for the last job. What stands in several is his
// own.
Facts former_job_facts(const InvoiceAmongOthers& all)
{
    auto typed = typed_for_job(all.invoice);
    const auto order = order_of(all.invoice);
    if (!order.empty())
        typed.back().text.clear(); // the next one is often for the same place
    if (!flag_at(all.invoice, "meta.workflow_link_context.is_copy") || all.names_another()
        || std::ranges::all_of(typed, &std::string::empty, &TypedForJob::text))
        return {};
    read_documents(all.repository, DocumentType::INVOICE, bills_of_customer(all),
        [&](const std::string& id, const Json& other) {
            // Bills of one order are one job, and a bill without an order is a job by its own id.
            // Empty texts match each other here too, but are dropped below.
            const auto others = typed_for_job(other);
            for (size_t i = 0; i < typed.size(); ++i)
                if (typed[i].text == others[i].text)
                    typed[i].jobs.insert(text_or(order_of(other), id));
        });
    std::string lines;
    // Two bills of order A with the same project make one job, which is reported. If order B has
    // it as well, there are two, and nothing is said.
    for (const auto& [name, text, jobs] : typed)
        if (!text.empty() && jobs.size() == 1 && !jobs.contains(order))
            lines += fmt::format("• {}: {}\n", name, text);
    return lines.empty()
        ? Facts()
        : Facts{fmt::format("Wie bei einem früheren Auftrag dieses Kunden steht hier:\n{}Gehört das nicht zu "
                            "dieser Rechnung, ändern Sie es bitte im Dokumenteditor unter „Referenzen“ und "
                            "„Lieferung“.",
            lines)};
}

}
