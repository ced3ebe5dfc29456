#pragma once

#include "sales/form/present_parties.h"
#include "ui/masterdata/party_presets.h"

#include <functional>

class QComboBox;

namespace orvedo::ui {

class MasterDataTab;
class PartyPanel;

// The upper half of the tab: fills the buyer's form from the customers in presets and database, and stores
// it there.
class CustomerActions {
public:
    CustomerActions(MasterDataTab& tab, sales::PartyForms& forms, const std::function<void()>& on_typed);

    PartyPanel* panel() const { return panel_; }
    void show_record();

    // Of both sources.
    std::vector<parties::PartyEntry> entries() const;
    // Fills the form with that customer as he is today; none empties it.
    void select(const parties::PartyKey& customer);
    void refresh_lists();
    void refresh_database_list(const parties::PartyKey& choice);
    // Makes a buyer whom the database knows say what it has now, with what was typed and not saved.
    void refill(sales::PartyForms& forms) const;

private:
    void show_preset_list();
    // The user's choice for the open document.
    void choose(const sales::PresentCustomer& customer);
    // He shows a customer of the lists here; the open document may keep its own.
    void look_up(const sales::PresentCustomer& customer);
    bool may_address_document(const sales::PresentCustomer& customer) const;
    void clear_form();

    void select_preset();
    void save_preset();
    void delete_preset();
    void load_from_database();
    void save_to_database();
    void delete_from_database();
    void restore_in_database();

    MasterDataTab& tab_;
    sales::PartyForms& forms_;
    PartyPresets presets_{PartyPresets::Kind::customers};
    PartyPanel* panel_;
    QComboBox* preset_list_;
    QComboBox* database_list_;
};

}
