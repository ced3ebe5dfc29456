#include "finance/matching/bank_matching.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_imports.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/negligible.h"
#include "finance/bank/reminder_sums.h"
#include "finance/matching/amount_due.h"
#include "finance/matching/number_index.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "parties/customers.h"
#include "parties/vendors.h"
#include "sales/document/legal_name.h"
#include "sales/store/document_reader.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace orvedo::finance {

namespace {

const Logger LOG("bank_matching");

struct Candidate {
    MatchSide side;
    std::string id;
    std::string number;
    std::string vendor_number;
    double open = 0.0;
    PaymentStatus status = PaymentStatus::open;
    std::vector<ReminderSum> reminders;
    std::optional<Date> day = {}; // of the document
    std::vector<std::string> payers = {}; // the names of its customer and of his agent
    std::vector<sales::CashDiscount> cash_discounts = {};

    long long open_cents() const { return std::llround(open * 100); }
    bool is_reminded_of(double amount) const
    {
        return pays_reminder(reminders, std::llround(amount * 100), open_cents());
    }
    bool asks_for(const MatchSide& payment) const
    {
        return side.currency == payment.currency
            && (open_cents() == std::llround(payment.amount * 100) || is_reminded_of(payment.amount));
    }
    // What is to be paid of it on that day.
    long long cents_on(Date paid) const
    {
        long long discount = 0;
        for (const auto& offered : cash_discounts)
            if (day && add_days(*day, offered.days) >= paid)
                discount = std::max(discount, offered.cents_of(open_cents()));
        return open_cents() - discount;
    }
};

MatchSide side_of(const TransactionRow& transaction)
{
    return {double(transaction.open_cents()) / 100, to_upper(trimmed(transaction.currency)),
        normalize_bank_match_iban(transaction.counterparty_iban), transaction.counterparty_name};
}

// The open documents of one kind. Without its number or its contact's account no document reaches the score
// of a proposal, so that these two indexes find them all.
class Pool {
public:
    explicit Pool(const char* target_type) : target_type_(target_type) { }

    void set_own_accounts(std::set<std::string> accounts) { own_accounts_ = std::move(accounts); }
    void add(Candidate candidate)
    {
        numbers_.add(candidate.number, candidates_.size());
        if (!candidate.side.iban.empty())
            accounts_[candidate.side.iban].push_back(candidates_.size());
        candidates_.push_back(std::move(candidate));
    }

    // Without the documents that the payment is linked with already.
    std::vector<MatchingProposal> propose(
        const TransactionRow& transaction, const std::set<std::string>& linked) const
    {
        auto payment = side_of(transaction);
        // Older imports have stored the user's own account as the payer's.
        if (own_accounts_.contains(payment.iban) && !accounts_.contains(payment.iban))
            payment.iban.clear();
        const auto left = payment.amount;
        const auto named = numbers_.find(transaction.purpose);
        auto places = named;
        if (const auto account = accounts_.find(payment.iban); account != accounts_.end())
            places.insert(places.end(), account->second.begin(), account->second.end());
        std::ranges::sort(places);
        places.erase(std::ranges::unique(places).begin(), places.end());
        const auto discounts = find_discounts(payment, named, linked);
        const auto booked = parse_date(transaction.booking_date);
        std::ranges::stable_sort(
            places, {}, [&](size_t place) { return distance(candidates_[place].day, booked); });

        std::vector<MatchingProposal> proposals;
        for (const auto place : places) {
            const auto& candidate = candidates_[place];
            if (linked.contains(candidate.id))
                continue;
            const bool is_named = std::ranges::binary_search(named, place);
            auto asked_for = candidate.side;
            const auto asked = is_named && discounts
                ? double(candidate.cents_on(discounts->day) + discounts->more) / 100
                : candidate.open;
            auto suggested = std::min(left, asked);
            if (candidate.is_reminded_of(left))
                asked_for.amount = suggested = left;
            auto match = score_match(payment, asked_for, is_named);
            if (match.score < PROPOSED_FROM)
                continue;
            proposals.push_back({transaction.id, candidate.id, target_type_, to_upper(candidate.number),
                candidate.vendor_number, candidate.side.amount, candidate.status, match.score,
                std::move(match.reasons), std::move(match.fields), std::move(match.conflicts), suggested});
        }
        std::ranges::stable_sort(proposals, std::greater{}, &MatchingProposal::confidence);
        return proposals;
    }

