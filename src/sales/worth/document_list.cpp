/*
 * Puts archive rows in order of their last change, newest first, either the whole list in place or
 * copies of the first few, and tests a row against a filter under two statuses. Both sorts order
 * pointers by the same comparison.
 */
#include "sales/worth/document_list.h"

#include <algorithm>
#include <tuple>

namespace orvedo::sales {

namespace {

bool changed_later(const ArchiveRow& a, const ArchiveRow& b)
{
    // Compared as text from left to right: a row with an empty updated_at comes after all that
    // have one, however new its created_at.
    const auto last_change = [](const ArchiveRow& row) {
        return std::tie(row.updated_at, row.created_at, row.date, row.number);
    };
    return last_change(a) > last_change(b);
}

bool pointee_changed_later(const ArchiveRow* a, const ArchiveRow* b)
{
    return changed_later(*a, *b);
}

auto addresses(auto& rows)
{
    std::vector<decltype(&rows.front())> found;
    found.reserve(rows.size());
    for (auto& row : rows)
        found.push_back(&row);
    return found;
}

}

void sort_by_last_change(std::vector<ArchiveRow>& rows)
{
    if (std::ranges::is_sorted(rows, changed_later))
        return;
    // Rows are large: each is moved once.
    auto order = addresses(rows);
    // Stable, so rows that tie on all four fields keep their order.
    std::ranges::stable_sort(order, pointee_changed_later);
    std::vector<ArchiveRow> sorted;
    sorted.reserve(rows.size());
    for (auto* row : order)
        sorted.push_back(std::move(*row));
    rows = std::move(sorted);
}

std::vector<ArchiveRow> last_changed(std::span<const ArchiveRow> rows, size_t count)
{
    auto order = addresses(rows);
    // Asking for 10 of 3 rows gives 3; without the cap, end would lie beyond the pointers.
    const auto end = order.begin() + static_cast<std::ptrdiff_t>(std::min(count, order.size()));
    // Unlike the stable sort above, this may return ties in any order.
    std::ranges::partial_sort(order, end, pointee_changed_later);
    std::vector<ArchiveRow> found;
    std::transform(order.begin(), end, std::back_inserter(found), [](const auto* row) { return *row; });
    return found;
}

bool is_found(const ArchiveRow& row, const ArchiveFilter& filter, const std::string& shown_status)
{
    if (archive_filter_matches(row, filter))
        return true;
    // The same status would only give the same answer, so the copy is spared.
    if (shown_status == row.status)
        return false;
    auto shown = row;
    shown.status = shown_status;
    return archive_filter_matches(shown, filter);
}

}
