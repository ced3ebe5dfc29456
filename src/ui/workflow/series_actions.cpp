/*
 * Creates document drafts from recurring series, either for one given series or for the first due
 * one that works. Both functions set up a SeriesRunner, which gets write access and the stores,
 * makes the draft and then tells the user about it. may_run() must have returned true before
 * anything else is called on the runner, because it fills the pointers the other methods use.
 */
#include "ui/workflow/series_actions.h"

#include "foundation/json_access.h"
#include "sales/related/series.h"
#include "sales/store/sales_repository.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/qt_text.h"

namespace orvedo::ui {

namespace {

// Upper limit for one run; due series beyond it are neither tried nor named.
constexpr int MOST_DUE = 50;

using Outcome = sales::SeriesDraft::Outcome;

class SeriesRunner {
public:
    SeriesRunner(AppContext& app, QWidget* window) : app_(app), window_(window) { }

    // Asked once, however many series are tried.
    bool may_run()
    {
        if (!app_.ensure_shared_db_write_allowed(QStringLiteral("Serienentwurf erstellen"), window_)) {
            app_.notify("Schreibzugriff erforderlich, Entwurf wurde nicht erstellt", Notice::warning);
            return false;
        }
        store_ = app_.repositories().repo();
        repository_ = app_.repositories().sales_repo();
        if (store_ && repository_)
            return true;
        notify_error("Fehler", "Serienfunktion ist für dieses Datenbackend nicht verfügbar.", window_);
        return false;
    }

    // Dereferences store_ without a check, as draft() does with both pointers; they are set by
    // may_run().
    database::Records due() const { return sales::Series(*store_).list_due_series_templates(MOST_DUE); }

    sales::SeriesDraft draft(long long series_id, sales::DueCheck due_check) const
    {
        return sales::draft_from_series(*repository_, *store_, series_id, due_check);
    }

    // A failure gets a dialog, any other outcome a short notice. What follows applies only when a
    // document was created.
    void show(const sales::SeriesDraft& draft) const
    {
        if (draft.outcome == Outcome::failed) {
            notify_warning("Kein Serienentwurf", to_qt(draft.message), window_);
            return;
        }
        app_.notify(to_qt(draft.message), draft.created() ? Notice::ok : Notice::info);
        if (!draft.created())
            return;
        // Announced before opening, and also when the series does not want its draft opened.
        app_.documents_changed();
        if (draft.wants_opening)
            app_.open_document(to_qt(draft.doc_type), to_qt(draft.doc_id));
        // Comes last and does not depend on opening, so doubts about a draft are shown either way.
        if (!draft.doubts.empty())
            notify_warning("Bitte prüfen", to_qt(draft.doubts), window_);
    }

private:
    AppContext& app_;
    QWidget* window_;
    std::shared_ptr<database::SQLiteStore> store_;
    std::shared_ptr<sales::SalesRepository> repository_;
};

}

void draft_series(AppContext& app, long long series_id, sales::DueCheck due_check, QWidget* window)
{
    SeriesRunner runner(app, window);
    if (runner.may_run())
        runner.show(runner.draft(series_id, due_check));
}

void draft_due_series(AppContext& app, QWidget* window)
{
    SeriesRunner runner(app, window);
    if (!runner.may_run())
        return;
    const auto due = runner.due();
    // Needs no return: the loop has nothing to do and the list of failures stays empty.
    if (due.empty())
        app.notify("Aktuell sind keine Serienrechnungen fällig", Notice::info);
    QStringList failures;
    // Stops at the first draft created. If the first of three due series fails and the second
    // works, the second is shown, the third is not tried, and the first is named in the warning at
    // the end.
    for (const Json& series : due) {
        const auto draft = runner.draft(as_int(get(series, "id")), sales::DueCheck::required);
        if (draft.created()) {
            runner.show(draft);
            break;
        }
        // Collects every outcome without a document, not just Outcome::failed.
        failures << to_qt(first_text(series, {"template_label", "source_doc_number", "source_doc_id"}) + ": "
            + draft.message);
    }
    if (!failures.isEmpty())
        notify_warning("Serien ohne neuen Entwurf", failures.join("\n\n"), window);
}

}
