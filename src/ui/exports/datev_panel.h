#pragma once

#include "ui/exports/datev_texts.h"
#include "ui/exports/export_actions.h"
#include "ui/exports/period_fields.h"

#include <QFrame>

class QCheckBox;
class QHBoxLayout;
class QLabel;
class QVBoxLayout;

namespace orvedo::ui {

// The area that makes booking batches for DATEV. What was entered stays while it is closed.
class DatevPanel final : public QFrame {
    Q_OBJECT

public:
    DatevPanel(AppContext& app, ExportRunner& runner, PeriodFields& global, QWidget* parent = nullptr);

    // When the area opens: what the last run has told is over.
    void start_anew();
    // Offers the companies that are stored now.
    void refresh_companies();
    // Among those. Both empty for all companies; with a single one only its name.
    CompanyChoice selected_company();
    // For a list that doesn't name its company; empty while there is only one.
    QString whose_figures() const;
    // False when the settings keep the export from starting.
    bool run_preflight();
    // Shows the global period, unless another one was typed here.
    void follow_global();

    // Puts the check boxes into a line of their own where the others fill the width.
    void fit(int available_width);

signals:
    void closed();
    void settings_wanted();
    void documents_wanted();
    void adviser_package_wanted();

private:
    QLayout* build_head();
    QLayout* build_options();
    QLayout* build_target();
    QLayout* build_buttons();
    bool follows_global() const;
    void show_readiness(const Readiness& readiness);
    void pick_target();
    void export_bookings();

    AppContext& app_;
    ExportRunner& runner_;
    PeriodFields& global_;
    PeriodFields* period_;
    PeriodTexts followed_; // the global period as it was shown here last
    QComboBox* company_;
    QCheckBox* with_package_;
    QCheckBox* only_new_;
    QLineEdit* target_;
    QLabel* readiness_;
    QWidget* boxes_; // stand behind the company, or in a line of their own where that has no room
    QHBoxLayout* wide_place_;
    QVBoxLayout* narrow_place_;
};

}
