#include "sales/document/document_list.h"

#include <algorithm>
#include <tuple>

namespace orvedo::sales {

bool is_refund(const ArchiveRow& row)
{
    return row.type_code == "381" || row.variant == "CREDIT_NOTE" || row.variant == "CANCELLATION_INVOICE";
}

void sort_by_last_change(std::vector<ArchiveRow>& rows)
{
    const auto last_change = [](const ArchiveRow& row) {
        return std::tie(row.updated_at, row.created_at, row.date, row.number.empty() ? row.id : row.number);
    };
    std::ranges::stable_sort(
        rows, [&](const ArchiveRow& a, const ArchiveRow& b) { return last_change(a) > last_change(b); });
}

}
