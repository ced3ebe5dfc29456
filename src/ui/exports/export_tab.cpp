/*
 * Puts the export page together and turns its buttons, menu entries and signals into actions for
 * one shared runner. The period reaches an export in different ways: run_now() takes the global
 * one at once, run_with_dialog() and ask_own_period() let the user change it first, and exports
 * from the document list go by filter or ids without a period. The company comes from the DATEV
 * panel, also for exports outside it and while it is hidden. Runner and document list write to the
 * same status line, and a run that has ended refreshes the history.
 */
#include "ui/exports/export_tab.h"

#include "exports/runs/export_period.h"
#include "ui/contracts/settings_access.h"
#include "ui/exports/datev_panel.h"
#include "ui/exports/document_selection.h"
#include "ui/exports/export_catalogue.h"
#include "ui/exports/history_card.h"
#include "ui/exports/period_dialog.h"
#include "ui/exports/period_fields.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/entry_menu.h"
#include "ui/widgets/look/flow_layout.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QScrollArea>

namespace orvedo::ui {

// Members are initialised in the order of their declaration, not in the order written here.
// runner_ and period_ therefore have to be declared before datev_, which is built with both.
ExportTab::ExportTab(AppContext& app, QWidget* parent)
    : QWidget(parent), app_(app), runner_(app, this),
      period_(new PeriodFields("global", preset_to_range(PERIOD_PRESETS.front()), this)),
      datev_(new DatevPanel(app, runner_, *period_)), selection_(new DocumentSelection(app)),
      history_(new HistoryCard(app)), status_(named(make_label("Bereit", TextRole::caption), "export_status"))
{
    setObjectName("exports");
    const auto tell = [this](const QString& text) { status_->setText(text); };
    runner_.on_status = selection_->on_status = tell;
    runner_.on_run = [this] { history_->refresh(); };
    // textChanged also fires when code sets a new text, not just when the user types, so the panel
    // hears of both.
    for (auto* day : {period_->first(), period_->last()})
        connect(day, &QLineEdit::textChanged, datev_, [this] { datev_->follow_global(); });

    auto* page = new QWidget;
    auto* cards = new QVBoxLayout(page);
    cards->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    cards->setSpacing(GAP_CARD);
    cards->addWidget(build_actions());
    for (auto* card : std::initializer_list<QWidget*>{selection_, history_}) {
        card->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum); // what is left over stays below
        cards->addWidget(card);
    }
    status_->setContentsMargins(GAP_CARD, 0, 0, 0);
    cards->addWidget(status_);
    cards->addStretch();
    auto* area = named(new QScrollArea, "export_page");
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus); // the buttons have it
    area->setWidget(page);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(build_title_row());
    column->addWidget(area, 1);

    // Joins a signal of the panel that has no arguments to a step of this tab, each under the same
    // guard.
    const auto on = [this](void (DatevPanel::*signal)(), auto act) {
        connect(datev_, signal, this, guarded("exports.datev", std::move(act)));
    };
    on(&DatevPanel::closed, [this] { toggle_datev(); });
    on(&DatevPanel::settings_wanted, [this] { open_settings(); });
    on(&DatevPanel::documents_wanted, [this] { open_datev_package(false); });
    on(&DatevPanel::adviser_package_wanted, [this] { open_datev_package(true); });
    connect(selection_, &DocumentSelection::export_wanted, this,
        guarded("exports.selection", [this](const std::string& type, const std::vector<std::string>& ids) {
            // The empty choice leaves the period at its default: the ids already say which
            // documents are meant.
            runner_.run_export_action(selection_action(type, ids), {}, this);
        }));
}

QWidget* ExportTab::build_title_row()
{
    auto* row = make_title_row();
    row->setSpacing(GAP_PAGE);
    row->addWidget(make_label("📤 Exportfunktionen", TextRole::page_title));
    row->addWidget(make_label("Belege • Stammdaten • GoBD/IDEA • DATEV", TextRole::muted), 1);
    return row->parentWidget();
}

