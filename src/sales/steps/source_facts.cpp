/*
 * Finds what speaks against a document because of the one it was made from: a source that was
 * cancelled or declined, or a discount of the source that another document has already passed on.
 * The first two functions judge documents handed to them, and confirmation_facts loads an offer
 * and its other confirmations to apply both. An empty string means that there is nothing to tell.
 */
#include "sales/steps/source_facts.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/lifecycle.h"
#include "sales/form/adjustments.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

std::string name_of(const Json& document)
{
    return get_doc_type_label(document_type(document)) + " " + snapshot_primary_id(document);
}

bool has_ended(const Json& document)
{
    const auto status = normalize_status(document_status(document));
    return status == DocumentStatus::CANCELED || status == DocumentStatus::DECLINED;
}

// Neither ended nor still open to editing. A mere draft promises the customer nothing yet, so it
// does not count as having given a discount.
bool stands(const Json& document)
{
    return !has_ended(document) && !can_edit(document_type(document), document_status(document));
}

// A percentage follows what is billed.
std::vector<double> discounts_in_money(const Json& document)
{
    // Amounts of zero or less are left out, so two empty entries do not pass for the same
    // discount.
    std::vector<double> amounts;
    for (const auto& entry : adjustment_entries(list_at(document, "allowances"), "ALLOWANCE", true))
        if (const auto amount = number_at(entry, "amount"); amount > 0)
            amounts.push_back(amount);
    return amounts;
}

}

std::string fault_of_source(const Json& source)
{
    return !has_ended(source) ? std::string()
                              : fmt::format("{} hat inzwischen den Status „{}“. Daraus ist dieses Dokument "
                                            "entstanden: Ist es überflüssig, löschen Sie bitte den Entwurf.",
                                  name_of(source), get_status_label(document_status(source)));
}

std::string discount_given_twice(const Json& source, const Json& document, const Json& other)
{
    const auto given = discounts_in_money(source);
    const auto [here, there] = std::pair(discounts_in_money(document), discounts_in_money(other));
    // The same amount must stand in the source and in both documents: 50 in all three is told, 50
    // here and 40 there is not. Only the first such discount is named.
    const auto twice = std::ranges::find_if(given, [&](double discount) {
        return std::ranges::count(here, discount) > 0 && std::ranges::count(there, discount) > 0;
    });
    return twice == given.end()
        ? std::string()
        : fmt::format("{} enthält schon denselben Rabatt von {} {}. Soll der Kunde ihn nur einmal bekommen, "
                      "löschen Sie ihn bitte hier: im Dokumenteditor unter „Rabatte/Zuschläge“.",
            name_of(other), format_money(*twice), document_currency(document));
}

Facts confirmation_facts(const SalesRepository& repository, const Json& confirmation)
{
    const auto number = trimmed_at(confirmation, "reference.source_offer_id");
    // Without a number the repository is not asked, and a confirmation whose offer cannot be
    // loaded yields no facts.
    const auto offer = number.empty() ? std::nullopt : repository.load_document(DocumentType::OFFER, number);
    if (!offer)
        return {};
    const auto own = snapshot_primary_id(confirmation);
    std::string given_twice;
    // The confirmation itself is among the links of its offer and must be skipped, or it would be
    // compared with itself. Once one discount is found, the remaining documents are no longer
    // loaded.
    for (const auto& next : repository.list_document_links(DocumentType::OFFER, number))
        if (next.linked_doc_type == DocumentType::OC && next.linked_doc_id != own && given_twice.empty())
            if (const auto other = repository.load_document(DocumentType::OC, next.linked_doc_id);
                other && stands(*other))
                given_twice = discount_given_twice(*offer, confirmation, *other);
    std::vector facts{fault_of_source(*offer), given_twice};
    // Both checks answer with an empty string when all is well, so these are removed and the
    // caller gets only sentences to show.
    std::erase(facts, std::string());
    return facts;
}

}
