/*
 * Lets the user choose period, company, target and options for a DATEV booking export, checks the
 * settings and runs the export. The panel's period follows the global one until another is typed
 * here; followed_ remembers what was last taken over, and follows_global compares against it. A
 * run goes through period, preflight, target, replacement question and company before the runner
 * starts, and each of these steps can end it or change what is exported. The outcome goes to the
 * readiness line, the status callback and a findings dialog. Other dialogs are only requested by
 * signals.
 */
#include "ui/exports/datev_panel.h"

#include "exports/datev/packages.h"
#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/time.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"
#include "ui/widgets/look/theme_style.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// The text before any check has run. It is quiet, not green, because nothing has been verified
// yet.
const Readiness READY{"Readiness: DATEV Export bereit", Tone::quiet};
// Shared by "Zeitraum:" and "Zieldatei:", so that the fields behind both captions start at the
// same position.
constexpr int CAPTION_WIDTH = 68;
constexpr int COMPANY_WIDTH = 230;

QLabel* make_caption(const char* text)
{
    auto* label = make_label(text, TextRole::muted);
    label->setFixedWidth(CAPTION_WIDTH);
    return label;
}

// The folder is asked about its files before one of them is replaced.
bool may_replace(const exports::DatevFileNames& names, QWidget* parent)
{
    QStringList existing;
    for (const auto& path : {names.bookings, names.master_data})
        if (std::filesystem::exists(path))
            existing << to_qt(path.filename());
    return existing.isEmpty()
        || notify_confirm("DATEV Export",
            "Diese Dateien sind schon vorhanden und werden ersetzt:\n" + existing.join("\n"), parent,
            {.ok_text = "Ersetzen", .cancel_text = "Abbrechen", .loses_data = true});
}

}

// period_ and followed_ start from the same global texts, so the panel follows the global period
// from the beginning. Both places for the check boxes exist from the start; the narrow one stays
// empty until fit moves the boxes there.
DatevPanel::DatevPanel(AppContext& app, ExportRunner& runner, PeriodFields& global, QWidget* parent)
    : QFrame(parent), app_(app), runner_(runner), global_(global),
      period_(new PeriodFields("datev", global.texts(), this)), followed_(global.texts()),
      company_(named(new QComboBox, "datev_company")),
      with_package_(named(new QCheckBox("DATEV-Steuerberater-Paket als ZIP erzeugen"), "datev_create_zip")),
      only_new_(named(new QCheckBox("Nur Delta"), "datev_delta_only")),
      target_(named(new QLineEdit, "datev_target")),
      readiness_(named(make_label({}, TextRole::caption), "datev_readiness")), boxes_(new QWidget),
      wide_place_(new QHBoxLayout), narrow_place_(new QVBoxLayout)
{
    setObjectName("datev_panel");
    setProperty("role", "inset");
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP_ROW);
    column->addLayout(build_head());
    column->addLayout(build_options());
    column->addLayout(narrow_place_);
    column->addLayout(build_target());
    column->addSpacing(GAP_SMALL);
    column->addLayout(build_buttons());
    show_readiness(READY);
}

// Resets only the readiness line and the company list. Period, target and check boxes keep what
// was entered.
void DatevPanel::start_anew()
{
    show_readiness(READY);
    refresh_companies();
}

QLayout* DatevPanel::build_head()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP_PAGE);
    row->addWidget(make_label("DATEV-Buchungsdatenexport", TextRole::card_title));
    readiness_->setMinimumWidth(1); // a long one is cut, not the window widened
    row->addWidget(readiness_, 1);
    auto* fold = make_button("datev_fold", "Einklappen", Tone::quiet);
    // The panel doesn't hide itself; whoever receives closed() has to do that.
    connect(fold, &QPushButton::clicked, this, &DatevPanel::closed);
    row->addWidget(fold);
    return row;
}

QLayout* DatevPanel::build_options()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(make_caption("Zeitraum:"));
    row->addWidget(period_->first());
    row->addWidget(make_label("bis", TextRole::muted));
    row->addWidget(period_->last());
    // No layout takes the preset box, so the panel is made its parent to own it, and it is hidden
    // so that it doesn't lie over other widgets.
    period_->preset()->setParent(this);
    period_->preset()->hide(); // the global one serves
    period_->show_preset("Custom");
    row->addSpacing(GAP_PAGE);
    row->addWidget(make_label("Firma:", TextRole::muted));
    company_->setAccessibleName("Firma");
    company_->setFixedWidth(COMPANY_WIDTH);
    row->addWidget(company_);
    row->addSpacing(GAP_PAGE);
    // The two boxes share one widget so that fit can move them together.
    auto* boxes = new QHBoxLayout(boxes_);
    boxes->setContentsMargins(0, 0, 0, 0);
    boxes->setSpacing(GAP_PAGE + GAP);
    boxes->addWidget(with_package_);
    boxes->addWidget(only_new_);
    boxes->addStretch();
    wide_place_->addWidget(boxes_);
    row->addLayout(wide_place_);
    row->addStretch();
    return row;
}

