#pragma once

#include "foundation/ui_dispatcher.h"

#include <QObject>
#include <functional>

namespace orvedo::ui {

// Runs work on the thread that created the dispatcher, from its event loop.
class QtDispatcher final : public QObject, public UiDispatcher {
public:
    void after(int delay_ms, std::function<void()> work) override;
};

}
