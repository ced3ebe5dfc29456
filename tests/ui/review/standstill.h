#pragma once

#include <QTimer>
#include <algorithm>
#include <ctime>

namespace orvedo::ui::test {

// How long the window worked without answering, at the longest. What others do on the same computer doesn't
// count, and neither does what it waits for.
class Standstill {
public:
    Standstill()
    {
        QObject::connect(&timer_, &QTimer::timeout, [this] {
            const auto now = thread_time();
            longest_ = std::max(longest_, now - last_);
            last_ = now;
        });
        timer_.start(0);
    }
    int milliseconds() const { return static_cast<int>(1000 * longest_); }

private:
    static double thread_time()
    {
        timespec time{};
        ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    }

    QTimer timer_;
    double last_ = thread_time();
    double longest_ = 0;
};

}
