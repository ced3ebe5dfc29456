#pragma once

#include "finance/incoming/receipt_changes.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/look/form_binding.h"

#include <QDialog>

namespace orvedo::ui {

// The data of a scan or photo, typed while it stays in sight: the window is not modal. It deletes itself when
// it is closed.
class MetadataEditor final : public QDialog {
    Q_OBJECT

public:
    MetadataEditor(AppContext& app, const Json& document, const std::string& file_name, QWidget* parent);

    std::string document_id() const;
    // Asks before it drops what was typed.
    void reject() override;

private:
    QWidget* build_fields();
    QLayout* build_buttons();
    void save();

    AppContext& app_;
    Json document_; // as it was when the window opened
    finance::ReceiptInput input_;
    FormBinding binding_;
};

}
