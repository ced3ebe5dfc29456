#pragma once

namespace orvedo {

// Creates the folders of a fresh user and repairs the pointer to the active XRechnung bundle; false when a
// folder cannot be made.
bool init_paths();

// What `main` does before the first window and before any library reads the environment: points the PDF
// renderer and fontconfig at what is shipped beside the program, makes sure that it runs once, and takes over
// files of the oldest versions before the settings are opened. False when the program already runs for this
// user: end without a message.
bool prepare_start();

}
