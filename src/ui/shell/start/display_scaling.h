#pragma once

namespace orvedo::ui {

// The factor at which the program is drawn on a display of that scale.
double limit_display_scale(double scale, double min_scale = 1.0, double max_scale = 1.25);

// Keeps the windows from growing with the display beyond that limit, so that their forms still fit. Qt reads
// it while the application object is made; programs that are started later must not inherit it.
class DisplayScaling {
public:
    DisplayScaling();
    ~DisplayScaling();
    DisplayScaling(const DisplayScaling&) = delete;
    DisplayScaling& operator=(const DisplayScaling&) = delete;

private:
    bool limited_ = false;
};

}