QWidget* ExportTab::build_actions()
{
    auto* card = new Card("Exportfunktionen");
    auto* head = card->head();
    head->addWidget(make_label("Globaler Zeitraum", TextRole::section_title));
    const auto add = [&](const char* caption, QWidget* field) {
        head->addWidget(make_label(caption, TextRole::muted));
        head->addWidget(field);
    };
    add("Preset:", period_->preset());
    add("Von:", period_->first());
    add("Bis:", period_->last());
    card->body()->addLayout(build_primary_buttons());
    card->body()->addLayout(build_menu_buttons());
    // Hidden explicitly, so that isHidden() is true from the start; toggle_datev() and the menus
    // go by it.
    datev_->hide();
    card->body()->addWidget(datev_);
    return card;
}

QLayout* ExportTab::build_primary_buttons()
{
    auto* row = new FlowLayout(nullptr, GAP);
    const auto add = [&](const char* name, const char* text, Tone tone, auto slot) {
        auto* button = make_button(name, text, tone, Emphasis::soft, Place::bar);
        connect(button, &QPushButton::clicked, this, guarded("exports.primary", [this, slot] {
            attempt(this, {"Export", "Export fehlgeschlagen:\n"}, slot);
        }));
        button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        row->addWidget(button);
        return button;
    };
    // The company is read at the click, so a later choice in the panel counts. The label goes into
    // the action, the id into the job.
    add("adviser_package", "Steuerberater-Komplettpaket", Tone::success, [this] {
        const auto company = datev_->selected_company();
        run_now(adviser_package_action(company.label), company.id);
    });
    add("audit_package", "Prüfungs-Komplettpaket", Tone::success,
        [this] { run_now(audit_package_action()); });
    datev_button_
        = add("datev_bookings", "DATEV-Buchungsdatenexport", Tone::success, [this] { toggle_datev(); });
    datev_button_->setCheckable(true);
    add("document_package", "Belegpaket exportieren", Tone::info,
        [this] { run_now(document_package_action()); });
    return row;
}

QLayout* ExportTab::build_menu_buttons()
{
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    const auto add = [&](const char* name, const char* text, void (ExportTab::*fill)(QMenu&)) {
        auto* button = make_button(name, text, Tone::quiet);
        auto* menu = named(new QMenu(button), "export_menu");
        connect(button, &QPushButton::clicked, this, guarded("exports.menu", [this, button, menu, fill] {
            // An open DATEV panel is closed before the menu appears, through toggle_datev(), so
            // that its button is released too.
            if (!datev_->isHidden())
                toggle_datev();
            // The menu is filled anew at each click, so that its entries fit the present state,
            // such as whether the settings can be reached. clear() also deletes the old actions,
            // which belong to the menu, and their connections with them.
            menu->clear();
            (this->*fill)(*menu);
            menu->popup(below(*button));
        }));
        row->addWidget(button);
    };
    add("datev_menu", "DATEV ▾", &ExportTab::fill_datev_menu);
    // The doubled ampersand shows as one; a single one would mark a keyboard shortcut.
    add("audit_menu", "GoBD && Prüfung ▾", &ExportTab::fill_audit_menu);
    add("list_menu", "Finanzen && Listenexporte ▾", &ExportTab::fill_list_menu);
    auto* hint = new CutLabel("caption", "Hauptaktionen verwenden standardmäßig den globalen Zeitraum.");
    hint->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    row->addWidget(hint, 1);
    return row;
}

// Returns the entry so that the caller can still change it, as the audit menu does to disable one.
QAction* ExportTab::add_entry(QMenu& menu, const QString& text, std::function<void()> action)
{
    auto* entry = menu.addAction(text);
    connect(entry, &QAction::triggered, this, guarded("exports.entry", std::move(action)));
    return entry;
}

void ExportTab::fill_datev_menu(QMenu& menu)
{
    add_entry(menu, "DATEV-Belegpaket", [this] { open_datev_package(false); });
    add_entry(menu, "DATEV-Steuerberater-Paket", [this] { open_datev_package(true); });
    menu.addSeparator();
    add_entry(menu, "DATEV-Preflight", [this] { datev_->run_preflight(); });
    add_entry(menu, "DATEV-Einstellungen", [this] { open_settings(); });
}

