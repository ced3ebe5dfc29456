/*
 * A modal dialog that picks a period, previews what is still open in it and has the export tab
 * write the package for the tax adviser. Choosing a target or a quick period fills the two date
 * fields; they are the one source of the period, read anew for each preview and each run. The
 * preview is read on a worker and comes back as a value, so widgets are touched only by the
 * dialog's own code. Running needs a valid period, the export tab and the right to write.
 */
#include "ui/dashboard/closing_wizard.h"

#include "foundation/log.h"
#include "foundation/settings/mode_paths.h"
#include "sales/document/lifecycle.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/export_access.h"
#include "ui/contracts/latest_read.h"
#include "ui/dashboard/dashboard_figures.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabBar>

namespace orvedo::ui {

namespace {

using std::chrono::last;
using std::chrono::months;

const Logger LOG("closing_wizard");

// Spans `count` whole months from the first day to the last. April with a count of 3 adds 2
// months, which gives 1 April to 30 June.
Period month_of(std::chrono::year_month month, int count = 1)
{
    return {Date(month / 1), Date((month + months(count - 1)) / last)};
}

// Only the first ten characters count, so a time after the date does no harm. Both ends belong to
// the period, a missing end leaves that side open, and a text without a readable date is never in
// it.
bool is_in(const std::string& text, const Period& period)
{
    const auto date = parse_date(std::string_view(text).substr(0, 10));
    return date && (!period.first || *date >= *period.first) && (!period.last || *date <= *period.last);
}

const char* name_of(ClosingTarget target)
{
    return target == ClosingTarget::tax ? "tax" : target == ClosingTarget::month ? "month" : "quarter";
}

// What the worker hands to the dialog, free of any tie to the database.
struct Preview {
    int closed_invoices = 0;
    std::vector<DashboardTodo> todos;
};

// On a worker.
Preview read_preview(const sales::SalesRepository& repository, const database::SQLiteStore& store,
    const BackupSettings& backup, const Period& period)
{
    Preview preview;
    // These figures are as of today and know nothing of the period. Only the number of drafts is
    // replaced below.
    auto figures = read_dashboard_figures(&repository, &store, backup, today());
    int drafts = 0;
    for (const char* type :
        {sales::DocumentType::INVOICE, sales::DocumentType::OFFER, sales::DocumentType::OC})
        for (const auto& row : repository.list_documents_strict(type)) {
            if (!is_in(row.date, period))
                continue;
            // Drafts are counted over all three types, closed ones only for invoices. A draft
            // offer and a final invoice in the period give 1 and 1.
            drafts += row.status == sales::DocumentStatus::DRAFT;
            preview.closed_invoices += row.doc_type == sales::DocumentType::INVOICE
                && (row.status == sales::DocumentStatus::FINAL
                    || row.status == sales::DocumentStatus::ARCHIVED);
        }
    // Without document figures there is no place for the number of drafts, and the to-dos come
    // from the other figures alone.
    if (figures.documents)
        figures.documents->drafts = drafts;
    preview.todos = build_todos(figures);
    return preview;
}

// Every change ends in `refresh`, which checks the fields, sets the state of the run button and
// asks for a new preview. `run` does not depend on the preview: it reads the fields itself.
class ClosingWizard final : public QDialog {
public:
    ClosingWizard(AppContext& app, ClosingTarget target, BackupSettings backup, QWidget* parent)
        : QDialog(parent), app_(app), backup_(std::move(backup)), target_(target)
    {
        setObjectName("closing_wizard");
        setWindowTitle("Abschluss & Steuerberater");
        resize(640, 620);
        column_ = new QVBoxLayout(this);
        column_->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column_->setSpacing(GAP);
        column_->addWidget(make_label("✅ Abschluss & Steuerberater", TextRole::page_title));
        // For the tax target the choice is left out and the numbering closes up: three steps
        // instead of four.
        int step = 1;
        if (target != ClosingTarget::tax)
            build_target(step++);
        build_period(step++);
        build_preview(step++);
        build_execution(step);
        // Has to come last: it fills and reads widgets that the builders above have just made.
        set_period(first_period(target), "Preview aktualisiert");
    }

private:
    void add_heading(int step, const char* text)
    {
        column_->addSpacing(GAP_SMALL);
        column_->addWidget(make_label(QString("%1) %2").arg(step).arg(text), TextRole::card_title));
    }

