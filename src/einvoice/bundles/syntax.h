#pragma once

#include <string_view>

namespace orvedo::einvoice {

// The two XML languages in which an e-invoice can be written.
enum class Syntax { UBL, CII };

inline constexpr Syntax SYNTAXES[] = {Syntax::UBL, Syntax::CII};

constexpr const char* to_text(Syntax syntax)
{
    return syntax == Syntax::UBL ? "UBL" : "CII";
}

}
