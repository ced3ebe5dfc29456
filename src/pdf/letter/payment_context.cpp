/*
 * Prepares what a letter says about payment: the means in words, the sentence with the due date,
 * the settled amounts and the QR code for a transfer. Most functions are independent and work on
 * the JSON or text handed to them without changing the original. The QR code has the longest path:
 * build_epc_qr_context checks the kind of document, make_epc_qr gathers bank details, amount and
 * remittance, and the payload then becomes an image URI. Whatever stops it on the way leaves an
 * empty, disabled result, so the letter itself can still be printed.
 */
#include "pdf/letter/payment_context.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "pdf/letter/epc_qr.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "sales/rules/payment_term.h"
#include "sales/worth/payment_means.h"

#include <cmath>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_context_mapper");

struct MeansLabel {
    std::string_view key; // an UNTDID 4461 code or a name that older documents carry
    std::string_view label;
};

// Keys are in capitals because payment_means_in_words converts its input before the lookup; one in
// small letters would not be found.
constexpr MeansLabel MEANS_LABELS[] = {
    {"58", "SEPA Credit Transfer"},
    {"BANK_TRANSFER", "SEPA Credit Transfer"},
    {"SEPA_TRANSFER", "SEPA Credit Transfer"},
    {"SEPA_CREDIT_TRANSFER", "SEPA Credit Transfer"},
    {"PAYMENT_METHOD_BANK_TRANSFER", "SEPA Credit Transfer"},
    {"30", "Credit transfer"},
    {"59", "SEPA Direct Debit"},
    {"SEPA_DIRECT_DEBIT", "SEPA Direct Debit"},
    {"PAYMENT_METHOD_SEPA_DIRECT_DEBIT", "SEPA Direct Debit"},
    {"49", "Direct debit"},
    {"DIRECT_DEBIT", "Direct debit"},
    {"PAYMENT_METHOD_DIRECT_DEBIT", "Direct debit"},
    {"48", "Bank card"},
    {"54", "Credit card"},
    {"CREDIT_CARD", "Credit card"},
    {"PAYMENT_METHOD_CREDIT_CARD", "Credit card"},
    {"55", "Debit card"},
    {"DEBIT_CARD", "Debit card"},
    {"PAYMENT_METHOD_DEBIT_CARD", "Debit card"},
    {"10", "In cash"},
    {"20", "Cheque"},
};

// German letters whose UTF-8 bytes were once read as Windows-1252.
constexpr std::pair<std::string_view, std::string_view> MOJIBAKE[] = {
    {"\u00C3\u201E", "Ä"},
    {"\u00C3\u2013", "Ö"},
    {"\u00C3\u0153", "Ü"},
    {"\u00C3\u00A4", "ä"},
    {"\u00C3\u00B6", "ö"},
    {"\u00C3\u00BC", "ü"},
    {"\u00C3\u0178", "ß"},
};

// Turns "Ãœberweisung" back into "Überweisung". Text without such pairs is merely trimmed.
std::string repair_mojibake(std::string text)
{
    for (const auto& [broken, letter] : MOJIBAKE)
        text = replace_all(std::move(text), broken, letter);
    return trimmed(text);
}

std::string_view label_of(const std::string& key)
{
    for (const auto& means : MEANS_LABELS)
        if (means.key == key)
            return means.label;
    return {};
}

// An identifier such as "payment.method.card", which no customer should read.
bool looks_like_payment_token(const std::string& text)
{
    // A space marks wording meant for people, so "Payment in advance" is kept although it starts
    // like an identifier.
    if (text.empty() || text.find(' ') != std::string::npos)
        return false;
    const auto upper = to_upper(text);
    return text.find_first_of("_.") != std::string::npos || upper.starts_with("PAYMENT");
}

// A digit ends a word, so the letter after it is capitalised as well: "sepa2go" becomes "Sepa2Go".
std::string capitalized_words(std::string text)
{
    bool in_word = false;
    std::u32string result;
    for (const char32_t letter : to_code_points(text)) {
        const auto one = from_code_points({&letter, 1});
        const bool is_letter = is_letter_or_digit(letter) && !(letter >= U'0' && letter <= U'9');
        result += to_code_points(in_word ? to_lower(one) : to_upper(one));
        in_word = is_letter;
    }
    return trimmed(from_code_points(result));
}

