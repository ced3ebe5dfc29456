#pragma once

#include "pdf/letter/letter.h"

namespace orvedo::pdf {

// A copy of the document with what templates rely on: the language, the logo as data, normalised attachments
// and the flags for optional parts.
Json prepare_template_context(const Json& document, LetterKind kind, const LetterLanguage& language);

// True when goods go to another address than the letter.
bool has_delivery_address(const Json& document);

}
