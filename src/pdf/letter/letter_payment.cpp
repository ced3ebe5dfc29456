#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/payment_context.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

enum class Means { transfer, direct_debit, other };

// UNTDID 4461 codes that ask for no transfer, and how users name these means.
constexpr std::string_view DEBIT_CODES[] = {"49", "59"};
constexpr std::string_view DEBIT_WORDS[] = {"LASTSCHRIFT", "DIRECT DEBIT", "DIRECT_DEBIT", "EINZUG"};
constexpr std::string_view OTHER_CODES[] = {"10", "20", "48", "54", "55"};
constexpr std::string_view OTHER_WORDS[] = {"KARTE", "CARD", "IN CASH", "BARZAHLUNG", "SCHECK", "CHEQUE"};

// An account is printed only where a transfer is asked for: nobody should pay twice.
Means payment_means(const Json& document)
{
    const auto code = trimmed_at(document, "payment.means_code");
    const auto text = to_upper(trimmed_at(document, "payment.means_text"));
    const auto is_one_of = [&](const auto& codes, const auto& words) {
        return std::find(std::begin(codes), std::end(codes), code) != std::end(codes)
            || std::any_of(std::begin(words), std::end(words),
                [&](std::string_view word) { return text.find(word) != std::string::npos; });
    };
    if (is_one_of(DEBIT_CODES, DEBIT_WORDS))
        return Means::direct_debit;
    return is_one_of(OTHER_CODES, OTHER_WORDS) ? Means::other : Means::transfer;
}

std::string reference_of(const LetterSource& source)
{
    const auto& document = source.document;
    const auto structured = trimmed_at(document, "payment.creditor_reference");
    if (to_upper(structured).starts_with("RF"))
        return structured;
    return trimmed(first_text(document,
        {"payment.payment_reference", "payment.reference", "invoice.number", "doc.document_number"}));
}

std::string due_date_of(const LetterSource& source)
{
    const auto date = source.kind == LetterKind::dunning
        ? trimmed(first_text(source.document, {"dunning.new_deadline", "dunning.deadline"}))
        : resolve_due_date(source.document);
    return source.language.date(date);
}

Decimal due_amount(const LetterSource& source)
{
    return source.kind == LetterKind::dunning ? decimal_at(source.document, "dunning.total_due")
                                              : sales::settle(source.document).amount_due().rounded();
}

// The sentence that the user has written. A default one gives way: it may be in another language, and it asks
// for a transfer where none is due.
std::string own_payment_text(const LetterSource& source)
{
    if (source.kind == LetterKind::dunning)
        return {};
    const auto text = trimmed(text_at(source.document, "texts.payment_text"));
    for (const auto* language : {"de", "en"})
        if (trimmed(DocTexts(language).get_default_payment(DOC_TYPE_INVOICE)) == text)
            return {};
    return trimmed(fill_payment_text(text, due_date_of(source)));
}

Json transfer_rows(const LetterSource& source, const Decimal& amount)
{
    const auto& document = source.document;
    LabelledRows rows(source);
    rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
    rows.add("LABEL_DUE", due_date_of(source), true);
    rows.add("LABEL_PAYEE", trimmed(first_text(document, {"payment.bank.account_holder", "seller.name"})));
    rows.add("LABEL_IBAN", grouped_iban(trimmed(first_text(document, {"payment.bank.iban", "seller.iban"}))));
    rows.add("LABEL_BIC", trimmed(first_text(document, {"payment.bank.bic", "seller.bic"})));
    rows.add("LABEL_REMITTANCE", reference_of(source));
    rows.add("LABEL_TERMS", trimmed_at(document, "payment.terms_text"));
    return rows.take();
}

Json direct_debit_rows(const LetterSource& source, const Decimal& amount)
{
    const auto& document = source.document;
    LabelledRows rows(source);
    rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
    rows.add("LABEL_DEBIT_DATE", due_date_of(source), true);
    rows.add("LABEL_DEBIT_ACCOUNT", grouped_iban(trimmed_at(document, "payment.debit_iban")));
    rows.add("LABEL_MANDATE", trimmed_at(document, "payment.mandate_id"));
    rows.add("LABEL_CREDITOR_ID", trimmed_at(document, "payment.creditor_id"));
    return rows.take();
}

