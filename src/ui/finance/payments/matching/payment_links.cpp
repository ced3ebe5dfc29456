/*
 * Writes and removes links between bank payments and documents, with the questions to the user
 * that come before and the messages that come after. link_payment and unlink_payment both hand
 * their database work as a function to write_or_explain, which asks for permission to write, runs
 * it and turns exceptions into messages. That function fetches the store itself through
 * open_store, because dialogs may have been open in the meantime. PartDialog stands apart: it asks
 * for an amount and writes nothing.
 */
#include "ui/finance/payments/matching/payment_links.h"

#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "finance/matching/amount_due.h"
#include "foundation/json_access.h"
#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/store_for_writing.h"
#include "ui/finance/payments/feed/feed_rows.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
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

// Shown as the reason when either the store or the sales repository is missing.
constexpr const char* NO_DATABASE = "Es ist keine Datenbank geöffnet.";

// As it is bound now: another one may be since the last question.
std::shared_ptr<database::SQLiteStore> open_store(AppContext& app)
{
    // Throws instead of returning null, so callers may dereference the result at once. They have
    // to run inside write_or_explain, which turns exceptions into a message.
    auto store = app.repositories().repo();
    if (!store)
        throw finance::LinkRefused(NO_DATABASE);
    return store;
}

// Asks for an amount above zero and up to what is open. problem_ carries the hint at first and the
// error after a refused entry; the next edit by the user brings the hint back.
class PartDialog final : public QDialog {
public:
    // The suggestion is formatted with a point, which is then replaced: 12.5 appears in the field
    // as 12,50.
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
        // The suggestion is selected as a whole, so the first key typed replaces it.
        field_->selectAll();
        column->addWidget(field_);
        auto* buttons = new QHBoxLayout;
        buttons->setSpacing(GAP);
        buttons->addStretch();
        auto* ok = make_button("confirm", "OK", Tone::normal, Emphasis::filled, Place::dialog);
        // Enter in the field takes the amount, just as a click on OK does.
        ok->setDefault(true);
        auto* cancel = make_button("cancel", "Abbrechen", Tone::quiet, Emphasis::soft, Place::dialog);
        for (auto* button : {ok, cancel}) {
            button->setMinimumWidth(110);
            buttons->addWidget(button);
        }
        column->addLayout(buttons);
        connect(ok, &QPushButton::clicked, this, [this] { take(); });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        // textEdited reports only what the user types, not changes made by the program.
        connect(field_, &QLineEdit::textEdited, this, [this] { show_hint(); });
    }

    // Has a meaning only after the dialog was accepted; until then it is 0.
    double amount() const { return amount_; }

private:
    // Also takes back the invalid marks that take sets, so it serves both for the first display
    // and after each edit.
    void show_hint()
    {
        set_invalid(field_, false);
        set_invalid(problem_, false);
        problem_->setText(to_qt(
            fmt::format("Maximal möglich: {:.2f}\nGeben Sie den zuzuordnenden Teilbetrag ein:", open_)));
    }
    // Closes the dialog only with a valid amount; otherwise it stays open and the text in the
    // field is kept for correction.
    void take()
    {
        const auto amount = parse_money(from_qt(field_->text()));
        // Half a cent of tolerance lets the full open amount through despite rounding in the
        // doubles: with 100.00 open, 100.00 passes and 100.01 does not. Zero and negative amounts
        // are refused.
        if (amount && *amount > 0 && *amount < open_ + 0.005) {
            amount_ = *amount;
            accept();
            return;
        }
        set_invalid(field_, true);
        set_invalid(problem_, true);
        // No value means that the text could not be read as money; a value that gets here was read
        // but lies outside the range.
        problem_->setText(amount ? "Ungültiger Betrag." : "Keine gültige Zahl.");
    }

    double open_;
    double amount_ = 0.0;
    QLabel* problem_;
    QLineEdit* field_;
};

std::string describe_payment(const Json& payment)
{
    // Date, amount and counterparty on one line, for the question in unlink_payment. The purpose
    // stands in for a missing counterparty.
    return fmt::format("{} | {} | {}", text_at(payment, "booking_date"),
        money_text(number_at(payment, "amount"), text_at(payment, "currency")),
        text_or(text_at(payment, "counterparty_name"), text_at(payment, "purpose")));
}

// Amounts of two currencies cannot be set off.
bool accepts_currency(const database::SQLiteStore& store, const finance::PaymentLink& link,
    const finance::AmountDue& due, QWidget* parent)
{
    // A payment that is not found passes without a question, and so does one in the currency of
    // the document. Only a real difference leads to the dialog, whose answer is the result.
    const auto payment = finance::BankTransactions(store).get_bank_transaction(link.transaction_id);
    const auto currency = finance::currency_or_euro(payment ? text_at(*payment, "currency") : "");
    if (!payment || currency == due.currency)
        return true;
    // The sign is dropped because outgoing payments are negative, while the link is compared by
    // its size. The margin forgives a cent: for a payment of -100.00, a link of 99.99 still counts
    // as the whole payment, one of 99.98 as a part. Only the wording of the question depends on
    // this.
    const bool is_whole = std::abs(number_at(*payment, "amount")) < link.amount + 0.015;
    return notify_confirm("Andere Währung",
        to_qt(
            fmt::format("Die Zahlung ist in {}, der Beleg in {}.\n\n{}\n\nZuordnen?", currency, due.currency,
                is_whole ? "Mit ihrem ganzen Betrag begleicht sie den Beleg."
                         : "Ein Teil der Zahlung mindert nicht, was am Beleg offen ist.")),
        parent, {.kind = NoticeKind::info});
}

}

