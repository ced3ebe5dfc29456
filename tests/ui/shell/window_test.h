#pragma once

#include "ui/shell/start/eula_store.h"
#include "ui/widgets/application.h"

namespace orvedo::ui::test {

// For tests in the main window. A slow one would else end at a question that the start asks a little later.
class WindowTest : public WidgetTest {
protected:
    WindowTest() { mark_accepted(); }
};

}
