#pragma once

namespace orvedo::ui {

class ShownDocument;

// Puts the next free number into the form. False when it could not be found out which numbers are free; the
// user has been told.
bool generate_number(ShownDocument& shown);
// A number that was proposed for another customer or year, and under which nothing is stored, gives way to
// the right one.
void renew_proposed_number(ShownDocument& shown);
// The same once a date was left, unless the document still has the day for which the number was proposed.
void renew_number_of_day(ShownDocument& shown);

}
