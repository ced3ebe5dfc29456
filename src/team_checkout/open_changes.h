#pragma once

#include "team_checkout/context.h"

#include <stdexcept>

// What acquiring, syncing, committing and recovering a checkout have in common.
namespace orvedo::team_checkout {

// Why an action ends. The code is for programs, the German text for the user.
class CheckoutError : public std::runtime_error {
public:
    CheckoutError(std::string code, const std::string& text)
        : std::runtime_error(text), code_(std::move(code))
    {
    }
    const std::string& code() const { return code_; }

private:
    std::string code_;
};

// What the user reads of a failure. A full disk is the one that he can mend himself, if he knows which disk.
std::string reason_of(const std::exception& error, const TeamCheckoutContext& context);

// Stays the same for all checkouts of this workstation, and with it the entries of the journal.
std::string checkout_id_of(const TeamCheckoutContext& context);

// Notes that this workstation holds the lock of that record. Throws CheckoutError.
void activate_checkout(const TeamCheckoutContext& context, const Json& lock);

// Enters rows in the journal that nobody has announced there: customers, payments, incoming documents …
// Throws CheckoutError.
void journal_changes(const TeamCheckoutContext& context, const std::vector<RowChange>& changes);

// Compares the working copy with its original, so that no change is missed, and notes the result in journal
// and state. Reads both databases whole. Throws.
DirtyJournalStatus find_open_changes(const TeamCheckoutContext& context);

// Makes the checkout ready to work on, with a fresh copy or with the former one and its open changes. Answers
// what the state knows of the workspace now, with `kept` telling the two apart. Throws.
Json open_workspace(const TeamCheckoutContext& context);
// Throws away the former copy, but for what a commit has left open.
Json take_fresh_copy(const TeamCheckoutContext& context, const LeftOpen& left_open = {});

}