// True means that write ran to its end without an exception, not that something was stored: write
// may also return early after the user declined. Callers that need the difference keep their own
// flag, as link_payment does.
bool write_or_explain(AppContext& app, const QString& action, const QString& failure,
    const std::function<void()>& write, QWidget* parent)
{
    // Comes before write, so no question or check inside it appears when writing is not allowed.
    if (!app.ensure_shared_db_write_allowed(action, parent))
        return false;
    // The specific handlers have to stand before the one for std::exception. SQLite::Exception
    // derives from it and would otherwise never reach the explanation of the read-only mode.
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
            notify_error("Fehler", failure + reason_of(error), parent);
    } catch (const finance::DuplicateLink&) {
        notify_error("Fehler",
            failure + "Die Buchung ist diesem Beleg bereits zugeordnet. Lösen Sie zuerst die Zuordnung.",
            parent);
    } catch (const std::exception& error) {
        notify_error("Fehler", failure + reason_of(error), parent);
    }
    return false;
}

// Reads what the document leaves open, asks about the currency, then tries to store the link. If
// that exceeds the document, the user may insist and the link is stored in a second attempt. The
// success message appears only after a link was written.
bool link_payment(AppContext& app, finance::PaymentLink link, const QString& success, QWidget* parent)
{
    // Tells a refusal by the user from a success, as write returns normally in both cases. It is
    // captured by reference and read after write_or_explain.
    bool is_wanted = true;
    const auto write = [&] {
        const auto store = open_store(app);
        const auto repository = app.repositories().sales_repo();
        if (!repository)
            throw finance::LinkRefused(NO_DATABASE);
        // Filled by the function that runs under the progress display. It stays empty when the
        // document no longer exists, which ends the attempt before any question is asked.
        std::optional<finance::AmountDue> due;
        run_with_progress(parent, "Offener Betrag wird geprüft …", [&] {
            due = finance::AmountsDue::read(*store, *repository).of(link.target_type, link.target_id);
        });
        if (!due)
            throw finance::LinkRefused("Der Beleg ist nicht mehr vorhanden.");
        is_wanted = accepts_currency(*store, link, *due, parent);
        if (!is_wanted)
            return;
        try {
            // The store is fetched again because the currency question may have been open in
            // between. The pointer returned by open_store lives until the end of the full
            // expression, so the store outlasts the write.
            finance::BankLinks(*open_store(app)).create_bank_tx_link(link, due);
        } catch (const finance::ExceedsDocument& problem) {
            is_wanted = notify_confirm("Zahlung zuordnen",
                QString("%1\n\nTrotzdem %2 zuordnen?").arg(problem.what(), to_qt(format_money(link.amount))),
                parent, {.loses_data = true});
            // This time without the amount due, since the user has just agreed to exceed it.
            if (is_wanted)
                finance::BankLinks(*open_store(app)).create_bank_tx_link(link);
        }
    };
    // Both conditions are needed: the first fails after an error that was already explained, the
    // second after a No, which needs no further message.
    if (!write_or_explain(
            app, "Zahlung zuordnen", "Zuordnung konnte nicht gespeichert werden: ", write, parent)
        || !is_wanted)
        return false;
    toast(success, NoticeKind::success, parent);
    return true;
}

// Permission to write is settled first, so the user is not asked to confirm something that cannot
// be done. A payment that no longer exists ends here with false and without a message.
bool unlink_payment(AppContext& app, long long transaction_id, QWidget* parent)
{
    const auto store = store_for_writing(app, "Zuordnung lösen", parent);
    if (!store)
        return false;
    const auto payment = finance::BankTransactions(*store).get_bank_transaction(transaction_id);
    if (!payment
        || !notify_confirm("Zuordnung löschen",
            "Möchten Sie alle Zuordnungen für diese Transaktion löschen?\n\n"
                + to_qt(describe_payment(*payment)),
            parent, {.loses_data = true}))
        return false;
    // Goes by the id and a freshly fetched store, not by the store read above, as the confirmation
    // was open in between.
    const bool removed = write_or_explain(
        app, "Zuordnung lösen", "Fehler beim Löschen der Zuordnung: ",
        [&] { finance::BankLinks(*open_store(app)).delete_links_of_bank_tx(transaction_id); }, parent);
    if (removed)
        toast("Zuordnung gelöst.", NoticeKind::success, parent);
    return removed;
}

// The dialog lives on the stack and exec blocks until it closes, so the amount is read before the
// dialog is gone.
std::optional<double> ask_part_amount(double open, double suggestion, QWidget* parent)
{
    PartDialog dialog(open, suggestion, parent);
    return dialog.exec() == QDialog::Accepted ? std::optional(dialog.amount()) : std::nullopt;
}

}
