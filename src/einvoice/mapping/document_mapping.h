#pragma once

#include "einvoice/model/einvoice.h"
#include "einvoice/model/finding.h"

#include <filesystem>
#include <functional>

namespace orvedo::einvoice {

// Where the file of an attachment item lies.
using AttachmentFinder = std::function<std::filesystem::path(const Json& item)>;

// A stored document as e-invoice. Its amounts are those of the printed letter. What the document leaves open
// and the business rules can settle is settled: one group of payment details, a reason for each exemption,
// the address of a delivery. Nothing else is invented: what is missing stays empty, and the checks name it.
EInvoice map_document(const Json& snapshot, const AttachmentFinder& find_file = {});

// What is charged becomes what is taken back, and the other way round. The sums stay as they are.
void turn_amounts(EInvoice& invoice);

// An error when the letter asks for another amount, as documents of other programs may: both leave together.
Findings compare_with_letter(const EInvoice& invoice, const Json& snapshot);

}
