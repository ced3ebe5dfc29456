#pragma once

#include "ui/contacts/contact_rows.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/finance_access.h"

#include <functional>

namespace orvedo::ui {

// Where the user can go with the selected contact. Every refusal is told to him.
class ContactCommands {
public:
    // `way_back` describes the list as it is now.
    ContactCommands(AppContext& app, QWidget* parent, std::function<NavigationPayload()> way_back)
        : app_(app), parent_(parent), way_back_(std::move(way_back))
    {
    }

    std::function<void(const QString& text)> on_status;

    void select(std::optional<Contact> contact) { contact_ = std::move(contact); }

    void show_open_items() { open_finance(FinanceView::open_items); }
    void show_dunning() { open_finance(FinanceView::dunning); }
    void show_vendor_documents() { open_finance(FinanceView::incoming); }
    void reconcile() { open_finance(FinanceView::matching); }
    // The customer's invoices in the tab "Workflow".
    void show_invoices();
    // A new invoice in the editor, with the customer as its buyer.
    void start_invoice();

private:
    void open_finance(FinanceView view);
    void push_way_back();

    AppContext& app_;
    QWidget* parent_;
    std::function<NavigationPayload()> way_back_;
    std::optional<Contact> contact_;
};

}
