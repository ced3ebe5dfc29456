/*
 * Turns a stored ISO time into local time for display; a time without a zone counts as local
 * already.
 */
#include "ui/widgets/look/shown_time.h"

#include "ui/widgets/look/qt_text.h"

#include <QDateTime>

namespace orvedo::ui {

QString shown_time(std::string_view stored)
{
    const auto text = to_qt(stored).trimmed();
    const auto time = QDateTime::fromString(text, Qt::ISODate);
    return time.isValid() ? time.toLocalTime().toString("dd.MM.yyyy HH:mm") : text.isEmpty() ? "-" : text;
}

}
