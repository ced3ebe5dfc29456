#pragma once

#include "foundation/settings/settings_store.h"
#include "foundation/worker_queue.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/settings_access.h"

class QButtonGroup;
class QCheckBox;
class QLineEdit;

namespace orvedo::ui {

// "Team / Shared-DB": how this workstation works with others, the way into it and back, and what support asks
// for. Only a change of these fields stores the block and switches the program.
class TeamCard final : public SettingsCard {
public:
    explicit TeamCard(AppContext& app);

    void load() override;
    QString problem() const override;
    QString store() override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void build_guide();
    QWidget* build_manual();
    QWidget* build_next_step();
    QWidget* build_cache();

    SharedDbSettings entered() const;
    bool is_changed() const;
    void refresh();
    void choose_file();
    void test_connection();
    void take_next_step();
    void reset_cache();

    AppContext& app_;
    SharedDbSettings stored_;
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
    QPushButton* step_button_ = nullptr;
    QLabel* cache_ = nullptr;
    QPushButton* reset_cache_ = nullptr;
    std::function<void()> next_step_;
    QtDispatcher dispatcher_;
    WorkerQueue worker_{&dispatcher_}; // last: no result arrives any more once it has ended
};

}
