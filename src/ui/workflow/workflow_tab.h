#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/latest_read.h"
#include "ui/contracts/workflow_access.h"
#include "ui/workflow/document_commands.h"
#include "ui/workflow/document_menus.h"
#include "ui/workflow/workflow_rows.h"

#include <QTimer>

class QComboBox;
class QGridLayout;
class QLabel;
class QPushButton;

namespace orvedo::ui {

class DocumentFilter;
class DocumentListView;
class DocumentPanel;
class SeriesBanner;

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

    void draft_series(long long series_id) override;
    void on_tab_activated() override;
    void on_documents_changed() override;
    void on_runtime_repo_rebind() override;
    void apply_navigation_payload(const NavigationPayload& payload) override;

private:
    using Stock = std::shared_ptr<const DocumentStock>;
    struct Question {
        Stock stock; // what was read last
        WorkflowFilter filter;
        int filter_revision = 0;
        int shown_revision = 0;
    };
    struct Listing {
        Stock stock;
        int filter_revision = 0;
        std::optional<std::vector<Json>> rows; // unset: the list shows them already
    };
    // On a worker.
    static Listing read(sales::SalesRepository* repository, const database::SQLiteStore* store,
        shared_db::SharedCacheService* cache, const Question& question);

    QWidget* build_title_row();
    QWidget* build_list();
    QWidget* build_panel();
    QWidget* build_status_bar();
    QPushButton* add_command(QPushButton* button, void (DocumentCommands::*command)());
    QPushButton* add_menu(QPushButton* button, std::vector<MenuEntry> (*entries)(DocumentCommands& commands));
    void connect_list();
    void arrange_columns();

    // Several wishes within the delay end in one reload.
    void reload_after(int delay_ms);
    void reload();
    void show_listing(Listing&& listing);

    // Compares type and id: an offer and an invoice may have the same number.
    bool select_document(const Json& wanted);
    void open_linked(const std::string& doc_type, const std::string& doc_id);
    void select(Json row);
    void read_info();
    void refresh_commands();
    void refresh_statuses();
    void choose_status(const QString& target);
    NavigationPayload state() const;

    AppContext& app_;
    DocumentCommands commands_;
    SeriesBanner* series_;
    DocumentFilter* filter_;
    DocumentListView* list_;
    DocumentPanel* panel_;
    QComboBox* status_;
    QPushButton* edit_;
    QPushButton* link_;
    QPushButton* template_;
    std::vector<QPushButton*> menus_;
    QLabel* count_;
    QLabel* updated_;

    std::optional<int> sent_in_; // the visit that a jump, or the way back, has begun
    Stock stock_;
    int filter_revision_ = 1; // counts the changes of the filter
    int shown_revision_ = 0;
    Json selected_; // null while nothing is selected
    Json select_next_; // `id`, `number` and maybe `doc_type` of the document to select after the next reload
    QTimer reload_timer_;
    QTimer info_timer_; // arrow keys pass over many rows
    LatestRead list_reader_;
    LatestRead info_reader_;
};

}
