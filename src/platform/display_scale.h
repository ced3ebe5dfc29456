#pragma once

namespace orvedo::platform {

// How much larger than usual the user has set the main display: 1.5 for 150 %. Always 1 where the window
// system doesn't leave that to programs.
double display_scale();

}
