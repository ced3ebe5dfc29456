/*
 * Declares the widget that shows the settings on several pages, with a tab bar and a stack of
 * pages as its parts. Other code reaches it through the interfaces it implements: SettingsAccess
 * to show a place or save, the consumer interfaces to be told of a changed repository or team, and
 * UnsavedWork to ask before it is left. The typed values live in members held by value, so they
 * last as long as the widget.
 */
#pragma once

#include "ui/contracts/app_context.h"
#include "ui/contracts/mode/team_access.h"
#include "ui/contracts/settings_access.h"
#include "ui/contracts/unsaved_work.h"
#include "ui/settings/settings_fields.h"

class QStackedWidget;
class QTabBar;
class QVBoxLayout;

namespace orvedo::ui {

class MaintenanceCard;

// The tab "Einstellungen": what is decided once, and the care of the data. "Speichern" stores only what was
// changed here.
class SettingsTab final : public QWidget,
                          public SettingsAccess,
                          public NavigationTarget,
                          public ActivationConsumer,
                          public RuntimeRepoConsumer,
                          public TeamConsumer,
                          public UnsavedWork {
public:
    // Cards that store themselves; they stand above "DATEV Export".
    using CardFactory = std::function<SettingsCard*(AppContext&)>;

    // The list of factories is only borrowed. With the default argument it is a temporary that
    // ends with the constructor call, so no reference to it may be kept.
    SettingsTab(AppContext& app, const std::vector<CardFactory>& cards = {}, QWidget* parent = nullptr);

    void show_settings(SettingsPlace place) override;
    void save_settings() override;
    void open_procedure_wizard(ProcedureFormat format) override;
    void apply_navigation_payload(const NavigationPayload& payload) override;
    void on_tab_activated() override;
    void on_runtime_repo_rebind() override;
    void on_team_changed() override;
    bool confirm_leaving(const QString& action_name) override;

private:
    QWidget* build_title_row();
    void build_general(const std::vector<CardFactory>& cards);
    void build_pdf();
    void build_system();
    QVBoxLayout* add_page();
    void select_page(int index);
    void open_datev_card();
    void scroll_to(int page, const QString& card_name);

    StoredSettings read_stored() const;
    void load(bool other_database = false);
    bool check();
    void store();
    void store_changes(SettingsChanges& changes, QStringList& failures);
    void reset();

    AppContext& app_;
    std::string team_; // to whose database the typed values belong
    // Declared before fields_, so it is constructed first and destroyed last.
    SettingsRecord record_;
    SettingsFields fields_;
    std::vector<SettingsCard*> cards_;
    QTabBar* switch_;
    QStackedWidget* pages_;
    std::vector<QVBoxLayout*> columns_;
    MaintenanceCard* maintenance_ = nullptr;
};

}
