/*
 * Takes a dunning letter from the user's terms to a recorded PDF. send_dunning_letter checks for
 * write access and catches errors around produce, which does the work: it reads the invoice with
 * its payments, credits and customer into a Reminded, refuses what must not be reminded, asks
 * about doubts and the address, then builds the context, generates the PDF and logs the letter.
 * The order matters, since the questions rely on the refusals before them and the log entry needs
 * the finished PDF. reminder_language stands apart and serves the texts proposed beforehand.
 */
#include "ui/finance/dunning/dunning_letter_step.h"

#include "finance/dunning/dunning_events.h"
#include "finance/dunning/dunning_letter.h"
#include "finance/matching/reconciliation_queue.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/change/outdated_parties.h"
#include "ui/contracts/app_context.h"
#include "ui/finance/dunning/dunning_pdf.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

const Logger LOG("dunning");

// What is known about the invoice at the moment of writing. Apart from item, the members are
// filled only for an open invoice.
struct Reminded {
    std::optional<finance::OpenItem> item;
    std::optional<Json> invoice;
    std::optional<finance::TransactionRow> payment; // the bank has it, but nobody has said what it is for
    std::vector<finance::OpenCredit> credits;
    sales::CustomerSince customer;

    // False for an invoice that was not found, for a draft and for a paid one. A partly paid
    // invoice is still open.
    bool is_open() const
    {
        return item && !item->is_draft && item->payment.status != finance::PaymentStatus::paid;
    }
};

Reminded read_reminded(const database::SQLiteStore& store, const sales::SalesRepository& repository,
    const std::string& invoice_id)
{
    const finance::OpenItems items(store, repository);
    Reminded read;
    read.item = items.find(invoice_id);
    // For an invoice that is not open the rest is left out, since produce refuses it anyway.
    if (read.is_open()) {
        read.invoice = repository.load_document(sales::DocumentType::INVOICE, invoice_id);
        read.payment = finance::find_waiting_payment(store, repository, *read.item);
        read.credits = items.credits_beside(*read.item);
        if (read.invoice) {
            read.customer = sales::customer_since(&store, sales::load_form(*read.invoice));
            // Works on the loaded copy, which later feeds the letter. The customer is looked up
            // before, from the invoice as it was loaded.
            finance::take_present_account(*read.invoice, store);
        }
    }
    return read;
}

std::string describe_waiting(const finance::TransactionRow& payment)
{
    const auto money = [&](double amount) { return format_money(amount) + " " + payment.currency; };
    // The free rest is mentioned only for a partly linked payment; otherwise the amount alone says
    // it. Cents become a money amount here: 12550 gives 125.50.
    const bool is_linked = finance::link_state(payment) == finance::LinkState::partial;
    return fmt::format("{} | {}{}\n{}", payment.booking_date, money(payment.amount),
        is_linked ? fmt::format(", davon {} noch frei", money(double(payment.open_cents()) / 100)) : "",
        finance::party_and_purpose(payment));
}

std::string describe_credits(std::span<const finance::OpenCredit> credits)
{
    std::vector<std::string> texts;
    for (const auto& [number, currency, sum] : credits)
        texts.push_back(fmt::format("{} ({} {})", number, format_money(sum.to_double()), currency));
    return join(texts, ", ");
}

// No payment says so, and none can be linked to it: only archiving closes both.
std::string explain_set_off(const Reminded& reminded)
{
    // Subtracts each credit from what is open. With 100.00 open, credits of 60.00 and 40.00 leave
    // zero and yield the hint; 60.00 and 30.00 leave 10.00 and yield an empty text.
    auto left = reminded.item->payment.open();
    std::vector<std::string> numbers;
    for (const auto& credit : reminded.credits) {
        // Sums in different currencies cannot be set off, so a single foreign credit ends the
        // attempt.
        if (credit.currency != reminded.item->currency)
            return {};
        left = left - credit.sum;
        numbers.push_back(credit.number);
    }
    return left.is_zero()
        ? fmt::format("\n\nDann ist nichts mehr offen: Geben Sie {} und {} unter „Workflow“ "
                      "den Status „Archiviert“.",
            reminded.item->number, join(numbers, ", "))
        : "";
}

