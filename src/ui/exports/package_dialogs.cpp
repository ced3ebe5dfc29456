/*
 * Opens the period dialog for the two complete packages, each with its own copy of the catalogue
 * action and another note.
 */
#include "ui/exports/package_dialogs.h"

#include "ui/exports/export_catalogue.h"
#include "ui/exports/period_dialog.h"

namespace orvedo::ui {

void open_steuerberater_komplettpaket_dialog(ExportRunner& runner, const PeriodTexts& global, QWidget* parent)
{
    auto action = adviser_package_action();
    action.note = "Neutrales Hauptpaket für die periodische Übergabe (DATEV optional intelligent).";
    // The global period is also the proposal. If one of its days is empty, the first preset,
    // "Monat", fills the fields instead.
    show_period_dialog(runner, action, {global, global, PERIOD_PRESETS.front()}, parent);
}

void open_pruefungs_komplettpaket_dialog(ExportRunner& runner, const PeriodTexts& global, QWidget* parent)
{
    auto action = audit_package_action();
    action.note = "Neutrales Hauptpaket für Prüfungs-, Audit- und Nachweiszwecke.";
    show_period_dialog(runner, action, {global, global, PERIOD_PRESETS.front()}, parent);
}

}
