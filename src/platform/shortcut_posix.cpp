/*
 * Reports that shortcuts are unknown here and answers each attempt with a German refusal.
 */
#include "platform/shortcut.h"

namespace orvedo::platform {

bool knows_shortcuts()
{
    return false;
}

std::string write_shortcut(const std::filesystem::path&, const Shortcut&)
{
    return "Verknüpfungen lassen sich auf diesem System nicht anlegen.";
}

}
