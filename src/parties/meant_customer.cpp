#include "parties/meant_customer.h"

#include "foundation/text.h"

#include <algorithm>
#include <span>

namespace orvedo::parties {

namespace {

template <class Fits>
bool has_line(const std::string& lines, Fits fits)
{
    return !lines.empty() && std::ranges::any_of(split(lines, "\n"), fits);
}

// Whether they are one person who stands twice. Nothing where father and son may share the house.
std::optional<bool> are_one(std::span<Customer* const> known)
{
    std::optional<bool> are_one = true;
    const auto first = key_of(*known.front());
    for (const auto* each : known.subspan(1)) {
        const auto other = key_of(*each);
        const auto is_alike = is_reached_alike(first, other);
        if (is_alike == false || !equals_ignoring_case(first.name, other.name)
            || !is_same_address(first, other) || first.department != other.department)
            return false;
        if (!is_alike)
            are_one.reset();
    }
    return are_one;
}

class Search {
public:
    Search(std::vector<Customer*> known, const PartyKey& buyer)
        : known_(std::move(known)), buyer_(buyer), number_(trimmed(buyer.number)), name_(trimmed(buyer.name)),
          has_address_(!is_same_address(buyer, {}))
    {
    }

    Customer* find()
    {
        if (!number_.empty() && prefer([&](const Customer& each) { return has_had_number(each, number_); }))
            return find_numbered();
        if (name_.empty() || !prefer([&](const Customer& each) { return was_called(each, name_); }))
            return nullptr;
        leave_out_other_offices();
        const auto fits = [&](const Customer& each) { return has_lived_there(each) || is_reached(each); };
        return prefer(fits) ? find_fitting() : find_by_name();
    }

private:
    // Leaves only those who fit, unless nobody does.
    template <class Fits>
    bool prefer(Fits fits)
    {
        const bool any = std::ranges::any_of(known_, [&](const Customer* each) { return fits(*each); });
        if (any)
            std::erase_if(known_, [&](const Customer* each) { return !fits(*each); });
        return any;
    }
    Customer* only_one() const { return known_.size() == 1 ? known_.front() : nullptr; }

    static bool is_active(const Customer& each) { return !each.is_deleted; }
    static bool has_no_number(const Customer& each) { return trimmed(each.customer_number).empty(); }
    bool has_name(const Customer& each) const { return equals_ignoring_case(trimmed(each.name), name_); }
    bool is_reached(const Customer& each) const { return is_reached_alike(key_of(each), buyer_) == true; }
    bool has_department(const Customer& each) const
    {
        return buyer_.department.empty() || trimmed(each.department) == buyer_.department;
    }
    bool has_lived_there(const Customer& each) const
    {
        const auto is_there
            = [&](const std::string& address) { return is_same_address({.address = address}, buyer_); };
        return has_address_ && (is_there(key_of(each).address) || has_line(each.former.addresses, is_there));
    }

    // The number decides, unless others have had it, too.
    Customer* find_numbered()
    {
        if (!prefer([&](const Customer& each) { return was_called(each, name_); }))
            prefer([&](const Customer& each) { return trimmed(each.customer_number) == number_; });
        prefer([&](const Customer& each) { return has_department(each); });
        prefer([&](const Customer& each) { return has_lived_there(each); });
        prefer([&](const Customer& each) { return is_reached(each); });
        return only_one();
    }

    // The right one may have moved out, and the others not.
    void leave_out_other_offices()
    {
        if (std::ranges::any_of(known_, [&](const Customer* each) { return has_department(*each); }))
            std::erase_if(known_, [&](const Customer* each) {
                return !has_department(*each) && !trimmed(each->department).empty();
            });
    }

    // Father and son may share name and house.
    Customer* find_fitting()
    {
        prefer([&](const Customer& each) { return has_department(each); });
        prefer([&](const Customer& each) { return has_lived_there(each) && is_reached(each); });
        if (are_one(known_) != false)
            prefer(is_active);
        prefer([&](const Customer& each) { return has_had_number(each, number_); });
        return are_one(known_) == true ? known_.front() : nullptr;
    }

    // Somebody else's name today says nothing of who was called so once.
    Customer* find_by_name()
    {
        const bool is_present = prefer([&](const Customer& each) { return has_name(each); });
        if (!number_.empty())
            return nullptr;
        if (has_address_) {
            const auto may_have_moved = [&](const Customer& each) {
                return has_no_number(each) && is_reached_alike(key_of(each), buyer_) != false;
            };
            return is_present && prefer(may_have_moved) ? only_one() : nullptr;
        }
        prefer(is_active);
        prefer(has_no_number);
        if (known_.size() > 1)
            prefer([&](const Customer& each) { return each.city == buyer_.city; });
        prefer([&](const Customer& each) { return has_department(each); });
        return only_one();
    }

    std::vector<Customer*> known_;
    const PartyKey& buyer_;
    std::string number_;
    std::string name_;
    bool has_address_;
};

}

bool has_had_number(const Customer& customer, const std::string& number)
{
    const auto line = text_or(number, NO_NUMBER);
    return trimmed(customer.customer_number) == number
        || has_line(customer.former.numbers, [&](const std::string& former) { return former == line; });
}

bool was_called(const Customer& customer, const std::string& name)
{
    const auto is_name = [&](const std::string& own) { return equals_ignoring_case(trimmed(own), name); };
    return is_name(customer.name) || has_line(customer.former.names, is_name);
}

Customer* find_meant(std::vector<Customer*> known, const PartyKey& buyer)
{
    return Search(std::move(known), buyer).find();
}

}
