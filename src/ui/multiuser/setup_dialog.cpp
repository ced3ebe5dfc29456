/*
 * Gives the setup windows their common frame and the helpers they share. `SetupDialog` lays out
 * head, content and button row and leaves these layouts open for derived classes to fill.
 * `choice_page` builds a page of cards around radio buttons, whose ids in the group follow the
 * order of the choices. The remaining functions complete a typed database path, copy an id and
 * write the settings that put this workstation on a team database.
 */
#include "ui/multiuser/setup_dialog.h"

#include "foundation/paths.h"
#include "foundation/settings/settings_store.h"
#include "ui/contracts/mode/operating_mode.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QClipboard>
#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QStyle>

namespace orvedo::ui {

namespace {

// A click anywhere on the card takes its choice.
class ChoiceCard final : public QFrame {
public:
    // The card mirrors the state of its radio button in the property "chosen". Style sheets
    // evaluate such a property only when a widget is polished, hence the unpolish and polish after
    // each change; without them the card would keep its old look.
    explicit ChoiceCard(const Choice& choice) : button_(named(new QRadioButton(choice.caption), choice.name))
    {
        setProperty("role", "choice");
        auto* texts = new QVBoxLayout(this);
        texts->setContentsMargins(GAP_CARD, GAP, GAP_CARD, GAP);
        texts->setSpacing(GAP_SMALL);
        auto* hint = make_label(choice.hint, TextRole::muted);
        hint->setContentsMargins(24, 0, 0, 0);
        texts->addWidget(button_);
        texts->addWidget(hint);
        connect(button_, &QRadioButton::toggled, this, [this](bool chosen) {
            setProperty("chosen", chosen);
            style()->unpolish(this);
            style()->polish(this);
        });
    }

    QRadioButton* button() const { return button_; }

protected:
    // A press on the texts arrives here too, because a plain label passes it on to its parent. It
    // sets the button instead of toggling it, so a second press changes nothing. `setChecked`
    // emits `toggled` but not `clicked`, which matters to code that listens to the group.
    void mousePressEvent(QMouseEvent*) override
    {
        button_->setFocus();
        button_->setChecked(true);
    }

private:
    QRadioButton* button_;
};

}

SetupDialog::SetupDialog(QWidget* parent, const char* name, const QString& title, const QString& heading,
    const QString& subtitle, int width)
    : QDialog(parent)
{
    setObjectName(name);
    setWindowTitle(title);
    setMinimumWidth(width);
    auto* outer = new QVBoxLayout(this);
    outer->setContentsMargins(0, 0, 0, 0);
    outer->setSpacing(0);
    auto* head = new QFrame;
    head->setProperty("role", "setup_head");
    auto* head_row = new QHBoxLayout(head);
    head_row->setContentsMargins(GAP_PAGE, GAP_CARD, GAP_PAGE, GAP_CARD);
    heading_ = new QVBoxLayout;
    heading_->setSpacing(GAP_SMALL);
    heading_->addWidget(make_label(heading, TextRole::total));
    heading_->addWidget(make_label(subtitle, TextRole::muted));
    head_row->addLayout(heading_, 1);
    // Empty at first; windows with several steps write their progress into it.
    step_ = named(make_label({}, TextRole::section_title), "step");
    step_->setProperty("mark", "info");
    head_row->addWidget(step_);
    outer->addWidget(head);

    // Takes all the height that is left over, which keeps the head at the top and the buttons at
    // the bottom.
    body_ = new QVBoxLayout;
    body_->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
    body_->setSpacing(GAP);
    outer->addLayout(body_, 1);
    buttons_ = new QHBoxLayout;
    buttons_->setContentsMargins(GAP_PAGE, 0, GAP_PAGE, GAP_PAGE);
    buttons_->setSpacing(GAP);
    outer->addLayout(buttons_);
}

// Buttons stand from left to right in the order of the calls. A stretch that the derived class
// adds to `buttons_` between two calls separates them. A filled button gets the normal tone, the
// others the quiet one.
QPushButton* SetupDialog::add_button(
    const char* name, const QString& text, Emphasis emphasis, std::function<void()> action)
{
    auto* button = make_button(
        name, text, emphasis == Emphasis::filled ? Tone::normal : Tone::quiet, emphasis, Place::dialog);
    button->setMinimumWidth(120);
    connect(button, &QPushButton::clicked, this, guarded("team_setup", std::move(action)));
    buttons_->addWidget(button);
    return button;
}

QLabel* SetupDialog::wrapped(const QString& text, TextRole role)
{
    auto* label = make_label(text, role);
    label->setWordWrap(true);
    return label;
}

// Needs at least one choice, as button 0 is checked without a test. Callers compare `checkedId()`
// with the position in the list. The group is what makes the buttons exclusive: each has a card of
// its own as parent, and radio buttons exclude each other by themselves only below the same
// parent.
QWidget* choice_page(const char* question, std::initializer_list<Choice> choices, QButtonGroup* group)
{
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(GAP);
    column->addWidget(make_label(question, TextRole::total));
    int id = 0;
    for (const auto& choice : choices) {
        auto* card = new ChoiceCard(choice);
        group->addButton(card->button(), id++);
        column->addWidget(card);
    }
    group->button(0)->setChecked(true);
    column->addStretch();
    return page;
}

QPushButton* make_copy_button(QLineEdit* id, QLabel* status)
{
    auto* copy = make_button("copy_id", "Kopieren");
    // With `id` as context the connection ends when the field is destroyed. The status label has
    // to live as long as the field does.
    QObject::connect(copy, &QPushButton::clicked, id, [id, status] {
        if (id->text().isEmpty())
            return;
        QGuiApplication::clipboard()->setText(id->text());
        status->setText("DB-ID wurde in die Zwischenablage kopiert.");
        set_invalid(status, false);
    });
    return copy;
}

// Examples: "Z:/team" becomes "Z:/team.db", "Z:/team.sqlite" stays, and an existing folder
// "Z:/data" becomes "Z:/data/Orvedo_Shared_DB.db".
QString database_file(const QString& typed)
{
    const QFileInfo place(typed);
    // A path that ends in a slash has an empty file name and so counts as a folder even when it
    // does not exist yet. Without a slash, only an existing folder is recognised.
    if (place.isDir() || place.fileName().isEmpty())
        return QDir(typed).filePath("Orvedo_Shared_DB.db");
    return place.suffix().isEmpty() ? typed + ".db" : typed;
}

// Call it only when the database is ready, because it switches the team mode on. The stale minutes
// are carried over from the present settings, raised to at least 1. The path is also remembered as
// the last one of this mode, and the first start counts as completed.
void store_team_database(const QString& path)
{
    SettingsStore settings(get_config_path());
    settings.set_shared_db_settings(
        true, from_qt(path), std::max(1, settings.get_shared_db_settings().stale_minutes), SHARED_TEAM);
    settings.set_setting(last_path_setting(SHARED_TEAM), from_qt(path));
    settings.mark_onboarding_completed();
}

}
