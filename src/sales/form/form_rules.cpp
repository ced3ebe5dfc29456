/*
 * Works out what the document editor shows and fills in by itself: totals, guidance on special
 * invoices, dates, bank details and the buyer's reference. Nothing is kept between calls; the form
 * and the parties come in as arguments. The `update_` functions get the party data from before and
 * after a change and compare the form with the former ones, which tells a copied value from a
 * typed one. Their writing mostly ends in `fill`, which leaves a filled field alone, so a stale
 * value has to be cleared before it can be replaced.
 */
#include "sales/form/form_rules.h"

#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/lifecycle.h"
#include "sales/form/adjustments.h"
#include "sales/form/prepayments.h"
#include "sales/parties/present_parties.h"
#include "sales/worth/archive_row.h"
#include "sales/worth/payment_means.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace orvedo::sales {

namespace {

constexpr const char* TRANSFER = "SEPA-Überweisung";
// The two values that `buyer_kind` is given here. An empty one means that the buyer's data decide.
constexpr const char* AUTHORITY = "B2G";
constexpr const char* BUSINESS = "B2B";
constexpr const char* GOOD = "#1F7A1F";
constexpr const char* HINT = "#5C4B00";
constexpr const char* MISSING = "#B03A2E";

bool names_any_transfer(const std::string& means)
{
    // The empty entry is on purpose: a means that says nothing counts as a transfer. The whole
    // text must match after trimming and upper-casing, so " sepa_transfer " is found, but "30" is
    // not.
    constexpr std::string_view CODES[] = {
        "", "ZZZ", "BANK_TRANSFER", "SEPA_TRANSFER", "SEPA_CREDIT_TRANSFER", "PAYMENT_METHOD_BANK_TRANSFER"};
    return std::ranges::count(CODES, to_upper(trimmed(means))) > 0;
}

void fill(std::string& field, std::initializer_list<std::string> candidates)
{
    // The field is trimmed even when it keeps its value. After that the first candidate that is
    // not blank wins: {"", "Bau GmbH"} gives "Bau GmbH".
    field = trimmed(field);
    for (const auto& candidate : candidates)
        if (field.empty())
            field = trimmed(candidate);
}

// Beside a direct debit these words ask for the money a second time.
void forget_transfer(EditorForm& form)
{
    for (auto* words : {&form.payment_means_text, &form.terms_payment_method})
        if (is_plain_transfer(*words))
            words->clear();
}

Guidance correction_guidance(
    const EditorForm& form, const char* complete = "Vorrechnung vollständig erfasst.")
{
    // Number and date are both needed; one of them alone still gives the message in `MISSING`.
    if (!trimmed(form.invoice_preceding_number).empty() && !trimmed(form.invoice_preceding_date).empty())
        return {complete, GOOD};
    return {"Für Korrekturrechnungen sind Vorl. RE-Nr. und Vorl. RE-Datum erforderlich.", MISSING};
}

}

DisplayTotals display_totals(const EditorForm& form)
{
    // Sums of doubles can miss zero by a hair. A rest of 0.004 leaves `due` at exactly 0.0, and
    // the comparison with 0.0 further down relies on that.
    constexpr double HALF_A_CENT = 0.005;
    const auto sums = form_totals(form);
    DisplayTotals totals{sums.line_net, sums.tax_amount, sums.tax_inclusive, sums.allowance_total,
        sums.charge_total, prepayment_sum(form), 0.0, "Restbetrag:"};
    const bool is_settled = !form.settled_before.empty();
    // An offer has received no money yet, so its prepayments are simply subtracted. The same goes
    // for a document with neither prepayment rows nor an earlier settlement; any other is reckoned
    // by `settlement_of`.
    const bool is_plan
        = form.current_doc_type == DocumentType::OFFER || (form.prepay_rows.empty() && !is_settled);
    const double due = is_plan ? totals.gross_total - totals.prepayment_gross
                               : settlement_of(form, totals.gross_total).amount_due().to_double();
    if (std::abs(due) >= HALF_A_CENT)
        totals.due = std::abs(due);
    // The caption needs the signed `due`, as `totals.due` has lost its sign: an offer of 100.00
    // with 120.00 prepaid gives -20.00, shown as 20.00 with "Erstattungsbetrag:". A document of
    // 0.00 without payments keeps "Restbetrag:".
    if (due <= -HALF_A_CENT)
        totals.due_caption = "Erstattungsbetrag:";
    else if (totals.due == 0.0 && (totals.prepayment_gross > 0.0 || is_settled))
        totals.due_caption = "Ausgeglichen:";
    return totals;
}

