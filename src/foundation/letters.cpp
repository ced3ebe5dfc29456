#include "foundation/letters.h"

#include "foundation/text.h"

#include <utility>

namespace orvedo {

std::string write_out_umlauts(std::string text)
{
    for (const auto& [umlaut, letters] : {std::pair("ä", "ae"), {"ö", "oe"}, {"ü", "ue"}, {"ß", "ss"}})
        text = replace_all(std::move(text), umlaut, letters);
    return text;
}

}
