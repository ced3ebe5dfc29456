#include "ui/dashboard/dashboard_tab.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/related/series.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/finance_access.h"
#include "ui/contracts/settings_access.h"
#include "ui/contracts/workflow_access.h"
#include "ui/dashboard/closing_wizard.h"
#include "ui/dashboard/line_icon.h"
#include "ui/dashboard/todo_card.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/cut_label.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/scroll_page.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QStyle>
#include <algorithm>

namespace orvedo::ui {

namespace {

const Logger LOG("dashboard");

constexpr int SETTLE_MS = 160; // a save tells of itself more than once

QVBoxLayout* fill_card(QFrame* card, const QString& title)
{
    card->setProperty("role", "card");
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP_CARD);
    column->setSpacing(GAP);
    column->addWidget(make_label(title, TextRole::card_title));
    return column;
}

QLabel* add_value_row(QVBoxLayout* column, const QString& caption, const char* name)
{
    auto* row = new QHBoxLayout;
    auto* value = named(make_label("…", TextRole::section_title), name);
    auto* label = make_label(caption, TextRole::muted);
    label->setObjectName(QString(name) + "_caption");
    row->addWidget(label);
    row->addStretch();
    row->addWidget(value);
    column->addLayout(row);
    return value;
}

// Nothing will ever remind of it again.
bool may_skip(const Json& series, QWidget* window)
{
    const auto day = parse_date(text_at(series, "next_due_date")).value_or(today());
    return notify_confirm("Fälligkeit überspringen?",
        QString("Für „%1“ entsteht dann zum %2 kein Entwurf.")
            .arg(to_qt(text_or(first_text(series, {"template_label", "source_doc_number"}), "Serie")),
                to_qt(to_german(day))),
        window, {.ok_text = "Überspringen", .cancel_text = "Abbrechen", .loses_data = true});
}

void set_mark(QLabel* label, const QString& text, const char* mark)
{
    label->setText(text);
    label->setProperty("mark", mark);
    label->style()->unpolish(label); // asks the style sheet anew
    label->style()->polish(label);
}

QWidget* figure_card(const char* name, const QString& title, const QString& subtitle, const char* icon)
{
    auto* card = new QFrame;
    card->setProperty("role", "card");
    auto* row = new QHBoxLayout(card);
    row->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
    auto* column = new QVBoxLayout;
    column->setSpacing(0);
    column->addWidget(make_label(title, TextRole::section_title));
    column->addWidget(named(make_label("…", TextRole::value), name));
    auto* below = make_label(subtitle, TextRole::caption);
    below->setObjectName(QString(name) + "_subtitle");
    column->addWidget(below);
    row->addLayout(column, 1);

    auto* sign = new QLabel;
    sign->setProperty("role", "icon_tile");
    sign->setFixedSize(44, 44);
    sign->setAlignment(Qt::AlignCenter);
    sign->setPixmap(line_icon(icon).pixmap(20, 20));
    row->addWidget(sign);
    return card;
}

// A stored customer's name may be long; the whole of it is the tooltip.
QPushButton* document_row(const sales::ArchiveRow& document)
{
    using sales::DocumentType;
    const char* icon = document.doc_type == DocumentType::INVOICE ? "📄"
        : document.doc_type == DocumentType::OFFER                ? "📋"
                                                                  : "🧾";
    const auto customer = text_or(document.customer, "N/A");

    auto* button = named(new QPushButton, "recent_document");
    button->setProperty("role", "row");
    button->setAccessibleName(to_qt(document.number + " " + customer));
    button->setToolTip(to_qt(customer));
    auto* row = new QHBoxLayout(button);
    row->setContentsMargins(GAP, 0, GAP_CARD, 0);
    row->setSpacing(GAP);
    auto* name = new CutLabel("muted", to_qt(customer));
    auto* status = make_label(to_qt(document.status.substr(0, 3)), TextRole::heading);
    status->setProperty("mark", tone_name(document_status_tone(to_qt(document.status))));
    auto* id = named(make_label(QString("%1  %2").arg(icon, to_qt(document.number))), "recent_number");
    for (QLabel* label : {id, static_cast<QLabel*>(name), status}) {
        label->setAttribute(Qt::WA_TransparentForMouseEvents);
        row->addWidget(label, label == name ? 1 : 0);
    }
    return button;
}

// The customers begin one below the other.
void align_numbers(const QWidget& card)
{
    const auto numbers = card.findChildren<QLabel*>("recent_number");
    int widest = 140;
    for (const auto* number : numbers)
        widest = std::max(widest, number->sizeHint().width());
    for (auto* number : numbers)
        number->setMinimumWidth(widest);
}

}

