#pragma once

#include "ui/einvoice/cards/form_section.h"

namespace orvedo::ui {

// Section 5: when and where the goods or services went.
class DeliveryCard final : public Card {
public:
    explicit DeliveryCard(const FormSection& section);
};

// Section 6: order, contract and project, and the period that is invoiced.
class ReferencesCard final : public Card {
public:
    explicit ReferencesCard(const FormSection& section);
};

}
