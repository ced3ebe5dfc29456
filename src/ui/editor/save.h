#pragma once

#include "sales/form/form_export.h"

#include <string>

namespace orvedo::ui {

class DocumentEditor;

// What has to be mended before the document is saved or leaves the house. An issued one stays as it is: older
// versions took any text for the period of a position.
std::vector<sales::FormProblem> fields_to_mend(const DocumentEditor& editor);

// Before anything is made of the form: takes in the field that is still being typed in. False when some text
// cannot be read, which would be missing or 0 on the document; the user has been told.
bool take_in_fields(DocumentEditor& editor);

// A document without a date is of today, on paper and in the books. The form says so before anything is made
// of it: a later print must not name another day.
void complete_date(DocumentEditor& editor);

// The user's save: stores the open document as a new version, with that status when one is given. Asks for a
// missing number and before another document is replaced, and tells of every failure. True when it is stored.
bool save_open_document(DocumentEditor& editor, const std::string& new_status = {});

// The user has chosen that status. What he has typed and not saved is stored in the same step, or both are
// not. True when the document has that status.
bool change_open_status(DocumentEditor& editor, const std::string& status);

// A file is about to be made of a document that is not saved as it stands.
enum class SaveForOutput { saved, without_saving, cancel };
SaveForOutput offer_save_for_output(DocumentEditor& editor);

}
