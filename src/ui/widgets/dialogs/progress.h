#pragma once

#include <QString>
#include <functional>

class QWidget;

namespace orvedo::ui {

// Runs the work on a thread of its own and returns when it is done; meanwhile the window paints and shows
// what is going on. An exception of the work comes out here. The work must touch no widget.
void run_with_progress(QWidget* parent, const QString& title, const std::function<void()>& work);

}
