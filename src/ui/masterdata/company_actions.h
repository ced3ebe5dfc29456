#pragma once

#include "parties/companies.h"
#include "sales/parties/present_parties.h"
#include "ui/masterdata/party_actions.h"
#include "ui/masterdata/start_profile.h"

#include <optional>

class QCheckBox;
class QWidget;

namespace orvedo::ui {

// The lower half of the tab: fills the seller's form from the user's own companies in presets and database,
// and stores it there.
class CompanyActions final : public PartyActions {
public:
    CompanyActions(MasterDataTab& tab, sales::PartyForms& forms);

    void show_record();

    // The presets; who keeps none chooses among the companies in the database.
    std::vector<parties::PartyEntry> entries() const;
    void select(const parties::PartyKey& company);
    void load_start_profile();
    void refresh_lists() override;

    // The user's own company is kept while a stored document shows its seller.
    void put_aside(const sales::PartyForms& next);
    // The next document gets the company of the former one as it is today, with what the user has typed and
    // not saved.
    void show_own();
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

    void take_profile(const parties::PartyKey& key, void (CompanyActions::*take)(const Change&));
    void save_preset();
    void load_from_database();
    void save_to_database();
    std::optional<parties::Company> find_stored(const parties::PartyKey& key) const;
    // The company of the form as it is kept today.
    std::optional<sales::PresentCompany> company_today(const sales::PartyForms& forms) const;
    std::optional<parties::Company> typed_on_stored(
        const parties::Company& stored, const parties::Company& whole, const std::string& known_name);
    void show_stored(const parties::Company& stored, bool is_in_preset);
    void take_saved();
    bool has_new_name(const std::string& former, const std::string& name);
    bool update_presets(
        const std::string& company, const parties::Company& before, const parties::Company& now);
    void delete_from_database();
    void restore_in_database();

    void choose_logo();
    void remove_logo();
    bool set_logo(const std::string& logo_path);

    StartProfile start_profile_;
    QCheckBox* is_start_profile_ = nullptr;
};

}
