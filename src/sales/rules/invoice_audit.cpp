/*
 * Compares two snapshots of an invoice and turns the differences into one action name and a
 * details object. classify_invoice_event collects status, changed sections and attachment counts
 * in a Change, and action_for then picks the action by precedence. Nothing is stored here: the
 * result depends on the two snapshots alone.
 */
#include "sales/rules/invoice_audit.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/same_contents.h"

#include <algorithm>
#include <set>

namespace orvedo::sales {

namespace {

// "meta" changes with every save and says nothing about the invoice.
constexpr const char* INVOICE_COMPARE_KEYS[] = {"doc", "invoice", "buyer", "seller", "amounts", "totals",
    "payment", "delivery", "reference", "lines", "texts", "prepayments", "allowances", "charges",
    "attachments", "attachments_list", "attachment_refs"};

bool is_attachment_section(std::string_view section)
{
    return section.starts_with("attachment");
}

// Null, any other non-object and an empty object all count as no version at all.
bool is_absent(const Json& snapshot)
{
    return !snapshot.is_object() || snapshot.empty();
}

std::string status_of(const Json& snapshot)
{
    // The empty text sets a version that does not exist apart from one that merely lacks a status,
    // which counts as DRAFT.
    if (is_absent(snapshot))
        return {};
    return text_or(to_upper(trimmed(document_status(snapshot))), "DRAFT");
}

std::string attachment_identity(const Json& item)
{
    return trimmed(item.is_object()
            ? first_text(item, {"attachment_id", "id", "path", "file_path", "name", "filename"})
            : as_text(item));
}

// The lists repeat the same files under other names: the first that has any counts.
std::set<std::string> attachments_of(const Json& snapshot)
{
    std::set<std::string> identities;
    for (const char* list : {"attachments.items", "attachments_list", "attachment_refs"}) {
        for (const Json& item : list_at(snapshot, list))
            identities.insert(attachment_identity(item));
        // Items without any usable name give an empty identity. Left in, it would count as a file
        // and end the search before the next list is tried.
        identities.erase("");
        if (!identities.empty())
            break;
    }
    return identities;
}

// Called in both directions: after against before gives the added files, before against after the
// removed ones.
size_t count_missing(const std::set<std::string>& from, const std::set<std::string>& in)
{
    return static_cast<size_t>(std::count_if(
        from.begin(), from.end(), [&](const auto& identity) { return !in.contains(identity); }));
}

struct Change {
    bool is_new = false;
    std::string old_status;
    std::string new_status;
    std::vector<std::string> sections;
    size_t added = 0;
    size_t removed = 0;

    bool only_attachments() const
    {
        // all_of is true for an empty list, so an unchanged invoice passes here, too. action_for
        // therefore also looks at the counts.
        return old_status == new_status && std::ranges::all_of(sections, is_attachment_section);
    }
};

std::string action_for(const Change& change)
{
    // The order of the tests decides: an invoice that is stored as FINAL at once is
    // "invoice_created", and a cancellation that also brings a new file is "invoice_cancelled".
    const auto turned
        = [&](const char* status) { return change.new_status == status && change.old_status != status; };
    if (change.is_new)
        return "invoice_created";
    if (turned("CANCELED"))
        return "invoice_cancelled";
    if (turned("FINAL"))
        return "invoice_finalized";
    // One file added and another removed in the same save fits neither attachment action and ends
    // as "invoice_updated".
    if (change.only_attachments() && change.added > 0 && change.removed == 0)
        return "attachment_added";
    if (change.only_attachments() && change.removed > 0 && change.added == 0)
        return "attachment_removed";
    return "invoice_updated";
}

}

InvoiceEvent classify_invoice_event(const Json& previous_snapshot, const Json& current_snapshot)
{
    Change change;
    change.is_new = is_absent(previous_snapshot);
    change.old_status = status_of(previous_snapshot);
    change.new_status = status_of(current_snapshot);
    // For a new invoice every filled section would differ, so the comparison is left out and the
    // details carry no "changed_sections".
    if (!change.is_new)
        for (const char* section : INVOICE_COMPARE_KEYS)
            if (!same_contents(get(previous_snapshot, section), get(current_snapshot, section)))
                change.sections.emplace_back(section);
    const auto before = attachments_of(previous_snapshot);
    const auto after = attachments_of(current_snapshot);
    change.added = count_missing(after, before);
    change.removed = count_missing(before, after);

    Json details
        = {{"entity", "invoice"}, {"status", change.new_status.empty() ? "DRAFT" : change.new_status},
            {"attachment_count", after.size()}};
    // A new invoice has an empty old status and so gets no "status_from".
    if (!change.old_status.empty() && change.old_status != change.new_status) {
        details["status_from"] = change.old_status;
        details["status_to"] = change.new_status;
    }
    if (!change.sections.empty())
        details["changed_sections"] = change.sections;
    if (change.added > 0)
        details["attachments_added"] = change.added;
    if (change.removed > 0)
        details["attachments_removed"] = change.removed;
    return {action_for(change), std::move(details)};
}

}
