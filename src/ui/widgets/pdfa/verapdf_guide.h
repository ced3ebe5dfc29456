#pragma once

class QWidget;

namespace orvedo::ui {

// Helps the user until veraPDF, which checks files against PDF/A, is found. False when he gives up.
bool guide_to_verapdf(QWidget* window);

}
