#pragma once

#include "einvoice/model/code_lists.h"
#include "ui/widgets/look/code_list.h"

// What the fields for codes offer, wherever they stand.
namespace orvedo::ui {

CodeList code_list(einvoice::CodeList list);
CodeList country_list();
// Kinds of electronic addresses, and of other numbers that a party is known by; both may be empty.
CodeList address_schemes();
CodeList party_id_schemes();
CodeList payment_means();

}
