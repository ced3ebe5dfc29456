/*
 * Decides what becomes of links between payments and documents during a merge. A link that the
 * finance check refuses stays out, and where both sides hold different sums the team's stays. Both
 * cases add a note for the user and put the link into refused_links, from which audit events are
 * written at the end.
 */
#include "database/audit.h"
#include "finance/bank/payment_link.h"
#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "platform/identity.h"
#include "team_checkout/merge/merge_parts.h"

#include <fmt/format.h>

namespace orvedo::team_checkout {

namespace {

constexpr const char* LINKS = "bank_tx_links";

// As they are called here: there they may not be stored yet, or no longer.
std::string payment_name(const Merge& merge, const Json& link)
{
    constexpr const char* PAYMENTS = "bank_transactions";
    return name_of(PAYMENTS, merge.copy.find(PAYMENTS, {{"id", get(link, "bank_transaction_id")}}));
}

std::string target_name(const Merge& merge, const Json& link)
{
    constexpr const char* RECEIPTS = "incoming_documents";
    const auto id = text_at(link, "target_id");
    const auto receipt = merge.copy.find(RECEIPTS, {{"id", id}});
    // A target that is not among the receipts is called by its bare id.
    return receipt.is_null() ? id : name_of(RECEIPTS, receipt);
}

}

bool may_link(Merge& merge, const RowChange& change, const Json& renamed)
{
    if (change.table != LINKS)
        return true;
    // The check runs against the team database, so it needs the link under the names used there;
    // the note below uses the row as it is called here.
    const finance::PaymentLink link{get(renamed, "bank_transaction_id").get<long long>(),
        text_at(renamed, "target_type"), text_at(renamed, "target_id"), number_at(renamed, "mapped_amount")};
    const auto problem = finance::find_link_problem(merge.team.db(), link);
    if (problem.empty())
        return true;
    merge.result.notes.push_back(fmt::format("{}: Die Zuordnung zu {} ist nicht übernommen. {}",
        payment_name(merge, change.row), target_name(merge, change.row), problem));
    merge.refused_links.push_back(renamed);
    return false;
}

void note_other_sum(Merge& merge, const RowChange& change, const Json& theirs)
{
    const Json& ours = change.after;
    // Sums are compared as the user reads them, so amounts that are written alike count as equal.
    const auto sum = [](const Json& row) { return format_money(number_at(row, "mapped_amount")); };
    if (change.table != LINKS || sum(ours) == sum(theirs))
        return;
    merge.result.notes.push_back(
        fmt::format("{}: Zu {} sind hier {}, in der Firma {} zugeordnet. Es bleibt bei {}.",
            payment_name(merge, ours), target_name(merge, ours), sum(ours), sum(theirs), sum(theirs)));
    // Kept under the team's names, as in may_link, because the audit event is stored there.
    merge.refused_links.push_back(merge.names.applied_to(LINKS, ours));
}

void add_traces_of_refused_links(Merge& merge)
{
    for (const Json& link : merge.refused_links) {
        database::AuditEvent event;
        event.action = "payment_link_removed";
        event.entity = "payment_link";
        event.entity_id = text_at(link, "bank_transaction_id");
        event.os_user = platform::user_name();
        event.details = {{"target_type", get(link, "target_type")}, {"target_id", get(link, "target_id")},
            {"amount", number_at(link, "mapped_amount")}, {"link_id", get(link, "id")}};
        database::append_audit_event(merge.team.db(), event);
    }
}

}
