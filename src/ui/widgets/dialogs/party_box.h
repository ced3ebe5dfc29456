#pragma once

#include "parties/party_list.h"

#include <QComboBox>
#include <QString>
#include <optional>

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

// A field for the name of a customer or company. What stands in it when it is left means somebody of the
// list: by his name in any case, or by the beginning of it when nobody else fits. Any other name changes
// nobody.
class PartyBox final : public QComboBox {
    Q_OBJECT
public:
    enum class Shows { entry, name }; // "Müller GmbH · Kiel", or "Müller GmbH" as the document has it
    explicit PartyBox(Shows shows, QWidget* parent = nullptr);

    // Who is meant; while somebody types, that stays. An unknown name stands there in his place, marked.
    struct Shown {
        parties::PartyKey party;
        QString name;
        QString unknown_name;
        QString why_unknown;
    };
    void show_chosen(const Shown& shown);

signals:
    // By the user; an empty key is none.
    void party_chosen(const orvedo::parties::PartyKey& party);
    // Empty when the one who was shown is meant after all.
    void unknown_typed(const QString& name);

private:
    void choose();
    void take_typed();

    Shows shows_;
    parties::PartyKey party_;
    QString name_;
    QString text_; // as it was shown
};

}
