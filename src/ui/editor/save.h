#pragma once

#include <string>

namespace orvedo::ui {

class ShownDocument;

// Before anything is made of the form: takes in the field that is still being typed in. False when some text
// cannot be read, which would be missing or 0 on the document; the user has been told.
bool take_in_fields(ShownDocument& shown);

// A document without a date is of today, on paper and in the books. The form says so before anything is made
// of it: a later print must not name another day.
void complete_date(ShownDocument& shown);

// The user's save: stores the open document as a new version, with that status when one is given. Asks for a
// missing number and before another document is replaced, and tells of every failure. True when it is stored.
bool save_open_document(ShownDocument& shown, const std::string& new_status = {});

// The user has chosen that status. What he has typed and not saved is stored in the same step, or both are
// not. True when the document has that status.
bool change_open_status(ShownDocument& shown, const std::string& status);

// A file is about to be made of a document that is not saved as it stands.
enum class SaveForOutput { saved, without_saving, cancel };
SaveForOutput offer_save_for_output(ShownDocument& shown);

}