// Asks when the customer may have paid, has deducted what he gets, is deleted, perhaps since he died, or may
// be one of several who have moved.
bool is_wanted_all_the_same(const Reminded& reminded, QWidget* parent)
{
    const char* title = nullptr;
    std::string doubts;
    // Gathers all doubts into one question, so that the user answers once. The first doubt gives
    // the title, which makes the order of the checks below their rank.
    const auto doubt = [&](const char* about, const std::string& text) {
        title = title ? title : about;
        doubts += text + "\n\n";
    };
    if (reminded.payment)
        doubt("Zahlung vorhanden",
            "Diese Zahlung ist noch nicht ganz zugeordnet und kann für die Rechnung sein:\n\n"
                + describe_waiting(*reminded.payment));
    if (!reminded.credits.empty())
        doubt("Guthaben vorhanden",
            "Der Kunde bekommt noch Geld und hat es vielleicht abgezogen:\n\n"
                + describe_credits(reminded.credits) + explain_set_off(reminded));
    if (reminded.customer.was_deleted)
        doubt("Kunde gelöscht",
            fmt::format("Der Kunde „{}“ ist gelöscht. Erreicht ihn der Brief noch?",
                text_at(*reminded.invoice, "buyer.name")));
    if (!reminded.customer.namesakes.empty())
        doubt("Kunde unklar", reminded.customer.namesakes);
    // Without a doubt there is no title, and the answer is yes without a question.
    return !title || notify_confirm(title, to_qt(doubts + "Trotzdem mahnen?"), parent, {.loses_data = true});
}

// The customer may have moved, and never have seen the invoice, or his heirs owe it. False when the user
// would rather not write.
bool choose_address(Reminded& reminded, QWidget* parent)
{
    const auto& customer = reminded.customer;
    const auto* name = find(customer.outdated, sales::PartyValue::name);
    const auto* address = find(customer.outdated, sales::PartyValue::address);
    if (!name && !address)
        return true;
    // A reference into reminded.invoice: what is written to buyer below is what produce builds the
    // letter from.
    auto& buyer = (*reminded.invoice)["buyer"];
    // Joins a name with the written or the stored address, whichever member is passed. When the
    // address is not outdated or is empty, the name stands alone.
    const auto whole = [&](const std::string& who, std::string sales::OutdatedValue::*where) {
        return who + (address && !(address->*where).empty() ? ", " + address->*where : "");
    };
    // Whoever was found by his name alone may be somebody else.
    const bool is_known = !trimmed_at(buyer, "customer_number").empty();
    // With the same name and no address on the invoice there is nothing to choose between, so the
    // stored one is taken unasked. address can be read here because the return above has ruled out
    // that both are missing.
    const auto answer = !name && address->written.empty()
        ? Answer::yes
        : notify_question("Andere Anschrift",
            to_qt(fmt::format("Die Rechnung ging an: {}\nGespeichert ist jetzt: {}\n\n"
                              "Wohin geht die Mahnung?",
                whole(text_at(buyer, "name"), &sales::OutdatedValue::written),
                whole(customer.now->form.name, &sales::OutdatedValue::stored))),
            parent,
            {.yes = "Gespeicherte Anschrift",
                .no = "Wie die Rechnung",
                .enter = is_known ? Answer::yes : Answer::no});
    if (answer == Answer::yes) {
        sales::PartyForms parties;
        fill_customer(parties, *customer.now);
        const auto stored = export_masterdata(parties)["buyer"];
        // An outdated address replaces the whole buyer, whereas a new name alone changes just the
        // two name fields.
        if (address)
            buyer = stored;
        else // what only the invoice has, such as its site, stays
            for (const auto* key : {"name", "contact_name"})
                buyer[key] = text_at(stored, key);
    }
    // Answering no leaves the buyer as the invoice has it and goes on; only cancel stops the
    // letter.
    return answer != Answer::cancel;
}

