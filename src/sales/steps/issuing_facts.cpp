#include "sales/steps/issuing_facts.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/cancelled_twice.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/rules/final_check.h"
#include "sales/rules/numbering.h"
#include "sales/steps/outdated_party_facts.h"
#include "sales/store/document_reader.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/invoice_chains.h"
#include "sales/worth/invoice_finder.h"
#include "sales/worth/payment_means.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <functional>
#include <map>

namespace orvedo::sales {

namespace {

using Place = size_t;

bool is_same_order(const Json& one, const Json& other)
{
    return std::ranges::any_of(
        std::array{"reference.source_oc_id", "reference.source_offer_id"}, [&](const char* path) {
            const auto order = trimmed_at(one, path);
            return !order.empty() && order == trimmed_at(other, path);
        });
}

bool is_same_customer(const ArchiveRow& one, const ArchiveRow& other)
{
    return one.customer_number.empty() || other.customer_number.empty()
        ? fold(one.customer) == fold(other.customer)
        : one.customer_number == other.customer_number;
}

std::string money(long long cents, const std::string& currency)
{
    return fmt::format("{} {}", format_money(static_cast<double>(std::abs(cents)) / 100), currency);
}

// Older versions took the tax of a discount from one rate alone. A copy that nobody has opened since still
// has their total.
std::string fault_of_total(const Json& invoice)
{
    if (list_at(invoice, "allowances").empty() && list_at(invoice, "charges").empty())
        return {};
    auto [form, parties, has_texts, error] = load_form(invoice);
    if (parties.company.small_business)
        apply_smallbusiness_defaults(form);
    const auto stored = format_money(number_at(invoice, "amounts.total_gross"));
    const auto right = format_money(form_totals(form).tax_inclusive);
    return !error.empty() || stored == right
        ? std::string()
        : fmt::format("Gespeichert ist ein Betrag von {}, richtig sind {}. Bitte die Rechnung im "
                      "Dokumenteditor öffnen und speichern.",
            stored, right);
}

// Looks at one invoice among all others, as they stand before it is issued.
class IssuingFacts {
public:
    IssuingFacts(const SalesRepository& repository, const Json& invoice)
        : repository_(repository), invoice_(invoice),
          own_(extract_archive_row(invoice, DocumentType::INVOICE)),
          rows_(repository.list_invoices_for_archive_strict())
    {
        if (const auto draft = std::ranges::find(rows_, own_.id, &ArchiveRow::id); draft != rows_.end()) {
            own_.created_at = draft->created_at;
            rows_.erase(draft);
        }
        chains_ = read_invoice_chains(rows_);
        for (Place place = 0; place < rows_.size(); ++place)
            (is_issued(rows_[place].status) ? issued_ : drafts_).add(rows_[place].number, place);
        if (names_another())
            named_ = find(issued_, own_.preceding_number);
        for (const auto& payment : own_.deducted)
            if (const auto place = find(issued_, payment); place && !is_refund(rows_[*place]))
                deducted_[chain_of(*place)] += std::llround(payment.gross * 100);
    }

    std::vector<std::string> list()
    {
        look_at_the_named_invoice();
        add(fault_of_total(invoice_));
        add(taxed_beside_reverse_charge(invoice_));
        add(fault_of_account(invoice_));
        add(fault_of_customer_account(invoice_));
        for (auto& fact : facts_of_outdated_parties(repository_, invoice_))
            add(std::move(fact));
        add(number_of_another_type());
        const bool is_set_off = named_ && rows_[*named_].currency == own_.currency;
        if (is_set_off && own_.variant == "CANCELLATION_INVOICE")
            add(fault_of_cancellation(*named_));
        if (is_set_off && is_refund(own_))
            add(credited_before(*named_));
        if (own_.variant != "CANCELLATION_INVOICE")
            look_at_deductions();
        if (is_set_off && own_.preceding_effect == PrecedingEffect::REPLACES) {
            add(corrected_since(*named_));
            add(archived_without_payment(*named_));
            add(entered_beside_payments(*named_));
        }
        if (own_.variant == "STANDARD" || own_.variant == "FINAL_INVOICE")
            add(forgotten_down_payments());
        if (nothing_to_pay(invoice_).empty())
            add(fault_of_due_date());
        return std::move(facts_);
    }

private:
    void add(std::string fact)
    {
        if (!fact.empty() && std::ranges::count(facts_, fact) == 0)
            facts_.push_back(std::move(fact));
    }

