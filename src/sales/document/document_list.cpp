/*
 * Orders archive rows by their last change, newest first, and tells which of them give money back.
 * Both ways of sorting share one comparison, so a short list begins like the full one, except
 * among rows that compare equal.
 */
#include "sales/document/document_list.h"

#include <algorithm>
#include <tuple>

namespace orvedo::sales {

namespace {

bool changed_later(const ArchiveRow& a, const ArchiveRow& b)
{
    const auto last_change = [](const ArchiveRow& row) {
        return std::tie(row.updated_at, row.created_at, row.date, row.number.empty() ? row.id : row.number);
    };
    return last_change(a) > last_change(b);
}

}

// A cancellation counts whatever its type code is, even one written as a correction.
bool is_refund(const ArchiveRow& row)
{
    return row.type_code == "381" || row.variant == "CREDIT_NOTE" || row.variant == "CANCELLATION_INVOICE";
}

void sort_by_last_change(std::vector<ArchiveRow>& rows)
{
    std::ranges::stable_sort(rows, changed_later);
}

std::vector<ArchiveRow> last_changed(std::span<const ArchiveRow> rows, size_t count)
{
    // Pointers are sorted, so that just the rows handed out are copied.
    std::vector<const ArchiveRow*> order;
    order.reserve(rows.size());
    for (const auto& row : rows)
        order.push_back(&row);
    // A count beyond the number of rows means all of them.
    const auto end = order.begin() + static_cast<std::ptrdiff_t>(std::min(count, order.size()));
    std::ranges::partial_sort(order, end, [](const auto* a, const auto* b) { return changed_later(*a, *b); });
    std::vector<ArchiveRow> found;
    std::transform(order.begin(), end, std::back_inserter(found), [](const auto* row) { return *row; });
    return found;
}

}
