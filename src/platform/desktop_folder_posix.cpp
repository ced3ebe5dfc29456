/*
 * Takes the folder named Desktop below the home folder.
 */
#include "platform/desktop_folder.h"

#include "platform/identity.h"

namespace orvedo::platform {

std::filesystem::path desktop_folder()
{
    return home_folder() / "Desktop";
}

}
