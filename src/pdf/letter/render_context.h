#pragma once

#include "pdf/letter/letter.h"

namespace orvedo::pdf {

// Attached files can be large: they are read only for templates that print their content.
enum class AttachmentContent { left_out, read };

// A copy of the document with what templates rely on: the language, the logo as data, normalised attachments
// and the flags for optional parts.
Json prepare_template_context(const Json& document, LetterKind kind, const LetterLanguage& language,
    AttachmentContent content = AttachmentContent::left_out);

// True when goods go to another address than the letter.
bool has_delivery_address(const Json& document);

}
