#pragma once

#include "einvoice/zugferd/pack_store.h"

#include <QDialog>

class QComboBox;
class QLabel;
class QPlainTextEdit;

namespace orvedo::ui {

class AppContext;
class StatusChip;

// Where the user imports the official ZUGFeRD package, whose schemas and rules the program needs to write and
// check ZUGFeRD invoices.
class ZugferdPackManagerWindow final : public QDialog {
public:
    ZugferdPackManagerWindow(QWidget* parent, AppContext& app);

    void import_package(const std::filesystem::path& infopaket_zip);
    void install(const std::filesystem::path& pack_zip);

private:
    QWidget* build_active_card();
    QWidget* build_packs_card();
    QWidget* build_foot();

    void refresh();
    void show_result(const QString& text);
    void activate_selected();
    void choose_package();
    void choose_pack();
    void show_diagnosis();
    void copy_diagnosis();
    // The active pack's data for support; tells the user when there is none.
    QString diagnosis();
    // Reads the pack's every file: with progress.
    einvoice::PackInfo activate(const std::string& pack_id);

    AppContext& app_;
    einvoice::ZugferdPackManager packs_;
    StatusChip* status_;
    QLabel* summary_;
    QComboBox* installed_;
    QPlainTextEdit* result_;
};

// Shows the window; at most one exists.
QDialog* open_zugferd_pack_manager_window(QWidget* parent, AppContext& app);

}
