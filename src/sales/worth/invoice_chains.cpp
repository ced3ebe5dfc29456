/*
 * Links stored invoices into chains and works out which of them still stand. `read` sorts the rows
 * that act on others by age and hands each to `play`, which first plays the invoice it names, so
 * the named one's chain, original and sign are known when `join` builds on them. Cancellations are
 * counted along links, corrections collect in a list of versions per original, and deductions
 * become signed cents. Only after the last row has been played does `keep_cancelled` settle
 * conflicts between corrections and cancellations. Places are indexes into the given rows, shared
 * by `chains_`, `links_` and `versions_`.
 */
#include "sales/worth/invoice_chains.h"

#include "sales/document/lifecycle.h"
#include "sales/worth/invoice_finder.h"
#include "sales/worth/preceding.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

namespace orvedo::sales {

namespace {

using Place = size_t;

// An invoice made from an order confirmation carries that one's number: it does nothing to it.
bool names_another(const ArchiveRow& row)
{
    // A refund does something to the named invoice by its very kind, noted effect or not. Other
    // kinds need the note.
    return !row.preceding_number.empty() && (is_refund(row) || !row.preceding_effect.empty());
}

// As a final invoice does that is below its down payments.
bool gives_back(const ArchiveRow& row)
{
    return is_refund(row) || row.claim < 0;
}

bool acts(const ArchiveRow& row)
{
    return is_issued(row.status) && (!row.deducted.empty() || names_another(row));
}

class ChainReader {
public:
    explicit ChainReader(std::span<const ArchiveRow> rows) : rows_(rows) { }

    // Can be called once per reader, since the result is moved out of the member. The days in it
    // are views into the rows, which must therefore outlive it.
    InvoiceChains read()
    {
        std::vector<Place> acting;
        chains_.invoices.resize(rows_.size());
        for (Place place = 0; place < rows_.size(); ++place) {
            chains_.invoices[place]
                = {.chain = place, .day = std::string_view(rows_[place].date).substr(0, 10)};
            if (acts(rows_[place]))
                acting.push_back(place);
        }
        if (acting.empty())
            return std::move(chains_);
        // The age decides who corrects or cancels first. Being stable, the sort leaves rows that
        // agree in all three in their given order.
        std::ranges::stable_sort(acting, {}, [&](Place place) {
            const auto& row = rows_[place];
            return std::tie(row.created_at, row.date, row.number);
        });
        // Both must come before the first `play`: it looks up numbers and relies on each link
        // naming its own place as original.
        links_.resize(rows_.size());
        know_numbers();
        for (const auto place : acting)
            play(place);
        for (auto& effect : chains_.effects)
            keep_cancelled(effect);
        return std::move(chains_);
    }

private:
    struct Link {
        bool is_played = false;
        std::vector<Place> cancels = {};
        int cancellations = 0; // of it, that stand
        Place original = 0; // in whose place it stands
        int deducts = 1; // -1 when its rows give back
    };

    void know_numbers()
    {
        for (Place place = 0; place < rows_.size(); ++place) {
            links_[place].original = place;
            if (is_issued(rows_[place].status))
                numbers_.add(rows_[place].number, place);
        }
    }

    // None for an empty or unknown number, for the invoice itself and for one in another currency.
    std::optional<Place> find(const std::string& number, Place by) const
    {
        const auto found = number.empty() ? std::nullopt : numbers_.find(number);
        return found && *found != by && rows_[*found].currency == rows_[by].currency ? found : std::nullopt;
    }

    void play(Place place)
    {
        const auto& row = rows_[place];
        // Marked before the recursion below, so that two invoices naming each other come to an
        // end: A plays B, B finds A already marked and joins it, and A then sees itself as the
        // head of B's chain and does not join.
        if (!acts(row) || std::exchange(links_[place].is_played, true))
            return;
        InvoiceEffect effect{.by = place};
        links_[place].deducts = is_refund(row) ? -1 : 1;
        if (const auto named = names_another(row) ? find(row.preceding_number, place) : std::nullopt) {
            play(*named);
            if (chains_.chain_of(*named) != place) // they may name each other
                join(effect, *named);
        }
        for (const auto& payment : row.deducted)
            deduct(effect, payment);
        chains_.effects.push_back(std::move(effect));
    }

    void join(InvoiceEffect& effect, Place named)
    {
        const auto& row = rows_[effect.by];
        auto& link = links_[effect.by];
        auto& invoice = chains_.invoices[effect.by];
        // The named one already knows its first invoice, so chains stay flat: a follower of a
        // follower gets the same head.
        invoice.chain = chains_.chain_of(named);
        invoice.day = std::max(invoice.day, chains_.invoices[named].day);
        // Must precede `cancelled_by`, whose sum over the members has to contain this cancellation
        // itself.
        chains_.followers[invoice.chain].push_back(effect.by);
        if (row.variant == "CANCELLATION_INVOICE") {
            // The opposite of what it cancels: cancelling an invoice gives its deductions back,
            // cancelling that cancellation takes them off again.
            link.deducts = -links_[named].deducts;
            link.cancels = cancelled_by(effect.by, named);
            for (const auto place : link.cancels)
                count_cancellations(place, 1);
            // A part taken back counts as a difference, so a complete correction issued later
            // replaces it along with the rest.
            if (link.cancels.empty())
                versions_of(named).push_back(effect.by);
        } else if (row.preceding_effect == PrecedingEffect::REPLACES
            || (row.preceding_effect == PrecedingEffect::CHANGES && !is_refund(rows_[named]))) {
            link.original = links_[named].original;
            correct(effect, row.preceding_effect == PrecedingEffect::REPLACES);
        }
    }

