#include "ui/widgets/dialogs/party_box.h"

#include "ui/widgets/look/qt_text.h"

#include <QComboBox>
#include <QLineEdit>
#include <QStandardItemModel>

Q_DECLARE_METATYPE(orvedo::parties::PartyKey)

namespace orvedo::ui {

using parties::PartyKey;

namespace {

constexpr int KEY = Qt::UserRole + 1; // a form that is bound to the list takes the text

PartyKey key_at(const QComboBox* list, int index)
{
    return list->itemData(index, KEY).value<PartyKey>();
}

QStandardItem* make_entry(const QString& label, const PartyKey& key)
{
    auto* entry = new QStandardItem(label);
    entry->setData(QVariant::fromValue(key), KEY);
    return entry;
}

// All at once: after each one alone the list would measure itself anew.
void add_entries(QComboBox* list, const QList<QStandardItem*>& entries)
{
    static_cast<QStandardItemModel*>(list->model())->invisibleRootItem()->appendRows(entries);
}

}

void fill_parties(
    QComboBox* list, const std::vector<parties::PartyEntry>& entries, const std::optional<QString>& none)
{
    const auto chosen = chosen_party(list);
    list->clear();
    if (none)
        list->addItem(*none);
    QList<QStandardItem*> items;
    items.reserve(qsizetype(entries.size()));
    for (const auto& entry : entries)
        items << make_entry(to_qt(entry.label), entry.key);
    add_entries(list, items);
    show_party(list, chosen);
}

void show_party(QComboBox* list, const PartyKey& party, const QString& label)
{
    int found = parties::find_party(list->count(), party, [list](int index) { return key_at(list, index); });
    if (found >= 0 && !label.isEmpty() && key_at(list, found).name != party.name)
        found = -1;
    if (found < 0 && !label.isEmpty()) {
        add_entries(list, {make_entry(party.name.empty() ? label : to_qt(party.name), party)});
        found = list->count() - 1;
    }
    list->setCurrentIndex(found);
    if (!list->isEditable())
        return;
    if (found < 0)
        list->clearEditText();
    // Also while another window stands before this one.
    if (const auto* focused = list->window()->focusWidget(); focused == list || focused == list->lineEdit())
        list->lineEdit()->selectAll(); // to be typed over
    else
        list->lineEdit()->setCursorPosition(0); // a long name shows its beginning
}

PartyKey chosen_party(const QComboBox* list)
{
    const auto text = list->currentText().trimmed();
    int index = list->currentIndex();
    if (index < 0 || list->itemText(index) != list->currentText())
        index = list->findText(text, Qt::MatchFixedString);
    return index < 0 ? PartyKey{.name = from_qt(text)} : key_at(list, index);
}

}
