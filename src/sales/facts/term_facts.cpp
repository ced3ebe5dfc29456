/*
 * Checks what an invoice says about paying and puts each finding into a German sentence.
 * term_facts asks the checks one after the other; one that finds nothing answers with an empty
 * string, which stays in the list. Due date and discount are looked at only when nothing_to_pay
 * gives an empty answer.
 */
#include "foundation/json_access.h"
#include "foundation/matching.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/facts/issuing_facts.h"
#include "sales/rules/final_check.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// A draft that waits for its day keeps the due date that it began with.
std::string fault_of_due_date(const ArchiveRow& own)
{
    if (own.due_date.empty())
        return "Das Datum „Fällig am“ fehlt. Ohne es wird die Rechnung nie überfällig und nicht "
               "angemahnt. Auch eine E-Rechnung braucht dieses Datum oder eine Zahlungsbedingung.";
    // A date that parse_date cannot read drops out of both comparisons, so only an empty field is
    // reported as missing.
    const auto due = parse_date(own.due_date);
    const auto issued = parse_date(own.date);
    // Asked before the comparison with today, so an invoice of 10 May that is due on 5 May gets
    // this sentence even when both days are past. A due date equal to the invoice date passes.
    if (due && issued && *due < *issued)
        return fmt::format("Fällig ist die Rechnung am {}, also vor ihrem Datum, dem {}. Sie wäre sofort "
                           "überfällig.",
            to_german(*due), to_german(*issued));
    if (due && *due < today())
        return fmt::format("Fällig war die Rechnung schon am {}: Sie wäre sofort überfällig. Ein späteres "
                           "Datum lässt sich im Dokumenteditor unter „Fällig am“ eintragen.",
            to_german(*due));
    return {};
}

// Payments know the discount of the terms, not that of a text. "Kein Skonto, 9 % Zinsen" offers none.
std::string discount_in_words(const InvoiceAmongOthers& all)
{
    static const std::regex OFFER = [] {
        // std::regex compares bytes, and the two special blanks take several bytes in UTF-8. They
        // stand as alternatives because a character class would match single bytes of them.
        const std::string gap = "(?:\\s|\u00a0|\u202f)*";
        const auto percent = "[1-9]\\d*(?:[.,]\\d+)?" + gap + "(?:%|prozent)";
        const auto sum = "(?:\\([^)]*\\)" + gap + ")?"; // "2 % (23,80 EUR) Skonto"
        return std::regex(
            percent + gap + sum + "skonto|#skonto#|skonto(?:(?: in höhe)? von|:)?" + gap + "\\(?" + percent);
    }();
    std::smatch offer;
    const auto is_offered = [&](const char* path) {
        const auto text = to_lower(text_at(all.invoice, path));
        return finds(text, offer, OFFER);
    };
    // Discounts held in cash_discounts end the search at once, whatever the texts say. Without
    // them "2 % Skonto" or "Skonto: 2 %" in one of the five texts is enough.
    return !all.own.cash_discounts.empty()
            || std::ranges::none_of(std::array{"texts.payment_text", "texts.intro_text", "texts.footer_text",
                                        "texts.notes", "payment.terms_text"},
                is_offered)
        ? std::string()
        : "Das Skonto steht nur im Text: Zieht der Kunde es ab, bleibt der Rest offen und wird angemahnt. "
          "Damit es zählt, gehört es im Dokumenteditor unter „Erweiterte Informationen“, „Zahlung“ in das "
          "Feld „Zahlungsbedingungen“, etwa so für 2 % innerhalb von 7 Tagen: #SKONTO#TAGE=7#PROZENT=2.00#";
}

// The law asks for no invoice there, but many customers do.
std::string no_letter_later(const Json& invoice)
{
    return number_at(invoice, "amounts.total_gross") != 0
        ? std::string()
        : "Der Gesamtbetrag ist 0: Sobald die Rechnung ausgestellt ist, entsteht von ihr kein PDF mehr. "
          "Braucht der Kunde eines, erstellen Sie es bitte vorher.";
}

}

Facts term_facts(const InvoiceAmongOthers& all)
{
    Facts facts{
        no_letter_later(all.invoice), fault_of_account(all.invoice), fault_of_customer_account(all.invoice)};
    if (nothing_to_pay(all.invoice).empty()) {
        facts.push_back(fault_of_due_date(all.own));
        facts.push_back(discount_in_words(all));
    }
    return facts;
}

}
