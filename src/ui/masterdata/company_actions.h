#pragma once

#include "parties/companies.h"
#include "sales/form/party_forms.h"
#include "ui/masterdata/party_presets.h"
#include "ui/masterdata/start_profile.h"

#include <QStringList>
#include <functional>
#include <optional>

class QCheckBox;
class QComboBox;
class QWidget;

namespace orvedo::ui {

class MasterDataTab;
class PartyPanel;

// The lower half of the tab: fills the seller's form from the user's own companies in presets and database,
// and stores it there.
class CompanyActions {
public:
    CompanyActions(MasterDataTab& tab, sales::PartyForms& forms, const std::function<void()>& on_typed);

    PartyPanel* panel() const { return panel_; }
    void show_record();
    bool has_choice() const;

    // The presets; who keeps none chooses among the companies in the database.
    QStringList names() const;
    void select(const QString& name);
    void load_preset(const QString& name);
    void load_start_profile();
    void refresh_lists();

    // A document is about to show its own seller. `reload` brings back what the user had in the form, or the
    // stored data of the company to which the document belongs.
    void remember_own_company(const sales::PartyForms& next);
    void reload();

private:
    void build_lists();
    void build_logo_row();
    void refresh_database_list(const QString& choice);
    void show_start_profile();
    void change_start_profile(bool on);

    struct Profile {
        std::string name; // in the list it was chosen from
        std::string id; // its row in the database
        sales::CompanyForm company;
        std::optional<parties::Company> stored; // as the database has it
    };
    Profile profile_of(const Json& preset, const std::string& name) const;
    static Profile profile_of(const parties::Company& company);
    std::optional<Profile> find(const std::string& name) const;
    void fill_form(const Profile& profile, bool by_user);
    std::optional<parties::Company> find_stored(const std::string& company_name) const;

    void clear_form();
    void start_new_company();
    void save_preset();
    void delete_preset();
    void load_from_database();
    void save_to_database();
    parties::Company keep_changes_of_others(const parties::Company& typed) const;
    void delete_from_database();
    void restore_in_database();

    void choose_logo();
    void remove_logo();
    void set_logo(const std::string& logo_path);

    MasterDataTab& tab_;
    sales::PartyForms& forms_;
    PartyPresets presets_{PartyPresets::Kind::companies};
    StartProfile start_profile_;
    // The parties as they were before a document showed its own seller.
    std::optional<sales::PartyForms> own_;
    // What the database had of the company when it was chosen.
    std::optional<parties::Company> loaded_;
    PartyPanel* panel_;
    QComboBox* preset_list_ = nullptr;
    QComboBox* database_list_ = nullptr;
    QCheckBox* is_start_profile_ = nullptr;
};

}
