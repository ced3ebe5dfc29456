#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/export_access.h"
#include "ui/exports/export_actions.h"
#include "ui/exports/period_choice.h"

#include <QWidget>

class QLabel;
class QMenu;
class QPushButton;

namespace orvedo::ui {

class DatevPanel;
class DocumentSelection;
class HistoryCard;
class PeriodFields;

// From here the user starts every export.
class ExportTab final : public QWidget,
                        public ExportAccess,
                        public ActivationConsumer,
                        public RuntimeRepoConsumer {
    Q_OBJECT

public:
    explicit ExportTab(AppContext& app, QWidget* parent = nullptr);

    void export_contacts(ContactExport which) override;
    void open_document_package() override;
    ExportEnd make_adviser_package(const Period& period, QWidget* parent) override;

    void on_tab_activated() override;
    void on_runtime_repo_rebind() override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_title_row();
    QWidget* build_actions();
    QLayout* build_primary_buttons();
    QLayout* build_menu_buttons();
    void fill_datev_menu(QMenu& menu);
    void fill_audit_menu(QMenu& menu);
    void fill_list_menu(QMenu& menu);
    QAction* add_entry(QMenu& menu, const QString& text, std::function<void()> action);

    void toggle_datev();
    // With the global period, at once.
    void run_now(const ExportAction& action, const std::string& company_id = {});
    // After asking for the period.
    void run_with_dialog(const ExportAction& action, const std::string& company_id = {});
    // The same for the company that is chosen for DATEV.
    void run_for_company(ExportAction action);
    // With the dialog, proposing the days that were typed there last.
    void ask_own_period(
        const ExportAction& action, PeriodTexts& own, const PeriodTexts& usual, QString preset);
    PeriodTexts global_period();
    void run_journal(const QString& suffix);
    void open_audit_zip();
    void open_datev_package(bool with_bookings);
    void open_settings();

    AppContext& app_;
    ExportRunner runner_;
    PeriodFields* period_;
    PeriodTexts package_period_; // of the document package, once the user has typed another than the year
    PeriodTexts audit_period_; // of the audit ZIP, once he has typed another than the global one
    DatevPanel* datev_;
    DocumentSelection* selection_;
    HistoryCard* history_;
    QPushButton* datev_button_ = nullptr;
    QLabel* status_;
};

}
