#include "ui/shell/start/error_capture.h"

#include "database/failure_text.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/time.h"
#include "platform/file.h"
#include "platform/identity.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QThread>
#include <cxxabi.h>
#include <exception>

namespace orvedo::ui {

namespace {

const Logger LOG("rc1_startup");

// The logs folder is found once: a crash may come while the environment is no longer sound.
std::filesystem::path logs_folder;
std::terminate_handler default_terminate = nullptr;

void write_trace(const char* file_name, const std::string& content) noexcept
{
    try {
        platform::write_file_atomic(logs_folder / file_name, local_now_iso() + "\n" + content + "\n");
    } catch (...) {
        // The trace is lost; what it reports matters more.
    }
}

std::string uncaught_exception_text()
{
    const auto* type = abi::__cxa_current_exception_type();
    if (!type)
        return "terminate without an exception";
    std::string name = type->name();
    if (char* readable = abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr)) {
        name = readable;
        std::free(readable);
    }
    try {
        std::rethrow_exception(std::current_exception());
    } catch (const std::exception& e) {
        return name + ": " + e.what();
    } catch (...) {
        return name;
    }
}

[[noreturn]] void capture_crash() noexcept
{
    write_trace("crash_last.log", uncaught_exception_text());
    try {
        LOG.error("Unhandled exception captured in crash_last.log: {}", uncaught_exception_text());
        close_log_files();
    } catch (...) {
        // The trace file holds it.
    }
    if (default_terminate)
        default_terminate();
    std::abort();
}

// A button that does nothing leaves the user guessing. Timers may fail again and again: once a minute is
// enough.
void tell_user(const std::string& what)
{
    constexpr int SHOWN_MS = 8000;
    constexpr int MINUTE_MS = 60'000;
    static QElapsedTimer last;
    static std::string told;
    if (!qApp || QThread::currentThread() != qApp->thread()
        || (last.isValid() && last.elapsed() < (what == told ? MINUTE_MS : SHOWN_MS)))
        return;
    last.start();
    told = what;
    toast("Das hat nicht geklappt:\n" + to_qt(what), NoticeKind::error, nullptr, SHOWN_MS);
}

// The exception is still in flight.
std::string failure_for_user()
{
    try {
        throw;
    } catch (const std::exception& error) {
        return database::describe_failure(error);
    } catch (...) {
        return "unbekannter Fehler";
    }
}

void capture_callback(const std::string& slot, const std::string& what)
{
    write_trace("tk_callback_last.log", slot + ": " + what);
    tell_user(std::current_exception() ? failure_for_user() : what);
}

// Logs that have grown large begin anew; what stood in one stays beside it until that happens again.
void set_large_logs_aside()
{
    constexpr const char* OLD = ".old";
    constexpr uintmax_t LARGE = 10'000'000; // bytes
    std::error_code error; // one that is in use stays as it is
    for (const auto& entry : std::filesystem::directory_iterator(logs_folder, error))
        if (entry.path().extension() != OLD && entry.is_regular_file(error) && entry.file_size(error) > LARGE)
            platform::rename_path(entry.path(), std::filesystem::path(entry.path()) += OLD, error);
}

void log_environment()
{
    LOG.info("RC1 early logging initialized");
    LOG.info("CWD={}", from_path(std::filesystem::current_path()));
    LOG.info("executable={} packaged={} resources={}", from_path(platform::executable_path()), is_packaged(),
        from_path(get_project_root()));
    LOG.info("LOCALAPPDATA={}", platform::environment(APPDATA_ENV));
}

}

void capture_failed_start() noexcept
{
    if (!logs_folder.empty())
        write_trace("crash_last.log", uncaught_exception_text());
}

void install_error_capture()
{
    if (default_terminate)
        return;
    default_terminate = std::set_terminate(capture_crash);
    set_slot_failure_handler(capture_callback);
    try {
        logs_folder = get_logs_root();
        set_large_logs_aside();
        add_log_file(logs_folder / "rc1_startup.log");
        log_environment();
    } catch (...) {
        // The start goes on without a log file.
    }
}

}
