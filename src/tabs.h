#pragma once

#include "ui/shell/application.h"

namespace orvedo {

// What each main tab shows. A tab that is missing here stands as a page that says what it is for.
ui::TabFactories tabs();

}
