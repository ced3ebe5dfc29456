#pragma once

#include "sales/related/document_papers.h"
#include "ui/archive/archive_rows.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_access.h"
#include "ui/contracts/latest_read.h"
#include "ui/widgets/lists/own_choices.h"

#include <QTimer>

class QBoxLayout;
class QComboBox;
class QLayout;
class QLineEdit;
class QPushButton;

namespace orvedo::ui {

class ArchivePreview;
class DocumentListView;
struct ArchivePaper;

// The tab "Archiv": final and archived invoices with what was paid on them. Nothing here changes them.
class ArchiveTab final : public QWidget,
                         public ActivationConsumer,
                         public DocumentsConsumer,
                         public NavigationTarget,
                         public RuntimeRepoConsumer {
    Q_OBJECT

public:
    explicit ArchiveTab(AppContext& app, QWidget* parent = nullptr);
    ~ArchiveTab() override;

    void on_tab_activated() override;
    void on_documents_changed() override;
    void on_runtime_repo_rebind() override;
    void apply_navigation_payload(const NavigationPayload& payload) override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_head();
    QLayout* build_search();
    QLayout* build_filters();
    QPushButton* make_reload_button(const char* name, const char* text, int width);
    QWidget* build_list();
    QWidget* build_panel();

    ArchiveChoice choice() const;
    FilterState filters() const;
    void show_filters(const Json& filters);
    void reload();
    void show_listing(ArchiveListing& listing);
    void show_years(const std::vector<std::string>& years);
    bool select_invoice(const std::string& id, const std::string& number);
    void select(Json row);
    void show_selected();

    sales::DocumentPapers papers() const;
    void show_open_menu();
    void show_way_menu();
    void open(const ArchivePaper& paper);
    void use_as_template();
    void show_in_finance(FinanceView view);
    NavigationPayload state() const;

    AppContext& app_;
    QBoxLayout* head_;
    QLineEdit* search_;
    QComboBox* year_;
    QComboBox* status_;
    DocumentListView* list_;
    ArchivePreview* preview_;
    QPushButton* open_;
    QPushButton* template_;
    QPushButton* way_;

    std::pair<std::string, ArchiveChoice> shown_; // the database's stamp and the filter behind the list
    OwnChoices own_filters_; // those of before the way back
    std::optional<int> sent_in_; // the visit that the way back has begun
    Json selected_; // null while nothing is selected
    Json wanted_; // `id` and `number` of the invoice to select after the next reload
    QTimer reload_timer_;
    QTimer preview_timer_; // arrow keys pass over many rows
    LatestRead reader_;
};

}
