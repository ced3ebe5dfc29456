#pragma once

#include <QString>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>

class QWidget;

namespace orvedo::ui {

// Runs the work on a thread of its own and returns when it is done; meanwhile the window paints and shows
// what is going on. An exception of the work comes out here. The work must touch no widget.
void run_with_progress(QWidget* parent, const QString& title, const std::function<void()>& work);

// How far a long work is, told by the work itself, and whether the user still wants it. For any thread.
class WorkProgress {
public:
    void report(const std::string& what, double share_done);
    bool cancelled() const { return cancelled_; }

    void cancel() { cancelled_ = true; }
    std::pair<std::string, double> state() const;

private:
    mutable std::mutex mutex_;
    std::string what_;
    double share_done_ = 0.0;
    std::atomic<bool> cancelled_ = false;
};

// The same for work that can take minutes: the bar fills, and "Abbrechen" asks the work to stop.
void run_with_progress(QWidget* parent, const QString& title, const std::function<void(WorkProgress&)>& work);

}
