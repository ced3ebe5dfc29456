#pragma once

#include <optional>
#include <string>

class QLineEdit;
class QWidget;

namespace orvedo::ui {

// Colours, sizes, spacings and margins of the letters in the theme "Custom". Stores them and answers the
// accent colour, which is a setting of its own; nothing when the user cancels.
std::optional<std::string> edit_pdf_theme(const std::string& accent, QWidget* parent);

// Shows the colour that the field names; while it names none, the last one.
QWidget* make_swatch(const QLineEdit* field);

}