Guidance special_invoice_guidance(const EditorForm& form)
{
    if (form.current_doc_type != DocumentType::INVOICE)
        return {};
    const auto variant = invoice_variant_key(form.invoice_variant);
    if (variant == "DOWN_PAYMENT")
        return {"Abschlagsrechnung: Teilzahlung/Vorauszahlung – bitte Zahlungs- und Leistungsangaben prüfen.",
            HINT};
    // Has to stand before the plain test for the same variant, which would otherwise answer for
    // final invoices with prepayments, too.
    if (variant == "FINAL_INVOICE" && has_any_prepayments(form))
        return {"Abschläge erfasst: Verrechnung wird in PDF / E-Rechnung berücksichtigt.", GOOD};
    if (variant == "FINAL_INVOICE")
        return {
            "Schlussrechnung ohne erfasste Abschläge – falls vorhanden bitte im Bereich Abschläge erfassen.",
            "#8A5A00"};
    if (variant == "CORRECTION_INVOICE")
        return correction_guidance(form,
            "Die Korrekturrechnung ersetzt die genannte Rechnung: Bitte alle Positionen vollständig "
            "aufführen.");
    if (variant == "CANCELLATION_INVOICE") {
        // A cancellation written as a correction needs number and date of the former invoice; as a
        // credit note it is content with the number.
        if (storno_mode_key(form.invoice_storno_mode) == "CORRECTION")
            return correction_guidance(form);
        if (trimmed(form.invoice_preceding_number).empty())
            return {
                "Storno als Gutschrift (381): Die Vorl. RE-Nr. der stornierten Rechnung ist erforderlich.",
                MISSING};
        return {"Storno als Gutschrift (381): Vorrechnung erfasst.", GOOD};
    }
    if (variant == "CREDIT_NOTE")
        return {"Gutschrift: Erstattungs-/Gutschriftfall – bitte Beträge und Texte prüfen."};
    return {};
}

std::string cash_discount_hint(const std::string& payment_terms)
{
    // The terms are wrapped in a small invoice so that the archive's own reader judges them. The
    // hint appears when "skonto" occurs, in capitals or not, and that reader still finds no
    // discount.
    const Json invoice = {{"payment", {{"terms_text", payment_terms}}}};
    if (to_lower(payment_terms).find("skonto") == std::string::npos
        || !extract_archive_row(invoice, DocumentType::INVOICE).cash_discounts.empty())
        return {};
    return "Skonto zählt bei Zahlungen nur in dieser Form: #SKONTO#TAGE=7#PROZENT=2.00# "
           "(2 % innerhalb von 7 Tagen). Der Brief druckt es in Worten.";
}

std::optional<Date> typed_date(const std::string& text)
{
    auto typed = trimmed(text);
    const auto year = typed.rfind('.') + 1; // 0 when there is no point
    // Two digits after the last point are a short year: in "31.1.26" the year starts at 5 of 7
    // characters, so "20" goes in there and gives "31.1.2026". "2026-01-31" has no point and
    // passes unchanged.
    if (year > 0 && typed.size() - year == 2)
        typed.insert(year, "20");
    const auto date = parse_date(typed);
    return date ? date : parse_iso8601(typed);
}

std::string normalize_date_input(const std::string& text)
{
    const auto date = typed_date(text);
    // An unreadable entry comes back exactly as typed, with its spaces, and not as the trimmed
    // text that was parsed.
    return date ? to_iso(*date) : text;
}

void sync_payment_from_company(EditorForm& form, const parties::Company& company)
{
    // Asked before the IBAN is filled below: what counts is the account that the form names on
    // entry. A BIC must not be added to somebody else's IBAN.
    if (is_company_account(form.iban, company.iban))
        fill(form.bic, {company.bic});
    fill(form.iban, {company.iban});
    fill(form.payment_account_holder, {company.bank_account_holder, company.name});
    // The account fields are filled by now, whatever the means of payment. What follows concerns
    // the wording of a transfer alone.
    if (payment_way(payment_means_code(form.payment_method)) != PaymentWay::transfer)
        return forget_transfer(form);
    // Without a complete account the document is not made to name a SEPA transfer.
    if (form.iban.empty() || form.bic.empty())
        return;
    // A vague code such as "ZZZ" becomes "58", while "30" stays as chosen. The code is read again
    // afterwards because this line may have changed it.
    if (names_any_transfer(code_before_dash(form.payment_method)))
        form.payment_method = payment_means_display("58");
    const auto code = code_before_dash(form.payment_method);
    if (code != "58" && code != "30")
        return;
    if (names_any_transfer(form.payment_means_text))
        form.payment_means_text = TRANSFER;
    fill(form.terms_payment_method, {TRANSFER});
}

