/*
 * Narrows a list of candidates down to the one customer whom a buyer's data mean, or to nobody.
 * Search holds the remaining candidates in known_, and prefer drops those who don't fit a test
 * unless that would drop everybody, so the order of the tests decides which of them weighs more.
 * The path forks in find: by number, by name with address or reach, or by name alone, each ending
 * with one customer or null.
 */
#include "parties/meant_customer.h"

#include "foundation/text.h"

#include <algorithm>
#include <functional>
#include <span>

namespace orvedo::parties {

namespace {

template <class Fits>
bool has_line(const std::string& lines, Fits fits)
{
    return !lines.empty() && std::ranges::any_of(split(lines, "\n"), fits);
}

// Whether they are one person who stands twice. Father and son may share the house.
bool are_one(std::span<Customer* const> known)
{
    const auto first = key_of(*known.front());
    // A single customer passes, as nobody is left to compare; the list must not be empty. Where
    // reach can't be compared, two are not taken for one.
    return std::ranges::all_of(known.subspan(1), [&](const Customer* each) {
        const auto other = key_of(*each);
        return is_reached_alike(first, other) == true && equals_ignoring_case(first.name, other.name)
            && is_same_address(first, other) && first.department == other.department;
    });
}

// Deleted, and stored anew: since then he may have moved or have another name.
bool was_typed_again(const Customer& customer, std::span<Customer* const> known)
{
    // Here an unknown reach is enough: the deleted one gives way unless e-mail, telephone or VAT
    // id speak against it.
    return customer.is_deleted && std::ranges::any_of(known, [&](const Customer* each) {
        return !each->is_deleted && each->department == customer.department
            && is_reached_alike(key_of(*each), key_of(customer)) != false;
    });
}

// Goes from those who may be meant to the one who is.
class Search {
public:
    Search(std::vector<Customer*> known, const PartyKey& buyer)
        : known_(std::move(known)), buyer_(buyer), number_(trimmed(buyer.number)), name_(trimmed(buyer.name)),
          has_address_(!is_same_address(buyer, {}))
    {
    }

    Customer* find()
    {
        if (!number_.empty() && prefer(&Search::has_had_number))
            return find_numbered();
        if (name_.empty() || !prefer(&Search::was_called))
            return nullptr;
        if (std::ranges::any_of(known_, [&](const Customer* each) { return has_department(*each); }))
            prefer(&Search::is_no_other_office); // the right one may have moved out, and the others not
        std::erase_if(known_, [&](const Customer* each) { return is_other_office(*each); });
        return prefer(&Search::is_found_there) ? find_fitting() : find_by_name();
    }

private:
    using Fits = bool (Search::*)(const Customer&) const;

    // Leaves only those who fit, unless nobody does.
    bool prefer(Fits fits)
    {
        // The answer tells whether somebody fitted; if not, the list is as it was, so prefer never
        // empties it.
        const auto is_fitting = [&](const Customer* each) { return (this->*fits)(*each); };
        const bool any = std::ranges::any_of(known_, is_fitting);
        if (any)
            std::erase_if(known_, std::not_fn(is_fitting));
        return any;
    }
    Customer* only_one() const { return known_.size() == 1 ? known_.front() : nullptr; }

    // The number decides, unless others have had it, too.
    Customer* find_numbered()
    {
        // Among those who have or had the number the name counts before today's bearer, because a
        // number may have passed on to somebody else.
        if (!prefer(&Search::was_called))
            prefer(&Search::has_number);
        for (const auto fits : {&Search::has_department, &Search::has_lived_there, &Search::is_reached})
            prefer(fits);
        // Even a single one left is refused when name, address and reach all speak against him.
        return known_.size() == 1 && !is_somebody_else(*known_.front()) ? known_.front() : nullptr;
    }

