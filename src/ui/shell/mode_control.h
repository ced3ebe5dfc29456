#pragma once

#include "ui/contracts/mode/mode_access.h"
#include "ui/shell/runtime_backends.h"

#include <QObject>
#include <QThreadPool>
#include <functional>
#include <memory>

class QWidget;

namespace orvedo::ui {

// Switches the operating mode while the program runs. It lives on the user-interface thread; waiting for
// network folders happens on a worker.
class ModeControl final : public QObject, public ModeAccess {
    Q_OBJECT

public:
    explicit ModeControl(QObject* parent = nullptr) : QObject(parent) { worker_.setMaxThreadCount(1); }

    RuntimeBackends& backends() { return backends_; }
    std::shared_ptr<const RuntimeMode> mode() const override { return backends_.mode(); }
    const RuntimeModeContext& context() const override { return context_; }
    MultiUserActions* actions() const override { return actions_.get(); }
    void set_actions(std::shared_ptr<MultiUserActions> actions);

    // First binding of the start: reads the settings and opens the stores. Runs on a worker while the splash
    // is shown. Answers what the user must know about his settings file; empty when all is well.
    std::string open_first_binding();

    // Call it after every change of the multi-user state, with an event when something happened.
    void update_context(const ModeEvent& event = {});
    // After login, logout or a change of the writer lock: new stores with the new rights.
    void reconnect() override;

    // Opens a database anew that could only be read, or not at all: by now the disk may have room, or the
    // share be back. Who is about to save goes on with what he shows; the lists are read anew afterwards.
    void open_for_writing(QWidget* window);

    void apply_shared_db_runtime_settings(Done done) override;
    // When the shared database wants to know who works on it.
    void start_login();
    void on_runtime_assistant_completed() override;
    // The shared database did not answer at the start: offers to try again, another database and the logs.
    void show_startup_block(QWidget* window, const std::function<void(const QString&)>& open_folder);

signals:
    void context_changed();
    // Other stores are in force.
    void rebound();

private:
    void log_out();
    // Loads the mode from the settings and reconnects, on the worker; `then` gets the error, empty when it
    // worked.
    void reload(std::function<void(const std::string& error)> then);
    void finish(const ModeEvent& event, bool with_login);
    void connect_again(const std::function<void()>& still_blocked);

    RuntimeBackends backends_;
    RuntimeModeContext context_;
    std::shared_ptr<MultiUserActions> actions_;
    QThreadPool worker_; // last: its end waits for the job that uses the others
};

// The text of the notice about a shared database that did not answer.
QString startup_block_text(const RuntimeMode& mode);

}
