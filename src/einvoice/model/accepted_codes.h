#pragma once

#include <string_view>

// What the official rules accept. The lists of codes that are offered hold only the usual ones.
namespace orvedo::einvoice {

bool is_accepted_unit(std::string_view code);
bool is_accepted_payment_means(std::string_view code);

}
