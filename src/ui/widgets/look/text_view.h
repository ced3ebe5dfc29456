#pragma once

#include <QString>

class QPlainTextEdit;

namespace orvedo::ui {

// Text to read and to copy, in letters of one width: reports, XML, lists with aligned columns.
QPlainTextEdit* make_text_view(const char* name, const QString& text = {});

}
