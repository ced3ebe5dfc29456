/*
 * Hands the id as wide text to the Windows shell, which applies it to the whole process.
 */
#include "platform/application_id.h"

#include "platform/wide_text.h"

#include <windows.h>

#include <shobjidl.h>

namespace orvedo::platform {

void set_application_id(const char* id)
{
    SetCurrentProcessExplicitAppUserModelID(to_wide(id).c_str());
}

}
