#pragma once

#include "ui/contacts/contact_rows.h"
#include "ui/widgets/look/controls.h"

#include <functional>

namespace orvedo::ui {

class ContactCommands;

enum class FiguresState { loading, ready, failed };

// Below the list: what the selected contact owes or is owed, and the ways to the documents behind it.
class FinanceCard final : public Card {
public:
    explicit FinanceCard(ContactCommands& commands, QWidget* parent = nullptr);

    // Where the list needs the room, the card folds until the user opens it.
    enum class Room { plenty, scarce };
    void set_room(Room room);

    // No contact: none is selected.
    void show_contact(const Contact* contact, FiguresState state, const ContactFigures* figures);

private:
    struct Figure {
        std::string caption;
        std::string value;
        bool is_urgent = false;
    };
    struct Slot {
        QWidget* box;
        QLabel* caption;
        QLabel* value;
    };

    void add_action(
        const char* name, const char* text, parties::ContactType type, void (ContactCommands::*run)());
    void show_figures(const std::vector<Figure>& figures);
    static std::vector<Figure> figures_of(const CustomerFinanceSummary& summary);
    static std::vector<Figure> figures_of(const VendorFinanceSummary& summary);

    ContactCommands& commands_;
    Room room_ = Room::plenty;
    QLabel* name_;
    QLabel* message_;
    std::vector<Slot> slots_;
    std::vector<std::pair<parties::ContactType, QPushButton*>> actions_;
};

}
