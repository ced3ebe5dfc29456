#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"
#include "ui/contracts/latest_read.h"
#include "ui/finance/dunning/dunning_rows.h"

class QLabel;
class QPushButton;

namespace orvedo::ui {

class ArtifactPreviewPanel;
class DocumentListView;
class InfoGrid;

// "Mahnwesen": who has to be reminded, and the letters that have gone out.
class DunningView final : public FinancePage {
public:
    explicit DunningView(AppContext& app, QWidget* parent = nullptr);

    void enter() override { enter_at({}); }
    void enter_at(const FinanceTarget& target) override;
    QWidget* make_tools() override;

    // What is known of the selected invoice beyond its row.
    struct Letters {
        std::string invoice_pdf;
        std::string hint; // why there is no invoice PDF
        std::vector<finance::DunningEvent> events;
    };

private:
    QWidget* build_panel();
    void reload();
    struct Listing {
        std::vector<finance::DunningItem> items;
        std::vector<Json> rows;
    };
    void show_listing(Listing&& listing);
    void select(const std::vector<Json>& rows);
    void read_letters();
    void show_letters(const Letters& letters);

    const finance::DunningItem* selected() const; // none while none is selected
    void send_standard_letter();
    void adjust_letter();
    void show_next();
    void open_letter(const std::string& path);
    void open_last_letter();

    AppContext& app_;
    FinanceTarget target_; // the customer holds until the next entry, the invoice until it is selected
    DocumentListView* list_;
    ArtifactPreviewPanel* panel_;
    InfoGrid* lines_;
    QLabel* hint_;
    DocumentListView* history_;
    std::vector<QPushButton*> commands_;
    QLabel* filter_;

    std::vector<finance::DunningItem> items_;
    std::string selected_;
    std::string last_letter_;
    bool tells_of_empty_history_ = false; // the user has asked for it
    LatestRead letters_reader_;
    LatestRead list_reader_;
};

}
