#include "ui/finance/payments/matching/payment_links.h"

#include "finance/bank/bank_links.h"
#include "foundation/json_access.h"
#include "foundation/money_input.h"
#include "ui/contracts/app_context.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/qt_text.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLineEdit>
#include <QPushButton>
#include <cmath>
#include <fmt/format.h>
#include <sqlite3.h>

namespace orvedo::ui {

namespace {

class PartDialog final : public QDialog {
public:
    PartDialog(double open, double suggestion, QWidget* parent)
        : QDialog(parent), open_(open), problem_(make_label({}, TextRole::muted)),
          field_(
              named(new QLineEdit(to_qt(fmt::format("{:.2f}", suggestion)).replace('.', ',')), "part_amount"))
    {
        setObjectName("part_dialog");
        setWindowTitle("Teilbetrag zuordnen");
        setMinimumWidth(380);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(GAP_PAGE, GAP_PAGE, GAP_PAGE, GAP_PAGE);
        column->setSpacing(GAP_CARD);
        column->addWidget(make_label("Teilbetrag zuordnen", TextRole::card_title));
        show_hint();
        column->addWidget(problem_);
        field_->setAlignment(Qt::AlignRight);
        field_->setAccessibleName("Teilbetrag");
        field_->selectAll();
        column->addWidget(field_);
        auto* buttons = new QHBoxLayout;
        buttons->setSpacing(GAP);
        buttons->addStretch();
        auto* ok = make_button("confirm", "OK", Tone::normal, Emphasis::filled, Place::dialog);
        ok->setDefault(true);
        auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        for (auto* button : {ok, cancel}) {
            button->setMinimumWidth(110);
            buttons->addWidget(button);
        }
        column->addLayout(buttons);
        connect(ok, &QPushButton::clicked, this, [this] { take(); });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        connect(field_, &QLineEdit::textEdited, this, [this] { show_hint(); });
    }

    double amount() const { return amount_; }

private:
    void show_hint()
    {
        set_invalid(field_, false);
        set_invalid(problem_, false);
        problem_->setText(to_qt(
            fmt::format("Maximal möglich: {:.2f}\nGeben Sie den zuzuordnenden Teilbetrag ein:", open_)));
    }
    void take()
    {
        const auto amount = parse_money(from_qt(field_->text()));
        if (amount && *amount > 0 && *amount < open_ + 0.005) {
            amount_ = *amount;
            accept();
            return;
        }
        set_invalid(field_, true);
        set_invalid(problem_, true);
        problem_->setText(amount ? "Ungültiger Betrag." : "Keine gültige Zahl.");
    }

    double open_;
    double amount_ = 0.0;
    QLabel* problem_;
    QLineEdit* field_;
};

}

bool write_or_explain(AppContext& app, const QString& action, const QString& failure,
    const std::function<void()>& write, QWidget* parent)
{
    if (!app.ensure_shared_db_write_allowed(action, parent))
        return false;
    try {
        write();
        return true;
    } catch (const SQLite::Exception& error) {
        if (error.getErrorCode() == SQLITE_READONLY)
            notify_warning("Speichern nicht möglich",
                "Die aktuelle Datenbankverbindung ist im Nur-Lesen-Modus.\n\n"
                "Bitte zuerst Schreibrechte im Shared-Live-Modus anfordern und dann erneut versuchen.",
                parent);
        else
            notify_error("Fehler", failure + error.what(), parent);
    } catch (const finance::DuplicateLink&) {
        notify_error("Fehler",
            failure + "Die Buchung ist diesem Beleg bereits zugeordnet. Lösen Sie zuerst die Zuordnung.",
            parent);
    } catch (const database::StoreError& error) {
        notify_error("Fehler", failure + error.what(), parent);
    }
    return false;
}

bool link_payment(AppContext& app, const finance::PaymentLink& link, const QString& success, QWidget* parent)
{
    const auto store = app.repositories().repo();
    const bool linked = store
        && write_or_explain(
            app, "Zahlung zuordnen", "Zuordnung konnte nicht gespeichert werden: ",
            [&] { finance::BankLinks(*store).create_bank_tx_link(link); }, parent);
    if (linked)
        toast(success, NoticeKind::success, parent);
    return linked;
}

bool unlink_payment(AppContext& app, long long transaction_id, QWidget* parent)
{
    const auto store = app.repositories().repo();
    if (!store || !app.ensure_shared_db_write_allowed(QString("Zuordnung lösen"), parent)
        || !notify_confirm(
            "Zuordnung löschen", "Möchten Sie alle Zuordnungen für diese Transaktion löschen?", parent))
        return false;
    const bool removed = write_or_explain(
        app, "Zuordnung lösen", "Fehler beim Löschen der Zuordnung: ",
        [&] { finance::BankLinks(*store).delete_links_of_bank_tx(transaction_id); }, parent);
    if (removed)
        toast("Zuordnung gelöst.", NoticeKind::success, parent);
    return removed;
}

std::optional<double> ask_part_amount(double open, double suggestion, QWidget* parent)
{
    PartDialog dialog(open, suggestion, parent);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.amount()) : std::nullopt;
}

}