    // The newest come first. Those of the sum of this document go when as many others that ask its customer
    // for that sum were archived since the first of them.
    void leave_out_archived(const std::string& id, const sales::SalesRepository& repository,
        std::vector<TransactionRow>& transactions) const
    {
        const auto own = std::ranges::find(candidates_, id, &Candidate::id);
        if (own == candidates_.end())
            return;
        const auto may_pay_own = [&](const TransactionRow& each) {
            return own->asks_for(side_of(each)) && sender_of(each, *own) != Sender::stranger;
        };
        std::vector<TransactionRow> equal;
        std::ranges::copy_if(transactions, std::back_inserter(equal), may_pay_own);
        const auto day = equal.empty() ? std::nullopt : parse_date(equal.back().booking_date);
        if (!day)
            return;
        const auto archived = sales::read_invoices_archived_after(repository, to_iso(add_days(*day, -1)));
        const auto asked = std::ranges::count_if(candidates_, [&](const Candidate& candidate) {
            return archived.contains(candidate.id) && is_rather_for(candidate, *own, equal.back());
        });
        if (std::ssize(equal) <= asked)
            std::erase_if(transactions, may_pay_own);
    }

    // The first that its customer may have sent for this document: just what it asks for, else any sum since
    // then that nothing else of his asks for. Who names another one that asks for his sum has paid that.
    const TransactionRow* find_sent_for(
        const std::string& id, std::span<const TransactionRow> transactions) const
    {
        const auto own = std::ranges::find(candidates_, id, &Candidate::id);
        if (own == candidates_.end())
            return nullptr;
        const auto may_be_for_it = [&](const TransactionRow& transaction, bool is_exact) {
            const auto payment = side_of(transaction);
            if (own->asks_for(payment) != is_exact || sender_of(transaction, *own) == Sender::stranger)
                return false;
            const auto named = numbers_.find(transaction.purpose);
            if (is_exact)
                return std::ranges::none_of(
                    named, [&](size_t place) { return candidates_[place].asks_for(payment); });
            return !is_trifle(transaction.open_cents()) && named.empty()
                && own->day <= parse_date(transaction.booking_date)
                && std::ranges::none_of(candidates_,
                    [&](const Candidate& candidate) { return is_rather_for(candidate, *own, transaction); });
        };
        for (const bool is_exact : {true, false})
            for (const auto& transaction : transactions)
                if (may_be_for_it(transaction, is_exact))
                    return &transaction;
        return nullptr;
    }

private:
    // Whoever pays many invoices at once takes the discount of each that still offers one: else the last card
    // would lack them all. The day is the one on which they ask for just what he has paid.
    struct Discounts {
        Date day;
        long long more = 0; // a cent for one after the other, where he has rounded their sum
    };
    std::optional<Discounts> find_discounts(
        const MatchSide& payment, std::span<const size_t> named, const std::set<std::string>& linked) const
    {
        std::vector<const Candidate*> paid;
        std::set<Date> last_days;
        for (const auto place : named)
            if (const auto& candidate = candidates_[place];
                candidate.side.currency == payment.currency && !linked.contains(candidate.id)) {
                paid.push_back(&candidate);
                for (const auto& discount : candidate.cash_discounts)
                    if (candidate.day)
                        last_days.insert(add_days(*candidate.day, discount.days));
            }
        for (const auto day : last_days) {
            auto more = std::llround(payment.amount * 100);
            for (const auto* candidate : paid)
                more -= candidate->cents_on(day);
            if (std::abs(more) <= std::ssize(paid)) // each is rounded
                return Discounts{day, std::clamp(more, -1LL, 1LL)};
        }
        return std::nullopt;
    }

    // Each month's rent is the same: the newest that was there comes first, before all that came later.
    static std::pair<bool, std::chrono::days> distance(std::optional<Date> day, std::optional<Date> booked)
    {
        if (!day || !booked)
            return {true, std::chrono::days::max()};
        const auto since = std::chrono::sys_days(*booked) - std::chrono::sys_days(*day);
        return {since.count() < 0, std::chrono::abs(since)};
    }

    // In whatever order, as in "ANDRE U. EVA SCHULZ". One word alone may mean something else.
    static bool mentions(std::string_view text, std::string_view name)
    {
        const auto mentioned = bank_match_words(text);
        const auto words = bank_match_words(name);
        return words.size() > 1 && std::ranges::all_of(words, [&](const auto& word) {
            return std::ranges::count(mentioned, word) > 0;
        });
    }

    // Of a couple or family one alone may pay, as "HANS PETERSEN" for "Familie Petersen", but no firm.
    static bool is_one_of(const std::string& payer, const std::string& name)
    {
        return (mentions(name, payer) || mentions("Familie Fam Eheleute " + payer, name))
            && !sales::names_legal_form(payer);
    }

    // How well a customer is known as the sender of a payment.
    enum class Sender { stranger, relative, similar, himself };

