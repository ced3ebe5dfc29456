/*
 * Checks the amount that an invoice claims against its own positions and against the invoice it
 * names, and words each finding as a German sentence for the user. claim_facts runs the checks in
 * order and collects their texts; a helper returns an empty text when it has nothing to report,
 * and that is collected too. The amounts are compared as signed cents over the whole chain of
 * documents around the named invoice, so the checks after the currency test need one common
 * currency.
 */
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/cancelled_twice.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/worth/preceding.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// Older versions took the tax of a discount from one rate alone. A copy that nobody has opened since still
// has their total.
std::string fault_of_total(const Json& invoice)
{
    // Without discounts and charges there is nothing to recalculate, which also saves loading the
    // form.
    if (list_at(invoice, "allowances").empty() && list_at(invoice, "charges").empty())
        return {};
    auto [form, parties, has_texts, error] = load_form(invoice);
    // Has to come before form_totals, so that the total is worked out under the rules for a small
    // business.
    if (parties.company.small_business)
        apply_smallbusiness_defaults(form);
    // Both totals are compared as formatted money, so a difference too small to show is no fault.
    // If the form could not be loaded, its total proves nothing and no fault is reported.
    const auto stored = format_money(number_at(invoice, "amounts.total_gross"));
    const auto right = format_money(form_totals(form).tax_inclusive);
    return !error.empty() || stored == right
        ? std::string()
        : fmt::format("Gespeichert ist ein Betrag von {}, richtig sind {}. Bitte die Rechnung im "
                      "Dokumenteditor öffnen und speichern.",
            stored, right);
}

// Called only when no named invoice was found. Without a number only a credit note is a finding;
// other documents need not name one.
std::string names_no_invoice(const InvoiceAmongOthers& all)
{
    const auto& number = all.own.preceding_number;
    if (number.empty() && all.own.variant == "CREDIT_NOTE")
        return "Diese Gutschrift nennt keine Rechnung und wird mit keiner verrechnet. Eintragen lässt sich "
               "die Rechnung im Dokumenteditor unter „Referenzen“ als „Vorl. RE-Nr“.";
    return number.empty() || !all.names_another()
        ? std::string()
        : fmt::format("Unter den ausgestellten Rechnungen gibt es keine mit der Nummer „{}“. "
                      "Die genannte Rechnung bleibt deshalb offen und wird weiter angemahnt.",
            number);
}

std::string other_currency(const InvoiceAmongOthers& all, const ArchiveRow& named)
{
    return fmt::format("Die Rechnung {} lautet auf {}, diese hier auf {}: Sie werden nicht verrechnet. Die "
                       "genannte Rechnung bleibt offen und wird weiter angemahnt.",
        named.number, named.currency, all.own.currency);
}

// Beyond what the invoice asks for with all that name it.
std::string credited_too_much(const InvoiceAmongOthers& all, Place named)
{
    // Example: the chain still asks for 69.00 and this document gives back 100.00, so `left` is
    // -3100 cents and the customer would get 31.00 too much. Down to exactly 0 nothing is
    // reported.
    const auto& number = all.rows[named].number;
    const auto asked = all.sum_of(all.chains.chain_of(named));
    const auto left = asked + signed_cents(all.own, all.own.gross);
    if (left >= 0)
        return {};
    // A cancellation whose invoice counts as cancelled is left out of the list of credits below,
    // since that list is to name partial credits.
    const auto cancels_all = [&](const ArchiveRow& row) { // not only a part
        const auto cancelled = row.variant == "CANCELLATION_INVOICE"
            ? all.find(all.issued, row.preceding_number)
            : std::nullopt;
        return cancelled && all.chains.invoices[*cancelled].is_cancelled;
    };
    std::vector<std::string> credits; // also corrections that name the difference only
    // Lists the documents of the chain that still stand and give money back. The named invoice is
    // left out, as it may be a refund itself.
    for (const auto place : all.chains.members(all.chains.chain_of(named)))
        if (const auto& row = all.rows[place]; place != named && all.chains.stands(place)
            && signed_amount(row, row.gross) < 0 && !cancels_all(row))
            credits.push_back(
                fmt::format("{} ({})", row.number, money(signed_cents(row, row.gross), row.currency)));
    // Earlier credits explain the excess best, so they are named first. Without them the reason is
    // either that the invoice is already cancelled or that this document is simply too high.
    if (!credits.empty() && all.chains.stands(named))
        return fmt::format("Auf die Rechnung {} ist schon gutgeschrieben: {}. Der Kunde bekäme {} zu viel.",
            number, join(credits, ", "), money(left, all.own.currency));
    if (all.own.variant == "CANCELLATION_INVOICE") // `fault_of_cancellation` has said why
        return {};
    return all.chains.invoices[named].is_cancelled
        ? fmt::format(
            "Die Rechnung {} ist schon storniert und braucht keine Gutschrift mehr: Der Kunde bekäme {} "
            "zu viel. Der Entwurf lässt sich löschen.",
            number, money(left, all.own.currency))
        : fmt::format("Für die Rechnung {} sind {} berechnet, gutgeschrieben werden {}. Bitte prüfen Sie die "
                      "Positionen im Dokumenteditor.",
            number, money(asked, all.own.currency),
            money(signed_cents(all.own, all.own.gross), all.own.currency));
}

