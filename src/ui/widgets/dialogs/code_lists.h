#pragma once

#include "einvoice/model/code_lists.h"
#include "ui/widgets/look/code_list.h"

class QWidget;

// What the fields for codes offer, wherever they stand.
namespace orvedo::ui {

CodeList code_list(einvoice::CodeList list);
CodeList country_list();
// Kinds of electronic addresses, and of other numbers that a party is known by; both may be empty.
CodeList address_schemes();
CodeList party_id_schemes();
CodeList payment_means();

// Tells the user once what the fields of a form have refused, before anything is made of it. True when there
// was something: he looks at it first.
bool tell_refusals(QWidget& form);
// The same before a dialog closes. False: it stays.
bool confirm_codes(QWidget& dialog);

}
