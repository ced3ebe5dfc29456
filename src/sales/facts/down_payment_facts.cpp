/*
 * Compares what an invoice deducts from each chain of down payments with what that chain has asked
 * for, what others deduct of it and what the customer has paid. Sums are in cents, and differences
 * of one cent are let pass as rounding. The checks run on the chains that this invoice deducts;
 * the one on money given back twice comes last and only if the others are silent. For it the books
 * are worked out as if this invoice were already issued.
 */
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"
#include "sales/worth/used_credits.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>

namespace orvedo::sales {

namespace {

// What this invoice deducts of another one, in cents.
struct Deducted {
    // As the invoice states it, before the credits are paid out in the books.
    long long entered = 0;
    long long taken = 0; // by the books: nobody gets back more than he has paid
    long long credit = 0; // of that, money that the customer had to get
    long long open_again = 0; // since he had got it before

    // With 500 entered, 300 taken and 100 open again, 300 is too much: 200 that the books do not
    // grant and 100 that the customer had got before.
    long long too_much() const { return entered - taken + open_again; }
};

// By chain, as the books will be once this invoice is issued.
std::map<Place, Deducted> deducted_in_books(const InvoiceAmongOthers& all)
{
    // Works on a copy, with this invoice appended as if it were final. Its place is therefore the
    // old number of rows, by which its effect is found below, and the places of the other rows
    // stay as they are.
    auto rows = all.rows;
    rows.push_back(all.own);
    rows.back().status = DocumentStatus::FINAL;
    auto db = database::open_connection(all.repository.db_path(), database::Access::read);
    const auto received = read_money_received(db, rows);
    auto source = read_chain_source(rows, received);
    const auto own = std::ranges::find(source.chains.effects, all.rows.size(), &InvoiceEffect::by);
    if (own == source.chains.effects.end())
        return {};
    std::map<Place, Deducted> deducted;
    const auto add = [&](const std::vector<InvoiceDeduction>& deductions, long long Deducted::*sum) {
        for (const auto& each : deductions)
            deducted[source.chains.chain_of(each.from)].*sum += each.gross;
    };
    // What is entered has to be summed before the credits are paid, what is taken afterwards. The
    // effect found above lies within the source, so the second reading sees what the call in
    // between has changed there.
    add(own->deducts, &Deducted::entered);
    add(own->credits, &Deducted::entered);
    pay_with_credits(source);
    // Without a credit there is no money to give back twice. The empty map then reads as a credit
    // of 0 in deducted_too_often, and given_back_again finds nothing in it.
    if (own->credits.empty()) // down payments alone
        return {};
    add(own->deducts, &Deducted::taken);
    add(own->credits, &Deducted::taken);
    add(own->credits, &Deducted::credit);
    const auto worths = read_invoice_worths(rows, received).invoices;
    for (auto& [chain, each] : deducted) {
        long long open = 0;
        // Starts below zero, so that the credit of this invoice cancels out against the same sum
        // in the credits of the chain. What remains was given back earlier, including payments to
        // the customer, which are negative.
        long long given_back = -each.credit; // before this invoice
        bool has_payment = false;
        for (const auto place : source.chains.members(chain)) {
            open += worths[place].open();
            if (const auto credit = source.credits.find(place); credit != source.credits.end())
                given_back += credit->second;
            if (const auto found = received.find(rows[place].id); found != received.end()) {
                has_payment = true;
                for (const auto& payment : found->second)
                    given_back -= std::min(0LL, payment.cents);
            }
        }
        // Say this invoice credits 100, the chain's credits are 100 and 100 was already paid out.
        // Then -100 + 100 + 100 leaves 100 given back before. If 100 is open now, all of it comes
        // from this invoice, and it counts as open again.
        if (each.credit > 0 && given_back > 0 && open - each.credit <= 1) // nothing was open before
            each.open_again = std::max(0LL, open);
        // Who cancels what was paid may have linked nothing.
        if (!has_payment && std::abs(all.sum_of(chain)) <= 1)
            each.taken = each.entered;
    }
    return deducted;
}

std::string given_back_again(const InvoiceAmongOthers& all)
{
    // The books are read from the database only if there is a deduction to judge.
    const auto deducted = all.own.deducted.empty() ? std::map<Place, Deducted>() : deducted_in_books(all);
    for (const auto& payment : all.own.deducted) {
        const auto place = all.find(all.issued, payment);
        const auto found = place ? deducted.find(all.chains.chain_of(*place)) : deducted.end();
        if (found != deducted.end() && found->second.too_much() > 1)
            return fmt::format(
                "Von {} stehen dem Kunden noch {} zu, abgezogen werden hier aber {}. Was schon überwiesen "
                "oder verrechnet ist, bekäme er doppelt. Ändern lässt sich der Abzug im Dokumenteditor unter "
                "„Abschläge“.",
                all.rows[*place].number,
                money(found->second.entered - found->second.too_much(), all.own.currency),
                money(found->second.entered, all.own.currency));
    }
    return {};
}

// Adds what other invoices deduct of the chain to the own sum. If the chain asks for 1000, another
// invoice deducts 600 and this one 500, the total of 1100 is reported together with the number of
// the other.
std::string deducted_too_often(const InvoiceAmongOthers& all, Place chain, const long long own)
{
    auto cents = own;
    std::vector<std::string> others;
    // Another chain that this invoice deducts is left out of the others: what it has taken off is
    // the concern of deducted_with_its_parts.
    const auto here = all.deducted();
    for (const auto& effect : all.chains.effects) {
        const auto& by = all.rows[effect.by];
        const auto growing = all.chains.chain_of(effect.by); // it contains the earlier ones
        if (!all.still_deducts(effect.by) || all.rows[growing].variant == "DOWN_PAYMENT"
            || here.contains(growing))
            continue;
        long long deducted = 0;
        for (const auto& each : effect.deducts)
            deducted += all.chains.chain_of(each.from) == chain ? each.gross : 0;
        if (deducted > 0)
            others.push_back(fmt::format("{} ({})", by.number, money(deducted, by.currency)));
        cents += deducted;
    }
    const auto& row = all.rows[all.chains.standing(chain)];
    const auto asked = all.sum_of(chain);
    // The own deduction alone can already be over the sum, and then the list of others stays empty
    // and the message names none.
    if (cents <= asked + 1)
        return {};
    // Who has cancelled a down payment has often sent it back, too, and linked no payment.
    if (const bool is_cancelled = asked <= 0 && row.claim > 0;
        !is_cancelled && own <= deducted_in_books(all)[chain].credit + 1)
        return {};
    // A deduction that the books cover with a credit has returned above, unless the chain was
    // cancelled, and is left to given_back_again. Here nothing is asked any more, so any sum is
    // too much.
    if (asked <= 0)
        return fmt::format(
            "Die Rechnung {} ist storniert oder ganz gutgeschrieben, abgezogen werden aber {}.", row.number,
            money(cents, row.currency));
    return others.empty()
        ? fmt::format("Die Rechnung {} lautet über {}, abgezogen werden aber {}.", row.number,
            money(asked, row.currency), money(cents, row.currency))
        : fmt::format("Die Rechnung {} lautet über {} und wird schon abgezogen: {}. Mit dieser Rechnung "
                      "wären es {}.",
            row.number, money(asked, row.currency), join(others, ", "), money(cents, row.currency));
}

// A cumulative down payment contains the earlier ones.
std::string deducted_with_its_parts(
    const InvoiceAmongOthers& all, const std::map<Place, long long>& deducted, Place chain)
{
    // Suppose a chain amounts to 1000 and contains an earlier down payment of 400. Deducting 1000
    // and the 400 beside it gives 1000 + 400 - 1000 = 400 in excess, so only 600 should come off
    // the chain. Whoever deducts 600 and 400 gets no message. Of each part no more counts than is
    // really deducted here.
    long long parts = 0;
    for (const auto& effect : all.chains.effects)
        if (all.chains.chain_of(effect.by) == chain && !all.chains.invoices[effect.by].replaced_by)
            for (const auto& each : effect.deducts)
                if (const auto part = deducted.find(all.chains.chain_of(each.from)); part != deducted.end())
                    parts += std::min(each.gross, part->second);
    const auto asked = all.sum_of(chain);
    const auto excess = deducted.at(chain) + parts - asked;
    const auto& row = all.rows[all.chains.standing(chain)];
    return parts <= 0 || excess <= 1
        ? std::string()
        : fmt::format("Die Rechnung {} über {} enthält schon frühere Abschläge, die hier auch einzeln "
                      "abgezogen werden: Der Kunde würde {} zu wenig bezahlen. Ziehen Sie von ihr bitte nur "
                      "{} ab.",
            row.number, money(asked, row.currency), money(excess, row.currency),
            money(deducted.at(chain) - excess, row.currency));
}

// What came in is less than what is settled, when the customer took the discount that he was offered. Who
// enters a net amount and no rate deducts no more than that.
std::string deducted_too_little(const InvoiceAmongOthers& all, Place chain, long long cents)
{
    const auto& row = all.rows[all.chains.standing(chain)];
    const auto asked = all.asked_by(chain);
    // With 1190 asked for, a net of 1000 and a gross of 1190, this gives 1000. A deduction of 1000
    // is then taken for the net amount.
    const auto without_tax = static_cast<double>(asked) * row.net / row.gross;
    // Without tax, net and gross are the same, and a full deduction would look like a net one.
    // Hence the test for tax.
    const bool is_net = row.tax != 0 && std::abs(without_tax - static_cast<double>(cents)) <= 1;
    return !is_net && !is_discounted(row, asked, cents)
        ? std::string()
        : fmt::format("Von der Rechnung {} werden {} abgezogen, also der Betrag ohne {}: Der Kunde müsste "
                      "den Rest nachzahlen. Soll er das nicht, ziehen Sie bitte {} ab.",
            row.number, money(cents, row.currency), is_net ? "die Steuer" : "das Skonto",
            money(asked, row.currency));
}

// Whoever pays in cash has paid, and seldom enters it.
bool is_paid_in_cash(const InvoiceAmongOthers& all, Place place)
{
    // An invoice that cannot be loaded does not count as paid in cash.
    const auto invoice = all.repository.load_document(DocumentType::INVOICE, all.rows[place].id);
    return invoice && document_payment_means(*invoice) == "10";
}

// It takes off what was asked for, paid or not.
std::string gives_back_unpaid(const InvoiceAmongOthers& all, const std::map<Place, long long>& deducted)
{
    // The amount due is negative when the customer gets money, so the sign is turned. If nothing
    // is given back, open down payments do no harm here.
    const auto given = -settle(all.invoice).amount_due().to_cents();
    if (is_refund(all.own) || given <= 0)
        return {};
    // No more counts as unpaid than this invoice deducts: of 500 open and 300 deducted, 300. A
    // chain that is overpaid counts as 0 and does not make up for another.
    long long unpaid = 0;
    const auto worths = all.worths();
    for (const auto& [chain, cents] : deducted) {
        long long open = 0;
        for (const auto place : all.chains.members(chain))
            if (all.rows[place].status != DocumentStatus::ARCHIVED // as paid
                && !(worths[place].open() > 0 && is_paid_in_cash(all, place)))
                open += worths[place].open();
        unpaid += std::clamp(open, 0LL, cents);
    }
    return unpaid <= 1
        ? std::string()
        : fmt::format(
            "Diese Rechnung gibt dem Kunden {}, aber von den Abschlägen, die sie abzieht, sind noch "
            "{} offen. Hat er die nicht bezahlt, stornieren Sie bitte zuerst so viel von der "
            "Abschlagsrechnung, und ziehen Sie es hier nicht ab.",
            money(given, all.own.currency), money(unpaid, all.own.currency));
}

}

Facts down_payment_facts(const InvoiceAmongOthers& all)
{
    if (all.own.variant == "CANCELLATION_INVOICE" || all.own.variant == "DOWN_PAYMENT")
        return {};
    const auto deducted = all.deducted();
    // The first entry is there even if it is empty, as are those of the checks below. Whether
    // something was found shows only in the texts.
    Facts facts{gives_back_unpaid(all, deducted)};
    for (const auto& [chain, cents] : deducted)
        if (!all.is_corrected(chain)) {
            facts.push_back(deducted_too_often(all, chain, cents));
            facts.push_back(deducted_with_its_parts(all, deducted, chain));
            facts.push_back(deducted_too_little(all, chain, cents));
        }
    // Looks at the same deductions from the side of the books, so it would mostly tell the user
    // about one mistake twice if another check had already spoken.
    if (std::ranges::all_of(facts, &std::string::empty))
        facts.push_back(given_back_again(all));
    return facts;
}

}
