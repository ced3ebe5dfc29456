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

    // Of the open document, which keeps its buyer while another customer is entered here.
    const sales::PartyForms& party_forms() const override;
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
    // Changes the record, shows it and tells the neighbouring tabs.
    void change_forms(const std::function<void(sales::PartyForms&)>& change, ChangedBy by = ChangedBy::user);
    void tell_neighbours(const std::function<void(PartyConsumer&)>& news) const;
    void tell_lists_changed() const;
    // A customer who is entered here is not the buyer of the open document; one who is chosen becomes it.
    void enter_other_customer();
    void choose_buyer() { enters_other_ = is_own_buyer_ = false; }
    bool enters_other_customer() const { return enters_other_; }
    bool shows_document_buyer() const { return has_open_document() && !enters_other_; }
    // Runs what the user asked for. A failure ends in a message that begins with that text.
    void attempt(const QString& failure, const std::function<void()>& operation);
    // While a document is open, the forms belong to it.
    bool has_open_document() const;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void take_typed_buyer();
    void put_buyer_aside(const sales::PartyForms& next);
    void show_own_buyer();
    QWidget* build_page();
    void show_record();

    AppContext& app_;
    std::filesystem::path database_; // whose rows the forms name
    sales::PartyForms forms_;
    std::unique_ptr<CustomerActions> customers_;
    std::unique_ptr<CompanyActions> companies_;
    bool is_own_buyer_ = false; // he was typed here, and no document has him yet
    std::vector<sales::PartyForms> own_buyers_; // such ones, while the fields show a document's buyer
    bool enters_other_ = false; // the fields show somebody else than the document's buyer
    sales::PartyForms document_buyer_; // as the document has him; the seller does not count
    mutable sales::PartyForms document_forms_; // what `party_forms` answers then
    int columns_ = 0;
};

}
