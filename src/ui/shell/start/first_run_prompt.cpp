/*
 * Asks once whether shortcuts should be created, and creates those that are ticked. The settings
 * and the shortcuts that already exist decide whether the dialog comes at all; its result code
 * then tells creating, postponing and closing apart. Creating and postponing both end in the
 * settings entry that keeps the question from coming back, while closing the window writes
 * nothing.
 */
#include "ui/shell/start/first_run_prompt.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/program/desktop_links.h"
#include "foundation/settings/settings_store.h"
#include "platform/shortcut.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QCheckBox>
#include <QDialog>
#include <QPushButton>
#include <QVBoxLayout>

namespace orvedo::ui {

namespace {

const Logger LOG("first_run");

constexpr const char* DONE = "installer_light.first_run_done";
constexpr const char* SUPPRESSED = "installer_light.suppress_prompt";

// A failed write is only logged, so at worst the question comes again. Without `suppress` an
// existing SUPPRESSED entry is left as it is.
void remember(bool suppress)
{
    try {
        SettingsStore settings(get_config_path());
        settings.set_setting(DONE, true);
        if (suppress)
            settings.set_setting(SUPPRESSED, true);
    } catch (const std::exception& e) {
        LOG.warning("{}", e.what());
    }
}

bool is_wanted()
{
    SettingsStore settings(get_config_path());
    if (as_flag(settings.get_setting(DONE)) || as_flag(settings.get_setting(SUPPRESSED)))
        return false;
    if (!platform::knows_shortcuts())
        return false;
    const auto status = shortcut_status();
    // With both shortcuts there, nothing is left to offer. Noting it as suppressed keeps the
    // prompt away even when one of them is deleted later.
    if (status.desktop.exists && status.startmenu.exists)
        remember(true);
    return !status.desktop.exists || !status.startmenu.exists;
}

class ShortcutDialog final : public QDialog {
public:
    explicit ShortcutDialog(QWidget* parent) : QDialog(parent)
    {
        setObjectName("shortcut_dialog");
        setWindowTitle("Installation / Shortcuts");
        setFixedWidth(460);
        desktop_->setChecked(true);
        startmenu_->setChecked(true);
        auto* question
            = make_label("Möchten Sie Desktop- und Startmenü-Shortcuts erstellen?", TextRole::card_title);
        auto* hint = make_label(
            "Hinweis: Sie können die Shortcuts später in den Einstellungen ändern.", TextRole::muted);
        auto* create = make_button("create_shortcuts", "Jetzt erstellen", Tone::accent, Emphasis::filled);
        auto* later = make_button("shortcuts_later", "Später", Tone::quiet);

        auto* buttons = new QHBoxLayout;
        buttons->addStretch();
        buttons->addWidget(later);
        buttons->addWidget(create);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        layout->setSpacing(GAP_CARD);
        for (auto* label : {question, hint})
            label->setWordWrap(true);
        layout->addWidget(question);
        layout->addWidget(desktop_);
        layout->addWidget(startmenu_);
        layout->addWidget(hint);
        layout->addWidget(silent_);
        layout->addLayout(buttons);

        create->setDefault(true);
        connect(create, &QPushButton::clicked, this, &QDialog::accept);
        connect(later, &QPushButton::clicked, this, [this] { done(LATER); });
    }

    // Must differ from QDialog::Rejected (0) and QDialog::Accepted (1), so that this button can be
    // told from closing the window or pressing Escape.
    static constexpr int LATER = 2;

    bool is_silent() const { return silent_->isChecked(); }

    // What went wrong, one line for each shortcut.
    QStringList create_chosen() const
    {
        QStringList errors;
        const auto run = [&](const QCheckBox* choice, ShortcutResult (*create)()) {
            // An unticked box yields an empty ShortcutResult, which has to count as ok for it to
            // add no line. A failure is only collected, so the second shortcut is tried even when
            // the first could not be made.
            if (const auto result = choice->isChecked() ? create() : ShortcutResult(); !result.ok())
                errors << to_qt(result.error);
        };
        run(desktop_, create_desktop_shortcut);
        run(startmenu_, create_startmenu_shortcut);
        return errors;
    }

private:
    // The boxes are made without a parent, before the constructor's body runs; adding them to the
    // layout there hands them to the dialog, which then deletes them.
    QCheckBox* desktop_ = named(new QCheckBox("Desktop-Verknüpfung"), "desktop_shortcut");
    QCheckBox* startmenu_ = named(new QCheckBox("Startmenü-Eintrag"), "startmenu_shortcut");
    QCheckBox* silent_ = named(new QCheckBox("Diese Meldung nicht mehr anzeigen"), "suppress_prompt");
};

}

void offer_shortcuts_once(QWidget* window)
{
    if (!is_wanted())
        return;
    ShortcutDialog dialog(window);
    const int answer = dialog.exec();
    if (answer == QDialog::Rejected)
        return; // closed without an answer: it comes back at the next start
    if (answer == QDialog::Accepted) {
        if (const auto errors = dialog.create_chosen(); !errors.isEmpty())
            notify_warning(
                "Shortcuts", "Einige Shortcuts konnten nicht erstellt werden:\n" + errors.join('\n'), window);
        else
            notify_info("Shortcuts", "Shortcuts wurden erstellt.", window);
    }
    // Reached after creating, even when a shortcut failed, and after postponing. The tick for
    // silence therefore counts with both buttons, but is dropped when the window is closed.
    remember(dialog.is_silent());
}

}
