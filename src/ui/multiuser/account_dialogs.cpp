/*
 * Builds five small modal dialogs on one class, AccountDialog, which has the layout, the hint line
 * and the way back after an error. Each dialog gets its fields first and is then started by run()
 * with a lambda that checks the input and, except for the takeover reason, hands it to `submit`.
 * The lambda answers a problem as text, which confirm() shows while the dialog stays open, or an
 * empty text, which accepts it. The dialogs live on the stack of the ask_ functions, so their
 * fields can still be read after run() returns.
 */
#include "ui/multiuser/account_dialogs.h"

#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

// The messages and the text of the takeover dialog spell these limits out as 8 and 10, so they
// have to change together.
constexpr int SHORTEST_PASSWORD = 8;
constexpr int SHORTEST_REASON = 10;

// Title, explanation, fields, one line for hints and errors, two buttons.
class AccountDialog final : public QDialog {
public:
    // The ask_ functions fill this by position, so the order of the members counts. An empty
    // heading or explanation gets no label.
    struct Texts {
        const char* name;
        QString title;
        QString heading;
        QString explanation;
        QString hint;
        QString confirm;
        int width;
        Tone tone = Tone::normal;
    };
    AccountDialog(QWidget* parent, const Texts& texts) : QDialog(parent)
    {
        setObjectName(texts.name);
        setWindowTitle(texts.title);
        // Set before any label is made, because wrapped() works out its width from that of the
        // dialog.
        setFixedWidth(texts.width);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP);
        if (!texts.heading.isEmpty())
            column->addWidget(make_label(texts.heading, TextRole::total));
        if (!texts.explanation.isEmpty())
            column->addWidget(wrapped(texts.explanation, TextRole::muted));
        fields_ = new FormColumn;
        column->addWidget(fields_);
        hint_ = named(wrapped(texts.hint, TextRole::caption), "hint");
        hint_->setProperty("mark", "warning");
        column->addWidget(hint_);
        column->addSpacing(GAP_SMALL);

        auto* row = new QHBoxLayout;
        row->setSpacing(GAP);
        row->addStretch();
        confirm_ = make_button("confirm", texts.confirm, texts.tone, Emphasis::filled, Place::dialog);
        confirm_->setDefault(true);
        connect(confirm_, &QPushButton::clicked, this, guarded("account.confirm", [this] { confirm(); }));
        auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        for (auto* button : {confirm_, cancel}) {
            button->setMinimumWidth(120);
            row->addWidget(button);
        }
        column->addLayout(row);
        // The size follows the content: a longer error text makes the dialog higher, while the
        // labels of fixed width keep it as wide as asked for.
        column->setSizeConstraint(QLayout::SetFixedSize);
    }

    QLineEdit* add_text(const char* name, const QString& caption)
    {
        auto* field = named(new QLineEdit, name);
        add(caption, field);
        return field;
    }
    QLineEdit* add_password(const char* name, const QString& caption)
    {
        auto* field = add_text(name, caption);
        field->setEchoMode(QLineEdit::Password);
        return field;
    }
    void add(const QString& caption, QWidget* field)
    {
        if (caption.isEmpty())
            fields_->add_wide(field);
        else
            fields_->add(caption, field);
        // Only the first field added is remembered; run() gives it the focus.
        if (!first_)
            first_ = field;
    }

    // Needs at least one field added before, for the focus. It blocks until the dialog closes; the
    // cancel button, Escape and closing the window all give false.
    bool run(std::function<QString()> submit)
    {
        submit_ = std::move(submit);
        first_->setFocus();
        return exec() == Accepted;
    }

private:
    QLabel* wrapped(const QString& text, TextRole role) const
    {
        auto* label = make_label(text, role);
        label->setWordWrap(true);
        // Takes off the left and right page margin, so the text wraps within the column.
        label->setFixedWidth(width() - 2 * GAP_PAGE);
        return label;
    }

    void confirm()
    {
        auto* in_use = focusWidget(); // a progress window takes the focus away
        const auto problem = submit_();
        if (problem.isEmpty())
            return accept();
        hint_->setText(problem);
        // Once an error has been shown, the line stays marked as one until the dialog closes, with
        // the text of the latest attempt.
        hint_->setProperty("mark", "error");
        set_invalid(hint_, true);
        // After Enter in a field the user goes on typing there; the confirm button is not given
        // the focus back.
        if (in_use && in_use != confirm_)
            in_use->setFocus();
    }

    FormColumn* fields_;
    QWidget* first_ = nullptr;
    QLabel* hint_;
    QPushButton* confirm_;
    std::function<QString()> submit_;
};

