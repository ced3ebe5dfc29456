/*
 * Collects remarks on the payment of an invoice: both accounts are checked in each case, the due
 * date only when nothing_to_pay returns an empty text.
 */
#include "foundation/time.h"
#include "sales/rules/final_check.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"
#include "sales/worth/payment_means.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// A draft that waits for its day keeps the due date that it began with.
std::string fault_of_due_date(const ArchiveRow& own)
{
    if (own.due_date.empty())
        return "Das Datum „Fällig am“ fehlt. Ohne es wird die Rechnung nie überfällig und nicht "
               "angemahnt. Auch eine E-Rechnung braucht dieses Datum oder eine Zahlungsbedingung.";
    const auto due = parse_date(own.due_date);
    const auto issued = parse_date(own.date);
    // Only a due date before the invoice date is reported: for an invoice of 10.03. that is
    // 09.03., but not 10.03. itself. If either date can't be parsed, there is nothing to compare
    // and no remark.
    return due && issued && *due < *issued
        ? fmt::format("Fällig ist die Rechnung am {}, also vor ihrem Datum, dem {}. Sie wäre sofort "
                      "überfällig.",
            to_german(*due), to_german(*issued))
        : std::string();
}

}

Facts term_facts(const InvoiceAmongOthers& all)
{
    Facts facts{fault_of_account(all.invoice), fault_of_customer_account(all.invoice)};
    if (nothing_to_pay(all.invoice).empty())
        facts.push_back(fault_of_due_date(all.own));
    return facts;
}

}