void ExportTab::fill_audit_menu(QMenu& menu)
{
    add_entry(menu, "GoBD-Export Paket", [this] {
        // The scope is that of the document list, whatever the period.
        runner_.run_export_action(gobd_package_action(selection_->filter(), selection_->scope()), {}, this);
    });
    add_entry(menu, "IDEA-/Z3-Prüfungsdatenexport", [this] { run_now(idea_action()); });
    add_entry(menu, "Audit-Export ZIP", [this] { open_audit_zip(); });
    menu.addSeparator();
    // The entries are disabled if the settings cannot be reached while the menu is filled. The
    // click asks again and does nothing without them.
    for (const auto& [text, format] :
        {std::pair("Verfahrensdokumentation (Markdown)", ProcedureFormat::markdown),
            {"Verfahrensdokumentation (PDF)", ProcedureFormat::pdf}})
        add_entry(menu, text, [this, format = format] {
            if (auto* settings = app_.ask_neighbour<SettingsAccess>()) {
                settings->open_procedure_wizard(format);
                status_->setText("Verfahrensdokumentation gestartet");
            }
        })->setEnabled(app_.neighbour<SettingsAccess>());
    menu.addSeparator();
    // Created with new, because open() returns while the dialog is still on the screen.
    add_entry(menu, "Export-Historie", [this] { (new ExportHistoryDialog(app_, window()))->open(); });
}

void ExportTab::fill_list_menu(QMenu& menu)
{
    // The list of actions lives only as long as the loop, so each entry captures a copy of its
    // action. These lists run without a company, those of the next loop with the selected one.
    for (const auto& action : payment_list_actions())
        add_entry(menu, action.name, [this, action] { run_with_dialog(action); });
    for (const auto& action : invoice_list_actions())
        add_entry(menu, action.name, [this, action] { run_for_company(action); });
    menu.addSeparator();
    add_entry(menu, "Journal CSV", [this] { run_journal(".csv"); });
    add_entry(menu, "Journal XLSX", [this] { run_journal(".xlsx"); });
    constexpr std::pair<const char*, ContactExport> LISTS[]
        = {{"Kunden reduziert CSV", ContactExport::customers_reduced_csv},
            {"Kunden vollständig CSV", ContactExport::customers_full_csv},
            {"Kunden vollständig XLSX", ContactExport::customers_full_xlsx},
            {"Lieferanten reduziert CSV", ContactExport::vendors_reduced_csv},
            {"Lieferanten vollständig CSV", ContactExport::vendors_full_csv},
            {"Lieferanten vollständig XLSX", ContactExport::vendors_full_xlsx}};
    for (const auto& [text, which] : LISTS) {
        // Puts a line before the customers and before the vendors, so the reduced entry has to
        // stay the first of its group in LISTS.
        if (which == ContactExport::customers_reduced_csv || which == ContactExport::vendors_reduced_csv)
            menu.addSeparator();
        add_entry(menu, text, [this, which = which] { export_contacts(which); });
    }
    menu.addSeparator();
    add_entry(menu, "Mahnübersicht-Export", [this] { run_for_company(dunning_list_action()); });
}

// Opens or closes the panel, depending on isHidden(), which does not change when the whole tab
// goes out of sight. The panel is set up anew and the history refreshed before it is shown.
void ExportTab::toggle_datev()
{
    const bool open = datev_->isHidden();
    if (open) {
        datev_->start_anew();
        history_->refresh();
    }
    datev_->setVisible(open);
    // Set from the panel's state, since the panel is also closed by its own signal and by the
    // menus, where nobody clicked this button.
    datev_button_->setChecked(open);
}

// Without a period from resolve_period() nothing is started.
void ExportTab::run_now(const ExportAction& action, const std::string& company_id)
{
    if (const auto period = resolve_period(*period_, {}, this))
        runner_.run_export_action(action, {*period, company_id}, this);
}

// The global period goes in twice, as the proposal and as the global one the dialog knows;
// ask_own_period() is where the two can differ. The dialog gets the runner and starts the export
// itself.
void ExportTab::run_with_dialog(const ExportAction& action, const std::string& company_id)
{
    const auto global = global_period();
    show_period_dialog(runner_, action, {global, global, period_->preset()->currentText(), company_id}, this);
}

// Takes the action by value, because the note is extended here. A note that exists is kept and the
// panel's text follows on a new line; with an empty text from the panel the note stays as it is.
void ExportTab::run_for_company(ExportAction action)
{
    const auto company = datev_->selected_company();
    if (const auto whose = datev_->whose_figures(); !whose.isEmpty())
        action.note += (action.note.isEmpty() ? "" : "\n") + whose;
    run_with_dialog(action, company.id);
}

