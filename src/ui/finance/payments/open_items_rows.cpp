/*
 * Turns open items into the rows, columns and filter entries of a list, and answers questions
 * about a row afterwards. open_item_rows writes the keys on which everything else here relies: the
 * columns, the sorting, the filter, describe_open_item and may_remind. Amounts are stored twice,
 * as text for display and as a number for sorting. A key renamed in one place has to be renamed in
 * the others.
 */
#include "ui/finance/payments/open_items_rows.h"

#include "foundation/json_access.h"
#include "ui/finance/payments/feed/feed_rows.h"

namespace orvedo::ui {

namespace {

using finance::PaymentStatus;

// Ties a payment status to its text and its colour, so that list, filter and details agree.
struct Status {
    PaymentStatus status;
    const char* text;
    Tone tone;
};
// Each status that a row can carry needs an entry, as find dereferences its result without
// comparing it to the end. The order is also that of the choices in the filter.
constexpr Status STATUSES[] = {
    {PaymentStatus::open, "Offen", Tone::info},
    {PaymentStatus::partial, "Teilbezahlt", Tone::warning},
    {PaymentStatus::overdue, "Überfällig", Tone::danger},
    {PaymentStatus::paid, "Bezahlt", Tone::success},
};

// These two are not payment statuses and take the place of the status text. Only DRAFT is also a
// choice in the filter; a cancelled item is filtered by its payment status.
constexpr const char* DRAFT = "Entwurf";
constexpr const char* CANCELLED = "Storniert";

// Nobody owes it yet.
bool is_draft(const Json& row)
{
    return flag_at(row, "is_draft");
}

const Status& find(PaymentStatus status)
{
    return *std::ranges::find(STATUSES, status, &Status::status);
}

// Settled, though nobody has paid.
bool is_cancelled(const finance::OpenItem& item)
{
    // Both are required: a cancelled item whose status is something other than paid keeps the text
    // of that status.
    return item.payment.is_cancelled && item.payment.status == PaymentStatus::paid;
}

// The entries of the filter that find it: what is overdue is also open, or paid in part.
Json filters_of(const finance::OpenItem& item)
{
    // Comes first, so a draft is found only under its own entry, whatever its payment status says.
    if (item.is_draft)
        return DRAFT;
    if (!item.is_overdue())
        return payment_status_text(item.payment.status);
    // An overdue item with a part paid gives Überfällig and Teilbezahlt, one with nothing paid
    // gives Überfällig and Offen. The field therefore holds either one text or an array of two.
    const auto besides = item.payment.is_partly_paid() ? PaymentStatus::partial : PaymentStatus::open;
    return Json::array({payment_status_text(item.payment.status), payment_status_text(besides)});
}

// Sorts by the number under the key raw, since as text 1000 would come before 200. Only the
// pointer is captured, so raw has to be a literal or live as long as the column.
ColumnDef money_column(const char* id, const char* label, const char* raw)
{
    ColumnDef column{.id = id, .label = label, .anchor = Anchor::right};
    column.sort_accessor = [raw](const Json& row) { return get(row, raw); };
    return column;
}

}

const char* payment_status_text(PaymentStatus status)
{
    return find(status).text;
}

std::vector<ColumnDef> open_item_columns()
{
    ColumnDef status{.id = "status_display", .label = "Status", .anchor = Anchor::center, .is_main = true};
    // Drafts and cancelled items are tested first. A cancelled one carries the status paid and
    // would otherwise get the colour of a success.
    status.chip = [](const Json& row) {
        return is_draft(row) || flag_at(row, "is_cancelled")
            ? Tone::quiet
            : find(PaymentStatus(as_int(get(row, "status")))).tone;
    };
    auto allocated = money_column("allocated", "Bezahlt", "allocated_raw");
    // Amounts paid of zero or less stay quiet, so that real payments stand out.
    allocated.mark
        = [](const Json& row) { return number_at(row, "allocated_raw") > 0 ? Tone::normal : Tone::quiet; };
    auto amount = money_column("amount", "Betrag", "amount_raw");
    amount.is_main = true;
    return {{.id = "number", .label = "Nummer", .is_main = true},
        {.id = "customer", .label = "Kunde", .stretch = true, .is_main = true}, std::move(amount),
        {.id = "due_date", .label = "Fällig", .is_second = true}, std::move(status), std::move(allocated)};
}

std::vector<FilterDef> open_item_filters()
{
    FilterDef status{.id = "filter_status", .label = "Status:", .values = {{"", "Alle"}}};
    // The text is both value and label. It has to equal what filters_of writes into the rows,
    // which is why both take it from STATUSES.
    for (const auto& entry : STATUSES)
        status.values.push_back({entry.text, entry.text});
    status.values.push_back({DRAFT, DRAFT});
    return {std::move(status)};
}

std::vector<Json> open_item_rows(
    std::span<const finance::OpenItem> items, const parties::CustomerLabels& customers)
{
    std::vector<Json> rows;
    rows.reserve(items.size());
    for (const auto& item : items) {
        // payment.due is the sum owed; the date is in due_date.
        const auto due = item.payment.due.to_double();
        const auto paid = item.payment.paid.to_double();
        // The status is stored as an int and cast back to PaymentStatus by the chip and by
        // may_remind. For the displayed text, draft goes before cancelled, and cancelled before
        // the payment status.
        rows.push_back({{"id", item.id}, {"number", item.number},
            {"customer", customers.label(item.customer_number, item.customer)},
            {"amount", money_text(due, item.currency)}, {"amount_raw", due}, {"due_date", item.due_date},
            {"is_draft", item.is_draft}, {"status", static_cast<int>(item.payment.status)},
            {"is_cancelled", is_cancelled(item)},
            {"status_display",
                item.is_draft            ? DRAFT
                    : is_cancelled(item) ? CANCELLED
                                         : payment_status_text(item.payment.status)},
            {"filter_status", filters_of(item)}, {"allocated", money_text(paid, item.currency)},
            {"allocated_raw", paid}});
    }
    return rows;
}

std::vector<InfoLine> describe_open_item(const Json& row)
{
    // Uses the finished texts of the row, so the details read just like the list.
    return {{"Rechnung:", text_at(row, "number")}, {"Kunde:", text_at(row, "customer")},
        {"Betrag:", text_at(row, "amount")}, {"Bezahlt:", text_at(row, "allocated")},
        {"Fällig am:", text_at(row, "due_date")}, {"Status:", text_at(row, "status_display")}};
}

bool may_remind(const Json& row)
{
    // What is shown as cancelled has the status paid and is excluded along with it. Open, partly
    // paid and overdue items all pass.
    return !is_draft(row) && PaymentStatus(as_int(get(row, "status"))) != PaymentStatus::paid;
}

}
