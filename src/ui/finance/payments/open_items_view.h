#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"
#include "ui/contracts/latest_read.h"

class QLabel;
class QPushButton;

namespace orvedo::ui {

class ArtifactPreviewPanel;
class DocumentListView;
class InfoGrid;

// "Offene Posten": who still owes money, and what has come in for each invoice.
class OpenItemsView final : public FinancePage {
public:
    explicit OpenItemsView(AppContext& app, QWidget* parent = nullptr);

    void enter() override { enter_at({}); }
    void enter_at(const FinanceTarget& target) override;
    QWidget* make_tools() override;

private:
    QWidget* build_panel();
    void reload();
    void show_rows(std::vector<Json> rows);
    void select(const std::vector<Json>& rows);
    void read_payments();
    void open(FinanceView view);

    AppContext& app_;
    FinanceTarget target_; // the customer holds until the next entry, the invoice until it is selected
    DocumentListView* list_;
    ArtifactPreviewPanel* panel_;
    InfoGrid* lines_;
    DocumentListView* payments_;
    QPushButton* match_;
    QPushButton* remind_;
    QPushButton* refresh_;
    QLabel* filter_;
    Json selected_; // null while nothing is selected
    LatestRead details_reader_;
    LatestRead list_reader_;
};

}
