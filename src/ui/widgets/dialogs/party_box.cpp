/*
 * Ties the entries of a drop-down to the keys of parties and turns typed text back into such an
 * entry. The free functions fill a list, show a party in it and read the chosen one; PartyBox
 * builds its field on them. It remembers the party, the name and the text last shown, and compares
 * what the user leaves in the field with them. The result goes out as a signal: party_chosen for
 * somebody else from the list, unknown_typed otherwise.
 */
#include "ui/widgets/dialogs/party_box.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/form_binding.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QLineEdit>
#include <QRegularExpression>
#include <QStandardItemModel>

Q_DECLARE_METATYPE(orvedo::parties::PartyKey)

namespace orvedo::ui {

using parties::PartyKey;

namespace {

constexpr int KEY = Qt::UserRole + 1; // a form that is bound to the list takes the text

// An entry without a key, such as the one for none, and the index -1 both give an empty key.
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
    // The cast relies on the model a combo box has by default, so these lists must not be given
    // another one. The model takes over the entries.
    static_cast<QStandardItemModel*>(list->model())->invisibleRootItem()->appendRows(entries);
}

// A long name shows its beginning.
void show_beginning(const QComboBox* list)
{
    // Also while another window stands before this one.
    if (const auto* focused = list->window()->focusWidget(); focused == list || focused == list->lineEdit())
        list->lineEdit()->selectAll(); // to be typed over
    else
        list->lineEdit()->setCursorPosition(0);
}

// "Weg 1" is no beginning of "Weg 12", "Weg 1a" or "Weg 1-3": those are neighbours.
bool cuts_number(const QString& typed, const QString& name)
{
    // Looks at what follows the typed text. After "Weg 1", the rest "2", "-3" or " b" goes on with
    // the number, while " Kiel" does not, as its first letter is not a word by itself.
    static const QRegularExpression GOES_ON(
        R"(^(\w|\s*[-–/+]?\s*(\d|\w\b)))", QRegularExpression::UseUnicodePropertiesOption);
    // The typed text must not be empty, since its last character is read.
    return typed.back().isDigit() && GOES_ON.match(name.mid(typed.size())).hasMatch();
}
}

void fill_parties(
    QComboBox* list, const std::vector<parties::PartyEntry>& entries, const std::optional<QString>& none)
{
    // Read before the list is cleared, which would lose it.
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
    // The record is there but under another name: it counts as not found, so a further entry with
    // the wanted name is added.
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
    show_beginning(list);
}

PartyKey chosen_party(const QComboBox* list)
{
    const auto text = list->currentText().trimmed();
    int index = list->currentIndex();
    // While somebody types, the index still points to the entry chosen before, so it counts only
    // if its text is what stands in the field. Otherwise the text is looked up, ignoring case. An
    // index that fits is kept, which tells apart two entries with the same text.
    if (index < 0 || list->itemText(index) != list->currentText())
        index = list->findText(text, Qt::MatchFixedString);
    return index < 0 ? PartyKey{.name = from_qt(text)} : key_at(list, index);
}

PartyBox::PartyBox(Shows shows, QWidget* parent) : QComboBox(parent), shows_(shows)
{
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    make_searchable(this);
    // Comes only from a choice by the user, not from setCurrentIndex, so show_chosen does not set
    // it off.
    connect(this, &QComboBox::activated, this, guarded("party.entry", [this] { choose(); }));
    connect(lineEdit(), &QLineEdit::editingFinished, this, guarded("party.typed", [this] { take_typed(); }));
}

void PartyBox::show_chosen(const Shown& shown)
{
    // The whole call is ignored while the user types, so the remembered party, name and text stay
    // as well.
    if (lineEdit()->hasFocus() && lineEdit()->isModified())
        return;
    const bool is_unknown = !shown.unknown_name.isEmpty();
    if (is_unknown)
        setEditText(shown.unknown_name);
    else if (shows_ == Shows::entry)
        show_party(this, shown.party, shown.name);
    else {
        select_entry(this, shown.name);
        show_beginning(this);
    }
    set_invalid(this, is_unknown);
    setToolTip(is_unknown ? shown.why_unknown : shown.name);
    party_ = shown.party;
    name_ = shown.name;
    text_ = currentText();
}

// Questions may follow, for which the field is left once more.
void PartyBox::choose()
{
    // Otherwise show_chosen, when called in answer to the signal, would take the field for one
    // still being typed in.
    lineEdit()->setModified(false);
    party_ = chosen_party(this);
    text_ = currentText();
    emit party_chosen(party_);
}

void PartyBox::take_typed()
{
    const auto typed = currentText().trimmed();
    lineEdit()->setModified(false);
    if (typed == text_ && !is_invalid(this)) // an unknown one may be stored by now
        return;
    if (typed == name_) { // whoever else is called so
        emit unknown_typed({});
        return;
    }
    int index = findText(typed, Qt::MatchFixedString);
    if (index < 0 && !typed.isEmpty()) {
        // The completer also offers those who have it in the middle: "Obermeier" for "Meier".
        const auto beginning
            = model()->match(model()->index(0, 0), Qt::DisplayRole, typed, 2, Qt::MatchStartsWith);
        // The search stops at two hits, enough to see that a beginning is ambiguous: "Mei" chooses
        // nobody between "Meier" and "Meisner".
        if (beginning.size() == 1 && !cuts_number(typed, beginning.front().data().toString()))
            index = beginning.front().row();
    }
    if (index >= 0)
        setCurrentIndex(index);
    // Setting the index emits no activated signal, so choose is called here. If the entry means
    // the party already shown, an empty name goes out instead.
    if (index >= 0 && !means_the_same(chosen_party(this), party_))
        choose();
    else
        emit unknown_typed(index < 0 ? typed : QString());
}

}