    void build_target(int step)
    {
        add_heading(step, "Ziel wählen");
        auto* targets = named(new QTabBar, "target");
        set_tab_look(targets, TabLook::segments);
        // The index of a tab is cast to `ClosingTarget` below, so the tabs must stand in the order
        // of that enum.
        for (const auto target : {ClosingTarget::month, ClosingTarget::quarter})
            targets->addTab(name_of(target));
        // Connected after the tabs are added, because the first tab of a `QTabBar` already emits
        // `currentChanged`, and the date fields do not exist at that point.
        connect(targets, &QTabBar::currentChanged, this, guarded("closing.target", [this](int index) {
            target_ = ClosingTarget(index);
            set_period(first_period(target_), "Zeitraum aus Zielwahl übernommen");
        }));
        column_->addWidget(targets, 0, Qt::AlignLeft);
    }

    void build_period(int step)
    {
        add_heading(step, "Zeitraum");
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        from_ = named(new QLineEdit, "date_from");
        to_ = named(new QLineEdit, "date_to");
        row->addWidget(captioned("Von (YYYY-MM-DD)", from_));
        row->addWidget(captioned("Bis", to_));
        column_->addLayout(row);
        // Fires on Enter or when the field loses the focus, not at each key, so a half-typed date
        // starts no read.
        for (auto* field : {from_, to_})
            connect(
                field, &QLineEdit::editingFinished, this, guarded("closing.period", [this] { refresh(); }));

        constexpr std::pair<const char*, ClosingPeriod> CHOICES[]
            = {{"Aktueller Monat", ClosingPeriod::this_month}, {"Letzter Monat", ClosingPeriod::last_month},
                {"Aktuelles Quartal", ClosingPeriod::this_quarter},
                {"Letztes Quartal", ClosingPeriod::last_quarter}};
        auto* choices = new QGridLayout;
        choices->setSpacing(GAP);
        for (const auto& [text, period] : CHOICES) {
            auto* button = make_button("period_choice", text, Tone::quiet);
            // The period is copied into the handler, which outlives the loop.
            connect(button, &QPushButton::clicked, this, guarded("closing.choice", [this, period = period] {
                set_period(period, "Zeitraum per Schnellwahl gesetzt");
            }));
            // The count before adding gives the cell: buttons 0 to 3 go to row 0 column 0, row 0
            // column 1, row 1 column 0 and row 1 column 1.
            choices->addWidget(button, choices->count() / 2, choices->count() % 2);
        }
        column_->addLayout(choices);
    }

    void build_preview(int step)
    {
        add_heading(step, "Vorschau");
        preview_ = named(new QPlainTextEdit, "preview");
        preview_->setReadOnly(true);
        column_->addWidget(preview_, 1);
        auto* refresh_preview = make_button("refresh_preview", "Preview aktualisieren", Tone::quiet);
        connect(
            refresh_preview, &QPushButton::clicked, this, guarded("closing.preview", [this] { refresh(); }));
        column_->addWidget(refresh_preview, 0, Qt::AlignLeft);
    }