// Readable text wins over everything else. An identifier is looked up first by itself and then by
// the code: "payment.method.card" with code "48" gives "Bank card", but without a code it is
// spelled out as "Payment Method Card". A code with neither text nor label is returned as it is.
std::string payment_means_in_words(const std::string& code, const std::string& text)
{
    if (!text.empty() && !looks_like_payment_token(text))
        return text;
    for (const auto& key : {text, code})
        if (const auto label = label_of(to_upper(key)); !label.empty())
            return std::string(label);
    return text.empty() ? code : capitalized_words(replace_all(replace_all(text, "_", " "), ".", " "));
}

std::string make_epc_qr(const Json& snapshot)
{
    // The code is printed unless the setting is present and off; a missing setting counts as on.
    const auto& qr_setting = object_at(snapshot, "settings");
    if (!is_missing(qr_setting, "pdf_payment_qr_enabled") && !flag_at(qr_setting, "pdf_payment_qr_enabled"))
        return {};

    EPCTransfer transfer;
    transfer.bank.iban = trimmed_at(snapshot, "payment.bank.iban");
    if (transfer.bank.iban.empty())
        return {};
    // The EPC code has no field for another currency: its amount is in euro by definition.
    if (const auto currency = sales::document_currency(snapshot); currency != "EUR") {
        LOG.info("EPC QR skipped due to non-EUR currency: {}", currency);
        return {};
    }
    if (const auto reason = sales::nothing_to_pay(snapshot); !reason.empty()) {
        LOG.info("EPC QR skipped: {}", reason);
        return {};
    }
    // One that takes back a credit asks for money, whichever sign it is written with.
    transfer.amount_eur = std::abs(sales::settle(snapshot).amount_due().to_double());

    transfer.bank.bic = trimmed_at(snapshot, "payment.bank.bic");
    transfer.bank.beneficiary_name = trimmed_at(snapshot, "payment.bank.account_holder");
    if (transfer.bank.beneficiary_name.empty())
        transfer.bank.beneficiary_name = trimmed_at(snapshot, "seller.name");
    // The reference goes into one of the two fields and the other stays empty, since an EPC
    // payload may carry only one of them.
    const auto remittance = remittance_of(snapshot);
    (remittance.is_structured ? transfer.remittance_structured : transfer.remittance_unstructured)
        = remittance.text;

    try {
        return make_qr_data_uri(build_epc_payload(transfer));
    } catch (const EPCErr& error) {
        LOG.warning("EPC QR payload skipped ({}, iban={})", error.what(), mask_iban(transfer.bank.iban));
        return {};
    }
}

}

// Anything but an object is treated as an empty payment block, so templates can rely on getting an
// object. means_text is left untouched when neither text nor code gives any words.
Json normalize_payment_for_template(const Json& payment)
{
    auto result = payment.is_object() ? payment : Json::object();
    ensure_object(result, "bank");
    const auto words = payment_means_in_words(
        repair_mojibake(text_at(result, "means_code")), repair_mojibake(text_at(result, "means_text")));
    if (!words.empty())
        result["means_text"] = words;
    return result;
}

std::string fill_payment_text(std::string text, const std::string& due_date)
{
    constexpr std::string_view OPEN_END = "Zahlung bis";
    text = replace_all(std::move(text), "{due}", due_date);
    // Without a due date "{due}" has been replaced by nothing, and an open "Zahlung bis" stays as
    // it is.
    if (due_date.empty())
        return text;

    const auto completed = fmt::format("{} {}.", OPEN_END, due_date);
    // Only the first open end is completed. Where a date already follows, as after filling in
    // "{due}", the next character is neither a full stop nor the end of the text, and the search
    // moves on.
    for (auto at = text.find(OPEN_END); at != std::string::npos; at = text.find(OPEN_END, at + 1)) {
        const auto next = text.find_first_not_of(" \t\r\n", at + OPEN_END.size());
        if (next == std::string::npos)
            return text.substr(0, at) + completed;
        // The length reaches from the phrase through any white space to the full stop, because the
        // completed sentence brings its own; otherwise there would be two.
        if (text[next] == '.')
            return text.replace(at, next + 1 - at, completed);
    }
    return text;
}

