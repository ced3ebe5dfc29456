#pragma once

// What `main` does before the first window.
namespace orvedo {

// Points the PDF renderer and fontconfig at the libraries and fonts shipped beside the program. Comes first:
// libraries read these variables when they are loaded, child processes inherit them.
void prepare_environment();

// False when the program already runs for this user: end without a message.
bool acquire_single_instance_guard();

}
