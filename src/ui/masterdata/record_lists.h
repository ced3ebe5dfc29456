#pragma once

#include <QStringList>
#include <string>
#include <vector>

class QComboBox;

namespace orvedo::ui {

QStringList to_qt_list(const std::vector<std::string>& names);
// Sorted, each once, without blanks around.
QStringList distinct_names(const std::vector<std::string>& names);

// An entry that is not in the list leaves nothing chosen: what a button does must fit what the list shows.
void choose_in_list(QComboBox* list, const QString& entry);
void fill_list(QComboBox* list, const QStringList& entries, const QString& choice);

}
