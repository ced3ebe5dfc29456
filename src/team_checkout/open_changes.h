#pragma once

#include "team_checkout/context.h"
#include "team_checkout/outcome.h"

// What acquiring, syncing, committing and recovering a checkout have in common.
namespace orvedo::team_checkout {

// What the user reads of a failure. A full disk is the one that he can mend himself, if he knows which disk.
std::string reason_of(const std::exception& error, const TeamCheckoutContext& context);

// Stays the same for all checkouts of this workstation, and with it the entries of the journal.
std::string checkout_id_of(const TeamCheckoutContext& context);

// Notes that this workstation holds the lock of that record. Throws CheckoutError.
void activate_checkout(const TeamCheckoutContext& context, const Json& lock);

// Enters rows in the journal that nobody has announced there: customers, payments, incoming documents …
// Throws CheckoutError.
void journal_changes(const TeamCheckoutContext& context, const std::vector<RowChange>& changes);

// Their files alone. Throws CheckoutError.
void journal_files(const TeamCheckoutContext& context, const std::vector<RowChange>& changes);

// Compares the working copy with its original, so that no change is missed, and notes the result in journal
// and state. Reads both databases whole. Throws.
DirtyJournalStatus find_open_changes(const TeamCheckoutContext& context);

// What earlier commits had to say and the user has not read yet; nothing when it cannot be read now.
std::vector<std::string> unread_notes(const TeamCheckoutContext& context);

struct WorkingCopy {
    std::filesystem::path path;
    int missing_files = 0; // that documents need and that did not come along
};
// Makes the checkout ready to work on, with a fresh copy or with the former one and its open changes. Throws.
WorkingCopy open_workspace(const TeamCheckoutContext& context);
// Throws away the former copy, but for what a commit has left open.
WorkingCopy take_fresh_copy(const TeamCheckoutContext& context, const LeftOpen& left_open = {});

}
