#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_page.h"
#include "ui/contracts/unsaved_work.h"

#include <QWidget>
#include <optional>

class QPushButton;

namespace orvedo::ui {

class PageSwitch;

// The tab "Finanzen": payments, reminders and receipts, one of them on display. Whoever sends the user here
// asks for a place with `open`.
class FinanceTab final : public QWidget,
                         public FinanceAccess,
                         public ActivationConsumer,
                         public ReceivedDocumentsConsumer,
                         public RuntimeRepoConsumer,
                         public UnsavedWork {
public:
    // The areas that live in folders of their own; one without a factory is not offered.
    struct Areas {
        FinancePageFactory dunning;
        FinancePageFactory incoming;
    };

    FinanceTab(AppContext& app, const Areas& areas, QWidget* parent = nullptr);

    void open(const FinanceTarget& target) override;
    void on_tab_activated() override;
    void on_received_document_changed(const std::string& id) override;
    void on_runtime_repo_rebind() override;
    bool confirm_leaving(const QString& action_name) override;

private:
    QWidget* build_title_row();
    void refresh_buttons();

    AppContext& app_;
    PageSwitch* areas_;
    QPushButton* package_;
    std::optional<FinanceTarget> target_; // until the tab is on display
    int sent_in_ = 0; // the visit that it began
};

}
