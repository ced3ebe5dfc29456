#pragma once

namespace orvedo::ui {

class ShownDocument;

// A cancellation or correction has the same down payments as the invoice that it names. Fills an empty list;
// what was entered stays.
void take_over_down_payments(ShownDocument& shown);

}
