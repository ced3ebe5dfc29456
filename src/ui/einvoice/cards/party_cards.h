#pragma once

#include "parties/party_list.h"
#include "ui/einvoice/cards/form_section.h"

namespace orvedo::ui {

class PartyBox;

// Section 2: the seller. Another company is chosen by its name, as in "Stammdaten".
class SellerCard final : public Card {
public:
    explicit SellerCard(const FormSection& section);
    void refresh_names();
    void show_name();

private:
    FormSection section_;
    PartyBox* name_;
};

// Section 3: the buyer.
class BuyerCard final : public Card {
public:
    explicit BuyerCard(const FormSection& section);
    void refresh_names();
    void show_name();
    // Only the VAT id of a final invoice can be entered, and only while its paper names none.
    void set_editable(bool editable, bool lacks_vat_id);

private:
    void choose(const parties::PartyKey& customer);
    void pick();

    FormSection section_;
    PartyBox* name_;
    QPushButton* picker_;
    QLineEdit* vat_id_;
};

}
