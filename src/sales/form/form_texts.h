#pragma once

#include "foundation/settings/doc_texts.h"
#include "sales/form/editor_form.h"

namespace orvedo::sales {

enum class Texts { fill_empty, replace };

// The default texts of the form's document type. The notes are the user's own and stay.
void load_default_texts(EditorForm& form, const DocTexts& texts, Texts mode);
void clear_document_texts(EditorForm& form);
// What a change of the document type does with the texts: the new type's defaults, or none at all.
void apply_text_policy(EditorForm& form, const DocTexts& texts, bool use_defaults);

}
