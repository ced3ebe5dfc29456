/*
 * Tells the user what a correction will do to the invoice it names, before it is issued. A
 * correction that changes an invoice is checked for giving the same credit again. One that
 * replaces an invoice is first issued in memory by issue(), and three checks read the chains that
 * result: whether it is a mere difference, whether other corrections are in its way, and whether
 * an archived credit would be counted as unpaid. Nothing is stored, and a check without a finding
 * returns an empty string.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// What an invoice charges for a position, or for all of that name.
double charged(const Json& invoice, const Json& position, bool at_its_price)
{
    // The sum is signed, so lines of one position cancel each other: 2 at 50 and 1 at -50 make 50.
    // Prices are matched without their sign so that the line that takes back meets the one that
    // charged. Without at_its_price, all lines of the name are added, whatever they cost.
    double sum = 0;
    for (const auto& line : list_at(invoice, "lines"))
        if (const auto price = number_at(line, "unit_price"); get(line, "name") == get(position, "name")
            && (!at_its_price || std::abs(price) == std::abs(number_at(position, "unit_price"))))
            sum += price * number_at(line, "quantity");
    return sum;
}

bool takes_back(const Json& correction, const Json& former, bool at_its_price)
{
    // The whole sum of a position has to be below zero. A line that takes back and another that
    // charges as much again are no taking back.
    return std::ranges::any_of(list_at(correction, "lines"), [&](const Json& line) {
        return charged(correction, line, at_its_price) < 0 && charged(former, line, at_its_price) > 0;
    });
}

// In other words, too: "Esstisch Eiche" for "Tisch".
bool is_named(const Json& position, const Json& invoice)
{
    // A word may stand inside a longer one. Short words are passed over, as they would join
    // positions that have nothing in common.
    const auto has_word_of = [](const std::string& text, const std::string& other) {
        constexpr size_t SHORT = 3; // "für", "mit"
        return std::ranges::any_of(split(collapse_blanks(other), " "),
            [&](const auto& word) { return word.size() > SHORT && text.find(word) != std::string::npos; });
    };
    const auto name = fold(text_at(position, "name"));
    return std::ranges::any_of(list_at(invoice, "lines"), [&](const Json& line) {
        const auto other = fold(text_at(line, "name"));
        // Both directions are tried: "tisch" is found in "esstisch eiche", but neither word of the
        // longer name is found in "tisch".
        return name == other || has_word_of(name, other) || has_word_of(other, name);
    });
}

// A complete correction repeats what stays as it was. Who takes back what he doesn't charge in it, or asks
// for little and leaves out positions though none of the others has stayed, has written the difference only.
// So has who charges none of the former positions, in whichever words, and quite another sum.
bool is_difference(const Json& correction, const Json& former)
{
    const auto& lines = list_at(correction, "lines");
    // Stayed means charged in both at the same price. A position with a new price has not stayed,
    // though it isn't missing either.
    const auto has_stayed = [&](const Json& line) {
        return charged(correction, line, true) > 0 && charged(former, line, true) > 0;
    };
    // Asked of the lines of the former invoice: charged there, and at no price in the correction.
    const auto is_missing = [&](const Json& line) {
        return charged(correction, line, false) <= 0 && charged(former, line, false) > 0;
    };
    const auto comes_again
        = [&](const Json& line) { return charged(correction, line, false) > 0 && is_named(line, former); };
    constexpr const char* TOTAL = "amounts.total_gross";
    const auto total = number_at(correction, TOTAL), before = number_at(former, TOTAL);
    // Any of three signs is enough. With 1000 before, a correction of 400 asks for less than half
    // (800 < 1000) and is a difference if no line has stayed and one is missing; 600 isn't (1200).
    // If no former position comes again, a change of more than a quarter is enough: 1300 gives 4 *
    // 300 = 1200 > 1000, while 1200 gives 800 and then needs a position that is taken back.
    return takes_back(correction, former, true)
        || (2 * total < before && std::ranges::none_of(lines, has_stayed)
            && std::ranges::any_of(list_at(former, "lines"), is_missing))
        || (std::ranges::none_of(lines, comes_again)
            && (4 * std::abs(total - before) > before || takes_back(correction, former, false)));
}

// As if it were issued now.
struct Replacement {
    // A copy of the archive rows with the new invoice at the end. The places of the others are
    // therefore the same here as in the archive, and can be used in both.
    std::vector<ArchiveRow> rows;
    InvoiceChains chains;
    Place own;

    const std::vector<Place>& replaces() const
    {
        // The result isn't tested, so the chains must hold an effect caused by own.
        // replacement_facts makes a Replacement only for an invoice whose effect is REPLACES. The
        // reference points into this object and lives no longer than it does.
        return std::ranges::find(chains.effects, own, &InvoiceEffect::by)->replaces;
    }
};

Replacement issue(const InvoiceAmongOthers& all)
{
    // The old size is the place that the row pushed next will get. The chains are read last, once
    // that row is there and final: read earlier, they would not know of its effect.
    Replacement issued{all.rows, {}, all.rows.size()};
    issued.rows.push_back(all.own);
    issued.rows.back().status = DocumentStatus::FINAL;
    issued.chains = read_invoice_chains(issued.rows);
    return issued;
}

// Of two corrections the one that was begun later stands, unless the other one names it.
std::string corrected_since(const InvoiceAmongOthers& all, const Replacement& issued)
{
    const auto& rows = all.rows;
    // If another correction replaces this one as soon as it is issued, nothing else about former
    // corrections matters. The number shown is that of the invoice standing at the end, which may
    // have replaced the replacing one in turn.
    if (const auto replaced_by = issued.chains.invoices[issued.own].replaced_by)
        return fmt::format("Für die Rechnung {0} gilt schon die Korrekturrechnung {1}, die nach dieser hier "
                           "begonnen wurde: Diese hier fordert und ändert nichts. Soll sie gelten, tragen "
                           "Sie im Dokumenteditor unter „Referenzen“ {1} als „Vorl. RE-Nr“ ein.",
            rows[*all.named].number, rows[all.chains.standing(*replaced_by)].number);
    std::vector<std::string> changes;
    // The order counts, because meeting the named invoice drops what was collected before it. If
    // places 0, 1 and 2 are replaced and 1 is named, just 2 is left to be mentioned. The place
    // that chain_of gives for the named invoice is left out too.
    for (const auto place : issued.replaces())
        if (place == *all.named)
            changes.clear(); // who names it knows what came before
        else if (place != all.chains.chain_of(*all.named))
            changes.push_back(rows[place].number);
    return changes.empty()
        ? std::string()
        : fmt::format("Die Rechnung {} ist schon mit {} korrigiert. Diese hier ersetzt alles zusammen: Was "
                      "damit geändert ist, muss auch hier stehen.",
            rows[*all.named].number, join(changes, " und "));
}

std::string replaced_by_difference(const InvoiceAmongOthers& all, const Replacement& issued)
{
    const auto place = all.corrected();
    const auto& row = all.rows[place];
    const auto load = [&](Place invoice) {
        return all.repository.load_document(DocumentType::INVOICE, all.rows[invoice].id);
    };
    // A former invoice that asks for nothing, or is a credit, can't be replaced by mistake for a
    // smaller claim.
    const bool asks_for_money = signed_cents(row, row.gross) > 0;
    // The document is loaded only if the former invoice is really among those replaced. If it
    // can't be loaded, there is no warning.
    const auto former
        = asks_for_money && std::ranges::count(issued.replaces(), place) > 0 ? load(place) : std::nullopt;
    if (!former)
        return {};
    bool is_on_top = is_difference(all.invoice, *former);
    // An invoice over a difference, as advised here, still names the one from which it takes back.
    if (const auto other = all.find(all.issued, row.preceding_number);
        other && row.variant == "STANDARD" && row.gross != all.own.gross)
        if (const auto changed = load(all.chains.standing(all.chains.chain_of(*other))))
            is_on_top = is_on_top || takes_back(all.invoice, *changed, false);
    return !is_on_top
        ? std::string()
        : fmt::format("Diese Korrekturrechnung tritt an die Stelle der Rechnung {0}: Statt {1} fordern Sie "
                      "damit im Ganzen {2}. Soll {0} bestehen bleiben und dies dazukommen, wählen Sie hier "
                      "bitte im Dokumenteditor die Rechnungsvariante „Rechnung“.",
            row.number, money(signed_cents(row, row.gross), row.currency),
            money(signed_cents(all.own, all.own.gross), all.own.currency));
}

// Who has paid out a credit often only archives it, and links no payment.
std::string given_back_twice(const InvoiceAmongOthers& all, const Replacement& issued)
{
    std::vector<std::string> numbers;
    long long given = 0;
    // The sums are in cents, and a credit is negative here. One cent is passed over: -1 isn't
    // counted, -2 is. An open credit of -5000 adds 5000 to what was given.
    const auto worths = all.worths();
    for (const auto place : issued.replaces())
        if (const auto open = worths[place].open();
            open < -1 && all.rows[place].status == DocumentStatus::ARCHIVED) {
            numbers.push_back(all.rows[place].number);
            given -= open;
        }
    // Each credit found adds at least two cents, so zero means that none was found.
    if (given == 0)
        return {};
    const auto& currency = all.own.currency;
    // The amount due still counts the credit as owed to the customer, so adding it shows what
    // remains if he has it already. With 5000 given, 3000 due becomes 8000 that he owes, -5000
    // becomes nothing, and -7000 leaves 2000 for him to get.
    const auto owed = settle(all.invoice).amount_due().to_cents() + given;
    return fmt::format(
        "{0} ist archiviert, obwohl der Erstattung von {1} keine Zahlung zugeordnet ist: Diese "
        "Rechnung rechnet, als hätte der Kunde das Geld nicht bekommen. Hat er es schon, {2}: "
        "Ordnen Sie dann bitte zuerst {0} die Zahlung zu, im Workflow unter „Weitere“ mit „Zu "
        "Finanzen wechseln“. Ist sie dort nicht zu finden, schreiben Sie es bitte dazu.",
        join(numbers, " und "), money(given, currency),
        owed > 0       ? fmt::format("schuldet er {}", money(owed, currency))
            : owed < 0 ? fmt::format("bekommt er nur noch {}", money(owed, currency))
                       : "ist nichts mehr offen");
}

// Only its address was wrong, say.
std::string repeated_difference(const InvoiceAmongOthers& all)
{
    // Warns when the named invoice is itself such a change, has exactly the same gross and still
    // stands. A canceled one gives the customer nothing any more, so a repetition is then right.
    const auto& row = all.rows[*all.named];
    return row.preceding_effect != PrecedingEffect::CHANGES || row.gross != all.own.gross
            || !all.chains.stands(*all.named)
        ? std::string()
        : fmt::format("{0} gibt dem Kunden schon {1}, diese Korrekturrechnung gibt ihm noch einmal so viel. "
                      "Soll sie an die Stelle von {0} treten, stornieren Sie bitte zuerst {0}.",
            row.number, money(signed_cents(row, row.gross), row.currency));
}

}

Facts replacement_facts(const InvoiceAmongOthers& all)
{
    if (!all.named || all.rows[*all.named].currency != all.own.currency)
        return {};
    if (all.own.preceding_effect == PrecedingEffect::CHANGES)
        return {repeated_difference(all)};
    // A restoring invoice has no facts here and leaves before the chains are read anew.
    if (all.own.preceding_effect != PrecedingEffect::REPLACES)
        return {};
    const auto issued = issue(all);
    // All three checks share the one simulated issue, so they judge the same state.
    return {replaced_by_difference(all, issued), corrected_since(all, issued), given_back_twice(all, issued)};
}

}
