#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/checks/checks.h"
#include "einvoice/model/einvoice.h"

#include <string>

namespace orvedo::ui {

// How the open invoice is written. These are choices of the form, not of the document: they last until the
// program ends.
struct FormChoices {
    bool zugferd = false; // else XRechnung
    einvoice::Syntax syntax = einvoice::Syntax::UBL;
    einvoice::Recipient recipient = einvoice::Recipient::business; // of the open invoice
    std::string specification = einvoice::XRECHNUNG_SPECIFICATION; // BT-24
    std::string zugferd_profile = "EN16931";
};

}
