#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/party_access.h"
#include "ui/contracts/unsaved_work.h"

#include <QWidget>
#include <functional>
#include <memory>
#include <vector>

class QBoxLayout;

namespace orvedo::ui {

class CompanyActions;
class CustomerActions;

// The tab "Stammdaten": the buyer and the seller of the open document, and the customers and companies that
// are kept to fill them. It owns the record of both parties; the fields show it.
class MasterDataTab final : public QWidget,
                            public PartyAccess,
                            public RuntimeRepoConsumer,
                            public UnsavedWork {
    Q_OBJECT

public:
    explicit MasterDataTab(AppContext& app, QWidget* parent = nullptr);
    ~MasterDataTab() override;

    const sales::PartyForms& party_forms() const override { return document_; }
    void set_party_forms(const sales::PartyForms& forms) override;
    std::vector<parties::PartyEntry> customers() const override;
    std::vector<parties::PartyEntry> companies() const override;
    void select_customer(const parties::PartyKey& customer) override;
    void select_company(const parties::PartyKey& company) override;
    void show_own_forms() override;
    void show_customer_form() override;
    void show_company_form() override;
    void on_customers_stored(const parties::PartyKey& customer) override;
    void on_runtime_repo_rebind() override;
    bool confirm_leaving(const QString& action_name) override;

    // For the actions of the two halves.
    AppContext& app() const { return app_; }
    std::shared_ptr<database::SQLiteStore> store() const; // throws without one
    bool may_write();
    // Shows the change. The document gets it, unless the fields show another party beside it.
    void change_forms(const std::function<void(sales::PartyForms&)>& change, ChangedBy by);
    void take_forms(ChangedBy by);
    void change_document(const std::function<void(sales::PartyForms&)>& change); // the fields stay
    void tell_neighbours(const std::function<void(PartyConsumer&)>& news) const;
    void tell_lists_changed() const;
    // Asks before data are given up that are stored nowhere.
    bool may_lose(const QString& title, const QString& data);
    // Runs what the user asked for. A failure ends in a message that begins with that text.
    void attempt(const QString& failure, const std::function<void()>& operation);
    bool has_open_document() const;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* build_page();
    void show_record();

    AppContext& app_;
    std::filesystem::path database_; // whose rows the forms name
    sales::PartyForms document_; // the parties of the open document or, while there is none, of the next one
    sales::PartyForms forms_; // what the fields show
    std::unique_ptr<CustomerActions> customers_;
    std::unique_ptr<CompanyActions> companies_;
    int columns_ = 0;
};

}
