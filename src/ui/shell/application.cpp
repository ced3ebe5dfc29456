/*
 * Sets up the Qt application and carries the program from start to end. The database is prepared
 * on a second thread while theme and icon load, and the window is created only once opening the
 * database is permitted. Exceptions from events are recorded and the loop goes on; those from the
 * start end in a message.
 */
#include "ui/shell/application.h"

#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/version.h"
#include "platform/application_id.h"
#include "platform/end_request.h"
#include "platform/memory.h"
#include "ui/shell/app_icon.h"
#include "ui/shell/main_window.h"
#include "ui/shell/start/error_capture.h"
#include "ui/shell/start/startup_check.h"
#include "ui/shell/start/startup_theme.h"
#include "ui/shell/startup_questions.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/slots.h"

#include <QLibraryInfo>
#include <QLocale>
#include <QPointer>
#include <clocale>

namespace orvedo::ui {

namespace {

const Logger LOG("rc1_startup");

}

// The temporary DisplayScaling is created before QApplication's constructor runs and lives until
// the delegated constructor is done.
Application::Application(int& argc, char** argv) : Application(argc, argv, DisplayScaling()) { }

Application::Application(int& argc, char** argv, const DisplayScaling&) : QApplication(argc, argv)
{
    // Qt takes over the user's locale; numbers in files need the point.
    std::setlocale(LC_NUMERIC, "C");
    setApplicationName(APP_NAME);
    setApplicationVersion(VERSION);
    QLocale::setDefault(QLocale(QLocale::German, QLocale::Germany));
    // File dialogs and the menus of text fields are Qt's own.
    if (german_.load(QStringLiteral("qtbase_de"), QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        installTranslator(&german_);
    // What lists have needed is held for the next one, but not while nobody is there.
    idle_.setSingleShot(true);
    // Each press, key or wheel turn restarts this minute in `notify`. Being single-shot, it fires
    // once per pause, not every minute.
    idle_.setInterval(std::chrono::minutes(1));
    connect(&idle_, &QTimer::timeout, this, &platform::return_freed_memory);
    idle_.start();
}

bool Application::notify(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    if (type == QEvent::MouseButtonPress || type == QEvent::KeyPress || type == QEvent::Wheel)
        idle_.start();
    // Exceptions must not pass through Qt's event loop, so they stop here and the event counts as
    // not handled.
    try {
        return QApplication::notify(receiver, event);
    } catch (...) {
        report_slot_failure("event");
        return false;
    }
}

// The preparation's result is shared because both the check and the window need it. Its future
// comes from std::async, so even an early return waits for that thread once the last copy goes.
void run(const TabFactories& factories, const std::function<void(App&)>& on_app_ready)
{
    platform::set_application_id("OVServices.Orvedo");
    // The database is brought up to date while fonts and colours load.
    const std::shared_future<void> appdata = std::async(std::launch::async, StartupCheck::prepare);
    try {
        {
            SettingsStore settings(get_config_path());
            apply_startup_theme(settings);
        }
        install_app_icon();
        if (!may_open_database(appdata))
            return;
        App window(factories, appdata);
        if (on_app_ready)
            on_app_ready(window);
        // The request is queued, so the window ends from the event loop and not inside the
        // callback. QPointer turns null once the window is destroyed, in case a request is handled
        // later.
        platform::on_end_request([window = QPointer(&window)] {
            const auto end = guarded("end_request", [window] {
                if (window)
                    window->end_unasked();
                QCoreApplication::exit(); // of open dialogs, too
            });
            QMetaObject::invokeMethod(qApp, end, Qt::QueuedConnection);
        });
        QApplication::exec();
    } catch (const std::exception& e) {
        // The window was local to the try block and is already destroyed when the message appears.
        LOG.error("App crashed in main(): {}", e.what());
        capture_failed_start();
        notify_error("Fehler", QString("Anwendung konnte nicht gestartet werden:\n") + reason_of(e));
    }
}

}
