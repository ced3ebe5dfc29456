/*
 * Works out what the customer is told about the money and, for a dunning letter, what is claimed.
 * For invoices and dunning letters, demand_of picks a lead sentence with the rows that belong to
 * it, and payment_block joins these with the user's own sentence and a QR code; an offer gets a
 * schedule of its prepayments instead. The row builders go through LabelledRows, so a missing
 * IBAN, BIC or mandate leaves no empty row. The claims are built apart from this, from the figures
 * stored under `dunning`.
 */
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "pdf/letter/letter_parts.h"
#include "pdf/letter/payment_context.h"
#include "sales/document/document_facts.h"
#include "sales/parties/party_forms.h"
#include "sales/worth/payment_means.h"

#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

std::string due_date_of(const LetterSource& source)
{
    // A dunning letter sets its own deadline, a new one before the plain one. If both are empty
    // the date stays empty, and the invoice's due date does not step in.
    const auto date = source.kind == LetterKind::dunning
        ? trimmed(first_text(source.document, {"dunning.new_deadline", "dunning.deadline"}))
        : sales::document_due_date(source.document);
    return source.language.date(date);
}

Decimal due_amount(const LetterSource& source)
{
    // The sign is kept here, because demand_of compares the amount with the stored total before it
    // drops the sign for printing.
    return source.kind == LetterKind::dunning ? decimal_at(source.document, "dunning.total_due")
                                              : sales::settle(source.document).amount_due().rounded();
}

// Nothing is owed on the invoice, whatever was written before that was known.
bool is_settled(const LetterSource& source)
{
    // A credit note is excepted, so a sentence written for it survives even where nothing_to_pay
    // names a reason.
    return !source.credits() && !sales::nothing_to_pay(source.document).empty();
}

// The sentence that the user has written. A default one gives way: it may be in another language, and it asks
// for a transfer where none is due.
std::string own_payment_text(const LetterSource& source)
{
    // An empty result makes payment_block use the lead that demand_of chose. A text that is kept
    // still goes through fill_payment_text, which gets the due date as the letter writes it.
    const auto text = source.text("texts.payment_text");
    if (source.kind == LetterKind::dunning || source.defaults.has("PAYMENT_DEFAULT", text)
        || is_settled(source))
        return {};
    return trimmed(fill_payment_text(text, due_date_of(source)));
}

std::string iban_of(const LetterSource& source)
{
    return trimmed(first_text(source.document, {"payment.bank.iban", "seller.iban"}));
}

void add_account(LabelledRows& rows, const LetterSource& source)
{
    // Holder and IBAN fall back to the seller one by one: a document that has only
    // `payment.bank.iban` prints that IBAN beside `seller.name`.
    const auto& document = source.document;
    rows.add("LABEL_PAYEE", trimmed(first_text(document, {"payment.bank.account_holder", "seller.name"})));
    rows.add("LABEL_IBAN", grouped_iban(iban_of(source)));
    rows.add("LABEL_BIC", sales::payee_bic(document));
    rows.add("LABEL_REMITTANCE", remittance_of(document).text);
}

Json transfer_rows(const LetterSource& source, const Decimal& amount)
{
    LabelledRows rows(source);
    rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
    rows.add("LABEL_DUE", due_date_of(source), true);
    add_account(rows, source);
    if (source.kind != LetterKind::dunning) // the invoice's terms would grant a second deadline
        rows.add("LABEL_TERMS", payment_terms(source));
    return rows.take();
}

// For a card, cash or a cheque the customer needs no account, but the day.
Json agreed_rows(const LetterSource& source, const Decimal& amount)
{
    LabelledRows rows(source);
    // Amount and day stand or fall together; without a due date only the terms are left.
    if (const auto date = due_date_of(source); !date.empty()) {
        rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
        rows.add("LABEL_DUE", date, true);
    }
    rows.add("LABEL_TERMS", payment_terms(source));
    return rows.take();
}

// Money that goes to the customer.
Json refund_rows(const LetterSource& source, const Decimal& amount)
{
    LabelledRows rows(source);
    rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
    // The account here is the buyer's, since the money goes there; the seller's account would read
    // like a demand to pay.
    rows.add("LABEL_DEBIT_ACCOUNT", grouped_iban(trimmed_at(source.document, "buyer.bank_iban")));
    rows.add("LABEL_REMITTANCE", sales::document_number(source.document));
    return rows.take();
}

// Of an invoice that is cancelled since.
Json returned_refund_rows(const LetterSource& source, const Decimal& amount)
{
    LabelledRows rows(source);
    rows.add("LABEL_AMOUNT", source.language.money(amount, source.currency), true);
    add_account(rows, source);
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
    rows.add("LABEL_TERMS", payment_terms(source));
    return rows.take();
}

// The defaults matter: a demand made from a lead alone has an empty list of rows, not null, and
// gets no QR code.
struct Demand {
    std::string_view lead;
    Json rows = Json::array();
    bool may_be_scanned = false;
};

