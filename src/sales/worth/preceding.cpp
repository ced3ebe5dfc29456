/*
 * Decides what a document does to the one it names, and in which sign its amounts count.
 * Everything rests on `counted_sign`, which is fed from stored rows and from documents alike, so
 * that both give the same answer. `is_turned` compares that sign with the written one, and the
 * other functions apply the result.
 */
#include "sales/worth/preceding.h"

#include "foundation/json_access.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/stored_number.h"

#include <cmath>

namespace orvedo::sales {

namespace {

// 1 or -1; 0 when the amounts count as they are written.
int counted_sign(std::string_view type_code, std::string_view variant, std::string_view effect)
{
    // The variant goes first: a cancellation that restores counts as 1 whatever its type code
    // says.
    if (variant == "CANCELLATION_INVOICE")
        return effect == PrecedingEffect::RESTORES ? 1 : -1;
    return type_code == "381" || variant == "CREDIT_NOTE" ? -1 : 0;
}

// One that comes to nothing is written as the other one was: its positions and down payments count too.
bool is_turned(bool is_negative, int counted_sign)
{
    return counted_sign != 0 && is_negative != (counted_sign < 0);
}

int counted_sign(const ArchiveRow& row)
{
    return counted_sign(row.type_code, row.variant, row.preceding_effect);
}

}

std::string preceding_effect(const Json& document, const ArchiveRow& preceding)
{
    const auto variant = resolve_invoice_kind(document).variant;
    // Measured by the sign that counts, so a credit note written as 50.00 gave money back as well.
    const bool gave_money_back = signed_amount(preceding, preceding.gross) < 0.0;
    if (variant == "CANCELLATION_INVOICE")
        return gave_money_back ? PrecedingEffect::RESTORES : "";
    if (variant != "CORRECTION_INVOICE")
        return {};
    // The sign of the total tells them apart. After an invoice of 119.00, a correction of 100.00
    // replaces it and one of -19.00 changes it; after a credit note it is the other way round.
    const auto total = stored_number(get_path(document, "amounts.total_gross")).value_or(Decimal());
    // Who names the last difference corrects the invoice that it has changed.
    const bool corrects_refund = gave_money_back && preceding.preceding_effect != PrecedingEffect::CHANGES;
    return total.is_zero() || total.is_negative() == corrects_refund ? PrecedingEffect::REPLACES
                                                                     : PrecedingEffect::CHANGES;
}

bool is_refund(const ArchiveRow& row)
{
    return counted_sign(row) < 0;
}

bool counts_turned(const ArchiveRow& row)
{
    return is_turned(row.gross < 0.0, counted_sign(row));
}

bool counts_turned(const Json& document, const Decimal& total)
{
    const auto kind = resolve_invoice_kind(document);
    // A credit note is passed as 381 whatever its own type code, to be recognised like a row.
    const auto sign = counted_sign(kind.is_credit_note ? "381" : std::string_view(kind.type_code),
        kind.variant, text_at(document, PrecedingEffect::PATH));
    return is_turned(total.is_negative(), sign);
}

double signed_amount(const ArchiveRow& row, double amount)
{
    // The gross decides for every amount: on a credit note written as 100.00, a position of -20.00
    // counts as 20.00. Zero is left alone, as negating it would give -0.0.
    return counts_turned(row) && amount != 0.0 ? -amount : amount;
}

long long signed_cents(const ArchiveRow& row, double amount)
{
    return std::llround(signed_amount(row, amount) * 100);
}

}