    // A draft that waits for its day keeps the due date that it began with.
    std::string fault_of_due_date() const
    {
        if (own_.due_date.empty())
            return "Das Datum „Fällig am“ fehlt. Ohne es wird die Rechnung nie überfällig und nicht "
                   "angemahnt. Auch eine E-Rechnung braucht dieses Datum oder eine Zahlungsbedingung.";
        const auto due = parse_date(own_.due_date);
        const auto issued = parse_date(own_.date);
        return due && issued && *due < *issued
            ? fmt::format("Fällig ist die Rechnung am {}, also vor ihrem Datum, dem {}. Sie wäre sofort "
                          "überfällig.",
                to_german(*due), to_german(*issued))
            : std::string();
    }

    // A stored offer that was turned into an invoice keeps its number.
    std::string number_of_another_type() const
    {
        const auto own = shared_numbering().get_template("invoice");
        if (!own_.number.starts_with(own.substr(0, own.find('{'))))
            for (const auto* type : {DocumentType::OFFER, DocumentType::OC})
                if (repository_.document_exists(type, own_.number))
                    return fmt::format("Die Rechnung trägt die Nummer {0}. So heißt schon: {1} {0}.",
                        own_.number, get_doc_type_label(type));
        return {};
    }

    bool names_another() const
    {
        return std::ranges::count(
                   std::array{"CANCELLATION_INVOICE", "CORRECTION_INVOICE", "CREDIT_NOTE"}, own_.variant)
            > 0;
    }

    static std::optional<Place> find(const InvoiceFinder& numbers, const std::string& number)
    {
        return number.empty() ? std::nullopt : numbers.find(number);
    }
    static std::optional<Place> find(const InvoiceFinder& numbers, const DeductedPayment& payment)
    {
        const auto place = find(numbers, payment.invoice);
        return place ? place : find(numbers, payment.reference);
    }

    Place chain_of(Place place) const { return chains_.invoices[place].chain; }
    bool stands(Place place) const
    {
        return !chains_.invoices[place].is_cancelled && !chains_.invoices[place].replaced_by;
    }
    // The version of an invoice that stands, if any.
    Place standing(Place place) const
    {
        while (const auto next = chains_.invoices[place].replaced_by)
            place = *next;
        return place;
    }
    // What an invoice comes to with all that name it, in cents.
    long long sum_of(Place chain, double ArchiveRow::*amount = &ArchiveRow::amount) const
    {
        long long sum = 0;
        for (const auto place : chains_.members(chain))
            if (!chains_.invoices[place].replaced_by)
                sum += signed_cents(rows_[place], rows_[place].*amount);
        return sum;
    }

    // --- the invoice that this one corrects, cancels or credits

    void look_at_the_named_invoice()
    {
        const auto& number = own_.preceding_number;
        if (number.empty() && own_.variant == "CREDIT_NOTE")
            add("Diese Gutschrift nennt keine Rechnung und wird mit keiner verrechnet. Eintragen lässt sich "
                "die Rechnung im Dokumenteditor unter „Referenzen“ als „Vorl. RE-Nr“.");
        else if (named_) {
            add(other_customer(*named_));
            add(other_currency(*named_));
        } else if (!number.empty() && names_another())
            add(fmt::format("Unter den ausgestellten Rechnungen gibt es keine mit der Nummer „{}“. "
                            "Die genannte Rechnung bleibt deshalb offen und wird weiter angemahnt.",
                number));
    }

    std::string other_customer(Place named) const
    {
        const auto& row = rows_[named];
        return is_same_customer(own_, row) ? std::string()
                                           : fmt::format("Die Rechnung {} ging an {}, diese hier geht an {}.",
                                               row.number, row.customer, own_.customer);
    }