    long long cents(Place place) const { return signed_cents(rows_[place], rows_[place].gross); }

    // None by the cancellation of a part, which is but a difference. The one that takes back all that is left
    // cancels the former differences, too.
    std::vector<Place> cancelled_by(Place cancellation, Place named)
    {
        // An invoice of 100.00 with a difference of -20.00 is cancelled by 80.00: part 8000 is not
        // whole 10000, but 10000 - 2000 - 8000 leaves 0, so the invoice and its difference are
        // both cancelled. With 30.00 instead, 5000 is left and nothing is.
        const auto part = std::abs(cents(cancellation)), whole = std::abs(cents(named));
        if (part == whole)
            return {named};
        long long left = 0;
        for (const auto place : chains_.members(chains_.chain_of(named)))
            left += is_replaced(place) ? 0 : cents(place);
        if (left != 0 || is_refund(rows_[named]))
            return part < whole ? std::vector<Place>() : std::vector{named};
        // A copy, so that erasing the replaced ones leaves the shared list as it is.
        auto standing = versions_of(named);
        std::erase_if(standing, [&](Place version) { return is_replaced(version); });
        return standing;
    }

    bool is_replaced(Place place) const { return chains_.invoices[place].replaced_by.has_value(); }

    // What a cancelled cancellation had cancelled stands again, unless it was cancelled twice.
    void count_cancellations(Place place, int more)
    {
        auto& link = links_[place];
        link.cancellations += more;
        const bool is_cancelled = link.cancellations > 0;
        // Passed on only when the state flips. If S cancels R and T cancels S, S turns cancelled
        // and R's count falls from 1 to 0, so R stands again. Had R been cancelled twice, it would
        // fall from 2 to 1 and stay cancelled.
        if (std::exchange(chains_.invoices[place].is_cancelled, is_cancelled) != is_cancelled)
            for (const auto cancelled : link.cancels)
                count_cancellations(cancelled, is_cancelled ? -1 : 1);
    }

    // Of the original, in whose place the named one stands.
    std::vector<Place>& versions_of(Place named)
    {
        const auto original = links_[named].original;
        // Starts with the original alone. The reference survives later insertions, as those into
        // an unordered map do not move its elements.
        return versions_.try_emplace(original, std::vector{original}).first->second;
    }

    // A complete correction replaces all that stands for the original: itself or the correction before, and
    // the differences since.
    void correct(InvoiceEffect& effect, bool is_complete)
    {
        // `join` has set the original before, so a correction of a correction finds the same list.
        // With original 0, difference 1 and complete correction 2, both 0 and 1 are replaced by 2;
        // a further complete one replaces just 2.
        auto& versions = versions_of(effect.by);
        if (is_complete)
            for (const auto version : versions)
                if (chains_.stands(version)) {
                    chains_.invoices[version].replaced_by = effect.by;
                    effect.replaces.push_back(version);
                }
        versions.push_back(effect.by);
    }

    // Whether it is corrected first and then cancelled or the other way round: only one of them takes it
    // back.
    void keep_cancelled(InvoiceEffect& effect)
    {
        // Cancelled wins: the version leaves the list of the correction, too, so that both sides
        // agree.
        std::erase_if(effect.replaces, [&](Place version) {
            auto& invoice = chains_.invoices[version];
            if (invoice.is_cancelled)
                invoice.replaced_by.reset();
            return invoice.is_cancelled;
        });
    }

    void deduct(InvoiceEffect& effect, const DeductedPayment& payment)
    {
        auto named = find(payment.invoice, effect.by);
        if (!named)
            named = find(payment.reference, effect.by);
        // The sign comes from `join`: 119.00 is 11900 on an invoice and -11900 on its
        // cancellation. Rounding is needed because 0.29 * 100 falls just short of 29 in a double.
        if (named)
            (gives_back(rows_[*named]) ? effect.credits : effect.deducts)
                .push_back({*named, links_[effect.by].deducts * std::llround(payment.gross * 100),
                    payment.tax_rate});
        else
            effect.deducts_other_money = true;
    }

    std::span<const ArchiveRow> rows_;
    InvoiceChains chains_;
    InvoiceFinder numbers_;
    std::vector<Link> links_; // of each invoice
    std::unordered_map<Place, std::vector<Place>> versions_; // by original
};

}

bool InvoiceChains::stands(size_t place) const
{
    return !invoices[place].is_cancelled && !invoices[place].replaced_by;
}

size_t InvoiceChains::standing(size_t place) const
{
    // Follows one correction to the next. The last one may itself be cancelled, which `stands`
    // tells.
    while (const auto next = invoices[place].replaced_by)
        place = *next;
    return place;
}

std::vector<size_t> InvoiceChains::members(size_t chain) const
{
    // A list holding this one place, not one of that length.
    std::vector members{chain};
    if (const auto found = followers.find(chain); found != followers.end())
        members.insert(members.end(), found->second.begin(), found->second.end());
    return members;
}

InvoiceChains read_invoice_chains(std::span<const ArchiveRow> invoices)
{
    return ChainReader(invoices).read();
}

}
