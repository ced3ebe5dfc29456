#pragma once

#include "finance/incoming/receipts.h"
#include "ui/widgets/lists/list_columns.h"
#include "ui/widgets/look/info_line.h"

// What the lists of received documents show.
namespace orvedo::ui {

// One view, two places: all receipts of the books in "Finanzen", and in "E-Rechnung" the e-invoices on which
// the user has still to decide.
enum class ReceiptsMode { books, inbox };

bool belongs_to(ReceiptsMode mode, const finance::Receipt& receipt);

std::vector<ColumnDef> receipt_columns(ReceiptsMode mode);
std::vector<FilterDef> receipt_filters(ReceiptsMode mode);
// Named after the columns; `index` is the receipt's place.
Json receipt_row(const finance::Receipt& receipt, size_t index, ReceiptsMode mode);

std::vector<InfoLine> describe_receipt(const finance::Receipt& receipt, ReceiptsMode mode);

// "Rechnung_2…_Mai.pdf": both ends of a long name tell more than its beginning.
std::string shorten_middle(const std::string& text, size_t most);

}