// The order of the checks decides. Dunning comes first and ignores the agreed way of payment, then
// the reasons why nothing is to be paid, and only then the payment means. So an invoice by direct
// debit that is already settled never announces a debit.
Demand demand_of(const LetterSource& source)
{
    const auto due = due_amount(source);
    if (source.kind == LetterKind::dunning)
        return {"PAYMENT_DUNNING", transfer_rows(source, due), true};
    // The lead says which way the money goes, so a due of -20.00 is printed as 20.00.
    const auto amount = due.is_negative() ? -due : due;
    if (const auto reason = sales::nothing_to_pay(source.document); reason == "PAYMENT_REFUND_TRANSFER")
        return {reason, refund_rows(source, amount)};
    else if (reason == "PAYMENT_REFUND_CANCELLED")
        return {reason, returned_refund_rows(source, amount)};
    else if (!reason.empty())
        return {reason};
    switch (sales::payment_way(sales::document_payment_means(source.document))) {
    case sales::PaymentWay::direct_debit:
        return {"PAYMENT_DEBIT", direct_debit_rows(source, amount)};
    case sales::PaymentWay::card:
    case sales::PaymentWay::agreed:
        return {"PAYMENT_OTHER", agreed_rows(source, amount)};
    case sales::PaymentWay::transfer: // an account is printed only here: nobody should pay twice
        break;
    }
    if (iban_of(source).empty())
        return {"PAYMENT_WITHOUT_ACCOUNT", transfer_rows(source, amount)};
    // Tells a first demand from a remainder: with a total of 119.00, a due of 119.00 gives
    // PAYMENT_TRANSFER and a due of 100.00 gives PAYMENT_TRANSFER_OPEN. It needs `due` with its
    // sign, not `amount`.
    const bool is_whole = due == decimal_at(source.document, "amounts.total_gross");
    return {is_whole ? "PAYMENT_TRANSFER" : "PAYMENT_TRANSFER_OPEN", transfer_rows(source, amount), true};
}

Json payment_block(const LetterSource& source)
{
    auto demand = demand_of(source);
    const auto text = own_payment_text(source);
    Json block = {
        {"lead", paragraphs(text.empty() ? source.t(demand.lead) : text)}, {"rows", std::move(demand.rows)}};
    // Both the document and the demand must allow the code. A document can have it switched on and
    // still be paid by direct debit or card, where a scan would pay a second time.
    if (demand.may_be_scanned && flag_at(source.document, "qr_epc_enabled"))
        block["qr"] = text_at(source.document, "qr_epc_data_uri");
    return block;
}

Json payment_schedule(const LetterSource& source)
{
    auto rows = Json::array();
    for (const auto& row : list_at(source.document, "prepayments")) {
        // A due text such as a milestone goes before the date; language.date leaves words as they
        // are, so both can share the column.
        rows.push_back({
            {"label", trimmed(first_text(row, {"description", "milestone_text", "reference"}))},
            {"when", source.language.date(trimmed(first_text(row, {"due_text", "date"})))},
            {"amount", source.language.amount(sales::read_prepayment(row, source.currency).paid.gross)},
        });
    }
    return rows;
}

}

void add_letter_payment(Json& letter, const LetterSource& source)
{
    // This has to come before the test for invoices, because a cancellation is one too. Kinds that
    // match no branch, such as an order confirmation, get neither key.
    if (source.cancels() && sales::nothing_to_pay(source.document) == "PAYMENT_CANCELLED")
        return; // the closing says so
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
    // A claim of zero leaves no row, so the calls below need no tests of their own.
    const auto add = [&](const std::string& claim, const std::string& when, const Decimal& amount,
                         const std::string& due = {}) {
        if (!amount.is_zero())
            claims.push_back({{"claim", claim}, {"when", when}, {"due", due},
                {"amount", language.amount(amount)}, {"strong", false}});
    };
    const auto date = [&](const char* key) { return language.date(trimmed_at(dunning, key)); };
    // The invoice sum is worked back from what is open. With open 60, paid 50 and a bank fee of
    // 10, `owed` is 100; an invoice amount of 119 then makes `credited` 19. The rows read 119 - 19
    // - 50 + 10 and end at the open 60 again. Without a positive invoice amount, `credited` is 0
    // and the first row shows the 100.
    const auto open = decimal_at(dunning, "open_amount");
    const auto paid = decimal_at(dunning, "paid_amount");
    const auto bank_fee = decimal_at(dunning, "bank_fee_amount");
    const auto owed = open + paid - bank_fee;
    const auto claim = decimal_at(dunning, "invoice_amount");
    // Credit notes come after the sum that the customer finds on the invoice.
    const auto credited = claim > Decimal() ? claim - owed : Decimal();
    add(fmt::format("{} {}", source.t("TITLE_INVOICE"), trimmed_at(dunning, "invoice_number")),
        date("invoice_date"), owed + credited, date("due_date"));
    add(source.t("DUNNING_CREDITED"), "", -credited);
    add(source.t("ALREADY_PAID"), "", -paid);
    add(source.t("DUNNING_BANK_FEE"), "", bank_fee);
    const auto total = decimal_at(dunning, "total_due");
    if (!(paid + credited).is_zero() && open != total) { // else the total says it
        add(source.t("DUNNING_OPEN"), "", open);
        claims.back()["strong"] = true;
    }

    const auto rate = decimal_at(dunning, "interest_rate_pa");
    const int days = as_int(get(dunning, "interest_days"));
    // Only the explanation depends on rate and days. The interest itself is taken as stored and is
    // not calculated from them, so it can stand without the explanation.
    const auto interest = rate.is_zero() || days == 0
        ? std::string()
        : fmt::format("{} {} {} {}", language.percent(rate), source.t("INTEREST_PER_YEAR"), days,
            source.t("INTEREST_DAYS"));
    add(source.t("DUNNING_INTEREST"), interest, decimal_at(dunning, "interest_amount"));
    add(source.t("DUNNING_FEE"), "", decimal_at(dunning, "fee_amount"));

    letter["claims"] = std::move(claims);
    letter["totals"] = Json::array({{{"label", source.t("SUM_DUNNING")}, {"amount", language.amount(total)},
        {"note", ""}, {"strong", true}}});
}

}
