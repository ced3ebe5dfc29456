/*
 * Runs an external command in a child process and reports how it went. `run` notes the command in
 * plain and sanitized form, waits in `run_child`, shortens both outputs and passes the figures to
 * the event log, where a standard exception costs the record but not the result. `split_command`
 * stands apart and cuts a command line into a list of arguments as a job takes it.
 */
#include "foundation/job_runner.h"

#include "foundation/event_log.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "platform/process.h"

#include <algorithm>
#include <utility>

namespace orvedo {

namespace {

const Logger LOG("job_runner");

constexpr size_t SMALLEST_CAPTURE = 256;

// Output may be in any encoding: what is no UTF-8 becomes the replacement character.
std::string captured(const std::string& output, size_t limit)
{
    // Cut by code points and not by bytes, so that no letter is split. The note about the cut
    // comes on top of the limit: 300 letters with a limit of 256 give 256 and the note.
    const auto text = to_code_points(output);
    return from_code_points(std::u32string_view(text).substr(0, limit))
        + (text.size() > limit ? "...(truncated)" : "");
}

// A request that cannot be asked for is none.
std::function<bool()> guarded(const std::function<bool()>& cancelled)
{
    // Wrapped, an empty function would throw std::bad_function_call whenever it is asked and fill
    // the log with warnings.
    if (!cancelled)
        return {};
    // Refers to the caller's function without copying it, so the answer must not outlive that
    // function. In `run` the job lives until the child has ended.
    return [&cancelled] {
        try {
            return cancelled();
        } catch (const std::exception& error) {
            LOG.warning("Cancel request not readable: {}", error.what());
            return false;
        }
    };
}

}

JobRunner::JobRunner(size_t capture_limit) : capture_limit_(std::max(capture_limit, SMALLEST_CAPTURE)) { }

JobResult JobRunner::run(const Job& job) const
{
    JobResult result;
    result.command = join(job.command, " ");
    result.sanitized_command = sanitize_command(job.command);
    result.started_at_utc = utc_now_precise();
    const auto child = platform::run_child({.arguments = job.command,
        .working_folder = job.working_folder,
        .environment = job.environment,
        .time_limit = job.timeout,
        .cancelled = guarded(job.cancelled)});
    result.ended_at_utc = utc_now_precise();
    // Without an exit code the result keeps -1, which `succeeded` does not take for success.
    result.exit_code = child.exit_code.value_or(-1);
    result.duration_sec = std::chrono::duration<double>(child.duration).count();
    result.stdout_text = captured(child.output, capture_limit_);
    result.stderr_text = captured(child.errors, capture_limit_);
    result.timed_out = child.timed_out;
    result.canceled = child.was_cancelled;
    result.error = child.start_error;
    try {
        log_run_metadata({.command = job.command,
            .versions = job.versions,
            .hashes = job.hashes,
            .exit_code = result.exit_code,
            .duration_sec = result.duration_sec,
            .timed_out = result.timed_out,
            .canceled = result.canceled,
            .extra = {{"cwd", from_path(job.working_folder)}, {"shell", false}}});
    } catch (const std::exception& error) {
        LOG.warning("Run not recorded: {}", error.what());
    }
    return result;
}

std::vector<std::string> split_command(std::string_view text)
{
    std::vector<std::string> arguments;
    bool in_argument = false;
    char quote = '\0';
    for (const char letter : text) {
        // Blanks separate only outside quotes. Several in a row, or some at either end, give no
        // empty arguments.
        if (!quote && (letter == ' ' || letter == '\t')) {
            in_argument = false;
            continue;
        }
        if (!std::exchange(in_argument, true))
            arguments.emplace_back(); // by its first quote, too: "" is an empty one
        // Within quotes only the same sign ends them, so an apostrophe between double quotes is a
        // letter. Quotes may also begin inside an argument: a"b c"d becomes the single argument ab
        // cd. One that is not closed reaches to the end of the text.
        if (quote ? letter == quote : letter == '"' || letter == '\'')
            quote = quote ? '\0' : letter;
        else
            arguments.back() += letter;
    }
    return arguments;
}

}
