#pragma once

#include <QDialog>

namespace orvedo::ui {

class AppContext;

// Which statement files were read, newest first. It stays open beside the main window.
class BankImportHistoryDialog final : public QDialog {
public:
    BankImportHistoryDialog(AppContext& app, QWidget* parent);
};

}
