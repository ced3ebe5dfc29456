#pragma once

#include <QStringList>

namespace orvedo::ui {

class DocumentEditor;

// Presets of the whole form, one folder for each type of document.
inline constexpr const char* NO_PRESET = "Kein Preset";
QStringList preset_names(const DocumentEditor& editor);
void load_preset(DocumentEditor& editor, const QString& name);
void save_preset(DocumentEditor& editor);

// Presets of the positions alone.
QStringList positions_preset_names();
void load_positions_preset(DocumentEditor& editor, const QString& name);
void save_positions_preset(DocumentEditor& editor);

}
