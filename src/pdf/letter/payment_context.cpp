#include "pdf/letter/payment_context.h"

#include "foundation/decimal.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "pdf/letter/epc_qr.h"
#include "pdf/letter/invoice_kind.h"
#include "sales/form/prepayments.h"

#include <cmath>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_context_mapper");

struct MeansLabel {
    std::string_view key; // an UNTDID 4461 code or a name that older documents carry
    std::string_view label;
};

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
    if (text.empty() || text.find(' ') != std::string::npos)
        return false;
    const auto upper = to_upper(text);
    return text.find_first_of("_.") != std::string::npos || upper.starts_with("PAYMENT");
}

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

std::string payment_means_in_words(const std::string& code, const std::string& text)
{
    if (!text.empty() && !looks_like_payment_token(text))
        return text;
    for (const auto& key : {text, code})
        if (const auto label = label_of(to_upper(key)); !label.empty())
            return std::string(label);
    return text.empty() ? code : capitalized_words(replace_all(replace_all(text, "_", " "), ".", " "));
}

// Amounts typed in the editor may have a decimal comma.
double to_float(const Json& value)
{
    if (value.is_string())
        return parse_number(replace_all(trimmed(value.get_ref<const std::string&>()), ",", "."))
            .value_or(0.0);
    return as_number(value);
}

std::optional<double> first_usable(const Json& record, std::initializer_list<std::string_view> keys)
{
    for (const auto key : keys) {
        const auto& value = get(record, key);
        if (value.is_number())
            return value.get<double>();
        if (value.is_string())
            if (const auto number = parse_number(trimmed(value.get_ref<const std::string&>())))
                return number;
    }
    return std::nullopt;
}

// Works out what a row leaves open.
void complete(sales::PaidAmounts& paid, double rate)
{
    auto& [net, tax, gross] = paid;
    const double factor = rate / 100.0;
    if (net > 0 && factor > 0) {
        tax = net * factor;
        gross = net + tax;
    } else if (gross > 0 && factor > 0) {
        net = gross / (1 + factor);
        tax = gross - net;
    } else if (net > 0 && tax > 0 && gross == 0) {
        gross = net + tax;
    } else if (gross > 0 && net > 0 && tax == 0) {
        tax = gross - net;
    }
}

sales::PaidAmounts prepaid_amounts(const Json& row)
{
    sales::PaidAmounts amounts;
    amounts.net = std::abs(to_float(get(row, "amount_net")));
    amounts.tax = std::abs(to_float(get(row, "amount_tax")));
    amounts.gross = std::abs(to_float(get(row, is_missing(row, "amount_gross") ? "amount" : "amount_gross")));
    const double entered_gross = amounts.gross;
    complete(amounts, std::abs(to_float(get(row, "tax_rate"))));
    return sales::in_cents(amounts, entered_gross);
}

Json normalized_prepayment(const Json& row, const sales::PaidAmounts& amounts, const std::string& currency)
{
    const auto either = [&](std::string_view key, const std::string& otherwise) {
        const auto text = trimmed_at(row, key);
        return text.empty() ? otherwise : text;
    };
    return {
        {"description", either("description", trimmed_at(row, "reference"))},
        {"invoice_reference", trimmed_at(row, "invoice_reference")},
        {"reference", trimmed_at(row, "reference")},
        {"date", trimmed_at(row, "date")},
        {"amount_net", amounts.net},
        {"amount_tax", amounts.tax},
        {"amount_gross", amounts.gross},
        {"tax_rate", std::abs(to_float(get(row, "tax_rate")))},
        {"currency", either("currency", currency)},
        {"amount", amounts.gross},
    };
}

std::string upper_at(const Json& snapshot, std::initializer_list<std::string_view> paths)
{
    return to_upper(trimmed(first_text(snapshot, paths)));
}

std::string payment_currency(const Json& snapshot)
{
    const auto currency = upper_at(snapshot, {"doc.currency", "amounts.currency"});
    return currency.empty() ? "EUR" : currency;
}

std::string remittance_text(const Json& snapshot)
{
    auto text = trimmed(first_text(snapshot, {"payment.payment_reference", "payment.reference"}));
    if (!text.empty())
        return text;
    const auto number = trimmed(first_text(snapshot, {"doc.document_number", "doc.document_id"}));
    return number.empty() ? "RECHNUNG" : "Rechnung " + number;
}

// The code asks for what the letter asks for: a dunning letter for its own total, an invoice for what is left
// after prepayments.
std::optional<double> amount_for_qr(const Json& snapshot)
{
    const auto& amounts = object_at(snapshot, "amounts");
    if (!object_at(snapshot, "dunning").empty())
        return first_usable(amounts, {"amount_due", "payable"});
    const auto settlement = build_prepayment_settlement_context(
        list_at(snapshot, "prepayments"), amounts, payment_currency(snapshot));
    return resolve_payment_balance(snapshot, amounts, settlement).amount_for_qr();
}

