#include "sales/document/tax_hints.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <cstdlib>
#include <fmt/format.h>
#include <map>

namespace orvedo::sales {

namespace {

// By the rows of one invoice that asked for it, in cents.
struct Deducted {
    long long gross = 0;
    long long tax = 0;
    int rows = 0;
};

std::map<Place, Deducted> deducted_by_chain(const InvoiceAmongOthers& all)
{
    std::map<Place, Deducted> deducted;
    for (const auto& payment : settle(all.invoice).prepayments) {
        const auto place
            = all.find(all.issued, DeductedPayment{payment.invoice_reference, payment.reference});
        if (!place || is_refund(all.rows[*place]) || all.is_corrected(*place))
            continue;
        auto& sum = deducted[all.chains.chain_of(*place)];
        sum.gross += payment.paid.gross.to_cents();
        sum.tax += payment.paid.tax.to_cents();
        ++sum.rows;
    }
    return deducted;
}

}

// The letter names the tax in each down payment: the customer takes it off what he gets back, and the firm
// owes what it names.
Facts deducted_tax_facts(const InvoiceAmongOthers& all)
{
    if (is_refund(all.own) || is_free_of_vat(all.invoice)) // whose letter names none
        return {};
    Facts facts;
    for (const auto& [chain, deducted] : deducted_by_chain(all)) {
        const auto charged = all.sum_of(chain, &ArchiveRow::tax), asked = all.sum_of(chain);
        const bool is_whole = std::abs(deducted.gross - asked) <= 1;
        if (asked <= 0 // cancelled: nothing of it can be deducted
            || std::abs(deducted.tax - charged) <= deducted.rows
            || (charged != 0 && !is_whole)) // a part may be that of one rate
            continue;
        const auto& row = all.rows[all.chains.standing(chain)];
        facts.push_back(fmt::format(
            "In der Rechnung {} stecken {} Umsatzsteuer, im Dokumenteditor unter „Abschläge“ sind es {}. "
            "Tragen Sie dort bitte bei „Steuer %“ ihren Satz ein (ohne Umsatzsteuer 0) und danach „Brutto“ "
            "noch einmal. Mehrere Sätze brauchen je eine Zeile.",
            row.number, money(charged, row.currency), money(deducted.tax, row.currency)));
    }
    return facts;
}

}