std::string_view default_lead(const LetterSource& source, const Decimal& amount, Means means)
{
    if (source.kind == LetterKind::dunning)
        return "PAYMENT_DUNNING";
    if (amount.is_negative() || source.invoice.is_credit_note)
        return "PAYMENT_REFUND";
    if (amount.is_zero())
        return "PAYMENT_SETTLED";
    if (means == Means::direct_debit)
        return "PAYMENT_DEBIT";
    return means == Means::other ? "PAYMENT_OTHER" : "PAYMENT_TRANSFER";
}

Json payment_block(const LetterSource& source)
{
    const auto amount = due_amount(source);
    const auto means = source.kind == LetterKind::dunning ? Means::transfer : payment_means(source.document);
    const auto lead = default_lead(source, amount, means);
    const auto text = own_payment_text(source);

    Json block = {{"lead", paragraphs(text.empty() ? source.t(lead) : text)}};
    if (lead == "PAYMENT_DEBIT")
        block["rows"] = direct_debit_rows(source, amount);
    if (lead != "PAYMENT_TRANSFER" && lead != "PAYMENT_DUNNING")
        return block;
    block["rows"] = transfer_rows(source, amount);
    if (flag_at(source.document, "qr_epc_enabled"))
        block["qr"] = text_at(source.document, "qr_epc_data_uri");
    return block;
}

Json payment_schedule(const LetterSource& source)
{
    auto rows = Json::array();
    for (const auto& row : list_at(source.document, "prepayments")) {
        const auto date = source.language.date(trimmed_at(row, "date"));
        const auto when = trimmed(first_text(row, {"due_text"}));
        rows.push_back({
            {"label", trimmed(first_text(row, {"description", "milestone_text", "reference"}))},
            {"when", when.empty() ? date : when},
            {"amount", source.language.amount(sales::read_prepayment(row, source.currency).paid.gross)},
        });
    }
    return rows;
}

}

void add_letter_payment(Json& letter, const LetterSource& source)
{
    if (source.kind == LetterKind::invoice || source.kind == LetterKind::dunning)
        letter["payment"] = payment_block(source);
    else if (source.kind == LetterKind::offer)
        letter["schedule"] = payment_schedule(source);
}

void add_dunning_claims(Json& letter, const LetterSource& source)
{
    const auto& dunning = object_at(source.document, "dunning");
    const auto& language = source.language;
    auto claims = Json::array();
    const auto add = [&](std::string claim, std::string when, std::string due, const char* amount_key) {
        if (const auto amount = decimal_at(dunning, amount_key); !amount.is_zero())
            claims.push_back(
                {{"claim", claim}, {"when", when}, {"due", due}, {"amount", language.amount(amount)}});
    };
    const auto date = [&](const char* key) { return language.date(trimmed_at(dunning, key)); };
    add(fmt::format("{} {}", source.t("TITLE_INVOICE"), trimmed_at(dunning, "invoice_number")),
        date("invoice_date"), date("due_date"), "open_amount");

    const auto rate = decimal_at(dunning, "interest_rate_pa");
    const int days = as_int(get(dunning, "interest_days"));
    const auto interest = rate.is_zero() || days == 0
        ? std::string()
        : fmt::format("{} {} {} {}", language.percent(rate), source.t("INTEREST_PER_YEAR"), days,
            source.t("INTEREST_DAYS"));
    add(source.t("DUNNING_INTEREST"), interest, "", "interest_amount");
    add(source.t("DUNNING_FEE"), "", "", "fee_amount");

    letter["claims"] = std::move(claims);
    letter["totals"] = Json::array({{{"label", source.t("SUM_DUNNING")},
        {"amount", language.amount(decimal_at(dunning, "total_due"))}, {"note", ""}, {"strong", true}}});
}

}
