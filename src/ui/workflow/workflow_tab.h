#pragma once

#include "foundation/worker_queue.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/workflow_access.h"
#include "ui/workflow/document_commands.h"
#include "ui/workflow/workflow_rows.h"

#include <QTimer>

class QComboBox;
class QLabel;
class QPushButton;

namespace orvedo::ui {

class DocumentFilter;
class DocumentListView;
class DocumentPanel;

// The stored offers, order confirmations and invoices: found, opened and moved on from here.
class WorkflowTab final : public QWidget,
                          public WorkflowAccess,
                          public ActivationConsumer,
                          public DocumentsConsumer,
                          public NavigationTarget,
                          public RuntimeRepoConsumer {
    Q_OBJECT

public:
    explicit WorkflowTab(AppContext& app, QWidget* parent = nullptr);
    ~WorkflowTab() override;

    bool change_status_for_document(const QString& doc_type, const QString& doc_id, const QString& current,
        const QString& target) override;
    void on_tab_activated() override { reload_after(0); }
    void on_documents_changed() override;
    void on_runtime_repo_rebind() override { reload_after(0); }
    void apply_navigation_payload(const NavigationPayload& payload) override;

private:
    QWidget* build_title_row();
    QWidget* build_content();
    QWidget* build_list();
    QWidget* build_panel();
    QWidget* build_status_bar();
    QPushButton* add_command(QLayout* row, QPushButton* button, void (DocumentCommands::*command)());
    void connect_list();
    void arrange_columns();

    // Several wishes within the delay end in one reload.
    void reload_after(int delay_ms);
    void reload();
    void show_rows(std::vector<Json> rows);
    void select_again();

    void select(Json row);
    void refresh_panel();
    void refresh_commands();
    void refresh_statuses();
    void choose_status(const QString& target);
    void reopen(DocumentEditorAccess& editor);
    void show_menu(const QPoint& position);

    AppContext& app_;
    DocumentCommands commands_;
    DocumentFilter* filter_;
    DocumentListView* list_;
    DocumentPanel* panel_;
    QComboBox* status_;
    QPushButton* open_;
    QPushButton* pdf_;
    QPushButton* template_;
    QPushButton* delete_;
    QLabel* count_;
    QLabel* updated_;

    Json selected_; // null while nothing is selected
    Json select_next_; // `id`, `number` and maybe `doc_type` of the document to select after the next reload
    QTimer reload_timer_;
    bool is_loading_ = false;
    bool is_outdated_ = false; // another reload is wanted since the running one began
    int selection_ = 0; // counts the selections, so that what is read for an earlier one is dropped
    // Last, and with a dispatcher of their own: the window's services end before its tabs do.
    QtDispatcher dispatcher_;
    WorkerQueue list_reader_{&dispatcher_};
    WorkerQueue info_reader_{&dispatcher_};
};

}
