/*
 * Asks for a name to save under, either picked from a combo box or typed into a second field. The
 * base constructor lays out both fields and the buttons, and ask() runs the dialog. The save
 * button leads to save(), which checks the name, asks before replacing where that is wanted, and
 * fills choice_ just before it accepts. The subclasses supply the texts, decide whether replacing
 * is asked about, and set how the field for a new name starts.
 */
#include "ui/widgets/dialogs/save_as_dialogs.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/typing_on.h"
#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// Both an entry of the combo box and the mark that is_new() compares with, so the two have to
// share this constant.
const QString NEW_ENTRY = QStringLiteral("📝 Neu...");

// Takes a copy, so the caller's list keeps its order.
QStringList sorted(QStringList names)
{
    names.sort();
    return names;
}

}

SaveAsDialog::SaveAsDialog(const QString& title, const QStringList& existing_names,
    const QString& current_name, const Texts& texts, QWidget* parent)
    : QDialog(parent), names_(named(new QComboBox, "names")),
      new_name_label_(make_label(QStringLiteral("Neuer Name:"), TextRole::muted)),
      new_name_(named(new QLineEdit, "new_name")), texts_(texts), existing_names_(existing_names)
{
    setObjectName(QStringLiteral("save_as"));
    setWindowTitle(title);
    names_->addItem(NEW_ENTRY);
    names_->addItems(sorted(existing_names));
    // A current name that is not in the list falls back to the entry for a new one.
    names_->setCurrentText(existing_names.contains(current_name) ? current_name : NEW_ENTRY);
    new_name_label_->setBuddy(new_name_);

    auto* name_label = make_label(QStringLiteral("Name:"), TextRole::muted);
    name_label->setBuddy(names_);
    auto* fields = new QGridLayout;
    fields->setHorizontalSpacing(GAP);
    fields->setVerticalSpacing(GAP_ROW);
    fields->setColumnStretch(1, 1);
    fields->addWidget(name_label, 0, 0);
    fields->addWidget(names_, 0, 1);
    fields->addWidget(new_name_label_, 1, 0);
    fields->addWidget(new_name_, 1, 1);

    auto* save_button = make_button("save", QStringLiteral("💾 Speichern"), Tone::info, Emphasis::filled);
    auto* cancel_button = make_button("cancel", QStringLiteral("❌ Abbrechen"), Tone::quiet);
    // QDialog hands an unused Enter to its default button. The Enter that TypingOn posts to a
    // foreseen dialog arrives here, too.
    save_button->setDefault(true);
    connect(save_button, &QPushButton::clicked, this, [this] { save(); });
    connect(cancel_button, &QPushButton::clicked, this, &QDialog::reject);
    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(GAP);
    buttons->addStretch();
    for (QPushButton* button : {save_button, cancel_button}) {
        button->setMinimumWidth(120);
        buttons->addWidget(button);
    }

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    column->setSpacing(GAP_CARD);
    column->addWidget(make_label(texts.heading, TextRole::card_title));
    column->addLayout(fields);
    column->addStretch();
    column->addLayout(buttons);
    setFixedSize(450, 200);
    (is_new() ? static_cast<QWidget*>(new_name_) : names_)->setFocus();
}

std::optional<SaveAsChoice> SaveAsDialog::ask()
{
    // The result of exec() is not needed: after a cancel choice_ is still empty, as save() fills
    // it only on its way to accept().
    exec();
    return choice_;
}

bool SaveAsDialog::is_new() const
{
    return names_->currentText() == NEW_ENTRY;
}

void SaveAsDialog::save()
{
    QString name = (is_new() ? new_name_->text() : names_->currentText()).trimmed();
    // A name of nothing but blanks is empty after trimming. The dialog stays open for another try.
    if (name.isEmpty()) {
        notify_warning(texts_.empty_title, texts_.empty_message, this);
        return;
    }
    bool replaces = !is_new();
    if (is_new() && texts_.asks_to_replace) // file systems take "Standard" and "standard" for one name
        for (const QString& existing : existing_names_)
            if (existing.compare(name, Qt::CaseInsensitive) == 0) {
                // With "Standard" in the list, a typed "standard" counts as replacing and takes
                // over the listed spelling, so the question names the entry that would really be
                // lost.
                replaces = true;
                name = existing;
                break;
            }
    // Whoever declines gets back to the open dialog, with choice_ untouched.
    if (replaces && texts_.asks_to_replace
        && !notify_confirm(QStringLiteral("Überschreiben?"),
            QStringLiteral("Preset '%1' wirklich überschreiben?").arg(name), this,
            {.loses_data = true}))
        return;
    // Has to be set before accept(), since ask() returns it as soon as exec() ends.
    choice_ = {name, replaces};
    accept();
}

PresetSaveDialog::PresetSaveDialog(
    const QString& title, const QStringList& existing_names, const QString& current_name, QWidget* parent)
    : SaveAsDialog(title, existing_names, current_name,
        {QStringLiteral("Preset speichern als:"), QStringLiteral("Hinweis"),
            QStringLiteral("Bitte einen Namen eingeben."), true},
        parent)
{
    names_->setEditable(true);
    // The signal comes when the user picks an entry, not when code sets one, so the constructor
    // sets the first visibility itself.
    connect(names_, &QComboBox::activated, this, [this] { show_new_name(); });
    new_name_->setVisible(is_new());
    new_name_label_->setVisible(is_new());
}

void PresetSaveDialog::show_new_name()
{
    new_name_->setVisible(is_new());
    new_name_label_->setVisible(is_new());
    if (is_new())
        new_name_->setFocus();
}

DbSaveDialog::DbSaveDialog(
    const QString& title, const QStringList& existing_names, const QString& current_name, QWidget* parent)
    : SaveAsDialog(title, existing_names, current_name,
        {QStringLiteral("Datenbank speichern als:"), QStringLiteral("Speichern"),
            QStringLiteral("Bitte neuen Namen eingeben."), false},
        parent)
{
    // The base constructor has selected the entry for a new name in this case, so save() reads the
    // text from here.
    if (!existing_names.contains(current_name))
        new_name_->setText(current_name);
    // Lets an Enter typed right behind Ctrl+S confirm the proposed name.
    mark_foreseen(*this);
}

}
