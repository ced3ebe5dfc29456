#pragma once

#include "sales/worth/chain_account.h"

namespace orvedo::sales {

// Tells money that a customer had to get from down payments: whoever pays the next invoice with it has got it
// back, and that invoice takes back no revenue for it.
void pay_with_credits(ChainSource& source);

}
