#pragma once

#include "einvoice/bundles/store.h"

#include <QDialog>

class QListWidget;
class QTextEdit;

namespace orvedo::ui {

class StatusChip;

// Where the user keeps the official XRechnung bundles: import, activate, rename, delete and check them.
class BundlesAndUpdatesWindow final : public QDialog {
public:
    explicit BundlesAndUpdatesWindow(QWidget* parent);

    void import_bundle(const std::filesystem::path& zip);

private:
    struct Action {
        const char* name;
        const char* text; // key of the text catalogue
        void (BundlesAndUpdatesWindow::*run)();
    };

    QWidget* build_head();
    QWidget* build_lists();
    QWidget* build_actions();
    QWidget* build_group(const QString& title, std::initializer_list<Action> actions);

    void choose_import();
    void activate_selected();
    void rename_selected();
    void delete_selected();
    void show_details();
    void repair();
    void open_active_folder();
    void open_store_folder();
    void run_pipeline();

    void refresh();
    void log(const QString& message);
    // Logs the result and reloads the list, or tells the user why it failed.
    bool tell(const einvoice::BundleResult& result, const QString& good, const QString& bad,
        const QString& error_title);
    std::string selected() const;

    einvoice::BundleService store_;
    std::vector<einvoice::BundleInfo> bundles_;
    StatusChip* status_;
    QListWidget* list_;
    QTextEdit* log_;
};

// Shows the window; at most one exists.
QDialog* open_bundles_updates_window(QWidget* parent);

}