    // By his account or by one of his names, whatever the sum. Whoever pays for somebody else, as insurers
    // do, names him.
    static Sender sender_of(const TransactionRow& transaction, const Candidate& candidate)
    {
        const auto& [amount, currency, iban, payer] = side_of(transaction);
        if (!iban.empty() && iban == candidate.side.iban)
            return Sender::himself;
        const auto known_as = [&](const std::string& name) {
            if ((mentions(payer, name) && mentions(name, payer)) || mentions(transaction.purpose, name))
                return Sender::himself;
            if (is_similar_name(payer, name) || mentions(payer, name))
                return Sender::similar;
            return is_one_of(payer, name) ? Sender::relative : Sender::stranger;
        };
        auto sender = Sender::stranger;
        for (const auto& name : candidate.payers)
            sender = std::max(sender, known_as(name));
        return sender;
    }

    // "HANS MUELLER" pays for Hans Müller, though "Familie Müller" owes the same sum.
    static bool is_rather_for(const Candidate& other, const Candidate& own, const TransactionRow& transaction)
    {
        return other.asks_for(side_of(transaction))
            && sender_of(transaction, other) >= sender_of(transaction, own);
    }

    const char* target_type_;
    std::set<std::string> own_accounts_;
    std::vector<Candidate> candidates_;
    NumberIndex numbers_;
    std::unordered_map<std::string, std::vector<size_t>> accounts_;
};

bool is_spent(const TransactionRow& transaction)
{
    return is_negligible(transaction.open_cents());
}

// By payment, for those that are linked in part.
std::unordered_map<long long, std::set<std::string>> linked_documents(
    const database::SQLiteStore& store, std::span<const TransactionRow> transactions)
{
    std::unordered_map<long long, std::set<std::string>> documents;
    for (const auto& transaction : transactions)
        if (transaction.allocated > 0 && !is_spent(transaction))
            documents[transaction.id];
    if (!documents.empty())
        for (const auto& [transaction, links] : BankLinks(store).get_links_by_bank_tx())
            if (const auto own = documents.find(transaction); own != documents.end())
                for (const Json& link : links)
                    own->second.insert(text_at(link, "target_id"));
    return documents;
}

struct Contact {
    std::string iban;
    std::string name;
    std::vector<std::string> payers = {}; // his names, former ones too, and his agent's
};
using Contacts = std::unordered_map<std::string, Contact>; // by number

// "c/o Hausverwaltung Kern": whoever looks after many houses pays for each of them.
std::string agent_of(const parties::Customer& customer)
{
    constexpr std::string_view CARE_OF = "c/o";
    for (const auto* line :
        {&customer.address_addition, &customer.department, &customer.name, &customer.street})
        if (const auto found = to_lower(*line).find(CARE_OF); found != std::string::npos)
            return to_lower(*line).substr(found + CARE_OF.size());
    return {};
}

Contacts read_customers(const database::SQLiteStore& store)
{
    Contacts contacts;
    for (const auto& customer : parties::Customers(store).list_customers()) {
        const Contact contact{normalize_bank_match_iban(customer.bank_iban), customer.name,
            split(join({customer.name, customer.former.names, agent_of(customer)}, "\n"), "\n")};
        contacts[customer.customer_number] = contact;
        for (const auto& number : split(customer.former.numbers, "\n")) // older invoices still have it
            contacts.try_emplace(number, contact);
    }
    return contacts;
}

Contacts read_vendors(const database::SQLiteStore& store)
{
    Contacts contacts;
    for (const auto& vendor : parties::Vendors(store).list_vendors())
        contacts[vendor.vendor_number] = {normalize_bank_match_iban(vendor.iban), vendor.name};
    return contacts;
}

Contact contact_of(const Contacts& contacts, const std::string& number, const std::string& name)
{
    const auto found = contacts.find(number);
    return number.empty() || found == contacts.end() ? Contact{{}, name} : found->second;
}

Pool open_invoices(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, OpenItemFilter filter = {})
{
    Pool pool(TARGET_TYPE_OUTGOING_INVOICE);
    try {
        const auto customers = read_customers(store);
        auto db = store.conn();
        pool.set_own_accounts(BankImports::own_accounts(db));
        auto reminders = read_reminder_sums(db);
        using enum PaymentStatus;
        filter.status = {open, partial, overdue};
        for (auto& item : OpenItems(store, repository).list(filter)) {
            auto contact = contact_of(customers, item.customer_number, item.customer);
            contact.payers.push_back(std::move(item.customer));
            const bool is_partial = item.payment.paid > Decimal::from_cents(1);
            auto reminded = std::move(reminders[item.id]);
            pool.add({{item.payment.due.to_double(), to_upper(trimmed(item.currency)),
                          std::move(contact.iban), std::move(contact.name)},
                std::move(item.id), std::move(item.number), {}, item.payment.open().to_double(),
                is_partial ? partial : open, std::move(reminded), parse_date(item.date),
                std::move(contact.payers), std::move(item.cash_discounts)});
        }
    } catch (const std::exception& error) {
        LOG.error("Offene Rechnungen für den Abgleich nicht gelesen: {}", error.what());
    }
    return pool;
}

Pool open_incoming_documents(const database::SQLiteStore& store)
{
    Pool pool(TARGET_TYPE_INCOMING_DOC);
    try {
        auto db = store.conn();
        pool.set_own_accounts(BankImports::own_accounts(db));
        const auto vendors = read_vendors(store);
        const auto payments = LinkedPayments::read(store, TARGET_TYPE_INCOMING_DOC);
        for (const Json& document :
            einvoice::IncomingDocuments(store).list_incoming_documents_operational()) {
            const auto status = to_upper(trimmed_at(document, "status"));
            auto due = receipt_due(document);
            if (due.cents == 0) // paid by card when it was written: the bank books it later
                due.cents = -std::llround(number_at(document, "amount_gross") * 100);
            const auto id = text_at(document, "id");
            const auto linked = payments.of(id, due.currency);
            const auto open = open_cents(due, linked);
            // Money that comes in for a refund is not sought.
            if (status == "PAID" || status == "ARCHIVED" || due.cents >= 0 || open == 0)
                continue;
            const auto vendor_number = trimmed_at(document, "vendor_number");
            auto contact = contact_of(vendors, vendor_number, text_at(document, "vendor_name_raw"));
            pool.add(
                {{double(-due.cents) / 100, due.currency, std::move(contact.iban), std::move(contact.name)},
                    id, text_at(document, "invoice_number"), vendor_number, double(open) / 100,
                    linked.cents < -1 ? PaymentStatus::partial : PaymentStatus::open, {},
                    parse_date(text_at(document, "invoice_date"))});
        }
    } catch (const std::exception& error) {
        LOG.error("Eingangsbelege für den Abgleich nicht gelesen: {}", error.what());
    }
    return pool;
}

}

