#pragma once

#include "einvoice/model/finding.h"

namespace orvedo::einvoice {

// Says in German what a finding of the official rules means, and names the field that it is about. The rule's
// own words stay in `official`. A finding of a rule that has no sentence here keeps its text.
void explain(Finding& finding);

}
