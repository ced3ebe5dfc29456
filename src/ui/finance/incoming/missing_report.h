#pragma once

#include "ui/contracts/latest_read.h"
#include "ui/finance/incoming/receipt_commands.h"

#include <QDialog>

class QLabel;

namespace orvedo::ui {

class DocumentListView;

// What to do with the document that the user has chosen in the report.
enum class MissingReceiptStep { find_payment, edit_metadata, assign_vendor };

// "Missing-Beleg-Report": payments without a receipt, and documents without a payment.
class MissingReport final : public QDialog {
    Q_OBJECT

public:
    MissingReport(AppContext& app, ReceiptCommands& commands, QWidget* parent);

    // The report closes for all but the vendor.
    std::function<void(const finance::Receipt& receipt, MissingReceiptStep step)> on_step;

    void reload();

private:
    QWidget* make_payments_page();
    QWidget* make_documents_page();
    void add_receipt();
    void take(MissingReceiptStep step);

    AppContext& app_;
    ReceiptCommands& commands_;
    DocumentListView* payments_;
    DocumentListView* documents_;
    QLabel* problem_;
    std::vector<finance::Receipt> receipts_;
    LatestRead reader_;
};

}