    Customer* find_fitting()
    {
        prefer(&Search::has_department);
        const auto all = known_.size();
        // Example: one has lived at the address, another has the telephone, nobody both. The
        // second test then leaves only the latter, the list shrinks from 2 to 1, and nobody is
        // answered.
        if (!prefer(&Search::is_reached_there) && prefer(&Search::is_reached) && known_.size() < all)
            return nullptr; // the address says one, the telephone another
        // The test works on a copy, since erasing changes known_ while it runs. A deleted one goes
        // only if an active one stays, so are_one gets at least one customer.
        std::erase_if(known_, [all = known_](const Customer* each) { return was_typed_again(*each, all); });
        prefer(&Search::has_had_number);
        return are_one(known_) ? known_.front() : nullptr;
    }

    // Of the name alone only those who bear it today are sure.
    Customer* find_by_name()
    {
        const bool is_present = prefer(&Search::has_name);
        if (!number_.empty())
            return nullptr;
        // The address fits nobody here, so he must have moved: he has to bear the name today, have
        // no number either, and not be reached otherwise.
        if (has_address_)
            return is_present && prefer(&Search::may_have_moved) ? only_one() : nullptr;
        // Without an address these only break ties; if two are still left after the last one,
        // nobody is meant.
        prefer(&Search::is_active);
        prefer(&Search::has_number);
        if (known_.size() > 1)
            prefer(&Search::has_city);
        prefer(&Search::has_department);
        return only_one();
    }

    bool is_active(const Customer& each) const { return !each.is_deleted; }
    bool has_number(const Customer& each) const { return trimmed(each.customer_number) == number_; }
    bool has_had_number(const Customer& each) const
    {
        // A buyer without a number also fits who had none at first, which former_values has noted
        // as "-".
        const auto line = text_or(number_, NO_NUMBER);
        return has_number(each)
            || has_line(each.former.numbers, [&](const std::string& number) { return number == line; });
    }
    bool is_name(const std::string& name) const { return equals_ignoring_case(trimmed(name), name_); }
    bool has_name(const Customer& each) const { return is_name(each.name); }
    bool was_called(const Customer& each) const
    {
        return has_name(each)
            || has_line(each.former.names, [&](const std::string& name) { return is_name(name); });
    }
    bool has_city(const Customer& each) const { return each.city == buyer_.city; }
    bool has_lived_there(const Customer& each) const
    {
        const auto is_there
            = [&](const std::string& address) { return is_same_address({.address = address}, buyer_); };
        // Without has_address_ a buyer with no address would match each customer who has none.
        return has_address_ && (is_there(key_of(each).address) || has_line(each.former.addresses, is_there));
    }
    bool has_department(const Customer& each) const
    {
        return buyer_.department.empty() || trimmed(each.department) == buyer_.department;
    }
    bool is_no_other_office(const Customer& each) const
    {
        return has_department(each) || trimmed(each.department).empty();
    }
    // The department alone does not tell: some invoices to a firm name one, others not.
    bool is_other_office(const Customer& each) const
    {
        return !is_no_other_office(each) && is_reached_otherwise(key_of(each), buyer_);
    }
    bool is_reached(const Customer& each) const { return is_reached_alike(key_of(each), buyer_) == true; }
    bool is_found_there(const Customer& each) const { return has_lived_there(each) || is_reached(each); }
    bool is_reached_there(const Customer& each) const { return has_lived_there(each) && is_reached(each); }
    // Who has taken over the number without a trace.
    bool is_somebody_else(const Customer& each) const
    {
        // A reach that can't be compared is not enough to call him somebody else.
        return !was_called(each) && !has_lived_there(each) && is_reached_alike(key_of(each), buyer_) == false;
    }
    bool may_have_moved(const Customer& each) const
    {
        return has_number(each) && is_reached_alike(key_of(each), buyer_) != false;
    }

    std::vector<Customer*> known_;
    const PartyKey& buyer_;
    std::string number_;
    std::string name_;
    bool has_address_;
};

}

// The result is one of the pointers passed in, or null; the customers stay with the caller, who
// has to keep them and the buyer alive.
Customer* find_meant(std::vector<Customer*> known, const PartyKey& buyer)
{
    return Search(std::move(known), buyer).find();
}

}