// Returns true only when the PDF exists and the letter is logged. Every refusal comes before the
// first question, so nobody answers questions about a letter that cannot be written.
bool produce(
    AppContext& app, const std::string& invoice_id, const finance::LetterTerms& terms, QWidget* parent)
{
    const auto store = app.repositories().repo();
    const auto repository = app.repositories().sales_repo();
    const auto refuse = [&](const QString& reason) {
        notify_warning("Mahnwesen", reason, parent);
        return false;
    };
    if (!store || !repository)
        return refuse("Rechnungsdaten konnten nicht geladen werden.");
    Reminded reminded;
    run_with_progress(parent, "Zahlungen werden geprüft …",
        [&] { reminded = read_reminded(*store, *repository, invoice_id); });
    const auto& item = reminded.item;
    // Has to come before is_open, which is false for drafts too and would have them reported as
    // settled.
    if (item && item->is_draft)
        return refuse("Die Rechnung ist noch ein Entwurf. Es wird keine Mahnung erzeugt.");
    // Also catches an invoice that was not found among the items. From here on item has a value.
    if (!reminded.is_open())
        return refuse("Die Rechnung ist inzwischen beglichen. Es wird keine Mahnung erzeugt.");
    if (!reminded.invoice)
        return refuse("Rechnungsdaten konnten nicht geladen werden.");
    if (const auto problem = finance::check_letter_dates(item->due_date, today(), to_iso(terms.deadline));
        !problem.empty())
        return refuse(to_qt(problem));

    // The address is asked for only if the letter is still wanted. choose_address may change the
    // buyer, so the context and its language have to be worked out afterwards.
    if (!is_wanted_all_the_same(reminded, parent) || !choose_address(reminded, parent))
        return false;

    finance::DunningEvents events(*store);
    const auto& payment = item->payment;
    // Amounts come from the payment just read, not from the dialog, whose figures may be older.
    // The terms bring the fee, the interest and the texts.
    const auto context = finance::build_dunning_context(*reminded.invoice,
        {invoice_id, item->number, payment.open(),
            events.next_letter_number(invoice_id, item->number, terms.stage), payment.paid, payment.bank_fees,
            payment.claim},
        terms, finance::dunning_language(*reminded.invoice, from_qt(app.pdf_language())));
    const auto pdf = generate_dunning_pdf(app, parent, context);
    if (!pdf)
        return false; // cancelled, or explained already
    // Reads the figures back from the context the PDF was made from, so that the log records the
    // same amounts as the letter.
    const auto figure = [&](const char* key) { return Decimal::from_double(number_at(context, key)); };
    // Logged only after the PDF was made: a cancelled one leaves no entry behind.
    events.log_letter(
        {invoice_id, terms.stage, figure("dunning.fee_amount"), figure("dunning.interest_amount"),
            figure("dunning.total_due"), terms.deadline, pdf->copy},
        finance::read_dunning_settings().days());
    offer_to_open(app, parent, *pdf);
    return true;
}

}

std::string reminder_language(AppContext& app, const std::string& invoice_id)
{
    const auto repository = app.repositories().sales_repo();
    const auto invoice
        = repository ? repository->load_document(sales::DocumentType::INVOICE, invoice_id) : std::nullopt;
    // Without a repository or invoice an empty Json is passed on, so the caller still gets a
    // language.
    return finance::dunning_language(invoice.value_or(Json()), from_qt(app.pdf_language()));
}

bool send_dunning_letter(
    AppContext& app, std::string invoice_id, const finance::LetterTerms& terms, QWidget* parent)
{
    if (!app.ensure_shared_db_write_allowed(QString("Mahnung erzeugen"), parent))
        return false;
    // Whatever produce throws is logged and shown here, and the false keeps the dialog open with
    // its entries.
    try {
        return produce(app, invoice_id, terms, parent);
    } catch (const std::exception& error) {
        LOG.error("Fehler bei Mahnungserzeugung: {}", error.what());
        notify_error("Fehler", QString("Ein Fehler ist aufgetreten:\n") + reason_of(error), parent);
        return false;
    }
}

}
