#pragma once

#include "ui/contracts/party_access.h"
#include "ui/masterdata/party_presets.h"

#include <functional>
#include <string>
#include <vector>

class QComboBox;

namespace orvedo::ui {

class MasterDataTab;
class PartyPanel;

// What customers and companies differ in.
struct PartyKind {
    const char* data; // "Kundendaten"
    const char* profile; // "Kundenprofil"
    const char* another; // "Anderer Kunde"
    const char* question; // about the document, its party, "sie" or "es", and the chosen party
    bool is_lasting; // the next document has the same
    PartyPresets::Kind presets;
    void (*copy)(sales::PartyForms& to, const sales::PartyForms& from);
    bool (*is_saved)(const sales::PartyForms& forms);
    void (*forget_typed)(sales::PartyForms& forms);
    std::string (*name)(const sales::PartyForms& forms); // empty while there is nobody
    bool (*is_same)(const sales::PartyForms& a, const sales::PartyForms& b);
    void (PartyConsumer::*on_chosen)(const sales::PartyForms& before);
};

// What both halves of the tab do alike. Their fields show the party of the document, which gets what is typed
// there, or another one beside it.
class PartyActions {
public:
    PartyPanel* panel() const { return panel_; }
    virtual void refresh_lists() = 0;

    void give_to(sales::PartyForms& document) const; // unless the fields show another one
    void show_document();
    // True when a document has been begun that gets what was typed for it.
    bool hand_over();

    // The fields hold what is neither stored nor in an open document.
    bool shows_unsaved() const;
    bool has_unsaved() const; // there or put aside
    void show_unsaved();

protected:
    // Whose data the fields show.
    enum class Whose {
        document, // the open document's; while there is none, the next one's
        next, // the next one's, typed before it has begun
        another, // those of a stored one that no document gets
        entered, // typed beside the document
    };
    struct Typed {
        sales::PartyForms forms;
        Whose whose;
    };
    using Change = std::function<void(sales::PartyForms&)>;

    PartyActions(MasterDataTab& tab, sales::PartyForms& forms, const PartyKind& kind, PartyPanel* panel)
        : tab_(tab), forms_(forms), kind_(kind), presets_(kind.presets), panel_(panel)
    {
    }
    ~PartyActions() = default;

    bool is_beside() const { return whose_ == Whose::another || whose_ == Whose::entered; }
    bool is_in_document() const;
    void show(Whose whose, const Change& fill);
    void take_typed(bool is_another = false);
    // Another one was typed over the document's party: it has its own again.
    void take_back_typed();
    // Makes room for a document's party. What was typed comes back.
    void put_aside();
    void forget_saved(); // the lists have them
    // The user's choice for the document.
    void choose(const Change& fill);
    void ask_and_choose(const Change& fill); // elsewhere: he may not see what would go
    // He looks at an entry of the lists here, or enters a new one: the document may keep its own.
    void look_up(const Change& fill);
    void enter_new(const Change& clear);

    // `store` keeps the form in place of that preset, or as a new one of its name, and answers its name.
    void save_preset(const std::function<std::string(const parties::PartyKey& place)>& store);
    void delete_preset(const Change& clear);

    MasterDataTab& tab_;
    sales::PartyForms& forms_;
    const PartyKind& kind_;
    Whose whose_ = Whose::document;
    std::vector<Typed> aside_;
    std::string outdated_version_; // of the document, whose party was saved anew since
    PartyPresets presets_;
    PartyPanel* panel_;
    QComboBox* preset_list_ = nullptr;
    QComboBox* database_list_ = nullptr;

private:
    bool is_only_in_document() const; // entered for it, and stored nowhere
    bool may_replace_typed();
    bool may_go_to_document(const Change& fill) const;
};

}