// Compares the width with ONE_LINE: 1130 puts the boxes behind the company, 1129 into their own
// line.
void DatevPanel::fit(int available_width)
{
    constexpr int ONE_LINE = 1130;
    QLayout* place = narrow_place_;
    if (available_width >= ONE_LINE)
        place = wide_place_;
    // Already in the right place: returning here saves a new layout pass at each change of size.
    if (place->indexOf(boxes_) >= 0)
        return;
    // Removing a widget from a layout that doesn't hold it does nothing, so both are asked without
    // checking which one has it.
    wide_place_->removeWidget(boxes_);
    narrow_place_->removeWidget(boxes_);
    place->addWidget(boxes_);
}

QLayout* DatevPanel::build_target()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    row->addWidget(make_caption("Zieldatei:"));
    target_->setPlaceholderText("DATEV_EXTF700_*.csv");
    target_->setAccessibleName("Zieldatei");
    row->addWidget(target_, 1);
    auto* pick = make_icon_button("datev_pick_target", "…", "Zieldatei wählen");
    connect(pick, &QPushButton::clicked, this, guarded("datev.target", [this] { pick_target(); }));
    row->addWidget(pick);
    return row;
}

QLayout* DatevPanel::build_buttons()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    // Gives each button of this row the same guard, so that an exception in a slot is handled in
    // one way.
    const auto add = [&](QPushButton* button, auto slot) {
        connect(button, &QPushButton::clicked, this, guarded("datev.button", std::move(slot)));
        row->addWidget(button);
    };
    add(make_button("datev_start", "DATEV Export starten", Tone::normal, Emphasis::filled),
        [this] { export_bookings(); });
    add(make_button("datev_preflight", "Preflight prüfen"), [this] { run_preflight(); });
    add(make_button("datev_settings", "Einstellungen", Tone::quiet), [this] { emit settings_wanted(); });
    row->addStretch();
    add(make_button("datev_documents", "DATEV-Belegpaket…"), [this] { emit documents_wanted(); });
    add(make_button("datev_adviser_package", "DATEV-Steuerberater-Paket…"),
        [this] { emit adviser_package_wanted(); });
    return row;
}

// The tooltip repeats the text because the label may be cut when the row is narrow.
void DatevPanel::show_readiness(const Readiness& readiness)
{
    readiness_->setText(to_qt(readiness.text));
    readiness_->setToolTip(to_qt(readiness.text));
    color_text(readiness_, readiness.tone);
}

// Rebuilds the list and restores the former choice by its label. Without an open store the old
// list stays.
void DatevPanel::refresh_companies()
{
    const auto store = app_.repositories().repo();
    if (!store)
        return;
    const auto before = company_->currentText();
    company_->clear();
    for (const auto& choice : company_choices(*store))
        company_->addItem(to_qt(choice.label), to_qt(choice.id));
    // findText gives -1 for a company that is gone, and max turns that into 0, the first entry.
    // With several companies that is "Alle".
    company_->setCurrentIndex(std::max(company_->findText(before), 0));
    // With a single entry there is nothing to choose.
    company_->setEnabled(company_->count() > 1);
}

// Refreshes first, so a company deleted since the last look can't be returned; the choice then
// falls back to the first entry.
CompanyChoice DatevPanel::selected_company()
{
    refresh_companies();
    const auto label = from_qt(company_->currentText());
    return {from_qt(company_->currentData().toString()), label == "Alle" ? "" : label};
}

// Reads the list as it stands, without refreshing. With two or more entries, an empty id marks
// "Alle".
QString DatevPanel::whose_figures() const
{
    if (company_->count() < 2)
        return {};
    return company_->currentData().toString().isEmpty()
        ? "Alle Firmen zusammen. Eine einzelne wählen Sie unter „DATEV-Buchungsdatenexport“."
        : "Firma: " + company_->currentText();
}

