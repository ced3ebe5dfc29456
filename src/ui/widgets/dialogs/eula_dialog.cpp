/*
 * Shows the licence agreement in a modal dialog and reports whether the user accepted it. Only the
 * accept button with a ticked box leads to true; cancelling or closing the window gives false.
 */
#include "ui/widgets/dialogs/eula_dialog.h"

#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QPushButton>

namespace orvedo::ui {

namespace {

class EulaDialog final : public QDialog {
public:
    EulaDialog(const QString& text, const QString& title, QWidget* parent)
        : QDialog(parent),
          accepted_(named(
              new QCheckBox(QStringLiteral("Ich habe die EULA gelesen und akzeptiere sie.")), "accepted"))
    {
        setObjectName(QStringLiteral("eula"));
        setWindowTitle(title);
        setMinimumSize(560, 420);
        resize(720, 520);

        auto* agreement = named(new QPlainTextEdit, "agreement");
        // A missing text is replaced by a notice, and the dialog can still be answered.
        agreement->setPlainText(text.isEmpty() ? QStringLiteral("EULA-Text nicht gefunden.") : text);
        agreement->setReadOnly(true);
        auto* accept_button
            = make_button("accept", QStringLiteral("Akzeptieren"), Tone::success, Emphasis::filled);
        auto* cancel_button = make_button("cancel", QStringLiteral("Abbrechen"), Tone::quiet);
        accept_button->setMinimumWidth(140);
        cancel_button->setMinimumWidth(120);
        // Goes through the check of the box and not straight to accept(), since the button is
        // enabled from the start.
        connect(accept_button, &QPushButton::clicked, this, [this] { accept_if_ticked(); });
        connect(cancel_button, &QPushButton::clicked, this, &QDialog::reject);

        auto* buttons = new QHBoxLayout;
        buttons->setSpacing(GAP_ROW);
        buttons->addStretch();
        buttons->addWidget(accept_button);
        buttons->addWidget(cancel_button);
        // A layout made for the dialog gives the widgets added to it, and to the rows inside it,
        // the dialog as their parent. It deletes them, which is why they are created without one.
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_CARD, GAP_CARD, GAP_CARD, GAP_CARD);
        column->setSpacing(GAP);
        column->addWidget(
            make_label(QStringLiteral("Endbenutzer-Lizenzvereinbarung (EULA)"), TextRole::card_title));
        column->addWidget(agreement, 1);
        column->addWidget(accepted_);
        column->addLayout(buttons);
    }

protected:
    // Neither Return nor Escape decides about a contract.
    void keyPressEvent(QKeyEvent* event) override { event->accept(); }

private:
    void accept_if_ticked()
    {
        // Without the tick the dialog stays open behind the warning, and the user can tick the box
        // and try again.
        if (accepted_->isChecked())
            accept();
        else
            notify_warning(QStringLiteral("EULA"),
                QStringLiteral("Bitte bestätigen Sie die EULA, um fortzufahren."), this);
    }

    // Owned by the dialog through its layout, so it lives as long as the dialog does.
    QCheckBox* accepted_;
};

}

bool show_eula_dialog(const QString& eula_text, QWidget* parent, const QString& title)
{
    // The dialog is a temporary that lives until exec() has returned and the result is compared.
    return EulaDialog(eula_text, title, parent).exec() == QDialog::Accepted;
}

}