DashboardTab::DashboardTab(AppContext& app, QWidget* parent) : QWidget(parent), app_(app)
{
    setObjectName("dashboard");
    auto* page = new ScrollPage;
    auto* column = page->column();
    column->addWidget(build_figure_cards());

    auto* panes = new QHBoxLayout;
    panes->setSpacing(GAP_CARD);
    auto* left = new QVBoxLayout;
    auto* right = new QVBoxLayout;
    for (auto* pane : {left, right}) {
        pane->setSpacing(GAP_CARD);
        panes->addLayout(pane, 1);
    }
    left->addWidget(build_quick_card());
    left->addWidget(build_recent_card(), 1);
    right->addWidget(build_closing_card());
    todos_ = new TodoCard({.open = [this](TodoTarget target) { open_todo(target); },
        .show_series = [this] { app_.show_neighbour<WorkflowAccess>(); },
        .draft =
            [this](long long series) {
                if (auto* workflow = app_.ask_neighbour<WorkflowAccess>())
                    workflow->draft_series(series);
            },
        .skip = [this](long long series) { skip_series(series); }});
    right->addWidget(todos_, 1);
    column->addLayout(panes, 1);

    auto* bottom = new QHBoxLayout;
    bottom->setSpacing(GAP_CARD);
    for (auto* card : {build_statistics_card(), build_gobd_card(), build_system_card()})
        bottom->addWidget(card, 1);
    column->addLayout(bottom);

    auto* outer = new QVBoxLayout(this);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->setSpacing(0);
    outer->addWidget(build_title_row());
    outer->addWidget(page, 1);

    update_timer_.setSingleShot(true);
    connect(&update_timer_, &QTimer::timeout, this, guarded("dashboard.update", [this] { update_all(); }));
    show_date();
}

DashboardTab::~DashboardTab() = default;

QWidget* DashboardTab::build_title_row()
{
    auto* row = make_title_row();
    row->addWidget(make_label("Dashboard Überblick", TextRole::page_title));
    row->addStretch();
    date_ = named(make_label({}, TextRole::muted), "date");
    row->addWidget(date_);
    return row->parentWidget();
}

QWidget* DashboardTab::build_figure_cards()
{
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP_CARD);
    row->addWidget(figure_card("invoices", "Rechnungen", "Gesamt", "quick_invoice"), 1);
    row->addWidget(figure_card("offers", "Angebote", "Offen", "quick_offer"), 1);
    row->addWidget(figure_card("customers", "Kunden", "Aktiv", "customers"), 1);
    row->addWidget(figure_card("revenue", "Umsatz MTD", "Dieser Monat", "revenue"), 1);
    return box;
}