    std::string other_currency(Place named) const
    {
        const auto& row = rows_[named];
        return row.currency == own_.currency
            ? std::string()
            : fmt::format(
                "Die Rechnung {} lautet auf {}, diese hier auf {}: Sie werden nicht verrechnet. Die "
                "genannte Rechnung bleibt offen und wird weiter angemahnt.",
                row.number, row.currency, own_.currency);
    }

    // Why a cancellation would not bring the invoice that it names to nothing.
    std::string fault_of_cancellation(Place named) const
    {
        const auto& row = rows_[named];
        if (chains_.invoices[named].is_cancelled)
            return cancelled_twice_text(row.number);
        if (chains_.invoices[named].replaced_by)
            return fmt::format("An die Stelle der Rechnung {0} ist die Korrekturrechnung {1} getreten. Soll "
                               "nichts berechnet werden, ist {1} zu stornieren.",
                row.number, rows_[standing(named)].number);
        if (const auto by = deducted_by(chain_of(named)); !by.empty())
            return fmt::format(
                "Die Rechnung {0} zieht {1} als bezahlt ab. Ist {1} storniert, bezahlt der Kunde "
                "diesen Betrag nirgends.",
                rows_[by.front()].number, row.number);
        const auto own = money(signed_cents(own_, own_.amount), own_.currency);
        if (const auto cancelled = money(signed_cents(row, row.amount), row.currency); cancelled != own)
            return fmt::format("Storniert werden {}, die Rechnung {} lautet aber über {}. Der Unterschied "
                               "bleibt stehen.",
                own, row.number, cancelled);
        return {};
    }

    // By credit notes, or by corrections that name the difference only.
    std::string credited_before(Place named) const
    {
        std::vector<std::string> credits;
        for (const auto place : chains_.members(chain_of(named)))
            if (const auto& row = rows_[place]; place != named && stands(place)
                && row.variant != "CANCELLATION_INVOICE" && signed_amount(row, row.amount) < 0)
                credits.push_back(
                    fmt::format("{} ({})", row.number, money(signed_cents(row, row.amount), row.currency)));
        const auto left = sum_of(chain_of(named)) + signed_cents(own_, own_.amount);
        return credits.empty() || left >= 0 || !stands(named)
            ? std::string()
            : fmt::format("Auf die Rechnung {} ist schon gutgeschrieben: {}. Der Kunde bekäme {} zu viel.",
                rows_[named].number, join(credits, ", "), money(left, own_.currency));
    }

    // --- money that was paid before

    // Invoices that stand and deduct something of that chain. A later down payment may contain an earlier
    // one.
    std::vector<Place> deducted_by(Place chain) const
    {
        std::vector<Place> found;
        for (const auto& effect : chains_.effects)
            if (stands(effect.by) && chain_of(effect.by) != chain
                && rows_[effect.by].variant != "CANCELLATION_INVOICE"
                && std::ranges::any_of(effect.deducts,
                    [&](const InvoiceDeduction& each) { return chain_of(each.from) == chain; }))
                found.push_back(effect.by);
        return found;
    }

    void look_at_deductions()
    {
        for (const auto& payment : settle(invoice_).prepayments)
            if (to_upper(payment.currency) != to_upper(own_.currency))
                add(fmt::format(
                    "Der Abschlag „{}“ lautet auf {}, die Rechnung aber auf {}. Abgezogen werden {}.",
                    text_or(payment.invoice_reference, payment.description), payment.currency, own_.currency,
                    money(payment.paid.gross.to_cents(), own_.currency)));
        for (const auto& payment : own_.deducted)
            if (const auto issued = find(issued_, payment))
                add(other_customer(*issued));
            else if (const auto draft = find(drafts_, payment))
                add(fmt::format("Abgezogen wird {}. Diese Rechnung ist noch ein Entwurf, ihr Betrag ist also "
                                "noch nicht gefordert.",
                    rows_[*draft].number));
            else
                add(deducted_for_same_order(payment));
        if (own_.variant != "DOWN_PAYMENT")
            for (const auto& [chain, cents] : deducted_)
                if (!is_corrected(chain))
                    add(deducted_too_often(chain, cents));
    }

