#pragma once

#include "foundation/json.h"
#include "pdf/letter/letter_language.h"

namespace orvedo::pdf {

enum class LetterKind { invoice, offer, order_confirmation, dunning };
LetterKind letter_kind(std::string_view doc_type);

// Everything a letter says, in words and figures of its language, in the order in which it is read: a
// template only lays it out. Where no HTML can be printed `SalesPDF` in `pdf/render` draws a simpler letter
// with words of its own: what every letter must say belongs into both. `document` is a render snapshot or a
// dunning context. Throws sales::MalformedSnapshot, which names the field, for an amount that cannot be read.
Json build_letter(const Json& document, LetterKind kind, const LetterLanguage& language);

}