QString password_problem(const QLineEdit* password, const QLineEdit* repeated)
{
    // Compared first, so two different entries are reported as such even when both are too short.
    // Neither is trimmed, since blanks count in a password.
    if (password->text() != repeated->text())
        return "Passwörter stimmen nicht überein.";
    if (password->text().size() < SHORTEST_PASSWORD)
        return "Passwort muss mindestens 8 Zeichen haben.";
    return {};
}

bool ask_account(AccountDialog& dialog, QComboBox* role, const SubmitAccount& submit)
{
    auto* username = dialog.add_text("username", "Username");
    auto* display_name = dialog.add_text("display_name", "Anzeigename");
    // Without a role list there is no such row, and the account handed on below is an "admin".
    if (role)
        dialog.add("Rolle", role);
    auto* password = dialog.add_password("password", "Passwort");
    auto* repeated = dialog.add_password("password_repeated", "Passwort wiederholen");
    // Captures copies of the pointers and of `submit`, since the dialog keeps the lambda and calls
    // it at each attempt.
    return dialog.run([=] {
        if (username->text().trimmed().isEmpty())
            return QString("Username fehlt.");
        if (const auto problem = password_problem(password, repeated); !problem.isEmpty())
            return problem;
        return submit({username->text().trimmed(), display_name->text().trimmed(),
            role ? role->currentText() : QString("admin"), password->text()});
    });
}

}

bool ask_login(QWidget* parent, const QStringList& known_users, const SubmitLogin& submit)
{
    AccountDialog dialog(parent,
        {"login", "Anmeldung Shared-DB", "Shared-DB Anmeldung",
            "Bitte mit DB-Benutzer anmelden. Ohne erfolgreiche Anmeldung bleibt Shared-DB blockiert.", "",
            "Login", 420});
    auto* users = named(new QComboBox, "username");
    users->setEditable(true);
    users->addItems(known_users);
    // Adding the entries has made the first one current; emptied, so that the user picks or types
    // the name.
    users->setCurrentText({});
    dialog.add("Username", users);
    auto* password = dialog.add_password("password", "Passwort");
    return dialog.run([=] {
        const auto problem = submit(users->currentText().trimmed(), password->text());
        // After a refusal the next key typed replaces the old password.
        if (!problem.isEmpty())
            password->selectAll();
        return problem;
    });
}

bool ask_first_admin(QWidget* parent, const SubmitAccount& submit)
{
    AccountDialog dialog(parent,
        {"first_admin", "Erstadmin anlegen", "Erstadmin anlegen",
            "Die Shared-DB hat noch keine Benutzer. Bitte jetzt den ersten Admin mit sicherem Passwort "
            "anlegen.",
            "Rolle: admin. Kein Default-Passwort, keine spätere Auto-Anmeldung.", "Admin anlegen", 470});
    return ask_account(dialog, nullptr, submit);
}

bool ask_new_user(QWidget* parent, const SubmitAccount& submit)
{
    AccountDialog dialog(parent, {"new_user", "Benutzer anlegen", "", "", "", "Anlegen", 420});
    auto* role = named(new QComboBox, "role");
    // "viewer" is chosen at first, being the first entry added. The texts themselves are handed on
    // as the role.
    role->addItems({"viewer", "editor", "admin"});
    return ask_account(dialog, role, submit);
}

std::optional<QString> ask_takeover_reason(QWidget* parent)
{
    AccountDialog dialog(parent,
        {"takeover_reason", "Forcierte Übernahme", "Begründung",
            "Forcieren ist nur für Admins erlaubt. Begründung ist Pflicht (mindestens 10 Zeichen).", "",
            "Forcieren", 460, Tone::danger});
    auto* reason = dialog.add_text("reason", "");
    const bool given = dialog.run([=] {
        // Blanks at both ends do not count: "  Urlaub  " has 6 characters left and is refused.
        return reason->text().trimmed().size() < SHORTEST_REASON
            ? QString("Begründung muss mindestens 10 Zeichen haben.")
            : QString();
    });
    return given ? std::optional(reason->text().trimmed()) : std::nullopt;
}

bool ask_new_password(QWidget* parent, const QString& explanation,
    const std::function<QString(const QString& password)>& submit)
{
    AccountDialog dialog(
        parent, {"new_password", "Passwort zurücksetzen", "", explanation, "", "Speichern", 380});
    auto* password = dialog.add_password("password", "Neues Passwort");
    auto* repeated = dialog.add_password("password_repeated", "Wiederholen");
    return dialog.run([=] {
        const auto problem = password_problem(password, repeated);
        // `submit` gets the password only once both entries agree and are long enough.
        return problem.isEmpty() ? submit(password->text()) : problem;
    });
}

}