const char* MatchingProposal::confidence_level() const
{
    return confidence >= SAFE_FROM ? "HIGH" : "MEDIUM";
}

bool MatchingProposal::is_named() const
{
    return std::ranges::count(reason_codes, "INVOICE_NO_EXACT") > 0;
}

bool MatchingProposal::is_safe() const
{
    // Of an invoice that is paid in part, less is open than the payment brings.
    const bool takes_all = suggested_allocation_amount > invoice_amount - 0.015;
    return confidence >= SAFE_FROM && is_named() && std::ranges::count(reason_codes, "AMOUNT_EXACT") > 0
        && takes_all;
}

Proposals BankMatchingService::get_all_proposals(long long profile_id) const
{
    return get_proposals(list_transactions(store_, profile_id));
}

Proposals BankMatchingService::get_proposals(std::span<const TransactionRow> transactions) const
{
    auto linked = linked_documents(store_, transactions);
    Proposals proposals;
    std::optional<Pool> invoices;
    std::optional<Pool> incoming;
    for (const auto& transaction : transactions) {
        if (is_spent(transaction))
            continue;
        const bool received = transaction.amount > 0;
        auto& pool = received ? invoices : incoming;
        if (!pool)
            pool = received ? open_invoices(store_, repository_) : open_incoming_documents(store_);
        if (auto found = pool->propose(transaction, linked[transaction.id]); !found.empty())
            proposals.emplace(transaction.id, std::move(found));
    }
    return proposals;
}

std::vector<MatchingProposal> BankMatchingService::get_proposals_for_transaction(
    const TransactionRow& transaction) const
{
    auto proposals = get_proposals({&transaction, 1});
    return proposals.empty() ? std::vector<MatchingProposal>() : std::move(proposals.begin()->second);
}

void BankMatchingService::leave_out_archived(
    const std::string& invoice_id, std::vector<TransactionRow>& transactions) const
{
    open_invoices(store_, repository_, {.closed = true})
        .leave_out_archived(invoice_id, repository_, transactions);
}

std::optional<TransactionRow> BankMatchingService::find_sent_for(
    const std::string& invoice_id, std::span<const TransactionRow> transactions) const
{
    // Whoever archives what was paid need not link the payment: it is for that invoice.
    const auto invoices = open_invoices(store_, repository_, {.closed = true});
    const auto* found = invoices.find_sent_for(invoice_id, transactions);
    return found ? std::optional(*found) : std::nullopt;
}

}
