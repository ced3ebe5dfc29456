#pragma once

#include "foundation/decimal.h"
#include "foundation/json.h"
#include "sales/worth/archive_row.h"

#include <string>

// Credit notes, cancellations and corrections name another invoice: what they do to it, and in which sign
// their own amounts count. Letter, e-invoice, bookings and lists all ask here.
namespace orvedo::sales {

// Noted in the document while it is a draft, so that an issued one keeps its meaning whatever is issued
// later. Documents of older versions carry no note: their cancellations take back, their corrections stand
// beside the invoice that they correct.
struct PrecedingEffect {
    static constexpr const char* PATH = "meta.preceding_effect";
    static constexpr const char* RESTORES = "RESTORES"; // cancels what gave money back
    static constexpr const char* REPLACES = "REPLACES"; // a complete correction takes the other one's place
    static constexpr const char* CHANGES = "CHANGES"; // a correction by the difference only
};

// What a document with this total would do to the other one; empty for a kind that does nothing special.
std::string preceding_effect(const Json& document, const ArchiveRow& preceding);

// A credit note or cancellation: money for the customer. The cancellation of a credit note is none.
bool is_refund(const ArchiveRow& row);
// Credit notes and cancellations may be written with either sign. True when the amounts count with the
// opposite of the written one.
bool counts_turned(const ArchiveRow& row);
bool counts_turned(const Json& document, const Decimal& total);
// An amount of the row with the sign that counts: below zero where money is given back.
double signed_amount(const ArchiveRow& row, double amount);
long long signed_cents(const ArchiveRow& row, double amount);

}
