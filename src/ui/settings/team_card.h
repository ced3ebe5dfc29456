#pragma once

#include "foundation/settings/settings_store.h"
#include "foundation/worker_queue.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/mode/shared_services.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/contracts/settings_access.h"
#include "upkeep/team_database.h"

class QButtonGroup;
class QCheckBox;
class QLineEdit;

namespace orvedo::ui {

class CheckoutPanel;

// "Team / Shared-DB": how this workstation works with others, the way into it and back, and what support asks
// for. Only a change of these fields stores the block and switches the program.
class TeamCard final : public SettingsCard, public TeamConsumer {
public:
    explicit TeamCard(AppContext& app);

    void load() override;
    QString problem() const override;
    QString store() override;
    void on_team_changed() override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void build_guide();
    QWidget* build_manual();
    QWidget* build_next_step();
    QWidget* build_cache();

    SharedDbSettings entered() const;
    bool is_changed() const;
    static SharedDbSettings read_stored();
    void open_assistant();
    void choose_file();
    void prepare();
    void test_connection();
    void reset_cache();

    // Switches the program to what is stored, once no message is open any more.
    void apply();
    void apply_soon();
    bool is_applying_ = false;
    bool applies_again_ = false;

    struct Look;
    void refresh();
    void show_look(const Look& look);
    void show_next_step(upkeep::TeamDatabaseState state);
    void show_cache(const std::optional<shared_db::SharedCacheDiagnostics>& cache);
    void set_cache_open(bool open);

    AppContext& app_;
    SharedDbSettings stored_;
    bool is_loaded_ = false;
    QPushButton* to_local_ = nullptr;
    QLabel* operation_;
    QLabel* sentence_;
    QLabel* login_;
    QPushButton* users_;
    QWidget* manual_;
    QCheckBox* enabled_ = nullptr;
    QButtonGroup* mode_ = nullptr;
    QLineEdit* path_ = nullptr;
    QLineEdit* stale_ = nullptr;
    QWidget* step_ = nullptr;
    QLabel* step_title_ = nullptr;
    QLabel* step_text_ = nullptr;
    QLabel* step_status_ = nullptr;
    QPushButton* step_button_ = nullptr;
    FormColumn* cache_ = nullptr;
    std::vector<QLabel*> cache_values_;
    QPushButton* fold_cache_ = nullptr;
    QPushButton* reset_cache_ = nullptr;
    CheckoutPanel* checkout_ = nullptr;
    std::function<void()> next_step_;
    QtDispatcher dispatcher_;
    WorkerQueue worker_{&dispatcher_}; // last: no result arrives any more once it has ended
};

}
