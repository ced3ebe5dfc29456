#pragma once

#include "ui/settings/settings_form.h"
#include "ui/widgets/look/form_binding.h"

#include <QStringList>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QPlainTextEdit;

namespace orvedo::ui {

// The widgets of the settings: each is tied to the form and found again by its place in the file.
class SettingsFields {
public:
    SettingsFields(SettingsRecord& record, std::function<void()> on_typed)
        : record_(record), binding_(std::move(on_typed))
    {
    }

    // Numbers are right-aligned; without a width the field fills its column.
    QLineEdit* line(const char* path, int width = 0);
    // One of a few codes; another one that is stored shows too.
    QComboBox* choice(const char* path, const QStringList& codes);
    QPlainTextEdit* paragraph(const char* path);
    QCheckBox* flag(const char* path, const QString& label);

    void show_record();
    // The widget of that place; the mark goes when its text changes.
    QWidget* mark(std::string_view path);
    SettingsRecord& record() { return record_; }

private:
    template <class Widget>
    Widget* add(const SettingsField& field, Widget* widget);

    SettingsRecord& record_;
    FormBinding binding_;
    std::map<std::string, QWidget*, std::less<>> widgets_;
    std::vector<std::pair<QComboBox*, const std::string*>> choices_;
};

}