QWidget* DashboardTab::build_quick_card()
{
    const auto finance = [this](FinanceView view) {
        return [this, view] {
            if (auto* tab = app_.ask_neighbour<FinanceAccess>()) {
                app_.push_way_back();
                tab->open({.view = view});
            }
        };
    };
    const auto einvoice
        = [this](const char* view) { return [this, view] { app_.open_erechnung_tab(view); }; };
    const struct {
        const char* name;
        const char* text;
        std::function<void()> open;
    } actions[] = {
        {"quick_invoice", "Rechnung", [this] { app_.new_invoice("INVOICE", true); }},
        {"quick_offer", "Angebot", [this] { app_.new_invoice("OFFER", true); }},
        {"quick_matching", "Bankabgleich", finance(FinanceView::matching)},
        {"quick_inbox", "E-Eingangsrechnungen prüfen", [this] { open_todo(TodoTarget::inbox); }},
        {"quick_open_items", "Offene Posten", finance(FinanceView::open_items)},
        {"quick_dunning", "Mahnwesen", finance(FinanceView::dunning)},
        {"quick_validator", "Validatoren", einvoice("validator")},
        {"quick_backup", "Backup && System",
            [this] {
                if (auto* tab = app_.ask_neighbour<SettingsAccess>()) {
                    app_.push_way_back();
                    tab->show_settings(SettingsPlace::system);
                }
            }},
    };
    auto* card = new QFrame;
    auto* grid = new QGridLayout;
    grid->setSpacing(GAP);
    int index = 0;
    for (const auto& [name, text, open] : actions) {
        auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
        button->setProperty("leading", true);
        button->setIcon(line_icon(name));
        button->setIconSize({20, 20});
        connect(button, &QPushButton::clicked, this, guarded("dashboard.quick", open));
        grid->addWidget(button, index / 2, index % 2);
        ++index;
    }
    fill_card(card, "Schnellzugriff")->addLayout(grid);
    return card;
}

QWidget* DashboardTab::build_closing_card()
{
    auto* card = new QFrame;
    auto* column = fill_card(card, "Abschluss & Steuerberater");
    auto* hint = make_label("Steuerberater-Paket oder Abschluss direkt vorbereiten.", TextRole::muted);
    hint->setWordWrap(true);
    column->addWidget(hint);
    auto* row = new QHBoxLayout;
    row->setSpacing(GAP);
    const auto add = [&](const char* name, const char* text, ClosingTarget target) {
        auto* button = make_button(name, text, Tone::normal, Emphasis::soft, Place::bar);
        connect(button, &QPushButton::clicked, this,
            guarded("dashboard.closing", [this, target] { open_closing_wizard(app_, target, this); }));
        row->addWidget(button, 1);
    };
    add("adviser_package", "Steuerberater-Paket", ClosingTarget::tax);
    add("prepare_closing", "Abschluss vorbereiten", ClosingTarget::month);
    column->addLayout(row);
    return card;
}

QWidget* DashboardTab::build_recent_card()
{
    auto* card = new QFrame;
    auto* column = fill_card(card, "Letzte Dokumente");
    recent_ = new QVBoxLayout;
    recent_->setSpacing(GAP_SMALL);
    column->addLayout(recent_);
    column->addStretch();
    return card;
}

QWidget* DashboardTab::build_statistics_card()
{
    auto* card = new QFrame;
    auto* column = fill_card(card, "Statistik");
    add_value_row(column, "Rechnungen", "statistics_invoices");
    add_value_row(column, "Angebote", "statistics_offers");
    add_value_row(column, "Umsatz", "statistics_revenue");
    column->addStretch();
    return card;
}

QWidget* DashboardTab::build_gobd_card()
{
    auto* card = new QFrame;
    auto* column = fill_card(card, "GoBD-Checkliste");
    column->addWidget(named(make_label("⚪  Backup-Pfad konfiguriert"), "backup_path"));
    column->addWidget(named(make_label("⚪  Letztes Backup < 7 Tage"), "backup_age"));
    column->addStretch();
    auto* button = make_button("configure_backup", "⚙️ Backup konfigurieren / bestätigen", Tone::quiet);
    connect(button, &QPushButton::clicked, this,
        guarded("dashboard.backup", [this] { open_todo(TodoTarget::backup); }));
    column->addWidget(button);
    return card;
}

QWidget* DashboardTab::build_system_card()
{
    auto* card = new QFrame;
    auto* column = fill_card(card, "System");
    add_value_row(column, "Datenbank:", "system_database");
    add_value_row(column, "Repository:", "system_repository");
    add_value_row(column, "Validatoren:", "system_validators");
    column->addStretch();
    auto* button = make_button("refresh", "Refresh", Tone::normal);
    connect(button, &QPushButton::clicked, this, [this] {
        asked_ = true;
        update_after(0);
    });
    column->addWidget(button);
    return card;
}

