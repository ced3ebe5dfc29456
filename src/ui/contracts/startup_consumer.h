#pragma once

namespace orvedo::ui {

// A tab that has something to ask at a start: it is called once the window's own questions are answered.
class StartupConsumer {
public:
    virtual ~StartupConsumer() = default;
    virtual void on_started() = 0;
};

}
