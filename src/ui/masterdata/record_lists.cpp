/*
 * Turns names into Qt lists and fills combo boxes so that the choice shown is an entry of the list
 * or nothing.
 */
#include "ui/masterdata/record_lists.h"

#include "ui/widgets/look/qt_text.h"

#include <QComboBox>
#include <QLineEdit>

namespace orvedo::ui {

QStringList to_qt_list(const std::vector<std::string>& names)
{
    QStringList list;
    for (const auto& name : names)
        list << to_qt(name);
    return list;
}

QStringList distinct_names(const std::vector<std::string>& names)
{
    QStringList list;
    for (const auto& name : names)
        if (const auto text = to_qt(name).trimmed(); !text.isEmpty())
            list << text;
    // Sorting and comparing heed upper and lower case, so "Nord" and "nord" both stay.
    list.sort();
    list.removeDuplicates();
    return list;
}

void choose_in_list(QComboBox* list, const QString& entry)
{
    // findText() answers -1 for an unknown entry, and that index clears the choice.
    list->setCurrentIndex(list->findText(entry, Qt::MatchExactly | Qt::MatchCaseSensitive));
    if (!list->isEditable())
        return;
    if (list->currentIndex() < 0)
        list->clearEditText();
    list->lineEdit()->setCursorPosition(0); // a long name shows its beginning
}

void fill_list(QComboBox* list, const QStringList& entries, const QString& choice)
{
    list->clear();
    list->addItems(entries);
    // Chosen last, since adding to an empty QComboBox makes its first entry current.
    choose_in_list(list, choice);
}

}