void DashboardTab::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    update_after(0);
}

// Hidden, it reads when the user comes back to it.
void DashboardTab::on_documents_changed()
{
    if (isVisible())
        update_after(SETTLE_MS);
}

void DashboardTab::update_after(int delay_ms)
{
    update_timer_.start(delay_ms);
}

void DashboardTab::update_all()
{
    show_date();
    // An empty database stands in for a team's that does not answer: its zeros would look as if all were
    // lost.
    auto store = app_.repositories().repo();
    auto documents = app_.repositories().sales_repo();
    if (store && is_failclosed_db(store->db_path())) {
        store = nullptr;
        documents = nullptr;
    }
    reader_.ask(
        [documents = std::move(documents), store = std::move(store), backup = read_backup_settings()] {
            return read_dashboard_figures(documents.get(), store.get(), backup, today());
        },
        [this](const DashboardFigures& figures) { show_figures(figures); });
}

void DashboardTab::show_figures(const DashboardFigures& figures)
{
    show_documents(figures.documents);
    findChild<QLabel*>("customers")->setText(to_qt(count_text(figures.customers)));
    show_backup(figures.backup);
    show_system(figures);
    todos_->show_figures(figures);
    if (!std::exchange(asked_, false))
        return;
    if (figures.documents)
        app_.notify("Dashboard aktualisiert", Notice::info);
    else
        app_.notify("Update-Fehler (Repo offline?)", Notice::warning);
}

void DashboardTab::show_documents(const std::optional<DocumentFigures>& documents)
{
    const auto show = [&](const char* name, const auto& text_of) {
        findChild<QLabel*>(name)->setText(documents ? text_of(*documents) : QString("—"));
    };
    const auto revenue = [](const DocumentFigures& figures) { return to_qt(euro_text(figures.revenue)); };
    show("invoices", [](const auto& figures) { return QString::number(figures.invoices); });
    show("offers", [](const auto& figures) {
        return QString("%1 von %2").arg(figures.draft_offers).arg(figures.offers);
    });
    show("revenue", revenue);
    show("statistics_invoices", [](const auto& figures) {
        return QString("%1 (%2 final)").arg(figures.invoices).arg(figures.final_invoices);
    });
    show("statistics_offers", [](const auto& figures) { return QString::number(figures.offers); });
    show("statistics_revenue", revenue);
    findChild<QLabel*>("revenue_subtitle")->setText(to_qt(month_name(today())));
    findChild<QLabel*>("statistics_revenue_caption")->setText("Umsatz " + to_qt(month_name(today())));
    show_recent(documents ? documents->recent : std::vector<sales::ArchiveRow>(),
        documents ? "Noch keine Dokumente." : "—");
}

void DashboardTab::show_recent(const std::vector<sales::ArchiveRow>& documents, const QString& none)
{
    while (auto* item = recent_->takeAt(0)) {
        delete item->widget();
        delete item;
    }
    for (const auto& document : documents) {
        auto* row = document_row(document);
        connect(row, &QPushButton::clicked, this,
            guarded("dashboard.recent", [this, document] { open_recent(document); }));
        recent_->addWidget(row);
    }
    align_numbers(*this);
    if (documents.empty())
        recent_->addWidget(make_label(none, TextRole::muted));
}

void DashboardTab::show_backup(const upkeep::BackupState& backup)
{
    findChild<QLabel*>("backup_path")
        ->setText(QString("%1  Backup-Pfad konfiguriert").arg(backup.path_configured ? "✅" : "❌"));
    const char* age = !backup.days_since ? "❌" : *backup.days_since < 7 ? "✅" : "⚠️";
    findChild<QLabel*>("backup_age")->setText(QString("%1  Letztes Backup < 7 Tage").arg(age));
}

