/*
 * Turns an invoice's snapshot into the data for a dunning letter. build_dunning_context works on a
 * copy: it derives the claim from open amount, fee and interest, replaces amounts and payment
 * reference, adds the dunning record and the texts, and builds the payment code at the end from
 * the result. take_present_account is a separate step that changes the bank account in the invoice
 * it is given.
 */
#include "finance/dunning/dunning_context.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_language.h"
#include "pdf/letter/logo.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/document_facts.h"
#include "sales/document/legal_name.h"
#include "sales/document/lifecycle.h"
#include "sales/parties/change/outdated_parties.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

// Indexed by the value of InterestMode: the order must be that of the enum.
constexpr const char* MODES[] = {"off", "amount", "annual_rate_pa"};

// Tries three sources in turn: the user's text if it differs from a default, the snapshot's own
// intro if the user gave none and it speaks of "Mahnung", and else the stage's default. A default
// text found in the terms is thus not returned but built anew with the amount paid by now.
std::string intro_of(
    const Json& snapshot, const LetterTerms& terms, const std::string& language, const Decimal& paid)
{
    // The customer may have paid since the text was put before the user.
    if (terms.intro_text && !is_default_dunning_intro(terms.stage, *terms.intro_text))
        return *terms.intro_text;
    const auto own = text_at(snapshot, "texts.intro_text");
    const bool is_own = !terms.intro_text && own.find("Mahnung") != std::string::npos;
    return is_own ? own : default_dunning_intro(terms.stage, language, paid);
}

struct Claim {
    Decimal open;
    Decimal fee;
    Decimal interest;

    Decimal total() const { return open + fee + interest; }
};

// Each part is rounded before the total is formed, so the total is the sum of the parts as the
// letter shows them. A negative fee or interest counts as 0; the open amount is not limited.
Claim claim_of(const DunnedInvoice& invoice, const LetterTerms& terms)
{
    return {invoice.open_amount.rounded(), std::max(Decimal(), terms.fee).rounded(),
        std::max(Decimal(), terms.interest).rounded()};
}

Json dunning_record(const Json& snapshot, const DunnedInvoice& invoice, const LetterTerms& terms,
    const Claim& claim, Date today)
{
    const auto due_text = sales::document_due_date(snapshot);
    // A due date that cannot be parsed goes into both date fields as it stands, and the interest
    // days are then 0.
    const auto due = parse_any_date(due_text);
    // Under any other mode the record gets a rate of 0.0, even if the terms still hold one.
    const bool has_rate = terms.interest_mode == InterestMode::annual_rate;
    return {{"stage", terms.stage}, {"stage_label", dunning_stage_label(terms.stage)},
        {"invoice_number", invoice.number}, {"source_invoice", invoice.number},
        {"dunning_number", invoice.letter_number}, {"invoice_date", sales::document_date(snapshot)},
        {"dunning_date", to_german(today)}, {"dunning_date_iso", to_iso(today)},
        {"due_date", due ? to_german(*due) : due_text}, {"due_date_iso", due ? to_iso(*due) : due_text},
        {"invoice_amount", invoice.claim.to_double()}, {"open_amount", claim.open.to_double()},
        {"paid_amount", invoice.paid.to_double()}, {"bank_fee_amount", invoice.bank_fees.to_double()},
        {"fee_amount", claim.fee.to_double()}, {"interest_amount", claim.interest.to_double()},
        {"interest_mode", MODES[static_cast<int>(terms.interest_mode)]},
        {"interest_rate_pa", has_rate ? terms.interest_rate.rounded(4).to_double() : 0.0},
        {"interest_days", due ? days_overdue(*due, today) : 0}, {"total_due", claim.total().to_double()},
        {"deadline", to_iso(terms.deadline)}, {"new_deadline", to_german(terms.deadline)},
        {"payment_reference", invoice.letter_number}};
}

void write_texts(Json& context, const Json& snapshot, const DunnedInvoice& invoice, const LetterTerms& terms,
    const Claim& claim, const std::string& language)
{
    const pdf::LetterLanguage letter(language);
    // Intro and closing run through the same filling, so the user's own texts get the same values
    // as the defaults. Date and amounts are written in the letter's language.
    const auto fill = [&](const std::string& text) {
        return fill_dunning_text(text,
            {invoice.number, letter.date(to_iso(terms.deadline)), letter.amount(claim.open),
                letter.amount(claim.total()), invoice.letter_number});
    };
    auto& texts = ensure_object(context, "texts");
    texts["intro_text"] = fill(intro_of(snapshot, terms, language, invoice.paid));
    if (terms.closing_text.empty())
        return; // that of the invoice stays
    auto closing = fill(terms.closing_text);
    // Compares the text as it was before filling, since a filled default might no longer be
    // recognised. The name comes from the context, after write_legal_name has gone over it.
    if (terms.closing_text == default_dunning_closing(language)) // ends with a greeting
        closing += "\n" + text_at(context, "seller.name");
    texts["footer_text"] = trimmed(closing);
}

}

Decimal default_interest(const Decimal& open_amount, const Decimal& rate, int days)
{
    return (open_amount.percent(rate) * Decimal(std::max(0, days))).divided_by(365, 2);
}

void take_present_account(Json& invoice, const database::SQLiteStore& store)
{
    const auto document = sales::load_form(invoice);
    const auto company = sales::company_since(&store, document);
    // The order matters: company.now is only looked into when the account was reported as
    // outdated.
    if (!find(company.outdated, sales::PartyValue::account)
        || sales::is_other_taxpayer(document.parties.company, company.now->form))
        return;
    const auto& now = company.now->form;
    // Replaces the whole entry, so that no BIC or holder of the old account stays beside the new
    // IBAN. Without a stored holder the company's legal name is used.
    ensure_object(invoice, "payment")["bank"]
        = {{"name", now.bank_name}, {"iban", now.iban}, {"bic", now.bic},
            {"account_holder", text_or(now.bank_account_holder, sales::legal_name(to_json(now)))}};
}

Json build_dunning_context(const Json& snapshot, const DunnedInvoice& invoice, const LetterTerms& terms,
    const std::string& language, Date today)
{
    auto context = snapshot.is_object() ? snapshot : Json::object();
    sales::write_legal_name(context);
    const auto claim = claim_of(invoice, terms);
    // The letter's number counts by this id, as its events do.
    ensure_object(context, "invoice")["id"] = invoice.id;
    // open_amount is the invoice's share alone, the other two include fee and interest: 100.00
    // open, a fee of 5.00 and interest of 1.20 give 106.20.
    auto& amounts = ensure_object(context, "amounts");
    amounts["open_amount"] = claim.open.to_double();
    amounts["amount_due"] = claim.total().to_double();
    amounts["payable"] = claim.total().to_double();
    auto& payment = ensure_object(context, "payment");
    payment["payment_reference"] = invoice.letter_number;
    // These would go before the letter's own reference.
    payment.erase("remittance_info");
    payment.erase("creditor_reference");
    ensure_object(context, "reference")["source_invoice_id"] = invoice.number;
    context["dunning"] = dunning_record(snapshot, invoice, terms, claim, today);
    write_texts(context, snapshot, invoice, terms, claim, language);

    pdf::place_logo(context);
    // Reads the context as it stands here. Amounts and payment reference must be in place by now,
    // or the code could ask for something other than the letter does.
    const auto code = pdf::build_epc_qr_context(context, sales::DocumentType::INVOICE);
    context["qr_epc_enabled"] = code.enabled;
    context["qr_epc_data_uri"] = code.data_uri;
    return context;
}

}
