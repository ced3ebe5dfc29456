#include "platform/end_request.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <thread>
#include <unistd.h>

namespace orvedo::platform {

namespace {

int notice[2]; // a pipe: a signal handler may do little more than write

void send_notice(int)
{
    const int error = errno;
    [[maybe_unused]] const auto written = ::write(notice[1], "", 1);
    errno = error;
}

}

void on_end_request(std::function<void()> end)
{
    if (::pipe2(notice, O_CLOEXEC) != 0)
        return;
    std::thread([end = std::move(end)] {
        char byte = 0;
        while (::read(notice[0], &byte, 1) < 0 && errno == EINTR) { }
        end();
        std::this_thread::sleep_for(std::chrono::seconds(2)); // a session that ends may ask several times
        ::signal(SIGTERM, SIG_DFL);
    }).detach();
    struct sigaction action = {};
    action.sa_handler = send_notice;
    action.sa_flags = SA_RESTART;
    ::sigaction(SIGTERM, &action, nullptr);
}

}
