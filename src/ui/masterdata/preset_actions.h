#pragma once

#include "parties/party_list.h"

#include <QString>
#include <functional>

class QComboBox;

namespace orvedo::ui {

class MasterDataTab;
class PartyPresets;

// What saving and deleting a preset asks and says, alike for customers and companies.
struct PresetActions {
    MasterDataTab& tab;
    PartyPresets& presets;
    QComboBox* list;
    QString kind; // "Kundenprofil" or "Firmenprofil"

    // `store` keeps the form in place of that preset, or as a new one of its name, shows it in the list and
    // answers its name.
    void save(const std::function<std::string(const parties::PartyKey& place)>& store) const;
    // `on_removed` brings form and list up to date.
    void remove(const std::function<void()>& on_removed) const;
};

}