void DashboardTab::show_system(const DashboardFigures& figures)
{
    const bool online = figures.documents.has_value();
    const auto show = [&](const char* name, bool good, const char* yes, const char* no) {
        set_mark(findChild<QLabel*>(name), good ? yes : no, good ? "success" : "error");
    };
    show("system_database", online, "Online", "Offline");
    show("system_repository", online, "Aktiv", "Inaktiv");
    show("system_validators", figures.validator_problem.empty(), "Verfügbar", "Nicht verfügbar");
    findChild<QLabel*>("system_validators")->setToolTip(to_qt(figures.validator_problem));
}

void DashboardTab::show_date()
{
    date_->setText(to_qt(to_german(today())));
}

// Only a draft can be worked on; any other document is shown among the rest.
void DashboardTab::open_recent(const sales::ArchiveRow& document)
{
    if (document.status == sales::DocumentStatus::DRAFT) {
        app_.open_document(to_qt(document.doc_type), to_qt(document.id));
        return;
    }
    app_.push_way_back();
    app_.show_neighbour<WorkflowAccess>(
        {{"doc_type", document.doc_type}, {"invoice_id", document.id}, {"invoice_number", document.number}});
}

void DashboardTab::open_todo(TodoTarget target)
{
    const auto finance = [this](const FinanceTarget& place) {
        if (auto* tab = app_.ask_neighbour<FinanceAccess>()) {
            app_.push_way_back();
            tab->open(place);
        }
    };
    const auto inbox = [this](const char* action) {
        if (!app_.ask_neighbour<EInvoiceAccess>())
            return;
        app_.push_way_back();
        app_.show_neighbour<EInvoiceAccess>(
            {{"target_outer_tab", "Eingangsrechnungen"}, {"target_subtab", "Inbox"}, {"action", action}});
    };
    switch (target) {
    case TodoTarget::receipts:
        return finance({.view = FinanceView::incoming, .filter = FinanceFilter::waiting});
    case TodoTarget::matching:
        return finance({.view = FinanceView::matching, .filter = FinanceFilter::waiting});
    case TodoTarget::dunning:
        return finance({.view = FinanceView::dunning, .filter = FinanceFilter::waiting});
    case TodoTarget::inbox:
        return inbox("dashboard_erechnung_inbox_review");
    case TodoTarget::inbox_without_xml:
        return inbox("dashboard_erechnung_inbox_no_xml");
    case TodoTarget::drafts: {
        const auto [from, to] = month_so_far(today());
        app_.push_way_back();
        app_.show_neighbour<WorkflowAccess>({{"action", "dashboard_drafts"}, {"filter_status", "DRAFT"},
            {"details", {{"date_from", from}, {"date_to", to}}}});
        return;
    }
    case TodoTarget::backup:
        if (auto* tab = app_.ask_neighbour<SettingsAccess>()) {
            app_.push_way_back();
            tab->show_settings(SettingsPlace::gobd);
        }
    }
}

void DashboardTab::skip_series(long long series_id)
{
    if (!app_.ensure_shared_db_write_allowed("Serienfälligkeit überspringen", this))
        return app_.notify("Schreibzugriff erforderlich, Fälligkeit wurde nicht geändert", Notice::warning);
    const auto store = app_.repositories().repo();
    if (!store)
        return;
    try {
        sales::Series series(*store);
        const auto find_due = [&] {
            for (auto& row : series.list_due_series_templates(500))
                if (number_at(row, "id") == series_id)
                    return std::move(row);
            return Json();
        };
        const auto due = find_due();
        if (!due.is_null() && !may_skip(due, this))
            return;
        if (!due.is_null() && find_due() == due) { // a colleague may have drafted it meanwhile
            series.skip_series_template_due(series_id);
            app_.notify("Fälligkeit übersprungen", Notice::info);
        } else
            app_.notify("Diese Serie ist aktuell nicht fällig oder bereits verarbeitet", Notice::info);
    } catch (const std::exception& error) {
        LOG.error("Serienfälligkeit überspringen fehlgeschlagen: {}", error.what());
        app_.notify("Fälligkeit konnte nicht übersprungen werden", Notice::warning);
    }
    update_after(0);
}

}
