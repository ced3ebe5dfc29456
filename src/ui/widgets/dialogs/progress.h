#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <string>

class QWidget;

namespace orvedo::ui {

// What work in the background tells the waiting user, and what he wants. Any thread may use it; copies are
// the same progress.
class Progress {
public:
    Progress();

    void report(const std::string& text) const;
    // From 0 to 1.
    void report(const std::string& text, double share_done) const;
    void report(double share_done) const;
    // The user has pressed "Abbrechen": the work should end soon.
    bool is_cancelled() const;

private:
    friend class ProgressDialog;
    struct State;
    std::shared_ptr<State> state_;
};

// Runs the work on a thread of its own and returns when it is done; meanwhile the window paints and shows
// what is going on. An exception of the work comes out here. The work must touch no widget.
void run_with_progress(QWidget* parent, const QString& title, const std::function<void()>& work,
    const QString& heading = {}); // the title without one

// The same for work that tells how far it is and that can be stopped. False when the user has stopped it.
//
//     run_with_progress(this, "Belege werden gelesen …", [&](const Progress& progress) {
//         for (size_t i = 0; i < files.size() && !progress.is_cancelled(); ++i) {
//             progress.report(from_path(files[i].filename()), double(i) / files.size());
//             read(files[i]);
//         }
//     });
bool run_with_progress(QWidget* parent, const QString& title,
    const std::function<void(const Progress&)>& work, const QString& heading = {});

// True while the window waits for one of these. What comes by itself, as a timer does, has to wait, too.
bool is_work_running();

}