void update_account(EditorForm& form, const PartyForms& before, const PartyForms& now)
{
    // With another customer there is no account typed anew, so the debited one follows just while
    // the customer's key means the same.
    if (means_the_same(customer_key(before), customer_key(now)))
        update_debited_account(form, before.buyer, now.buyer);
    // As `fill` takes it over: a name is typed letter by letter, and a space is the last one for a moment.
    const auto account_of = [](const parties::Company& company) {
        return std::tuple(compact(company.iban), trimmed(company.bic),
            text_or(trimmed(company.bank_account_holder), trimmed(company.name)));
    };
    const auto former = account_of(before.company);
    const auto& [iban, bic, holder] = former;
    // Nothing to do when another company was filled in, when the change vanishes in trimming, or
    // when the form names an account other than the former one.
    if (before.filled_company != now.filled_company || former == account_of(now.company)
        || !is_company_account(form.iban, iban))
        return;
    // A BIC belongs to its IBAN. When the IBAN changes, the BIC goes even if it was typed;
    // otherwise it goes only if it equals the company's former one. The holder is compared by
    // itself. Clearing comes first because `sync_payment_from_company` fills empty fields and
    // would keep the old values.
    const bool is_another = iban != compact(now.company.iban);
    if (is_another)
        form.iban.clear();
    if (is_another || trimmed(form.bic) == bic)
        form.bic.clear();
    if (trimmed(form.payment_account_holder) == holder)
        form.payment_account_holder.clear();
    sync_payment_from_company(form, now.company);
}

void follow_payment_means(EditorForm& form, const parties::Company& company)
{
    // A transfer with a code other than "30" or "58" leaves the form as it is.
    const auto code = payment_means_code(form.payment_method);
    if (payment_way(code) != PaymentWay::transfer)
        forget_transfer(form);
    else if (code == "30" || code == "58")
        sync_payment_from_company(form, company);
}

std::filesystem::path resolve_default_export_dir(std::initializer_list<std::string> candidates)
{
    for (const auto& candidate : candidates) {
        if (trimmed(candidate).empty())
            continue;
        const auto folder = expand_path(trimmed(candidate));
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        if (std::filesystem::is_directory(folder, error))
            return folder;
    }
    return platform::home_folder() / "Downloads";
}

bool is_for_authority(const EditorForm& form, const parties::Customer& buyer)
{
    // A stored choice wins over the data; the Leitweg-ID is looked at only while there is none.
    return form.buyer_kind.empty() ? is_leitweg_id(buyer.global_id, buyer.global_id_scheme)
                                   : form.buyer_kind == AUTHORITY;
}

void switch_authority(EditorForm& form, const parties::Customer& buyer, bool is_authority)
{
    // Cleared first, so that `is_for_authority` answers from the buyer's data. The choice is
    // stored just where it contradicts them: a buyer with a Leitweg-ID who is switched to
    // authority keeps an empty `buyer_kind` and goes on following his data.
    form.buyer_kind.clear();
    if (is_for_authority(form, buyer) != is_authority)
        form.buyer_kind = is_authority ? AUTHORITY : BUSINESS;
    // The former kind's ID has to go first, or `fill` would find the field taken.
    drop_buyer_reference(form, buyer);
    take_over_buyer_reference(form, buyer);
}

void drop_buyer_reference(EditorForm& form, const parties::Customer& buyer)
{
    // A reference equal to one of the buyer's two IDs is taken for a copy and dropped; any other
    // counts as typed.
    const auto reference = trimmed(form.buyer_ref);
    if (reference == trimmed(buyer.endpoint_id) || reference == trimmed(buyer.global_id))
        form.buyer_ref.clear();
}

void take_over_buyer_reference(EditorForm& form, const parties::Customer& buyer)
{
    fill(form.buyer_ref, {is_for_authority(form, buyer) ? buyer.global_id : buyer.endpoint_id});
}

void update_buyer_reference(EditorForm& form, const parties::Customer& before, const parties::Customer& buyer)
{
    const auto reference = trimmed(form.buyer_ref);
    // Finds the ID that the reference was copied from and puts the new value of the same ID there.
    // If both IDs were alike, the global one wins, as the loop stops at the first match.
    for (const auto id : {&parties::Customer::global_id, &parties::Customer::endpoint_id})
        if (!reference.empty() && reference == trimmed(before.*id)) {
            // An ID that was emptied empties the reference as well.
            form.buyer_ref = trimmed(buyer.*id);
            break;
        }
    // One who has just become an authority, or an older document, may name his electronic address.
    if (is_for_authority(form, before) || is_for_authority(form, buyer)) {
        // Corrects the choice of ID after the step above: if that has just put in the new
        // electronic address and the buyer is an authority now, the address is dropped and his
        // global ID fills the gap. If he has ceased to be one, it works the other way round.
        drop_buyer_reference(form, buyer);
        take_over_buyer_reference(form, buyer);
    }
}

bool debits_own_account(const EditorForm& form, const parties::Customer& buyer)
{
    return payment_way(payment_means_code(form.payment_method)) == PaymentWay::direct_debit
        && is_company_account(form.payment_debit_iban, buyer.bank_iban);
}

void update_debited_account(EditorForm& form, const parties::Customer& before, const parties::Customer& buyer)
{
    // Compared with the former data, since the form still holds the former IBAN; an account given
    // for this document alone stays.
    if (debits_own_account(form, before))
        form.payment_debit_iban = trimmed(buyer.bank_iban);
}

}
