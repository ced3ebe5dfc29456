#pragma once

#include <string>

namespace orvedo::ui {

enum class FinanceView { feed, matching, open_items, dunning, incoming };
// What still waits: receipts without a payment, payments without a receipt, candidates for a reminder.
enum class FinanceFilter { all, waiting };
// What the view starts by itself with the document that is named.
enum class FinanceStep { none, match_document, edit_document, assign_vendor };

// A place in the tab "Finanzen". Empty texts ask for nothing.
struct FinanceTarget {
    FinanceView view = FinanceView::feed;
    FinanceFilter filter = FinanceFilter::all;
    FinanceStep step = FinanceStep::none;
    // Only what belongs to this customer or vendor.
    std::string customer_number;
    std::string vendor_number;
    std::string contact_name; // shown beside the number
    // The outgoing invoice to select; the number counts when the id is not found.
    std::string invoice_id;
    std::string invoice_number;
    std::string document_id; // of a received document

    // Otherwise it only says which view to show, and the user finds that as he left it.
    bool names_something() const
    {
        return filter != FinanceFilter::all || !customer_number.empty() || !vendor_number.empty()
            || !contact_name.empty() || !invoice_id.empty() || !invoice_number.empty()
            || !document_id.empty();
    }
};

// What others ask of the tab "Finanzen"; its widget implements it. Push the way back before.
class FinanceAccess {
public:
    static constexpr const char* MISSING = "Finanzen-Tab ist nicht verfügbar.";

    virtual ~FinanceAccess() = default;

    // Shows the tab at that place.
    virtual void open(const FinanceTarget& target) = 0;
};

}