    void build_execution(int step)
    {
        add_heading(step, "Ausführen");
        status_ = named(make_label({}, TextRole::muted), "status");
        status_->setWordWrap(true);
        column_->addWidget(status_);
        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        run_ = make_button("run", "Ausführen …", Tone::accent, Emphasis::filled, Place::dialog);
        // Without the export tab there is nobody to write the package. `refresh` applies the same
        // condition together with the period.
        run_->setEnabled(app_.neighbour<ExportAccess>());
        connect(run_, &QPushButton::clicked, this, guarded("closing.run", [this] { run(); }));
        auto* history
            = make_button("history", "Export-Historie öffnen", Tone::quiet, Emphasis::soft, Place::dialog);
        connect(history, &QPushButton::clicked, this, guarded("closing.history", [this] {
            // Closes the wizard before the other tab is shown, so the modal dialog no longer
            // blocks it. The object itself lives until `exec` has returned.
            accept();
            show_exports();
        }));
        auto* close = make_button("close", "Schließen", Tone::quiet, Emphasis::soft, Place::dialog);
        connect(close, &QPushButton::clicked, this, &QDialog::reject);
        row->addWidget(run_);
        row->addWidget(history);
        row->addStretch();
        row->addWidget(close);
        column_->addLayout(row);
    }

    void set_period(ClosingPeriod choice, const char* done)
    {
        // `closing_period` fills both ends, so they can be dereferenced. Setting text in code
        // emits no `editingFinished`, which is why `refresh` is called by hand.
        const auto period = closing_period(choice, today());
        from_->setText(to_qt(to_iso(*period.first)));
        to_->setText(to_qt(to_iso(*period.last)));
        refresh(done);
    }

    // Nothing while a field holds no date or the end comes first.
    std::optional<Period> period() const
    {
        // Marks the faulty fields and derives the answer from the marks. From 1 May to 30 April
        // marks only the end; the same day in both fields is a valid period.
        const Period period{
            parse_date(from_qt(from_->text().trimmed())), parse_date(from_qt(to_->text().trimmed()))};
        set_invalid(from_, !period.first);
        set_invalid(to_, !period.last || (period.first && *period.last < *period.first));
        if (is_invalid(from_) || is_invalid(to_))
            return {};
        return period;
    }

    // The status says `done` as soon as the preview shows the period.
    void refresh(const char* done = "Preview aktualisiert")
    {
        const auto wanted = period();
        run_->setEnabled(wanted && app_.neighbour<ExportAccess>());
        const auto repository = app_.repositories().sales_repo();
        const auto store = app_.repositories().repo();
        // Comes before the checks, so that the answer to an older question does not replace the
        // message below.
        reader_.forget();
        if (!wanted || !repository || !store || is_failclosed_db(store->db_path())) {
            status_->setText(
                wanted ? "Die Datenbank ist nicht verfügbar." : "Bitte einen gültigen Zeitraum eingeben.");
            return;
        }
        status_->setText("Bereit für Preview");
        // The worker gets shared pointers and copies but neither `this` nor a widget; the pointers
        // keep repository and store alive while it reads. `done` is kept as a bare pointer until
        // the answer comes, so callers must pass text that lasts, such as a literal.
        reader_.ask([repository, store, backup = backup_,
                        period = *wanted] { return read_preview(*repository, *store, backup, period); },
            [this, done](const Preview& preview) {
                show_preview(preview);
                status_->setText(done);
            },
            [this](const std::exception& error) {
                status_->setText("Vorschau nicht lesbar: " + reason_of(error));
            });
    }

    void show_preview(const Preview& preview)
    {
        // Shows the fields as they stand when the answer arrives. This text is only for reading;
        // no later step takes anything from it.
        QStringList lines = {QString("Ziel: %1").arg(name_of(target_)),
            QString("Zeitraum: %1 bis %2").arg(from_->text(), to_->text()),
            QString("Final/Archived Rechnungen: %1").arg(preview.closed_invoices), "",
            "Geplante Outputs:", "- Steuerberater-Komplettpaket (kanonischer Exportpfad)",
            "- Export-Historie Eintrag (sofern Service verfügbar)", "", "To-dos:"};
        for (const auto& todo : preview.todos)
            lines << QString("%1 %2 | Count=%3")
                         .arg(severity_icon(todo.severity, todo.count), to_qt(todo.title),
                             to_qt(count_text(todo.count)));
        preview_->setPlainText(lines.join("\n"));
    }

