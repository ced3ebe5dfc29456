#pragma once

namespace orvedo::ui {

class ShownDocument;

// Puts the next free number into the form. False when it could not be found out which numbers are free; the
// user has been told.
bool generate_number(ShownDocument& shown);

}