// Why a cancellation would not bring the invoice that it names to nothing.
std::string fault_of_cancellation(const InvoiceAmongOthers& all, Place named)
{
    // The order of the checks matters: an invoice that is already cancelled or replaced needs
    // another answer than one whose amount differs, so the amounts are compared last.
    const auto& row = all.rows[named];
    if (all.chains.invoices[named].is_cancelled)
        return cancelled_twice_text(row.number);
    if (all.chains.invoices[named].replaced_by)
        return fmt::format("An die Stelle der Rechnung {0} ist die Korrekturrechnung {1} getreten. Soll "
                           "nichts berechnet werden, ist {1} zu stornieren.",
            row.number, all.rows[all.chains.standing(named)].number);
    // Another invoice subtracts this one as paid, so cancelling it would leave that part of the
    // price unclaimed.
    if (const auto by = all.deducted_by(all.chains.chain_of(named)); !by.empty())
        return fmt::format("Die Rechnung {0} zieht {1} als bezahlt ab. Ist {1} storniert, bezahlt der Kunde "
                           "diesen Betrag nirgends.",
            all.rows[by.front()].number, row.number);
    const auto own = money(signed_cents(all.own, all.own.gross), all.own.currency);
    const auto left = all.sum_of(all.chains.chain_of(named)) + signed_cents(all.own, all.own.gross);
    // An invoice over 119.00 cancelled with 100.00 leaves 19.00 and is reported. If 19.00 were
    // credited before, `left` is 0 and all is settled. An excess is left to credited_too_much,
    // which claim_facts calls as well, so that it is not reported twice.
    if (const auto cancelled = money(signed_cents(row, row.gross), row.currency);
        cancelled != own && left != 0 && credited_too_much(all, named).empty())
        return fmt::format("Storniert werden {}, die Rechnung {} lautet aber über {}. Der Unterschied "
                           "bleibt stehen.",
            own, row.number, cancelled);
    return {};
}

// The invoice that deducts it knows its former amount.
std::string changed_since_deducted(const InvoiceAmongOthers& all, Place named)
{
    // Compares with the invoice that stands now, which is a later one if the named invoice has
    // been replaced.
    const auto& row = all.rows[all.chains.standing(named)];
    const auto by = all.deducted_by(all.chains.chain_of(named));
    // A replacement counts only with its difference: 130.00 in place of 119.00 is 11.00 more. Any
    // other document adds its whole signed amount, so a credit note of 11.00 makes it 11.00 less.
    const auto more = signed_cents(all.own, all.own.gross)
        - (all.own.preceding_effect == PrecedingEffect::REPLACES ? signed_cents(row, row.gross) : 0);
    return by.empty() || more == 0
        ? std::string()
        : fmt::format("Die Rechnung {0} zieht {1} mit dem bisherigen Betrag ab: Der Kunde würde im Ganzen "
                      "{2} {3} bezahlen. Soll er das nicht, ist {0} ebenfalls zu korrigieren.",
            all.rows[by.front()].number, row.number, money(more, row.currency),
            more > 0 ? "mehr" : "weniger");
}

// Credit notes and cancellations are written without a sign, and copied so.
std::string claimed_beside_refund(const InvoiceAmongOthers& all, Place named)
{
    const auto& row = all.rows[named];
    return !is_refund(row)
        ? std::string()
        : fmt::format(
            "{0} gibt dem Kunden Geld, diese Korrekturrechnung fordert {1} von ihm. Soll sie an die Stelle "
            "von {0} treten, geben Sie ihre Preise bitte mit Minus ein.",
            row.number, money(signed_cents(all.own, all.own.gross), all.own.currency));
}

}

Facts claim_facts(const InvoiceAmongOthers& all)
{
    Facts facts{fault_of_total(all.invoice)};
    // The checks below look up the row of the named invoice, so without one only the missing
    // reference can be reported.
    if (!all.named) {
        facts.push_back(names_no_invoice(all));
        return facts;
    }
    const auto named = *all.named;
    facts.push_back(all.other_customer(named));
    // Cents of two currencies cannot be added, so the checks of amounts end here.
    if (all.rows[named].currency != all.own.currency) {
        facts.push_back(other_currency(all, all.rows[named]));
        return facts;
    }
    // fault_of_cancellation looks at the deducting invoices itself, so changed_since_deducted is
    // needed only for the other variants.
    if (all.own.variant == "CANCELLATION_INVOICE")
        facts.push_back(fault_of_cancellation(all, named));
    else
        facts.push_back(changed_since_deducted(all, named));
    // Also runs for a cancellation, but then it stays silent unless earlier credits explain the
    // excess, because fault_of_cancellation has covered the rest.
    if (is_refund(all.own))
        facts.push_back(credited_too_much(all, named));
    // A correction of this kind is added to the named invoice and does not take its place, so next
    // to a refund its amount would be a claim of its own.
    if (all.own.preceding_effect == PrecedingEffect::CHANGES)
        facts.push_back(claimed_beside_refund(all, named));
    return facts;
}

}
