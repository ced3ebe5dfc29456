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
    bool has_choice() const;

    // The presets; who keeps none chooses among the companies in the database.
    std::vector<parties::PartyEntry> entries() const;
    void select(const parties::PartyKey& company);
    void load_start_profile();
    void refresh_lists();

    // A document is about to show its own seller. `reload` brings the company to which it belongs as it is
    // today, with what the user has typed and not saved.
    void remember_own_company(const sales::PartyForms& next);
    void reload();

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
    parties::Company known_company() const;
    std::optional<parties::Company> typed_on_stored() const;
    void update_preset(const parties::Company& stored);
    sales::CompanyForm typed_on_preset(const Json& preset) const;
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
    std::optional<parties::Company> loaded_; // what the database had when the form was filled
    PartyPanel* panel_;
    QComboBox* preset_list_ = nullptr;
    QComboBox* database_list_ = nullptr;
    QCheckBox* is_start_profile_ = nullptr;
};

}
