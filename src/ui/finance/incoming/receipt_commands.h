#pragma once

#include "parties/vendors.h"
#include "ui/contracts/app_context.h"
#include "ui/finance/incoming/receipt_rows.h"

#include <functional>
#include <span>

namespace orvedo::ui {

// What the user can do with received documents. Each command asks whether writing is allowed, tells what came
// of it and lets every view of received documents read them anew.
class ReceiptCommands {
public:
    ReceiptCommands(AppContext& app, QWidget* parent) : app_(app), parent_(parent) { }

    using Receipts = std::vector<finance::Receipt>;

    // The decision on e-invoices; for several the outcome is summed up.
    void accept(const Receipts& receipts);
    void reject(const Receipts& receipts);
    // True when the document is gone.
    bool remove(const finance::Receipt& receipt);

    void open_file(const finance::Receipt& receipt);
    void open_in_einvoices(const finance::Receipt& receipt);
    void show_history(const finance::Receipt& receipt);

    void open_vendor(const finance::Receipt& receipt);
    void make_vendor(const finance::Receipt& receipt);
    void assign_vendor(const finance::Receipt& receipt);
    void copy_from_payment(const finance::Receipt& receipt);

    // Leads to the bank transactions, where the document waits for its payment.
    void find_payment(const finance::Receipt& receipt);
    void unlink(const finance::Receipt& receipt, const Json& payment);

    // Lets the user choose a scan or photo, for that payment if one is named. Answers the new document's id.
    std::string add_receipt(const Json& payment = nullptr, QWidget* parent = nullptr);

private:
    struct DecisionTexts {
        const char* action;
        const char* counted; // how the summary calls those decided
        const char* refused; // title
        const char* done;
    };
    template <class Decide>
    void decide(const Receipts& receipts, const DecisionTexts& texts, Decide decide_on);
    bool show_in_einvoices(const finance::Receipt& receipt);
    // Before any question. False when the user has been told that he may not.
    bool may_write(const char* action);
    // The work with the stores of the moment; what it throws is told, below the text if there is one. False
    // then.
    bool write(const char* action, const char* failure,
        const std::function<void(database::SQLiteStore& store)>& work, QWidget* parent = nullptr);

    AppContext& app_;
    QWidget* parent_;
};

// The seller as a new vendor, from the e-invoice where there is one, with a free number.
parties::Vendor vendor_prefill(const database::SQLiteStore& store, const Json& document);

}
