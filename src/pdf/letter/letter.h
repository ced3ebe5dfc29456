#pragma once

#include "foundation/json.h"
#include "pdf/letter/letter_language.h"

namespace orvedo::pdf {

enum class LetterKind { invoice, offer, order_confirmation, dunning };

// Everything a letter says, in words and figures of its language, in the order in which it is read: a
// template only lays it out. `document` is a render snapshot or a dunning context.
Json build_letter(const Json& document, LetterKind kind, const LetterLanguage& language);

}
