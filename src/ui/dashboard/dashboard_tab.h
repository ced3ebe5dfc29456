#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/latest_read.h"
#include "ui/dashboard/dashboard_figures.h"

#include <QTimer>

class QGridLayout;
class QLabel;
class QPushButton;
class QVBoxLayout;

namespace orvedo::ui {

class TodoCard;

// The first tab: how the business stands, what waits, and short ways into the other tabs. It keeps no data of
// its own; the figures are read in the background while it is on display.
class DashboardTab final : public QWidget,
                           public ActivationConsumer,
                           public DocumentsConsumer,
                           public ReceivedDocumentsConsumer,
                           public RuntimeRepoConsumer {
    Q_OBJECT

public:
    explicit DashboardTab(AppContext& app, QWidget* parent = nullptr);
    ~DashboardTab() override;

    void on_tab_activated() override { update_after(0); }
    void on_documents_changed() override;
    void on_received_document_changed(const std::string&) override { on_documents_changed(); }
    void on_runtime_repo_rebind() override { update_after(0); }

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* build_title_row();
    QWidget* build_figure_cards();
    QWidget* build_quick_card();
    QWidget* build_closing_card();
    QWidget* build_recent_card();
    QWidget* build_statistics_card();
    QWidget* build_gobd_card();
    QWidget* build_system_card();

    // Several wishes within the delay end in one reading.
    void update_after(int delay_ms);
    void update_all();
    void show_figures(const DashboardFigures& figures);
    void show_documents(const std::optional<DocumentFigures>& documents);
    void show_recent(const std::vector<sales::ArchiveRow>& documents, const QString& none);
    void show_backup(const upkeep::BackupState& backup);
    void show_system(const DashboardFigures& figures);
    void show_date();

    void open_recent(const sales::ArchiveRow& document);
    void open_todo(TodoTarget target);
    void skip_series(long long series_id);

    AppContext& app_;
    QLabel* date_;
    TodoCard* todos_;
    QVBoxLayout* recent_;
    bool asked_ = false; // by the button "Refresh": the user is told of the end
    QTimer update_timer_;
    LatestRead reader_;
};

}
