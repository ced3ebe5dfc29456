/*
 * Warns about money that may be asked for or taken off twice when an invoice comes in place of a
 * former one. payment_facts first checks that a former invoice is named and has the same currency,
 * then lets the effect on it choose the checks: both for REPLACES, the archive check alone for
 * RESTORES. Each check returns its German text, or an empty string where it finds nothing. That
 * string is pushed all the same, so whoever reads the facts has to expect empty entries.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// The description becomes the reference where that is missing, once somebody opens the invoice.
bool is_same_money(const DeductedPayment& one, const DeductedPayment& other)
{
    // The gross is compared exactly, without a tolerance: the same invoice with another sum is
    // another payment.
    return one.invoice == other.invoice && one.gross == other.gross;
}

// Many only archive what was paid, and link no payment. So do those who have paid out a credit.
std::string archived_without_payment(const InvoiceAmongOthers& all, Place named)
{
    // When an invoice is restored, the one that now stands in the chain of the named invoice is
    // looked at. Otherwise it is the corrected one.
    const bool restores = all.own.preceding_effect == PrecedingEffect::RESTORES;
    const auto place = restores ? all.chains.standing(all.chains.chain_of(named)) : all.corrected();
    const auto& row = all.rows[place];
    const auto& former = all.rows[restores ? named : place];
    // The deductions are compared pair by pair, so the same entries in another order count as a
    // change, and thus as a payment.
    const bool has_payment = flag_at(all.invoice, SettledBefore::PATH) // linked, or entered
        || !std::ranges::equal(all.own.deducted, former.deducted, is_same_money);
    // A restored invoice asks again unless it was archived itself. A corrected one has to stand
    // still and have a claim above zero.
    const bool asks_again
        = restores ? former.status != DocumentStatus::ARCHIVED : all.chains.stands(place) && row.claim > 0;
    return row.status != DocumentStatus::ARCHIVED || !asks_again || has_payment
            || !nothing_to_pay(all.invoice).empty()
        ? std::string()
        : fmt::format("Die Rechnung {} ist archiviert, obwohl ihr keine Zahlung zugeordnet ist: Diese "
                      "hier fordert das Geld noch einmal. Hat der Kunde schon bezahlt, tragen Sie es "
                      "bitte im Dokumenteditor unter „Abschläge“ ein.",
            row.number);
}

// What came for the corrected invoice is taken off by itself. Nobody has to enter it.
std::string entered_beside_payments(const InvoiceAmongOthers& all, Place named)
{
    // A payment is known if it leads to an issued invoice, or if a member of the chain has
    // deducted the same money already.
    const auto is_known = [&](const DeductedPayment& payment) {
        return all.find(all.issued, payment)
            || std::ranges::any_of(all.chains.members(all.chains.chain_of(named)), [&](Place place) {
                   return std::ranges::any_of(all.rows[place].deducted,
                       [&](const DeductedPayment& each) { return is_same_money(each, payment); });
               });
    };
    std::vector<std::string> entered;
    // Rounding matters when the sum becomes cents: 19.99 * 100 can end just below 1999, and
    // cutting it off would lose a cent.
    for (const auto& payment : all.own.deducted)
        if (!is_known(payment))
            entered.push_back(money(std::llround(payment.gross * 100), all.own.currency));
    // Without an unknown entry nothing can be deducted twice, and the database needn't be opened.
    if (entered.empty())
        return {};
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    const auto paid = read_settled_before(db, all.rows, all.own).paid.to_cents();
    return paid <= 0
        ? std::string()
        : fmt::format("Für die Rechnung {} sind schon {} eingegangen, die hier von selbst abgezogen "
                      "werden. Unter „Abschläge“ stehen außerdem {}. Ist es dasselbe Geld, bitte dort "
                      "entfernen: Es würde zweimal abgezogen.",
            all.rows[named].number, money(paid, all.own.currency), join(entered, " und "));
}

}

// Of the invoice in whose place this one comes.
Facts payment_facts(const InvoiceAmongOthers& all)
{
    const auto& effect = all.own.preceding_effect;
    // The test for a named invoice has to come first, as the second one dereferences it.
    if (!all.named || all.rows[*all.named].currency != all.own.currency)
        return {};
    Facts facts;
    if (effect == PrecedingEffect::RESTORES || effect == PrecedingEffect::REPLACES)
        facts.push_back(archived_without_payment(all, *all.named));
    if (effect == PrecedingEffect::REPLACES)
        facts.push_back(entered_beside_payments(all, *all.named));
    return facts;
}

}
