#pragma once

#include "sales/parties/present_parties.h"
#include "ui/masterdata/party_actions.h"

namespace orvedo::ui {

// The upper half of the tab: fills the buyer's form from the customers in presets and database, and stores
// it there.
class CustomerActions final : public PartyActions {
public:
    CustomerActions(MasterDataTab& tab, sales::PartyForms& forms);

    void show_record();

    // Of both sources.
    std::vector<parties::PartyEntry> entries() const;
    // Fills the form with that customer as he is today; none empties it.
    void select(const parties::PartyKey& customer);
    void refresh_lists() override;
    void refresh_database_list(const parties::PartyKey& choice);
    void put_aside(const sales::PartyForms& next);
    // Who enters a customer first and then starts a document wants it for him: for the last one, if there are
    // several.
    void show_own();
    void forget_rows(); // another database has other ones

private:
    void show_preset_list();
    // Makes a buyer whom the database knows say what it has now, with what was typed and not saved.
    void refill(sales::PartyForms& forms) const;

    void select_preset();
    void save_preset();
    void load_from_database();
    void save_to_database();
    void delete_from_database();
    void restore_in_database();
};

}
