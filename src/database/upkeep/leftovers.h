#pragma once

namespace orvedo::database {

// Deletes what a program that was killed could not clear away, once it is older than a day, and after a month
// the copies made before an upgrade and the intermediate files of e-invoices. Only files of our own names in
// our own folders. Answers how many.
int clear_leftovers();

}
