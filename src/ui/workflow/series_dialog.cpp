/*
 * Edits the recurring series that belongs to one document and stores it. The constructor looks up
 * an existing series for the document, turns it or a fresh proposal into form_, and binds the
 * fields to that form. Choosing a unit or finishing the interval changes form_ first and then
 * shows it again. save() reads the form back, may ask whether another series of the customer
 * should end, and only then gets the store for writing. Whether stored_ is set decides between
 * changing a series and creating one.
 */
#include "ui/workflow/series_dialog.h"

#include "database/failure_text.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/settings/ui_texts.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/replaced_series.h"
#include "sales/related/series.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/widgets/dialogs/date_field.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <QScrollArea>

namespace orvedo::ui {

namespace {

const Logger LOG("workflow");

using Choices = std::initializer_list<std::pair<const char*, const char*>>;

// Puts the code into the item data, so that labels can change without touching what is stored.
QComboBox* make_choices(const char* name, Choices choices)
{
    auto* box = named(new QComboBox, name);
    for (const auto& [code, label] : choices)
        box->addItem(label, code);
    return box;
}

}

SeriesDialog::SeriesDialog(AppContext& app, Json document, QWidget* parent)
    : QDialog(parent), app_(app), document_(std::move(document)), binding_(new FormBinding({}, this))
{
    setObjectName("series");
    setWindowTitle("Serie konfigurieren");
    setMinimumSize(560, 460);
    resize(620, 520);
    // Without a store, or without a series for this document, stored_ stays empty and the dialog
    // starts with a proposal.
    if (const auto store = app.repositories().repo())
        stored_ = sales::Series(*store).get_series_template_by_source(
            text_at(document_, "doc_type"), text_at(document_, "id"));
    // Has to come after the lookup and before build_fields(), which binds to the members of form_.
    form_ = series_form(stored_, document_);

    auto* scroll = new QScrollArea;
    scroll->setWidgetResizable(true);
    scroll->setFrameShape(QFrame::NoFrame);
    scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll->setFocusPolicy(Qt::NoFocus); // the fields have it
    auto* page = new QWidget;
    auto* page_column = new QVBoxLayout(page);
    page_column->setContentsMargins(0, 0, 0, 0);
    page_column->addWidget(build_fields());
    page_column->addStretch();
    scroll->setWidget(page);

    auto* save_button = make_button(
        "save", stored_ ? "Übernehmen" : "Speichern", Tone::accent, Emphasis::filled, Place::dialog);
    auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
    save_button->setDefault(true);
    connect(save_button, &QPushButton::clicked, this, guarded("series.save", [this] { save(); }));
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(save_button);
    buttons->addWidget(cancel);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(scroll, 1);
    column->addLayout(buttons);
    // Fills the bound fields from form_; before this call they have only been tied to their
    // values.
    binding_->show_record();
}

QWidget* SeriesDialog::build_fields()
{
    auto* fields = new FormColumn;
    auto* title = make_label("Vorlage: " + to_qt(text_at(document_, "number")), TextRole::card_title);
    fields->add_wide(title);
    if (stored_)
        fields->add_wide(make_label("Vorhandene Serienvorlage wird aktualisiert.", TextRole::muted));

    auto* unit = make_choices(
        "unit", {{"month", "Monat"}, {"week", "14-tägig"}, {"quarter", "Quartal"}, {"year", "Jahr"}});
    // The list has no entry "weekly", so it is shown as "week". form_.unit itself keeps its
    // spelling until the user picks a unit.
    select_entry(unit, to_qt(form_.unit == "weekly" ? "week" : form_.unit));
    // activated is emitted for a choice by the user, not for the selection set by code. Opening a
    // stored series therefore does not run choose_interval() and overwrite its interval. The unit
    // is not bound either, because choose_interval() needs the former unit to compare with.
    connect(unit, &QComboBox::activated, this, [this, unit] {
        choose_interval(form_, from_qt(unit->currentData().toString()));
        // The choice may have changed interval and start date in form_, which the fields do not
        // show by themselves.
        binding_->show_record();
    });
    fields->add("Intervall", unit);
    // The binding refers to the member of form_ that is passed in, so these have to be members
    // living as long as the dialog, not copies.
    const auto add_text = [&](const char* name, const char* caption, std::string& value, QLineEdit* field) {
        binding_->bind(named(field, name), value);
        fields->add(caption, field);
    };
    auto* interval = new QLineEdit;
    add_text("interval", "Alle X Intervalle", form_.interval, interval);
    // The proposed start can depend on the interval, so it is worked out again once the entry is
    // finished, not at each key. A start date the user has typed is left alone by propose_start().
    connect(interval, &QLineEdit::editingFinished, this, [this] {
        propose_start(form_);
        binding_->show_record();
    });
    add_text("start_date", "Startdatum", form_.start_date, new DateField("Startdatum"));
    add_text("end_date", "Enddatum (optional)", form_.end_date, new DateField("Enddatum"));
    add_text("lead_days", "Vorlauf (Tage)", form_.lead_days, new QLineEdit);
    add_text("max_runs", "Max. Läufe (optional)", form_.max_runs, new QLineEdit);
    auto* output = make_choices(
        "output", {{"pdf", "PDF"}, {"xrechnung", "XRechnung"}, {"zugferd", "ZUGFeRD"}, {"all", "Alle"}});
    binding_->bind(output, form_.output);
    fields->add(
        to_qt(ui_texts::t("common.workflow_series_dialog_output_default", "Ausgabe (Voreinstellung)")),
        output);
    add_text("label", "Bezeichnung", form_.label, new QLineEdit);
    const auto add_switch = [&](const char* name, const char* caption, bool& value) {
        auto* box = named(new QCheckBox(caption), name);
        binding_->bind(box, value);
        fields->add_wide(box);
    };
    add_switch("active", "Serie aktiv (deaktivieren = pausieren)", form_.active);
    add_switch("auto_open", "Entwurf nach Erstellung direkt öffnen", form_.auto_open);
    return fields;
}

// The series that ends with this one, if any.
std::optional<Json> SeriesDialog::ask_for_end_of_former()
{
    // If either is unavailable, no question is asked and the result is empty.
    const auto repository = app_.repositories().sales_repo();
    const auto store = app_.repositories().repo();
    auto former = repository && store ? sales::find_replaced_series(*repository, sales::Series(*store),
                      text_at(document_, "doc_type"), text_at(document_, "id"))
                                      : std::nullopt;
    // Empty both when there is no former series and when the user lets it run on; the caller has
    // nothing to change in either case.
    const bool ends = former
        && notify_confirm("Bisherige Serie",
            to_qt("Für diesen Kunden läuft schon „"
                + first_text(*former, {"template_label", "source_doc_number"})
                + "“. Geht sie weiter, bekommt er künftig beide Dokumente.\n\nSoll sie enden?"),
            this, {.ok_text = "Beenden", .cancel_text = "Weiterlaufen lassen", .loses_data = true});
    return ends ? former : std::nullopt;
}

void SeriesDialog::save()
{
    const auto fail = [this](const std::string& reason) {
        notify_error("Fehler", "Serie konnte nicht gespeichert werden:\n" + to_qt(reason), this);
    };
    // A problem is a sentence for the user; nothing has been asked or written at that point.
    auto [series, problem] = read_series_form(form_, stored_);
    if (!problem.empty()) {
        fail(problem);
        return;
    }
    // Adds what the form does not know: the document serving as template, and the target type,
    // which is INVOICE whatever type the source has.
    series.update(
        {{"source_doc_type", text_at(document_, "doc_type")}, {"source_doc_id", text_at(document_, "id")},
            {"source_snapshot_id", text_at(document_, "snapshot_id")},
            {"source_doc_number", text_at(document_, "number")},
            {"target_doc_type", sales::DocumentType::INVOICE}});
    try {
        // Only a new, active series raises the question. Changing a stored one or saving a paused
        // one leaves others untouched. It is asked before write access is requested, so the answer
        // alone changes nothing.
        auto replaced = stored_ || !form_.active ? std::nullopt : ask_for_end_of_former();
        // A null store ends the attempt with the dialog still open and all entries kept.
        const auto store = store_for_writing(app_, "Serie speichern", this);
        if (!store)
            return;
        sales::Series all(*store);
        // The new series goes first: if storing it throws, the former one has not been ended and
        // the customer keeps a running series.
        all.upsert_series_template(series);
        if (replaced) {
            (*replaced)["active"] = false;
            // Writes back the record that was found, with only "active" changed.
            all.upsert_series_template(*replaced);
        }
    } catch (const std::exception& error) {
        LOG.error("Serie nicht gespeichert: {}", error.what());
        fail(database::describe_failure(error));
        return;
    }
    // Reached only when every write went through; a failure has returned above.
    app_.notify("Serie gespeichert", Notice::ok);
    accept();
}

}
