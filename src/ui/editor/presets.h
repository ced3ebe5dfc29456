#pragma once

#include <QStringList>

namespace orvedo::ui {

class ShownDocument;

// Presets of the whole form, one folder for each type of document.
inline constexpr const char* NO_PRESET = "Kein Preset";
QStringList preset_names(const ShownDocument& shown);
void load_preset(ShownDocument& shown, const QString& name);
void save_preset(ShownDocument& shown);

// Presets of the positions alone.
QStringList positions_preset_names();
void load_positions_preset(ShownDocument& shown, const QString& name);
void save_positions_preset(ShownDocument& shown);

}
