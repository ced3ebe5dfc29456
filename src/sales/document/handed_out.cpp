/*
 * Empties the internal note and shortens a card number to its last four characters, in the very
 * document it is given.
 */
#include "sales/document/handed_out.h"

#include "foundation/json_access.h"

namespace orvedo::sales {

void keep_for_the_house(Json& document)
{
    constexpr size_t SHOWN = 4;
    if (!is_unset(get_path(document, INTERNAL_NOTE)))
        set_path(document, INTERNAL_NOTE, "");
    const auto number = text_at(document, "payment.card_pan");
    if (number.size() > SHOWN)
        set_path(document, "payment.card_pan", number.substr(number.size() - SHOWN));
}

}
