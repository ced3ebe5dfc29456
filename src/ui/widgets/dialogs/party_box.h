#pragma once

#include "parties/party_list.h"

#include <QString>
#include <optional>

class QComboBox;

// Drop-downs of customers and companies. An entry stands for one record, whoever else has its name.
namespace orvedo::ui {

// With a text for none, that is the first entry. The chosen one stays, if it is still there.
void fill_parties(QComboBox* list, const std::vector<parties::PartyEntry>& entries,
    const std::optional<QString>& none = std::nullopt);
// Who is not in the list, or has another name there, is added under his own, or under that label while he has
// none; without a label, nothing is chosen.
void show_party(QComboBox* list, const parties::PartyKey& party, const QString& label = {});
// Empty for none. A name that was typed and not chosen is a name only.
parties::PartyKey chosen_party(const QComboBox* list);

}
