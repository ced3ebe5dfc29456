/*
 * Keeps the net, tax and gross amounts of prepayment rows in step while they are edited, and turns
 * rows into stored entries and back. In a row all amounts are text with a decimal comma;
 * prepayment_entry makes numbers of them. The sum and the settlement go through that same entry,
 * so they count what would be stored and not the raw text. On the way back, missing amounts are
 * worked out by the same rules as during editing.
 */
#include "sales/form/prepayments.h"

#include "foundation/json_access.h"
#include "foundation/money_input.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/stored_number.h"
#include "sales/form/form_rules.h"

#include <algorithm>
#include <cmath>

namespace orvedo::sales {

namespace {

// With a comma, so that reading it back takes no point for one between thousands.
void write(std::string& field, double amount)
{
    // The sign is dropped as well: -1234.5 becomes "1234,50".
    field = replace_all(fixed_text(std::abs(amount), 2), ".", ",");
}

// A stored amount as its field shows it; a text that is no number stays as it was typed.
std::string amount_text(const Json& value)
{
    if (is_empty(value))
        return {};
    auto text = trimmed(as_text(value));
    if (const auto number = stored_number(value))
        write(text, number->to_double());
    return text;
}

// A typed amount as the calculation takes it. What is no number was named before anything is stored.
Json typed_amount(const std::string& text)
{
    const auto number = parse_money(text);
    return number ? Json(*number) : Json();
}

// The row's own currency comes first, then the document's, then EUR; blanks count as missing.
std::string currency_or(const std::string& currency, const std::string& document_currency)
{
    for (const auto& candidate : {trimmed(currency), trimmed(document_currency)})
        if (!candidate.empty())
            return candidate;
    return "EUR";
}

// The result refers into the entry, which must outlive it. If no key has a value, the look-up with
// an empty key stands for the missing one.
const Json& first_present(const Json& entry, std::initializer_list<const char*> keys)
{
    for (const auto* key : keys)
        if (!is_empty(get(entry, key)))
            return get(entry, key);
    return get(entry, "");
}

}

// All fields are parsed before one is written, so each rule works with the values as they were
// typed. The edited field itself is not rewritten, and where too little is known the row stays as
// it is.
void synchronize_amounts(PrepaymentRow& row, PrepaymentField edited)
{
    const auto net = parse_money(row.amount_net);
    const auto tax = parse_money(row.amount_tax);
    const auto gross = parse_money(row.amount_gross);
    const auto rate = parse_amount(row.tax_rate);
    // Net 33,33 at 19 percent gives 6.3327, so 6,33 tax and 39,66 gross.
    const auto from_net = [&] { // rounded as on the invoice that asked for it
        const auto vat
            = Decimal::from_double(*net).percent(Decimal::from_double(*rate)).rounded().to_double();
        write(row.amount_tax, vat);
        write(row.amount_gross, *net + vat);
    };
    // The tax is what remains of the gross amount, not a percentage worked out anew: 10,00 at 19
    // percent has a base of 8.4034 and a rest of 1.5966, shown as 8,40 and 1,60.
    const auto from_gross = [&] {
        const double base = *gross / (1.0 + *rate / 100.0);
        write(row.amount_net, base);
        write(row.amount_tax, *gross - base);
    };
    // A rate of -100 would divide by zero.
    const bool gross_gives_net = gross && rate && *rate != -100.0;

    switch (edited) {
    case PrepaymentField::gross:
        if (gross_gives_net)
            from_gross();
        return;
    // A known net amount is kept and the gross follows. Only without one is the net taken from the
    // gross, and not below zero: gross 50,00 with tax 60,00 gives 0,00.
    case PrepaymentField::tax:
        if (net && tax)
            write(row.amount_gross, *net + *tax);
        else if (gross && tax)
            write(row.amount_net, std::max(0.0, *gross - *tax));
        return;
    // Net, rate and init. Only init may start from the gross amount; a new rate in a row without a
    // net amount changes nothing.
    default:
        if (net && rate)
            from_net();
        else if (edited == PrepaymentField::init && gross_gives_net)
            from_gross();
        else if (net && tax)
            write(row.amount_gross, *net + *tax);
    }
}

Json prepayment_entry(const PrepaymentRow& row, const EditorForm& form)
{
    const auto typed = read_prepayment(
        {{"amount_net", typed_amount(row.amount_net)}, {"amount_tax", typed_amount(row.amount_tax)},
            {"amount_gross", typed_amount(row.amount_gross)}, {"tax_rate", row.tax_rate}},
        form.currency);
    auto paid = typed.paid;
    // At a rate of 0 the whole payment is net: if just 500,00 gross is known, the net amount
    // becomes 500 too.
    if (const bool is_untaxed = parse_amount(row.tax_rate) == 0.0; is_untaxed && paid.net.is_zero())
        paid.net = paid.gross;
    const auto gross = paid.gross.to_double();
    const auto reference = trimmed(row.reference);
    const auto date = normalize_date_input(trimmed(row.date)); // an offer's may be words
    // Three values are stored under two keys each: the gross amount also as amount, the reference
    // as milestone_text, the date as due_text. Change them together, since prepayment_from_entry
    // falls back from one key to the other.
    return {{"amount_net", paid.net.to_double()}, {"amount_tax", paid.tax.to_double()},
        {"amount_gross", gross}, {"tax_rate", typed.tax_rate.to_double()},
        {"currency", currency_or(row.currency, form.currency)}, {"amount", gross}, {"date", date},
        {"reference", reference}, {"milestone_text", reference}, {"due_text", date},
        {"description", trimmed(row.description)}, {"invoice_reference", trimmed(row.invoice_reference)}};
}

PrepaymentRow prepayment_from_entry(const Json& entry, const std::string& document_currency)
{
    PrepaymentRow row;
    // Reference and description stand in for each other, so an entry that has only a description
    // shows it in both fields.
    row.reference
        = as_text(first_present(entry, {"reference", "milestone_text", "milestone", "description"}));
    row.description = as_text(first_present(entry, {"description", "reference"}));
    row.invoice_reference = text_at(entry, "invoice_reference");
    row.date = as_text(first_present(entry, {"date", "due_text", "due_date_text", "due_date"}));
    row.amount_gross = amount_text(first_present(entry, {"amount_gross", "amount"}));
    if (flag_at(entry, "tax_rate"))
        row.tax_rate = trimmed_at(entry, "tax_rate");
    row.currency = currency_or(text_at(entry, "currency"), document_currency);
    // Where only the gross amount was entered, the others are stored as 0 and must not be added up to it.
    const auto& net = get(entry, "amount_net");
    // A net text that is no number still counts as present and is shown as typed. With net 0,
    // gross 119 and a rate of 19, both fields stay blank here and synchronize_amounts fills in
    // 100,00 and 19,00.
    const bool has_net = !is_empty(net) && stored_number(net) != Decimal();
    if (has_net) {
        row.amount_net = amount_text(net);
        row.amount_tax = amount_text(get(entry, "amount_tax"));
    }
    // What was paid is paid: worked out anew from a rounded net amount it would be a cent off.
    if (!has_net || parse_money(row.amount_gross).value_or(0.0) == 0.0)
        synchronize_amounts(row, PrepaymentField::init);
    return row;
}

// Anything but an array gives no rows, and elements that are no objects are skipped, so a row's
// index need not be that of its entry.
std::vector<PrepaymentRow> restore_prepayments(const Json& entries, const std::string& document_currency)
{
    std::vector<PrepaymentRow> rows;
    if (entries.is_array())
        for (const auto& entry : entries)
            if (entry.is_object())
                rows.push_back(prepayment_from_entry(entry, document_currency));
    return rows;
}

bool has_any_prepayments(const EditorForm& form)
{
    return std::ranges::any_of(form.prepay_rows, [](const auto& row) {
        for (const auto* field : {&row.description, &row.reference, &row.invoice_reference, &row.date,
                 &row.tax_rate, &row.amount_net, &row.amount_tax, &row.amount_gross, &row.currency})
            if (!trimmed(*field).empty())
                return true;
        return false;
    });
}

double prepayment_sum(const EditorForm& form)
{
    double sum = 0.0;
    for (const auto& row : form.prepay_rows)
        sum += number_at(prepayment_entry(row, form), "amount_gross");
    return sum;
}

// Builds just the parts of a document that settle gets here. Rows that are all blank are left out
// as a whole; beside a filled one, blank rows are passed on too.
Settlement settlement_of(const EditorForm& form, double total_gross)
{
    auto prepayments = Json::array();
    if (has_any_prepayments(form))
        for (const auto& row : form.prepay_rows)
            prepayments.push_back(prepayment_entry(row, form));
    return settle({{"doc", {{"type", form.current_doc_type}, {"currency", form.currency}}},
        {"invoice",
            {{"invoice_variant", form.invoice_variant}, {"storno_mode", form.invoice_storno_mode},
                {"settled_before", form.settled_before}}},
        {"amounts", {{"total_gross", total_gross}}}, {"prepayments", prepayments}});
}

}
