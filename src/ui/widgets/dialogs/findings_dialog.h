#pragma once

#include "ui/widgets/look/tone.h"

#include <string>
#include <vector>

class QWidget;

namespace orvedo::ui {

// What a check has found, as a dialog tells it: the verdict, how many of each kind, and the findings in
// groups.
struct FindingsReport {
    struct Figure {
        std::string label;
        size_t count = 0;
        Tone tone = Tone::danger; // of a count above zero
    };
    struct Group {
        std::string heading;
        Tone tone = Tone::danger;
        std::vector<std::string> lines; // the first hundred are shown
        size_t left_out = 0; // lines beyond those
        std::string noun = "Fehler"; // "… und 3 weitere Fehler"
    };

    Tone tone = Tone::danger; // danger, warning, success or accent: badge and first button
    std::string title;
    std::string verdict;
    std::string explanation;
    std::string figures_heading;
    std::vector<Figure> figures;
    std::vector<Group> groups;
};

struct DialogAction {
    std::string id;
    std::string text;
};

// Returns when the dialog is closed, with the id of the chosen action. The first one is what Return chooses,
// the last one what Escape and closing the window mean. Without actions there is an "OK".
std::string show_findings_dialog(
    QWidget* parent, const FindingsReport& report, const std::vector<DialogAction>& actions = {});

}