// Lets an export remember a period of its own in own. While own is incomplete, the usual period is
// proposed with the given preset; once it is complete, it is proposed as "Custom" and the usual
// one no longer counts.
void ExportTab::ask_own_period(
    const ExportAction& action, PeriodTexts& own, const PeriodTexts& usual, QString preset)
{
    const auto proposed = own.is_complete() ? own : usual;
    if (own.is_complete())
        preset = "Custom";
    // Stored only if the user changed the proposal. Otherwise a period that was merely accepted
    // would stick, and the dialog would stop following the usual one.
    if (const auto typed = show_period_dialog(runner_, action, {proposed, global_period(), preset}, this);
        typed != proposed)
        own = typed;
}

// follow_day() comes first, so that the texts are read after the fields have been brought up to
// the day.
PeriodTexts ExportTab::global_period()
{
    period_->follow_day();
    return period_->texts();
}

// A journal covers one document type, so "all types" is turned away with a hint, and the selection
// is unfolded for the choice. Year, status and search come from the same fields; the global period
// has no part in it.
void ExportTab::run_journal(const QString& suffix)
{
    const auto type = selection_->doc_type();
    if (type.empty()) {
        selection_->fold(false); // there he chooses it
        return notify_warning(
            "Hinweis", "Bitte wählen Sie einen Dokumenttyp (Rechnung/Angebot/Auftragsbestätigung).", this);
    }
    runner_.run_export_action(journal_action(type, selection_->filter(), suffix), {}, this);
}

void ExportTab::open_audit_zip()
{
    ask_own_period(audit_zip_action(), audit_period_, global_period(), period_->preset()->currentText());
}

// With bookings it is the adviser package, without them the document package. Both are asked for
// in the dialog, with the label in the action and the id for the job.
void ExportTab::open_datev_package(bool with_bookings)
{
    const auto company = datev_->selected_company();
    run_with_dialog(
        with_bookings ? datev_adviser_action(company.label) : datev_documents_action(company.label),
        company.id);
}

void ExportTab::open_settings()
{
    auto* settings = app_.ask_neighbour<SettingsAccess>();
    if (!settings)
        return;
    // Pushed only once the settings are known to be there, and before they are shown, while this
    // tab is still the current place.
    app_.push_way_back();
    settings->show_settings(SettingsPlace::datev);
    status_->setText("Einstellungen geöffnet");
}

// Master data has no period here, and no company is passed on.
void ExportTab::export_contacts(ContactExport which)
{
    runner_.run_export_action(contact_list_action(which), {}, this);
}

// Proposes the whole current year, in 2026 from "2026-01-01" to "2026-12-31", whatever the global
// period says. A changed period is kept in package_period_, apart from that of the audit export.
void ExportTab::open_document_package()
{
    const auto year = std::to_string(static_cast<int>(today().year()));
    ask_own_period(
        full_document_package_action(), package_period_, {year + "-01-01", year + "-12-31"}, "Custom");
}

// For callers that bring a period. The fields are set to it so that the page shows what is
// exported, but the run uses the given period itself, not the fields. Without a parent the dialogs
// belong to this tab.
ExportEnd ExportTab::make_adviser_package(const Period& period, QWidget* parent)
{
    period_->show_texts({exports::first_day(period), exports::last_day(period)});
    period_->show_preset("Custom");
    const auto company = datev_->selected_company();
    return runner_.run_export_action(
        adviser_package_action(company.label), {period, company.id}, parent ? parent : this);
}

void ExportTab::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    // The panel is given the width of the whole tab, also while it is hidden, so it fits when it
    // opens.
    datev_->fit(width());
}

void ExportTab::on_tab_activated()
{
    period_->follow_day();
    selection_->reload();
    history_->refresh();
    // A hidden panel can wait, since toggle_datev() calls start_anew() when it opens.
    if (!datev_->isHidden())
        datev_->refresh_companies(); // another database, or one company more
}

// A tab out of sight does nothing now; on_tab_activated() reads everything from the new database
// when the user comes back to it.
void ExportTab::on_runtime_repo_rebind()
{
    if (isVisible())
        on_tab_activated();
}

}