    // What this one corrects deducts it no longer.
    bool is_corrected(Place place) const { return named_ && chain_of(*named_) == chain_of(place); }

    // Of two corrections the one that was begun later stands, unless the other one names it.
    std::string corrected_since(Place named) const
    {
        auto rows = rows_;
        rows.push_back(own_);
        rows.back().status = DocumentStatus::FINAL;
        if (const auto replaced_by = read_invoice_chains(rows).invoices.back().replaced_by)
            return fmt::format(
                "Für die Rechnung {0} gilt schon die Korrekturrechnung {1}, die nach dieser hier "
                "begonnen wurde: Diese hier fordert und ändert nichts. Soll sie gelten, tragen "
                "Sie im Dokumenteditor unter „Referenzen“ {1} als „Vorl. RE-Nr“ ein.",
                rows[named].number, rows[standing(*replaced_by)].number);
        return stands(named) || chains_.invoices[named].is_cancelled
            ? std::string()
            : fmt::format("Die Rechnung {0} ist schon mit {1} korrigiert. Diese hier tritt an die Stelle von "
                          "beiden: Was {1} geändert hat, muss auch hier stehen.",
                rows[named].number, rows[standing(named)].number);
    }

    // Many only archive what was paid, and link no payment.
    std::string archived_without_payment(Place named) const
    {
        const auto place = standing(named);
        const auto& row = rows_[place];
        const bool has_payment
            = flag_at(invoice_, SettledBefore::PATH) || own_.deducted != row.deducted; // linked, or entered
        return row.status != DocumentStatus::ARCHIVED || !stands(place) || has_payment
                || !nothing_to_pay(invoice_).empty()
            ? std::string()
            : fmt::format("Die Rechnung {} ist archiviert, obwohl ihr keine Zahlung zugeordnet ist: Diese "
                          "hier fordert das Geld noch einmal. Hat der Kunde schon bezahlt, tragen Sie es "
                          "bitte im Dokumenteditor unter „Abschläge“ ein.",
                row.number);
    }

    // What came for the corrected invoice is taken off by itself. Nobody has to enter it.
    std::string entered_beside_payments(Place named) const
    {
        const auto is_known = [&](const DeductedPayment& payment) {
            return find(issued_, payment)
                || std::ranges::any_of(chains_.members(chain_of(named)),
                    [&](Place place) { return std::ranges::count(rows_[place].deducted, payment) > 0; });
        };
        std::vector<std::string> entered;
        for (const auto& payment : own_.deducted)
            if (!is_known(payment))
                entered.push_back(money(std::llround(payment.gross * 100), own_.currency));
        if (entered.empty())
            return {};
        auto db = database::open_connection(repository_.db_path(), database::Access::read);
        const auto paid = read_settled_before(db, rows_, own_).paid.to_cents();
        return paid <= 0
            ? std::string()
            : fmt::format("Für die Rechnung {} sind schon {} eingegangen, die hier von selbst abgezogen "
                          "werden. Unter „Abschläge“ stehen außerdem {}. Ist es dasselbe Geld, bitte dort "
                          "entfernen: Es würde zweimal abgezogen.",
                rows_[named].number, money(paid, own_.currency), join(entered, " und "));
    }