std::string make_epc_qr(const Json& snapshot)
{
    const auto& qr_setting = object_at(snapshot, "settings");
    if (!is_missing(qr_setting, "pdf_payment_qr_enabled") && !flag_at(qr_setting, "pdf_payment_qr_enabled"))
        return {};

    EPCTransfer transfer;
    transfer.bank.iban = trimmed_at(snapshot, "payment.bank.iban");
    if (transfer.bank.iban.empty())
        return {};
    if (const auto currency = payment_currency(snapshot); currency != "EUR") {
        LOG.info("EPC QR skipped due to non-EUR currency: {}", currency);
        return {};
    }
    if (resolve_invoice_kind(snapshot).is_credit_note) {
        LOG.info("EPC QR skipped for credit note");
        return {};
    }
    transfer.amount_eur = amount_for_qr(snapshot);
    if (transfer.amount_eur && *transfer.amount_eur <= 0)
        return {};

    transfer.bank.bic = trimmed_at(snapshot, "payment.bank.bic");
    transfer.bank.beneficiary_name = trimmed_at(snapshot, "payment.bank.account_holder");
    if (transfer.bank.beneficiary_name.empty())
        transfer.bank.beneficiary_name = trimmed_at(snapshot, "seller.name");
    transfer.remittance_unstructured = remittance_text(snapshot);
    const auto creditor_reference = trimmed_at(snapshot, "payment.creditor_reference");
    if (to_upper(creditor_reference).starts_with("RF"))
        transfer.remittance_structured = creditor_reference;

    try {
        return make_qr_data_uri(build_epc_payload(transfer));
    } catch (const EPCErr& error) {
        LOG.warning("EPC QR payload skipped ({}, iban={})", error.what(), mask_iban(transfer.bank.iban));
        return {};
    }
}

}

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

std::string resolve_due_date(const Json& snapshot)
{
    for (const auto path : {"payment.due_date", "invoice.due_date", "doc.due_date", "due_date"})
        if (auto date = trimmed_at(snapshot, path); !date.empty())
            return date;
    return {};
}

std::string fill_payment_text(std::string text, const std::string& due_date)
{
    constexpr std::string_view OPEN_END = "Zahlung bis";
    text = replace_all(std::move(text), "{due}", due_date);
    if (due_date.empty())
        return text;

    const auto completed = fmt::format("{} {}.", OPEN_END, due_date);
    for (auto at = text.find(OPEN_END); at != std::string::npos; at = text.find(OPEN_END, at + 1)) {
        const auto next = text.find_first_not_of(" \t\r\n", at + OPEN_END.size());
        if (next == std::string::npos)
            return text.substr(0, at) + completed;
        if (text[next] == '.')
            return text.replace(at, next + 1 - at, completed);
    }
    return text;
}

Json build_prepayment_settlement_context(
    const Json& prepayments, const Json& amounts, const std::string& currency)
{
    const std::string document_currency = currency.empty() ? "EUR" : currency;
    auto rows = Json::array();
    sales::PaidAmounts sum;
    if (prepayments.is_array())
        for (const auto& row : prepayments) {
            if (!row.is_object())
                continue;
            const auto paid = prepaid_amounts(row);
            rows.push_back(normalized_prepayment(row, paid, document_currency));
            sum = {sum.net + paid.net, sum.tax + paid.tax, sum.gross + paid.gross};
        }

    const double total
        = to_float(get(amounts, is_missing(amounts, "total_gross") ? "payable" : "total_gross"));
    const auto due = Decimal::from_double(total) - Decimal::from_double(sum.gross).rounded();
    return {
        {"has_prepayments", !rows.empty()},
        {"prepayments", rows},
        {"settlement_currency", document_currency},
        {"settlement_total_gross_before_prepayments", total},
        {"settlement_prepayments_net_sum", sum.net},
        {"settlement_prepayments_tax_sum", sum.tax},
        {"settlement_prepayments_gross_sum", sum.gross},
        {"settlement_prepaid_amount", sum.gross},
        {"settlement_due_amount", due.to_double()},
    };
}

std::optional<double> resolve_payment_due_amount(
    const Json& snapshot, const Json& amounts, const Json& settlement)
{
    const auto from_totals = first_usable(amounts, {"amount_due", "payable", "total_gross"});
    if (upper_at(snapshot, {"meta.doc_type", "doc.type"}) == "OFFER")
        return from_totals;
    const auto variant = upper_at(snapshot, {"invoice.invoice_variant", "doc.invoice_variant"});
    if (variant == "FINAL_INVOICE" || variant == "SCHLUSSRECHNUNG" || flag_at(settlement, "has_prepayments"))
        if (const auto due = first_usable(settlement, {"settlement_due_amount"}))
            return due;
    return from_totals;
}

PaymentBalance resolve_payment_balance(const Json& snapshot, const Json& amounts, const Json& settlement)
{
    PaymentBalance result;
    result.due_amount = resolve_payment_due_amount(snapshot, amounts, settlement);
    result.balance = first_usable(amounts, {"amount_due", "payable", "total_gross"});
    if (flag_at(settlement, "has_prepayments"))
        if (const auto due = first_usable(settlement, {"settlement_due_amount"}))
            result.balance = due;
    result.is_refund = result.balance && *result.balance < 0;
    if (result.is_refund)
        result.due_amount = std::abs(*result.balance);
    return result;
}

EpcQrContext build_epc_qr_context(const Json& snapshot, std::string_view doc_type)
{
    if (to_upper(doc_type) != "INVOICE")
        return {};
    try {
        auto uri = make_epc_qr(snapshot);
        return {!uri.empty(), std::move(uri)};
    } catch (const std::exception& error) {
        LOG.warning("EPC QR generation skipped: {}", error.what());
        return {};
    }
}

std::string mask_iban(std::string_view iban)
{
    const auto letters = to_code_points(replace_all(std::string(iban), " ", ""));
    if (letters.size() <= 6)
        return "***";
    return from_code_points(letters.substr(0, 2)) + "***"
        + from_code_points(letters.substr(letters.size() - 4));
}

}
