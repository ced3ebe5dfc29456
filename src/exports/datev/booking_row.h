#pragma once

#include "foundation/decimal.h"

#include <string>

namespace orvedo::exports {

// One booking: the account against the contra account.
struct BookingRow {
    Decimal umsatz; // never below zero
    std::string soll_haben = "S"; // seen from `konto`; "H" takes back
    std::string konto; // the customer's
    std::string gegenkonto; // revenue
    std::string belegdatum; // in the format that the layout or the settings ask for
    std::string belegfeld_1; // the invoice's number
    std::string belegfeld_2;
    std::string belegfeld_3; // whether there is an XRechnung
    std::string buchungstext;
    std::string wkz = "EUR";
    std::string vat_key;
};

}
