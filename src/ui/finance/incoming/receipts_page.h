#pragma once

#include "ui/contracts/finance_page.h"
#include "ui/contracts/latest_read.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/finance/incoming/receipt_commands.h"

#include <QPointer>
#include <QTimer>

class QLabel;
class QPushButton;

namespace orvedo::ui {

class ArtifactPreviewPanel;
class DocumentListView;
class FindingsList;
class InfoGrid;
class MetadataEditor;
class MissingReport;

// The received documents: "Belege" in the tab "Finanzen", the inbox in the tab "E-Rechnung".
class ReceiptsPage final : public FinancePage,
                           public NavigationTarget,
                           public ReceivedDocumentsConsumer,
                           public RuntimeRepoConsumer,
                           public UnsavedWork {
    Q_OBJECT

public:
    ReceiptsPage(AppContext& app, ReceiptsMode mode, QWidget* parent = nullptr);

    void enter() override { enter_at({}); }
    void enter_at(const FinanceTarget& target) override;
    void on_received_document_changed(const std::string& id) override;
    void on_runtime_repo_rebind() override;
    bool confirm_leaving(const QString& action_name) override;
    // For the inbox: `incoming_id` is selected, `action` names what waits.
    void apply_navigation_payload(const NavigationPayload& payload) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* build_tools();
    QWidget* build_panel();
    QWidget* build_decision();
    QWidget* build_payments();
    QPushButton* add_button(QLayout* row, QPushButton* button, std::function<void()> run);

    void arrive();
    void look_at(const finance::Receipt& receipt, void (ReceiptCommands::*show)(const finance::Receipt&));

    void reload();
    struct Listing {
        std::vector<finance::Receipt> receipts;
        std::vector<Json> rows;
    };
    static Listing read_listing(const database::SQLiteStore& store, ReceiptsMode mode); // on a worker
    void show_listing(Listing&& listing);
    void follow_target();

    void clear_selection();
    void select(const std::vector<Json>& rows);
    void show_selected();
    void read_details();
    void refresh_buttons();
    void show_menu();
    std::vector<finance::Receipt> selected_receipts() const;
    const finance::Receipt* find(const std::string& id) const;

    void edit_metadata(const finance::Receipt& receipt);
    // False while the metadata editor is open for another document: that one stays selected.
    bool may_leave(const std::string& next_id, QWidget* parent);
    void open_report();

    struct Details;
    void show_check(const Details& details);

    AppContext& app_;
    ReceiptsMode mode_;
    ReceiptCommands commands_;
    FinanceTarget target_; // the vendor holds until the next entry, the document until it is selected
    QTimer arrival_; // the user has come by himself, unless a payload follows
    std::optional<int> looks_in_; // the visit in which a document was opened from the list
    std::string changed_elsewhere_; // what was checked or decided last: who comes finds it selected
    std::vector<finance::Receipt> receipts_;
    std::optional<finance::Receipt> selected_;
    bool can_make_vendor_ = false;
    bool has_one_payment_ = false;

    DocumentListView* list_;
    QLabel* vendor_filter_;
    ArtifactPreviewPanel* panel_;
    FindingsList* findings_ = nullptr; // only of the inbox: its documents were checked
    InfoGrid* lines_;
    DocumentListView* payments_;
    QPushButton* more_;
    QPushButton* accept_ = nullptr;
    QPushButton* reject_ = nullptr;
    QPushButton* accept_all_ = nullptr;
    QPushButton* reject_all_ = nullptr;
    QPushButton* unlink_;
    QPushButton* link_;
    QPointer<MetadataEditor> editor_;
    QPointer<MissingReport> report_;
    LatestRead details_reader_;
    LatestRead list_reader_;
};

}
