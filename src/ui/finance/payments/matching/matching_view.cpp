/*
 * Runs the page on which bank payments are paired with invoices and receipts: payments and
 * candidates in two stacked lists, details and commands in a panel beside them. reload reads
 * everything in the background into data_, and show_data hands it to the lists. Selecting a
 * payment sets selected_ and starts a second reading for its links and vendor, which lands in
 * transaction_; selecting a document sets document_. Both paths end in refresh_commands, which
 * derives the permitted actions from these three. After a successful link or unlink the page is
 * read again instead of being patched in place.
 */
#include "ui/finance/payments/matching/matching_view.h"

#include "finance/bank/bank_terms.h"
#include "finance/bank/bank_transactions.h"
#include "finance/matching/match_score.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "ui/contracts/contacts_access.h"
#include "ui/finance/payments/feed/account_box.h"
#include "ui/finance/payments/feed/feed_rows.h"
#include "ui/finance/payments/matching/candidate_lists.h"
#include "ui/finance/payments/matching/list_stack.h"
#include "ui/finance/payments/matching/matching_panel.h"
#include "ui/finance/payments/matching/payment_links.h"
#include "ui/finance/payments/matching/proposal_cards.h"
#include "ui/widgets/dialogs/attempt.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/lists/document_list_view.h"
#include "ui/widgets/look/controls.h"
#include "ui/widgets/look/list_panes.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/slots.h"

#include <QBoxLayout>
#include <QPushButton>
#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <ranges>

