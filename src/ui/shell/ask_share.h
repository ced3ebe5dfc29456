#pragma once

#include <future>
#include <thread>
#include <type_traits>

namespace orvedo::ui {

// Asks on a thread of its own: a network folder that hangs keeps its callers for minutes. Who has waited long
// enough drops the future; the question must own what it uses.
template <class Ask>
std::future<std::invoke_result_t<Ask&>> ask_share(Ask ask)
{
    std::packaged_task<std::invoke_result_t<Ask&>()> task(std::move(ask));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer;
}

}
