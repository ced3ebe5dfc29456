/*
 * Puts the invoice number into a German warning about crediting the customer twice.
 */
#include "sales/document/cancelled_twice.h"

namespace orvedo::sales {

std::string cancelled_twice_text(const std::string& invoice_number)
{
    return "Die Rechnung " + invoice_number
        + " ist schon storniert. Der Kunde bekäme ihren Betrag noch einmal.";
}

}