    void show_exports()
    {
        // Already there: another entry for the way back would only lead to the same tab.
        if (app_.is_neighbour_shown<ExportAccess>())
            return;
        // The way back has to be noted before the tab changes, or it would name the export tab
        // itself.
        app_.push_way_back();
        if (app_.show_neighbour<ExportAccess>())
            app_.notify("Export geöffnet", Notice::info); // the wizard may cover it
    }

    void run()
    {
        // Checked again, since the fields decide what is exported and not the last preview.
        const auto wanted = period();
        auto* exports = app_.ask_neighbour<ExportAccess>();
        if (!wanted || !exports)
            return;
        // Comes before the question of rights, so that a reader also ends up in the export tab,
        // where the status text sends him.
        show_exports();
        if (!app_.may_write())
            return status_->setText("Reader-Modus: Preview-only. Wechsel in Export-Tab.");
        // Preset to failed, so an exception is logged and then told to the user in the same way as
        // a failure that the export tab reports.
        auto end = ExportEnd::failed;
        try {
            end = exports->make_adviser_package(*wanted, this);
        } catch (const std::exception& error) {
            LOG.error("Dashboard Abschluss-Ausführung fehlgeschlagen: {}", error.what());
        }
        // Each outcome sets the status line. Only a failure is also announced by the window, and
        // only a written package adds to the preview.
        switch (end) {
        case ExportEnd::written:
            status_->setText("Abschluss über Export-Tab gestartet");
            preview_->appendPlainText(
                "\n\nErgebnis:\n- Steuerberater-Komplettpaket über kanonischen Exportpfad gestartet.");
            break;
        case ExportEnd::cancelled:
            status_->setText("Abgebrochen - es wurde nichts geschrieben");
            break;
        case ExportEnd::failed:
            status_->setText("Ausführung fehlgeschlagen - Preview bleibt verfügbar");
            app_.notify("Ausführung fehlgeschlagen", Notice::warning);
            break;
        }
    }

    // Held by reference, so the context must outlive the dialog.
    AppContext& app_;
    BackupSettings backup_;
    // Decides the proposed period and the first line of the preview. The export is given the
    // period alone.
    ClosingTarget target_;
    QVBoxLayout* column_;
    // Null until the builders have run; from then on Qt owns the widgets as children of the
    // dialog.
    QLineEdit* from_ = nullptr;
    QLineEdit* to_ = nullptr;
    QPlainTextEdit* preview_ = nullptr;
    QLabel* status_ = nullptr;
    QPushButton* run_ = nullptr;
    // Declared last and so destroyed first, while the widgets that its callbacks use still exist.
    LatestRead reader_;
};

}

ClosingPeriod first_period(ClosingTarget target)
{
    // The tax target proposes the last complete month, the other two the period that is still
    // running.
    switch (target) {
    case ClosingTarget::tax:
        return ClosingPeriod::last_month;
    case ClosingTarget::quarter:
        return ClosingPeriod::this_quarter;
    default:
        return ClosingPeriod::this_month;
    }
}

Period closing_period(ClosingPeriod period, Date today)
{
    const auto month = today.year() / today.month();
    // Steps back to the first month of the quarter: August gives (8 - 1) % 3 = 1, so one month
    // back to July. The month is made unsigned because a calendar month allows no such arithmetic.
    const auto quarter = month - months((unsigned(today.month()) - 1) % 3);
    switch (period) {
    case ClosingPeriod::last_month:
        return month_of(month - months(1));
    case ClosingPeriod::this_quarter:
        return month_of(quarter, 3);
    case ClosingPeriod::last_quarter:
        // Calendar months carry over the year: in February the quarter starts in January, and
        // three months earlier is October of the year before, so the period runs to 31 December.
        return month_of(quarter - months(3), 3);
    default:
        return month_of(month);
    }
}

void open_closing_wizard(AppContext& app, ClosingTarget target, QWidget* parent)
{
    // The backup settings are read once here and hold for every preview of this dialog. `exec`
    // returns only when it is closed, so it can live on the stack.
    ClosingWizard(app, target, read_backup_settings(), parent).exec();
}

}