// True while the fields still hold what was last taken over, or when a day is missing. If January
// was taken over and the user types the 15th as start, the panel has its own period; clearing that
// field makes it follow again.
bool DatevPanel::follows_global() const
{
    return period_->texts() == followed_ || !period_->texts().is_complete();
}

// The comparison must come before followed_ changes. If January is shown and was followed, and the
// global period turns to February, January still matches and February is shown. With followed_ set
// first, January would look typed by hand and stay. followed_ is updated even when an own period
// is kept.
void DatevPanel::follow_global()
{
    const auto global = global_.texts();
    if (follows_global())
        period_->show_texts(global);
    followed_ = global;
}

bool DatevPanel::run_preflight()
{
    // Reads the settings at each call, so a change made since the last check counts.
    const auto result
        = exports::preflight_datev_extf700_settings(SettingsStore(get_config_path()).get_all_settings());
    const auto texts = preflight_texts(result.blockers, result.warnings);
    show_readiness(texts.readiness);
    // The callback is optional, and calling an empty function would throw.
    if (runner_.on_status)
        runner_.on_status(to_qt(texts.status));
    const auto message = to_qt(texts.message);
    if (texts.tone == Tone::danger)
        notify_error("DATEV Preflight", message, this);
    else if (texts.tone == Tone::warning)
        notify_warning("DATEV Preflight", message, this);
    else
        notify_info("DATEV Preflight", message, this);
    // Warnings don't stop the export, only blockers do.
    return texts.tone != Tone::danger;
}

// A cancelled dialog leaves the target field as it was.
void DatevPanel::pick_target()
{
    const auto proposal = "DATEV_EXTF700_" + to_qt(file_stamp()) + ".csv";
    const auto chosen = QFileDialog::getSaveFileName(this, "DATEV EXTF700 speichern",
        QDir(app_.resolve_default_export_dir()).filePath(proposal), "CSV-Datei (*.csv)", nullptr,
        QFileDialog::DontConfirmOverwrite); // the files get names of their own, which are asked about
    remember_save_folder(chosen);
    if (!chosen.isEmpty())
        target_->setText(chosen);
}

void DatevPanel::export_bookings()
{
    // Uses the global period directly when the panel follows it, as the fields here may be
    // incomplete or behind. Without a valid period the preflight doesn't run.
    const auto period = resolve_period(follows_global() ? global_ : *period_, {}, this);
    if (!period || !run_preflight())
        return;
    follow_global(); // which counts when a day is missing here
    if (target_->text().trimmed().isEmpty())
        pick_target();
    // Still empty means that the file dialog was cancelled, which ends the export without a
    // message.
    if (target_->text().trimmed().isEmpty())
        return;
    // A name alone lies where all exports go.
    const auto target
        = path_from_qt(QDir(app_.resolve_default_export_dir()).absoluteFilePath(target_->text().trimmed()));
    if (!may_replace(exports::datev_file_names(target), this))
        return;
    // Taken only now, after the dialogs, so that id and label belong to the list as it is stored
    // at the start of the run.
    const auto company = selected_company();
    auto job = runner_.make_job({*period, company.id}, this);
    if (!job)
        return;
    job->target = target;
    const exports::DatevRunOptions options{
        .only_new = only_new_->isChecked(), .mandant_label = company.label};
    // The box is read before the work starts, so the run doesn't touch the widget.
    const bool with_package = with_package_->isChecked();
    exports::ExportResult result;
    std::vector<std::string> missing;
    const bool done = runner_.work(
        "DATEV Export", *job,
        [&](const exports::ExportJob& running) {
            exports::PackDatev pack;
            // An unset pack function means that no ZIP is wanted. When set, it writes the ZIP into
            // the target's folder and reports through missing what could not be included.
            if (with_package)
                pack = [&](const exports::DatevExport& run) {
                    return exports::write_steuerberater_zip(running, run, target.parent_path(), missing);
                };
            result = exports::export_datev_extf700(running, options, pack);
        },
        this);
    // A run that broke off is kept apart from one that finished but was blocked: here result is
    // not filled and must not be read, while a blocked run goes on to the report below.
    if (!done)
        return show_readiness({"Readiness: Export fehlgeschlagen", Tone::danger});
    show_readiness(run_readiness(result));
    if (runner_.on_status)
        runner_.on_status(result.success ? "DATEV Export abgeschlossen" : "DATEV Export blockiert");
    show_findings_dialog(this, run_report(result, missing));
}

}
