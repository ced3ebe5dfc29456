#pragma once

#include <QString>
#include <functional>
#include <string>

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

    // `store` keeps the form under that name and shows it in the list.
    void save(const std::function<void(const std::string& name)>& store) const;
    // `on_removed` brings form and list up to date.
    void remove(const std::function<void()>& on_removed) const;
};

}