    std::string deducted_too_often(Place chain, long long cents) const
    {
        std::vector<std::string> others;
        for (const auto& effect : chains_.effects) {
            if (!stands(effect.by) || is_corrected(effect.by)
                || rows_[effect.by].variant == "CANCELLATION_INVOICE"
                || rows_[chain_of(effect.by)].variant == "DOWN_PAYMENT")
                continue;
            long long deducted = 0;
            for (const auto& each : effect.deducts)
                deducted += chain_of(each.from) == chain ? each.gross : 0;
            if (deducted > 0)
                others.push_back(fmt::format(
                    "{} ({})", rows_[effect.by].number, money(deducted, rows_[effect.by].currency)));
            cents += deducted;
        }
        const auto& row = rows_[standing(chain)];
        const auto asked = sum_of(chain);
        if (cents <= asked + 1)
            return {};
        return others.empty()
            ? fmt::format("Die Rechnung {} lautet über {}, abgezogen werden aber {}.", row.number,
                money(asked, row.currency), money(cents, row.currency))
            : fmt::format("Die Rechnung {} lautet über {} und wird schon abgezogen: {}. Mit dieser Rechnung "
                          "wären es {}.",
                row.number, money(asked, row.currency), join(others, ", "), money(cents, row.currency));
    }

    // A payment without an invoice, as a confirmation hands it to each that is made from it.
    std::string deducted_for_same_order(const DeductedPayment& payment) const
    {
        const auto found = of_same_order([&](Place place) {
            return stands(place) && !is_corrected(place) && rows_[place].variant != "CANCELLATION_INVOICE"
                && std::ranges::count(rows_[place].deducted, payment) > 0;
        });
        return found.empty()
            ? std::string()
            : fmt::format("Den Abschlag „{}“ über {} zieht schon die Rechnung {} ab, die zum selben Auftrag "
                          "gehört.",
                text_or(payment.invoice, payment.reference),
                money(std::llround(payment.gross * 100), own_.currency), rows_[found.front()].number);
    }

    // What the customer would owe beside this invoice for the same order.
    std::string forgotten_down_payments() const
    {
        std::vector<std::string> forgotten;
        for (const auto place : of_same_order([&](Place place) {
                 return rows_[place].variant == "DOWN_PAYMENT" && sum_of(place) > 0
                     && !deducted_.contains(place) && deducted_by(place).empty();
             }))
            forgotten.push_back(fmt::format("{} ({})", rows_[standing(place)].number,
                money(sum_of(place, &ArchiveRow::amount_due), rows_[place].currency)));
        return forgotten.empty()
            ? std::string()
            : fmt::format(
                "Für denselben Auftrag sind schon Abschläge berechnet, die hier nicht abgezogen werden: "
                "{}. Der Kunde müsste sie zusätzlich bezahlen. Abziehen lassen sie sich im "
                "Dokumenteditor unter „Abschläge“.",
                join(forgotten, ", "));
    }

    // Issued invoices to the same customer. Only those that fit are read.
    std::vector<Place> of_same_order(const std::function<bool(Place)>& fits) const
    {
        if (!is_same_order(invoice_, invoice_)) // it belongs to none
            return {};
        std::map<std::string, Place> places;
        std::vector<std::string> ids;
        for (Place place = 0; place < rows_.size(); ++place)
            if (const auto& row = rows_[place];
                is_issued(row.status) && is_same_customer(own_, row) && fits(place)) {
                places.emplace(row.id, place);
                ids.push_back(row.id);
            }
        std::vector<Place> found;
        if (!ids.empty())
            read_documents(
                repository_, DocumentType::INVOICE, ids, [&](const std::string& id, const Json& other) {
                    if (is_same_order(invoice_, other))
                        found.push_back(places.at(id));
                });
        return found;
    }

    const SalesRepository& repository_;
    const Json& invoice_;
    ArchiveRow own_;
    std::vector<ArchiveRow> rows_; // all others
    InvoiceChains chains_;
    InvoiceFinder issued_;
    InvoiceFinder drafts_;
    std::optional<Place> named_;
    std::map<Place, long long> deducted_; // here, in cents, by chain
    std::vector<std::string> facts_;
};

}

std::vector<std::string> facts_before_issuing(const SalesRepository& repository, const Json& invoice)
{
    // As it would be stored: a draft doesn't know what was paid and corrected since.
    auto stored = invoice;
    auto db = database::open_connection(repository.db_path(), database::Access::read);
    note_preceding_effect(db, stored);
    return IssuingFacts(repository, stored).list();
}

}
