#pragma once

#include <QDialog>
#include <optional>

class QComboBox;
class QLabel;
class QLineEdit;

namespace orvedo::ui {

struct SaveAsChoice {
    QString name;
    bool overwrite = false;
};

// Asks under which name to save: a new one, or one that exists.
class SaveAsDialog : public QDialog {
public:
    // Nothing when the user cancels.
    std::optional<SaveAsChoice> ask();

protected:
    struct Texts {
        QString heading;
        QString empty_title;
        QString empty_message;
        bool asks_to_replace;
    };

    SaveAsDialog(const QString& title, const QStringList& existing_names, const QString& current_name,
        const Texts& texts, QWidget* parent);

    bool is_new() const;

    QComboBox* names_;
    QLabel* new_name_label_;
    QLineEdit* new_name_;

private:
    void save();

    Texts texts_;
    QStringList existing_names_;
    std::optional<SaveAsChoice> choice_;
};

// For presets, which are files: replacing one is always asked about.
class PresetSaveDialog final : public SaveAsDialog {
public:
    PresetSaveDialog(const QString& title, const QStringList& existing_names,
        const QString& current_name = {}, QWidget* parent = nullptr);

private:
    void show_new_name();
};

// For records of the database: choosing a listed one means updating it.
class DbSaveDialog final : public SaveAsDialog {
public:
    DbSaveDialog(const QString& title, const QStringList& existing_names, const QString& current_name = {},
        QWidget* parent = nullptr);
};

}
