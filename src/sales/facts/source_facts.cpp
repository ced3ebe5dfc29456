/*
 * Warns when a document asks for something that its source has already given to another document,
 * or when the source itself has come to an end. The checks work on the documents handed to them,
 * and others means the further documents made from the same source. confirmation_facts is the one
 * that reads the store: it loads the offer, collects the other confirmations that stand, and puts
 * the findings of the checks in order.
 */
#include "sales/facts/source_facts.h"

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
#include <set>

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

// Neither ended nor open to editing. A draft doesn't count, because it may still be changed or
// deleted.
bool stands(const Json& document)
{
    return !has_ended(document) && !can_edit(document_type(document), document_status(document));
}

struct Adjustment {
    const char* list;
    const char* type;
    const char* name;
    const char* verb; // what the customer does with it
};
// Each row joins the keys for reading the list with the German words for the message, so that one
// loop serves discounts and surcharges.
constexpr Adjustment ADJUSTMENTS[]
    = {{"allowances", "ALLOWANCE", "Rabatt", "bekommen"}, {"charges", "CHARGE", "Zuschlag", "bezahlen"}};

// A percentage follows what is billed.
std::set<double> sums_in_money(const Json& document, const Adjustment& adjustment)
{
    // A set, so the same sum twice in one document counts once. Sums are later looked up by their
    // exact value.
    std::set<double> sums;
    for (const auto& entry : adjustment_entries(list_at(document, adjustment.list), adjustment.type, true))
        if (const auto amount = number_at(entry, "amount"); amount > 0)
            sums.insert(amount);
    return sums;
}

// Discounts and surcharges may be shared out between its parts.
double sum_of_positions(const Json& document)
{
    // Undoes discounts and surcharges to get back to the bare positions: 900 net after a discount
    // of 100 gives 1000.
    const auto& amounts = object_at(document, "amounts");
    return number_at(amounts, "tax_exclusive") + number_at(amounts, "allowance_total")
        - number_at(amounts, "charge_total");
}

// Who confirms more than he has offered has written his confirmation anew, or gets the order once more.
bool is_confirmed_anew(const Json& offer, const Json& confirmation, const Documents& others)
{
    constexpr double ROUNDING = 0.005;
    // The confirmation and all others are added and compared with the offer. For an offer of 1000,
    // parts of 600 and 400 stay within it; 600 and 500 make 1100, so something was written anew.
    // Half a cent is allowed for rounding.
    auto confirmed = sum_of_positions(confirmation);
    for (const Json& other : others)
        confirmed += sum_of_positions(other);
    return confirmed > sum_of_positions(offer) + ROUNDING;
}

}

std::string fault_of_source(const Json& source)
{
    return !has_ended(source) ? std::string()
                              : fmt::format("{} hat inzwischen den Status „{}“. Daraus ist dieses Dokument "
                                            "entstanden: Ist es überflüssig, löschen Sie bitte den Entwurf.",
                                  name_of(source), get_status_label(document_status(source)));
}

Facts positions_asked_twice(const Json& source, const Json& document, const Documents& others)
{
    constexpr size_t NAMED = 8;
    std::string lines;
    size_t count = 0;
    // Counting goes on after the eighth name, though no more are listed, since the rest is given
    // as a number: of 11 positions, 8 are named and 3 are counted. A name is cut at its first line
    // break to keep one line for each.
    for (const auto& [name, in] : repeated_positions(source, document, others))
        if (++count <= NAMED)
            lines += fmt::format("• {} ({})\n", name.substr(0, name.find('\n')), name_of(*in));
    if (count > NAMED)
        lines += fmt::format("… und {} weitere\n", count - NAMED);
    return count == 0
        ? Facts()
        : Facts{fmt::format("Aus {} stehen schon in einem anderen Dokument:\n{}Hier steht wieder die ganze "
                            "Menge. Soll der Kunde sie nicht doppelt bezahlen, kürzen oder löschen Sie diese "
                            "Positionen bitte im Dokumenteditor.",
            name_of(source), lines)};
}

Facts adjusted_twice(const Json& source, const Json& document, const Documents& others)
{
    Facts facts;
    for (const auto& adjustment : ADJUSTMENTS) {
        const auto here = sums_in_money(document, adjustment);
        // Starts from the sums in the source, so a discount that was added later in both documents
        // isn't reported.
        for (const auto sum : sums_in_money(source, adjustment)) {
            std::vector<std::string> with_it;
            for (const Json& other : others)
                if (sums_in_money(other, adjustment).contains(sum))
                    with_it.push_back(name_of(other));
            // The sum has to be here and in exactly one other document. If several others have it,
            // it is evidently given each time. A discount of 100 that was split into 50 and 50 no
            // longer has the sum of the source, and isn't reported either.
            if (here.contains(sum) && with_it.size() == 1)
                facts.push_back(fmt::format(
                    "{} enthält schon denselben {} von {} {}. Soll der Kunde ihn nur einmal {}, löschen Sie "
                    "ihn bitte hier: im Dokumenteditor unter „Rabatte/Zuschläge“.",
                    with_it.front(), adjustment.name, format_money(sum), document_currency(document),
                    adjustment.verb));
        }
    }
    return facts;
}

Facts confirmation_facts(const SalesRepository& repository, const Json& confirmation)
{
    const auto number = trimmed_at(confirmation, "reference.source_offer_id");
    // A confirmation that names no offer, or one that can't be loaded, has nothing to be compared
    // with.
    const auto offer = number.empty() ? std::nullopt : repository.load_document(DocumentType::OFFER, number);
    if (!offer)
        return {};
    const auto own = snapshot_primary_id(confirmation);
    std::vector<Json> standing;
    // The confirmation itself is left out, or it would seem to repeat all of its own positions.
    for (const auto& next : repository.list_document_links(DocumentType::OFFER, number))
        if (next.linked_doc_type == DocumentType::OC && next.linked_doc_id != own)
            if (auto other = repository.load_document(DocumentType::OC, next.linked_doc_id);
                other && stands(*other))
                standing.push_back(std::move(*other));
    // Holds references into standing, not copies. It is made when that list is complete, because a
    // growing list may move its documents and leave the references hanging.
    const Documents others(standing.begin(), standing.end());
    auto facts = positions_asked_twice(*offer, confirmation, others);
    // Discounts are compared if positions are repeated, or if all confirmations together stay
    // within the offer. If they exceed it without a repeated position, the confirmation was
    // written anew, and the same discount may well belong to it.
    if (!facts.empty() || !is_confirmed_anew(*offer, confirmation, others))
        std::ranges::copy(adjusted_twice(*offer, confirmation, others), std::back_inserter(facts));
    // This advice goes with the findings above. It has to be added before the fault of the offer
    // comes in, which alone would not call for it.
    if (!facts.empty())
        facts.push_back("Ersetzt diese Auftragsbestätigung eine frühere, setzen Sie die frühere bitte auf "
                        "„Storniert“, und lassen Sie diese hier, wie sie ist.");
    if (auto fault = fault_of_source(*offer); !fault.empty())
        facts.insert(facts.begin(), std::move(fault));
    return facts;
}

}