std::string with_net_terms(const std::string& terms, const std::string& sentence)
{
    const auto days = sales::net_days(terms);
    if (!days)
        return terms;
    // For zero days the sentence is removed instead of reworded.
    const auto words = *days > 0 ? replace_all(sentence, "{days}", std::to_string(*days)) : std::string();
    return replace_all(terms, sales::net_terms(*days), words);
}

std::string named_vat(const sales::PaidAmounts& paid, const LetterLanguage& language)
{
    return fmt::format("{} {}, {} {}", language.t("NET"), language.amount(paid.net), language.t("VAT"),
        language.amount(paid.tax));
}

Json settlement_context(const sales::Settlement& settlement)
{
    auto rows = Json::array();
    for (const auto& row : settlement.prepayments)
        rows.push_back({{"description", row.description}, {"invoice_reference", row.invoice_reference},
            {"reference", row.reference}, {"date", row.date}, {"amount_net", row.paid.net.to_double()},
            {"amount_tax", row.paid.tax.to_double()}, {"amount_gross", row.paid.gross.to_double()},
            {"tax_rate", row.tax_rate.to_double()}, {"currency", row.currency},
            {"amount", row.paid.gross.to_double()}});
    const auto due = settlement.is_paid() ? Decimal() : settlement.amount_due();
    // Without a known due amount templates get null, which they can tell from a balance of zero.
    const auto or_null
        = [&](const Decimal& amount) { return settlement.due ? Json(amount.to_double()) : Json(); };
    // A refund with a balance of -50 gives payment_balance_signed -50, payment_refund_amount and
    // payment_due_amount 50, and payment_amount_for_qr 0. Members of a braced list are evaluated
    // from left to right, so has_prepayments must stay ahead of the entry that moves the rows
    // away.
    return {
        {"has_prepayments", !rows.empty()},
        {"prepayments", std::move(rows)},
        {"settlement_currency", settlement.currency},
        {"settlement_total_gross_before_prepayments", settlement.total.to_double()},
        {"settlement_prepayments_net_sum", settlement.paid.net.to_double()},
        {"settlement_prepayments_tax_sum", settlement.paid.tax.to_double()},
        {"settlement_prepayments_gross_sum", settlement.paid.gross.to_double()},
        {"settlement_prepaid_amount", settlement.paid.gross.to_double()},
        {"settlement_due_amount", due.to_double()},
        {"payment_balance_signed", or_null(due)},
        {"payment_is_refund", settlement.is_refund()},
        {"payment_refund_amount", settlement.is_refund() ? (-due).to_double() : 0.0},
        {"payment_due_amount", or_null(settlement.is_refund() ? -due : due)},
        {"payment_amount_for_qr", or_null(settlement.is_refund() ? Decimal() : due)},
    };
}

Remittance remittance_of(const Json& document)
{
    if (const auto typed = trimmed_at(document, "payment.remittance_info"); !typed.empty())
        return {typed};
    // A creditor reference counts only with the prefix "RF", in either case; any other is passed
    // over in favour of the payment reference and then the document's number.
    if (const auto reference = trimmed_at(document, "payment.creditor_reference");
        to_upper(reference).starts_with("RF"))
        return {reference, true};
    return {text_or(trimmed(first_text(document, {"payment.payment_reference", "payment.reference"})),
        sales::document_number(document))};
}

EpcQrContext build_epc_qr_context(const Json& snapshot, std::string_view doc_type)
{
    if (to_upper(doc_type) != sales::DocumentType::INVOICE)
        return {};
    try {
        auto uri = make_epc_qr(snapshot);
        // The flag has to come first: it is evaluated before the URI is moved from.
        return {!uri.empty(), std::move(uri)};
    } catch (const std::exception& error) {
        LOG.warning("EPC QR generation skipped: {}", error.what());
        return {};
    }
}

std::string mask_iban(std::string_view iban)
{
    const auto letters = to_code_points(replace_all(std::string(iban), " ", ""));
    // Two characters at the front and four at the back stay visible, so six or fewer would be
    // shown in full. "DE00 1234 5678" becomes "DE***5678".
    if (letters.size() <= 6)
        return "***";
    return from_code_points(letters.substr(0, 2)) + "***"
        + from_code_points(letters.substr(letters.size() - 4));
}

}
