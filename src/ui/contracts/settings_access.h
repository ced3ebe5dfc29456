#pragma once

#include "ui/widgets/look/controls.h"

namespace orvedo::ui {

enum class SettingsPlace { general, datev, pdf, system, gobd };
enum class ProcedureFormat { ask, markdown, pdf };

// What others ask of the tab "Einstellungen"; its widget implements it.
class SettingsAccess {
public:
    static constexpr const char* MISSING = "Einstellungen-Tab ist nicht verfügbar.";

    virtual ~SettingsAccess() = default;

    // Shows the tab at that place. Push the way back before.
    virtual void show_settings(SettingsPlace place) = 0;
    // As if the user had pressed "Speichern" there.
    virtual void save_settings() = 0;
    // Makes the procedure documentation.
    virtual void open_procedure_wizard(ProcedureFormat format) = 0;
};

// A card of "Allgemein" that stores itself. Unchanged, it has no problem and stores nothing.
class SettingsCard : public Card {
public:
    using Card::Card;

    // Fields that the user has not changed show what is stored.
    virtual void load() = 0;
    // What is wrong with the fields; it stops the save before anything is stored. Empty when all is well.
    virtual QString problem() const = 0;
    // Only what was changed. Answers a line for the closing message; throws when it could not be stored.
    virtual QString store() = 0;
};

}
