#pragma once

#include "parties/companies.h"
#include "sales/form/present_parties.h"
#include "ui/contracts/party_access.h"
#include "ui/masterdata/party_presets.h"
#include "ui/masterdata/start_profile.h"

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

    // The presets; who keeps none chooses among the companies in the database.
    std::vector<parties::PartyEntry> entries() const;
    void select(const parties::PartyKey& company);
    void load_start_profile();
    void refresh_lists();

    // A document is about to show its own seller: the user's own form is put aside.
    void put_aside(const sales::PartyForms& next);
    // Brings the company to which the document belonged as it is today, with what the user has typed and not
    // saved.
    void reload();
    void load_start_profile_if_empty();
    // Only the form has the user's own company, or changes to it.
    bool has_unsaved() const;

private:
    void build_lists();
    void build_logo_row();
    void refresh_database_list(const parties::PartyKey& choice);
    std::string chosen_profile() const;
    void show_start_profile();
    void change_start_profile(bool on);

    void fill_form(const sales::PresentCompany& company, ChangedBy by);
    void start_new_company();
    void save_preset();
    void delete_preset();
    void load_from_database();
    void save_to_database();
    std::optional<parties::Company> find_stored(const parties::PartyKey& key) const;
    // The company of the form as it is kept today.
    std::optional<sales::PresentCompany> company_today(const sales::PartyForms& forms) const;
    std::optional<sales::CompanyForm> typed_on_stored(
        const parties::Company& stored, const sales::CompanyForm& whole, const std::string& known_name);
    void show_stored(const parties::Company& stored, bool is_in_preset);
    bool has_new_name(const std::string& former, const std::string& name);
    bool update_presets(
        const std::string& company, const sales::CompanyForm& before, const sales::CompanyForm& now);
    void delete_from_database();
    void restore_in_database();

    void choose_logo();
    void remove_logo();
    bool set_logo(const std::string& logo_path);

    MasterDataTab& tab_;
    sales::PartyForms& forms_;
    PartyPresets presets_{PartyPresets::Kind::companies};
    StartProfile start_profile_;
    std::optional<sales::PartyForms> own_; // the user's own form while a document shows its seller
    PartyPanel* panel_;
    QComboBox* preset_list_ = nullptr;
    QComboBox* database_list_ = nullptr;
    QCheckBox* is_start_profile_ = nullptr;
};

}
