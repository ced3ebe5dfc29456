/*
 * Decides at compile time whether the version text carries a build date.
 */
#include "foundation/program/version.h"

namespace orvedo {

std::string get_full_version()
{
#ifdef ORVEDO_BUILD_DATE
    // ORVEDO_BUILD_DATE must be a quoted string, because it is joined with the literals beside it.
    return std::string(VERSION) + " (Build: " ORVEDO_BUILD_DATE ")";
#else
    return VERSION;
#endif
}

}
