#pragma once

#include "parties/customers.h"
#include "sales/form/party_forms.h"
#include "ui/masterdata/party_presets.h"

#include <QStringList>
#include <functional>
#include <optional>

class QComboBox;

namespace orvedo::database {
class SQLiteStore;
}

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
    bool has_choice() const;

    // Of both sources.
    QStringList names() const;
    // Fills the form by that name, from the database or else the presets; none empties it.
    void select(const QString& name);
    void refresh_lists();
    void refresh_database_list(const QString& choice = {});

private:
    void show_preset_list();
    void fill_form(const sales::BuyerForm& buyer, const std::string& choice);
    void fill_form_from(const parties::Customer& customer);
    void clear_form();

    void select_preset(const QString& name);
    void save_preset();
    void delete_preset();
    void load_from_database();
    void save_to_database();
    parties::Customer keep_changes_of_others(
        const parties::Customers& customers, const parties::Customer& typed) const;
    bool may_take_number(const database::SQLiteStore& store, const QString& name);
    void delete_from_database();
    void restore_in_database();

    MasterDataTab& tab_;
    sales::PartyForms& forms_;
    PartyPresets presets_{PartyPresets::Kind::customers};
    PartyPanel* panel_;
    QComboBox* preset_list_;
    QComboBox* database_list_;
    std::optional<parties::Customer> loaded_; // what the form showed when it was filled from the database
};

}
