#pragma once

#include "database/upkeep/admin.h"
#include "ui/contracts/latest_read.h"
#include "ui/widgets/look/controls.h"

#include <filesystem>
#include <memory>
#include <mutex>

class QCheckBox;
class QLineEdit;

namespace orvedo::ui {

class AppContext;
class SettingsFields;

// "Daten & Datenbank": where everything lies, and what people need on a bad day: backup, restore, clean-up,
// reset and a package for support.
class MaintenanceCard final : public Card {
public:
    MaintenanceCard(SettingsFields& fields, AppContext& app);

    // Reads the state of the database anew, on a worker.
    void refresh();

private:
    QWidget* build_data();
    QWidget* build_database();
    void show_status(const database::DbStatus& status);
    void open_places(const QPushButton* button);
    void open_actions(const QPushButton* button);

    // Also into the folder that the user has chosen for his own copies.
    void create_backup();
    void restore();
    void clean_up();
    void reset_all();
    void export_support_bundle();
    bool confirm_twice(const QString& title, const QString& message);

    SettingsFields& fields_;
    AppContext& app_;
    QLabel* no_bundle_;
    QLabel* shared_hint_;
    QLabel* status_;
    std::vector<QCheckBox*> options_;
    QLineEdit* retention_;
    // Held while the whole database is read: a restore waits for it, else it would have to wait for a
    // restart.
    std::shared_ptr<std::mutex> reading_ = std::make_shared<std::mutex>();
    LatestRead reader_;
};

}