namespace orvedo::ui {

namespace {

// Limits the lines that reverse_matches writes into the note below the document.
constexpr size_t MOST_REVERSE_MATCHES = 6;

// On a worker.
MatchingView::Data read_data(const database::SQLiteStore& store, const sales::SalesRepository& repository,
    long long account, const std::string& vendor_number, bool may_write)
{
    MatchingView::Data data;
    data.accounts = choose_account(store, account, may_write);
    if (data.accounts.chosen)
        data.transactions = finance::list_transactions(store, data.accounts.in_queries());
    // Proposals are needed before the vendor filter, because a payment may concern the vendor
    // through its proposals alone.
    data.proposals = finance::BankMatchingService(store, repository).get_proposals(data.transactions);
    // Payments that do not concern the vendor are removed here, before the queue rows are built,
    // so that list and lookups agree. Their proposals stay in the map, where no remaining payment
    // refers to them.
    if (!vendor_number.empty()) {
        const auto vendor = finance::vendor_filter(store, vendor_number);
        std::erase_if(data.transactions, [&](const finance::TransactionRow& row) {
            const auto own = data.proposals.find(row.id);
            return !finance::concerns_vendor(row,
                own == data.proposals.end() ? std::vector<finance::MatchingProposal>() : own->second, vendor);
        });
    }
    data.queue = queue_rows(data.transactions, data.proposals);
    data.invoices = invoice_candidates(store, repository);
    data.receipts = receipt_candidates(store);
    return data;
}

// refresh_commands also asks this while no document is selected, so it has to cope with a null
// document that has no type.
bool is_receipt(const Json& document)
{
    return finance::is_incoming_bank_link_target_type(text_at(document, "type"));
}

// What a folded list says of its selection.
QString chosen_row(const Json& row, std::initializer_list<const char*> members)
{
    // Empty members are left out before joining, so no separator stands alone: number R-7 without
    // a customer and with amount X gives "R-7 · X".
    std::vector<std::string> texts;
    for (const auto* member : members)
        if (auto text = text_at(row, member); !text.empty())
            texts.push_back(std::move(text));
    return to_qt(join(texts, " · "));
}

// Works on the rows built by invoice_candidates and receipt_candidates. For an invoice it shows
// gross and open_amount, not the amount of the list column, which is the sum due.
std::vector<InfoLine> describe_document(const Json& document)
{
    if (is_receipt(document))
        return {{"Beleg-Nr:", text_at(document, "number")}, {"Dateiname:", text_at(document, "file_name")},
            {"Lieferant:", text_or(text_at(document, "vendor"), "Unbekannt")},
            {"Fälliger Betrag:", text_at(document, "amount")}, {"Metadaten:", text_at(document, "metadata")}};
    return {{"Nummer:", text_at(document, "number")},
        {"Kunde:", text_or(text_at(document, "customer"), "Unbekannt")},
        {"Bruttobetrag:", text_at(document, "gross")}, {"Noch offen:", text_at(document, "open_amount")}};
}

// Combines two sources: the allocated sum comes with the payment from the list, while the import
// profile and the single links come from the details read after the selection.
QString describe_links(const finance::TransactionRow& transaction, const TransactionDetails& details)
{
    std::vector<std::string> lines;
    lines.push_back(transaction.allocated > 0
            ? fmt::format("{}: {}", finance::link_state_text(finance::link_state(transaction)),
                money_text(transaction.allocated, transaction.currency))
            : "Keine bestehenden Zuordnungen.");
    if (!details.import_profile.empty())
        lines.push_back("Importprofil: " + details.import_profile);
    for (const Json& link : details.links)
        lines.push_back(fmt::format("{}: {} ({} {})",
            finance::is_incoming_bank_link_target_type(text_at(link, "type")) ? "Eingangsbeleg" : "Rechnung",
            text_at(link, "number"), text_at(link, "amount"), transaction.currency));
    return to_qt(join(lines, "\n"));
}

}

MatchingView::MatchingView(AppContext& app, QWidget* parent)
    : FinancePage(parent), app_(app), account_(new AccountBox),
      queue_(named(new DocumentListView(queue_columns(),
                       {.header_text = "Banktransaktionen",
                           .search_placeholder = "Suche Zweck...",
                           .search_width = 360,
                           .search_inline_with_header = true,
                           .filter_defs = queue_filters()}),
          "queue")),
      candidates_(new CandidateLists), lists_(new ListStack), panel_(new MatchingPanel)
{
    setObjectName("matching");
    // The order matters: select_transaction and select_document address these lists as 0 and 1
    // when they report what is chosen.
    lists_->add("Banktransaktionen", queue_, {queue_});
    lists_->add("Kandidaten manuell suchen", candidates_, candidates_->lists());
    lists_->setSizes({6200, 3800}); // shares, not pixels
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(new ListPanes(lists_, panel_));

    // Reads target_ at the time of filtering, so the same function serves every later jump;
    // without the waiting filter it lets all rows pass.
    queue_->set_filter_fn([this](const Json& row) {
        return target_.filter != FinanceFilter::waiting || flag_at(row, "waits");
    });
    // activated is sent only when the user picks an entry. Filling the box in show_data therefore
    // does not start another reload.
    connect(account_, &QComboBox::activated, this, guarded("matching.account", [this] { reload(); }));
    queue_->on_select = [this](const std::vector<Json>& rows) { select_transaction(rows); };
    candidates_->on_select = [this](const Json& document) { select_document(document); };
    connect_panel();
    // Puts the panel into its empty state, with hints and without commands, before any data has
    // been read.
    select_transaction({});
}

void MatchingView::connect_panel()
{
    panel_->commands = {
        .link_all = [this] { link_all(); },
        .link_part = [this] { link_part(); },
        .unlink =
            [this] {
                // Reloads only when unlink_payment reports success; otherwise lists and selection
                // stay as they are.
                if (unlink_payment(app_, selected_, this))
                    reload();
            },
        .edit_document = [this] { open_receipt(FinanceStep::edit_document); },
        .assign_vendor = [this] { open_receipt(FinanceStep::assign_vendor); },
        .create_vendor = [this] { create_vendor(); },
        .complete_vendor = [this] { complete_vendor(); },
    };
    // Taking a proposal writes the link, while looking at one merely selects its document among
    // the candidates.
    panel_->proposals().on_take = [this](const auto& proposal) { link_proposal(proposal); };
    panel_->proposals().on_look = [this](const auto& proposal) { look_at(proposal); };
}

QWidget* MatchingView::make_tools()
{
    auto* tools = new QWidget;
    auto* row = new QHBoxLayout(tools);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(GAP);
    row->addWidget(make_label("Bankprofil:", TextRole::muted));
    row->addWidget(account_);
    // The lambda refers to locals of this function, which is fine because it is used only until
    // the function returns; the action itself is moved into the connection and lives on there.
    const auto add = [&](QPushButton* button, auto action) {
        connect(button, &QPushButton::clicked, this, guarded("matching.tool", std::move(action)));
        row->addWidget(button);
    };
    add(make_button("reload", "↻ Aktualisieren", Tone::accent, Emphasis::soft, Place::bar),
        [this] { reload(); });
    add(make_button("take_safe_proposals", "Sichere Vorschläge übernehmen", Tone::success, Emphasis::soft,
            Place::bar),
        [this] { take_safe_proposals(); });
    return tools;
}

// Entry point for each visit, with or without something to jump to. target_ has to be set before
// reload, which passes its vendor on to the reading and leaves the named document or invoice for
// select_target_of_jump.
void MatchingView::enter_at(const FinanceTarget& target)
{
    // The user's own account, search and filter choices could hide what the jump names, so they
    // are put aside for it and brought back on the next plain visit.
    if (target.names_something()) {
        account_->set_choice_aside();
        queue_->set_choices_aside();
        candidates_->set_choices_aside();
    } else {
        account_->take_choice_back();
        queue_->take_choices_back();
        candidates_->take_choices_back();
    }
    const bool wants_waiting = target.filter == FinanceFilter::waiting;
    const bool wants_document
        = !target.document_id.empty() || !target.invoice_id.empty() || !target.invoice_number.empty();
    target_ = target;
    named_.clear();
    if (wants_document) { // until it is there, nothing is done with the former pair
        queue_->clear_selection();
        select_transaction({});
        drop_document();
    }
    QString context;
    if (wants_waiting)
        context = "Filter: Buchungen ohne Beleg";
    // A vendor replaces the text of the waiting filter, and a document goes before an invoice, so
    // one context line is shown even if the target names several things.
    if (!target.vendor_number.empty())
        context = to_qt("Lieferanten-Kontext: " + text_or(target.contact_name, target.vendor_number));
    else if (!target.document_id.empty())
        context = "Deep-Link: Manuell zuordnen...";
    else if (!target.invoice_id.empty() || !target.invoice_number.empty())
        context = to_qt("Filter: Rechnung " + text_or(target.invoice_number, target.invoice_id));
    panel_->show_context(context);
    reload();
}

// Does nothing while no database is open. Account, vendor and write permission are taken here and
// copied into the task, so the background part never touches the page or its widgets.
void MatchingView::reload()
{
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (!store || !repository)
        return;
    list_reader_.ask(
        [store, repository, account = account_->account(), vendor = target_.vendor_number,
            may_write = app_.may_write()] {
            return read_data(*store, *repository, account, vendor, may_write);
        },
        [this](Data& data) { show_data(std::move(data)); },
        [this](const std::exception& error) {
            notify_error(
                "Fehler", QString("Buchungen konnten nicht geladen werden: ") + reason_of(error), this);
        });
}

void MatchingView::show_data(Data&& data)
{
    // data_ is replaced first, because transaction() and proposals() look there as soon as a
    // selection is handled. Pointers and references obtained from them before this point are no
    // longer valid.
    std::swap(data_, data);
    account_->show_accounts(data_.accounts);
    // The rows are moved into the lists; data_ keeps the transactions and proposals, which later
    // lookups need.
    candidates_->show_candidates(std::move(data_.invoices), std::move(data_.receipts));
    queue_->show_rows(std::move(data_.queue));
    select_target_of_jump();
}

// Takes the names out of target_, so the jump happens once and later reloads leave the selection
// alone. Vendor and filter remain in target_ and go on limiting the list.
void MatchingView::select_target_of_jump()
{
    const auto document = std::exchange(target_.document_id, {});
    const auto invoice = std::exchange(target_.invoice_id, {});
    const auto number = std::exchange(target_.invoice_number, {});
    if (document.empty() && invoice.empty() && number.empty())
        return;
    queue_->clear_selection();
    // What was paid long ago is no candidate, but the user has named it.
    named_ = {document, invoice};
    // No amount is given, so the list offers open documents plus the named ones. named_ lasts
    // until the next enter_at, and show_transaction adds it again for each payment.
    candidates_->seek_for({.linked = named_});
    if (!document.empty())
        candidates_->select(finance::TARGET_TYPE_INCOMING_DOC, document);
    else
        candidates_->select(finance::TARGET_TYPE_OUTGOING_INVOICE, invoice, number);
}

void MatchingView::take_safe_proposals()
{
    if (!app_.ensure_shared_db_write_allowed(QString("Sichere Vorschläge übernehmen"), this))
        return;
    // Works on the data last loaded, regardless of search and filter. Proposals whose payments are
    // filtered out are taken as well, and the question says how many: with 5 found and 2 of them
    // hidden, it announces 5 and mentions the 2.
    const auto safe = finance::collect_safe_proposals(data_.transactions, data_.proposals);
    std::set<long long> shown;
    for (const auto& row : queue_->get_all_filtered())
        shown.insert(get(row, "id").get<long long>());
    const auto hidden = std::ranges::count_if(
        safe, [&](const auto& proposal) { return !shown.contains(proposal.transaction_id); });
    if (safe.empty()) {
        notify_info("Keine sicheren Vorschläge",
            "Es sind aktuell keine sicheren Vorschläge zur Übernahme vorhanden.", this);
        return;
    }
    if (!notify_confirm("Sichere Vorschläge übernehmen",
            to_qt(fmt::format("{} übernommen.{}\n\n"
                              "Sie können verbleibende Fälle weiterhin manuell prüfen.\n\nFortfahren?",
                safe.size() == 1 ? "Es wird 1 sicherer Vorschlag"
                                 : fmt::format("Es werden {} sichere Vorschläge", safe.size()),
                hidden ? fmt::format(" Suche und Filter blenden {} davon gerade aus.", hidden) : "")),
            this, {.kind = NoticeKind::info}))
        return;
    // Declared outside the lambda, because the counts are still needed for the message after the
    // writing is done.
    finance::BatchResult result;
    // The stores are fetched again, since the question was open in between. A closed database is
    // reported by throwing, so that this case leaves by the same way as a failed write.
    const auto link_all = [&] {
        const auto store = app_.repositories().repo();
        const auto repository = app_.repositories().sales_repo();
        if (!store || !repository)
            throw finance::LinkRefused("Es ist keine Datenbank geöffnet.");
        run_with_progress(this, "Vorschläge werden übernommen …",
            [&] { result = finance::link_safe_proposals(*store, *repository, safe); });
    };
    if (write_or_explain(app_, "Sichere Vorschläge übernehmen", "Übernahme abgebrochen: ", link_all, this))
        notify_info("Sichere Vorschläge",
            to_qt(fmt::format("Übernommen: {}\n{}Fehler: {}", result.linked,
                result.skipped ? fmt::format("Inzwischen beglichen oder zugeordnet: {}\n", result.skipped)
                               : "",
                result.errors)),
            this);
    // Also done after an aborted run, so that the page shows what is actually stored.
    reload();
}

// Null when nothing is selected, which selected_ = 0 stands for, and also when the selected
// payment is not in the loaded data. The pointer leads into data_ and must not be kept across a
// reload.
const finance::TransactionRow* MatchingView::transaction() const
{
    const auto found = std::ranges::find(data_.transactions, selected_, &finance::TransactionRow::id);
    return found == data_.transactions.end() ? nullptr : &*found;
}

const std::vector<finance::MatchingProposal>& MatchingView::proposals() const
{
    // A shared empty list allows returning a reference even when the payment has no proposals.
    static const std::vector<finance::MatchingProposal> none;
    const auto found = data_.proposals.find(selected_);
    return found == data_.proposals.end() ? none : found->second;
}

void MatchingView::select_transaction(const std::vector<Json>& rows)
{
    selected_ = rows.empty() ? 0 : get(rows.front(), "id").get<long long>();
    lists_->show_chosen(
        0, rows.empty() ? QString() : chosen_row(rows.front(), {"date", "purpose", "amount"}));
    // Cleared at once, so that links and vendor of the former payment are not used while those of
    // the new one are being read.
    transaction_ = {};
    const auto* selected = transaction();
    const auto store = app_.repositories().repo();
    const auto repository = app_.repositories().sales_repo();
    if (!selected || !store || !repository) {
        // An answer still on its way for the former payment must not fill the emptied panel.
        booking_reader_.forget();
        panel_->show_open_amount({});
        panel_->show_links("Keine");
        panel_->proposals().show_text("Bitte links eine Bankbuchung wählen...");
        show_document();
        return;
    }
    // The open amount is shown with the sign of the payment: for -80.00 with 3000 cents open the
    // panel says -30.00, for +80.00 it says 30.00.
    const auto open = double(selected->open_cents()) / 100;
    panel_->show_open_amount(
        to_qt("Offen: " + money_text(selected->amount < 0 && open > 0 ? -open : open, selected->currency)));
    panel_->show_links({}); // until they are read
    panel_->proposals().show_proposals(proposals(), selected->currency);
    booking_reader_.ask(
        [store, repository, id = selected_] {
            const auto transaction = finance::BankTransactions(*store).get_bank_transaction(id);
            return Transaction{id, read_transaction_details(*store, *repository, id),
                transaction ? finance::suggest_vendor(*store, *transaction) : std::nullopt};
        },
        [this](Transaction& found) { show_transaction(std::move(found)); });
    // Linking stays disabled here until show_transaction has stored the details under the selected
    // id.
    refresh_commands();
}

void MatchingView::show_transaction(Transaction found)
{
    transaction_ = std::move(found);
    const auto* selected = transaction();
    // The list may have been replaced while the details were read, and the payment may be gone
    // from it.
    if (!selected)
        return;
    panel_->show_links(describe_links(*selected, transaction_.details));
    SoughtFor sought{selected->amount, named_};
    // Linked documents are offered along with the named ones, even if nothing is open on them, so
    // that the selection below can find them.
    for (const Json& link : transaction_.details.links)
        sought.linked.insert(text_at(link, "target_id"));
    candidates_->seek_for(std::move(sought));
    if (!transaction_.details.links.empty()) {
        const auto& oldest = transaction_.details.links.front();
        // Remembers that this document was selected because of the link and not by the user, so
        // the next payment without links may drop it.
        linked_document_ = text_at(oldest, "target_id");
        if (!candidates_->select(text_at(oldest, "type"), linked_document_))
            drop_document();
    } else if (document_.is_null() || text_at(document_, "id") == linked_document_) {
        // Reached when no document is selected or just the one left over from the former payment's
        // link. A document that the user picked stays, so it can be paired with this payment.
        // Incoming money then brings up the invoices, outgoing money the receipts.
        drop_document();
        candidates_->show_list(
            selected->amount > 0 ? finance::TARGET_TYPE_OUTGOING_INVOICE : finance::TARGET_TYPE_INCOMING_DOC);
    }
    // stays_with_proposals comes last on purpose: it switches the panel to the proposals as it
    // answers, which must not happen when there are none or when the user came for the selected
    // document.
    if (!proposals().empty() && !named_.contains(text_at(document_, "id")) && panel_->stays_with_proposals())
        drop_document(); // its details are out of sight
    else
        panel_->show_details();
    // Needed even if the document is unchanged, because the texts and commands also depend on the
    // payment details that have just arrived.
    show_document();
}

void MatchingView::select_document(const Json& document)
{
    // Ends the repeated calls that come from clearing a selection and then dropping the document.
    // A row whose content has changed after a reload differs from the old one and is shown anew.
    if (document == document_)
        return;
    document_ = document;
    lists_->show_chosen(
        1, chosen_row(document, {"number", is_receipt(document) ? "vendor" : "customer", "amount"}));
    show_document();
    if (document_.is_null()) {
        panel_->show_document_preview({});
        return;
    }
    panel_->show_details();
    // A receipt is previewed by its own id, an invoice by its snapshot_id.
    panel_->show_document_preview(is_receipt(document_) ? incoming_preview(text_at(document_, "id"))
                                                        : invoice_preview(text_at(document_, "snapshot_id")));
    // Only a receipt without a selected payment starts this search. If a payment is found, its
    // selection runs through select_transaction, and the receipt stays selected unless that
    // payment has links of its own.
    if (is_receipt(document_) && !selected_)
        select_best_payment();
}

// At once: the next click may link it.
void MatchingView::drop_document()
{
    // Clearing the list is not relied on to report back; the second call makes sure that document_
    // is null on return.
    candidates_->clear_selection();
    select_document({});
}

void MatchingView::show_document()
{
    // The selected document goes first, then the vendor data found for the payment, then a hint on
    // what to choose. Since refresh_commands follows in each case, callers need not call it
    // themselves.
    if (!document_.is_null())
        panel_->show_document(
            describe_document(document_), is_receipt(document_) ? reverse_matches() : QString());
    else if (transaction_.vendor) {
        auto lines = transaction_.details.more;
        lines.insert(lines.begin(), {"DKB Zusatzdaten:", ""});
        panel_->show_document(lines, {});
    } else
        panel_->show_document(
            {}, transaction() ? "Bitte Vorschlag oder Kandidat wählen..." : "Bitte Vorschlag wählen...");
    refresh_commands();
}

void MatchingView::refresh_commands()
{
    const auto* selected = transaction();
    const bool is_linked = std::ranges::any_of(transaction_.details.links,
        [&](const Json& link) { return get(link, "target_id") == get(document_, "id"); });
    const bool is_known = transaction_.id == selected_; // with its links
    // Linking needs a payment with money left, its details loaded, and a document not linked to it
    // yet. Creating a vendor needs a name to start from and completing one needs a known
    // candidate, so both can be on offer together.
    panel_->allow(
        {.link = selected && is_known && selected->open_cents() > 0 && !document_.is_null() && !is_linked,
            .unlink = selected && !transaction_.details.links.empty(),
            .receipt = is_receipt(document_),
            .create_vendor = transaction_.vendor && !transaction_.vendor->prefill.name.empty(),
            .complete_vendor = transaction_.vendor && !transaction_.vendor->candidates.empty()});
}

QString MatchingView::reverse_matches() const
{
    std::string text = "Passende Bankbuchungen (Reverse-Matching):";
    // Searches the loaded payments only, so those of another account, or outside the vendor of the
    // jump, do not appear.
    const auto matches
        = finance::find_payments(data_.transactions, data_.proposals, text_at(document_, "id"));
    if (matches.empty())
        text += "\n- Keine Vorschläge gefunden.";
    for (const auto& [payment, proposal] : matches | std::views::take(MOST_REVERSE_MATCHES))
        text += fmt::format("\n- TX {} | {} | {} | {}% | {}", payment->id, payment->booking_date,
            money_text(payment->amount, payment->currency), proposal->confidence,
            text_or(finance::match_reasons_text(proposal->reason_codes), "ohne Grundtext"));
    return to_qt(text);
}

// Never in place of a payment that the user has chosen.
void MatchingView::select_best_payment()
{
    // Goes through the matches in the order given by find_payments and stops at the first one that
    // the queue can select.
    for (const auto& match :
        finance::find_payments(data_.transactions, data_.proposals, text_at(document_, "id")))
        if (queue_->select_where([&](const Json& row) { return get(row, "id") == match.payment->id; }))
            return;
}

// The common end of link_all, link_part and link_proposal. Without success nothing is reloaded and
// the selection remains for another try.
void MatchingView::link(const finance::PaymentLink& pair, const QString& success)
{
    if (link_payment(app_, pair, success, this))
        reload_linked();
}

// As it is selected now: another one may be when a dialog closes.
std::optional<finance::PaymentLink> MatchingView::selected_pair() const
{
    const auto* selected = transaction();
    if (!selected || document_.is_null())
        return std::nullopt;
    // Copies ids and amount, so the pair stays valid whatever is selected later. The amount is all
    // that is left of the payment, in currency units: 12550 cents become 125.50.
    return finance::PaymentLink{selected_, text_at(document_, "type"), text_at(document_, "id"),
        double(selected->open_cents()) / 100};
}

void MatchingView::link_all()
{
    if (const auto pair = selected_pair())
        link(*pair, "Vollständige Zuordnung gespeichert.");
}

// Until the new state is shown, a second click finds nothing to link.
void MatchingView::reload_linked()
{
    // With the details gone, refresh_commands disables linking, and emptying the proposal cards
    // removes the other way to link the same payment twice.
    transaction_ = {};
    refresh_commands();
    panel_->proposals().show_text({});
    queue_->setFocus(); // the button that had it is gone
    reload();
}

void MatchingView::link_part()
{
    if (!app_.ensure_shared_db_write_allowed(QString("Zahlung zuordnen"), this))
        return;
    // Taken before the dialog opens; only the amount is changed afterwards.
    auto pair = selected_pair();
    if (!pair)
        return;
    const auto open = pair->amount;
    // The document's open amount may serve as a suggestion only if both are in the same currency.
    const bool is_comparable = finance::currency_or_euro(transaction()->currency)
        == finance::currency_or_euro(text_at(document_, "currency"));
    const auto proposal
        = std::ranges::find(proposals(), pair->target_id, &finance::MatchingProposal::invoice_id);
    // The matching proposal's amount is preferred, then what is open on the document, converted
    // from cents, and for differing currencies the whole rest of the payment.
    const auto wanted = proposal != proposals().end() ? proposal->suggested_allocation_amount
        : is_comparable                               ? number_at(document_, "open") / 100
                                                      : open;
    // With 100.00 left on the payment, a document with 4000 cents open suggests 40.00, and one
    // with 25000 is capped at 100.00. A receipt without an amount has open = 1, which gives 0.01
    // and therefore suggests the full 100.00.
    const auto part = ask_part_amount(open, wanted > 0.01 ? std::min(open, wanted) : open, this);
    if (!part)
        return;
    pair->amount = *part;
    link(*pair, "Teilzuordnung gespeichert.");
}

// Uses the payment id stored in the proposal, not selected_. The values are copied into the link
// first, so the proposal is not needed any more when reload_linked empties the cards.
void MatchingView::link_proposal(const finance::MatchingProposal& proposal)
{
    link({proposal.transaction_id, proposal.target_type, proposal.invoice_id,
             proposal.suggested_allocation_amount},
        "Zuordnung erfolgreich gespeichert.");
}

void MatchingView::look_at(const finance::MatchingProposal& proposal)
{
    // Selecting is enough: the list's on_select leads to select_document, which fills the details
    // and the preview. The payment stays selected.
    candidates_->select(proposal.target_type, proposal.invoice_id);
}

void MatchingView::open_receipt(FinanceStep step)
{
    // Serves both receipt commands, which differ only in the step. That document_ is a receipt is
    // ensured by refresh_commands, not here.
    if (auto* finance = app_.neighbour<FinanceAccess>())
        finance->open({.view = FinanceView::incoming, .step = step, .document_id = text_at(document_, "id")});
}

void MatchingView::create_vendor()
{
    const auto vendor = transaction_.vendor; // another payment may be selected when the question is answered
    if (!vendor)
        return;
    // The user is asked only if a likely match exists, as going on would add a second entry for a
    // vendor that may already be there.
    const auto* known = vendor->likely();
    if (known
        && !notify_confirm("DKB Vorschlag",
            to_qt(fmt::format("Es gibt bereits einen möglichen Lieferanten-Treffer ({} / {}).\n\n"
                              "Trotzdem neuen Lieferanten anlegen?",
                known->name, known->vendor_number)),
            this))
        return;
    if (auto* contacts = app_.ask_neighbour<ContactsAccess>()) {
        // The way back is recorded before the contacts take over, while this page is still the
        // current place.
        app_.push_way_back();
        contacts->create_vendor(vendor->prefill);
    }
}

void MatchingView::complete_vendor()
{
    const auto vendor = transaction_.vendor; // the contacts ask while it is in use
    if (!vendor || vendor->candidates.empty())
        return;
    if (auto* contacts = app_.ask_neighbour<ContactsAccess>()) {
        app_.push_way_back();
        // The first candidate is the one completed; the check above guarantees that there is one.
        contacts->complete_vendor(vendor->candidates.front().vendor_number, vendor->prefill);
    }
}

}
