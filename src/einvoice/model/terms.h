#pragma once

#include "einvoice/bundles/syntax.h"
#include "einvoice/model/einvoice.h"

#include <span>
#include <variant>

// Every business term once: its number in EN 16931, its key in the JSON of the record, its German name, its
// place in both syntaxes and the lowest ZUGFeRD profile that carries it.
//
// Places are XPaths below the group's element; those that begin with "/" start at the root. A predicate is
// what the writer adds to a new element: `ram:ApplicableTradeTax[ram:TypeCode='VAT']`. In CII the first step
// may be an area of the document, such as `settlement` (see `full_path`).
namespace orvedo::einvoice {

enum class Profile { minimum, basic_wl, basic, en16931, extended };

enum class Kind {
    text,
    date,
    amount, // money, written with two decimals
    number, // prices, quantities and percentages: all their decimals
};

template <class Group>
struct Term {
    const char* number; // "BT-1"; empty for the few that the standard does not number
    const char* key;
    const char* name;
    std::variant<std::string Group::*, Number Group::*> member;
    Kind kind;
    const char* ubl; // null: has no place there
    const char* cii;
    Profile lowest;

    const char* place(Syntax syntax) const { return syntax == Syntax::UBL ? ubl : cii; }
};

template <class Group>
struct TermGroup {
    const char* key; // of the group in the JSON; empty where the terms' keys name theirs
    const char* number; // "BG-25"; empty when it is no group of the standard
    const char* ubl; // the element that holds the group, once for each entry of a list
    const char* cii;
    std::span<const Term<Group>> terms;

    const char* place(Syntax syntax) const { return syntax == Syntax::UBL ? ubl : cii; }
};

extern const TermGroup<EInvoice> INVOICE_TERMS;
extern const TermGroup<Seller> SELLER_TERMS;
extern const TermGroup<Buyer> BUYER_TERMS;
extern const TermGroup<Payee> PAYEE_TERMS;
extern const TermGroup<TaxRepresentative> TAX_REPRESENTATIVE_TERMS;
extern const TermGroup<Delivery> DELIVERY_TERMS;
extern const TermGroup<Payment> PAYMENT_TERMS;
extern const TermGroup<Totals> TOTALS_TERMS;
extern const TermGroup<PrecedingInvoice> PRECEDING_INVOICE_TERMS;
extern const TermGroup<SupportingDocument> DOCUMENT_TERMS;
extern const TermGroup<AllowanceCharge> ALLOWANCE_TERMS;
extern const TermGroup<AllowanceCharge> CHARGE_TERMS;
extern const TermGroup<VatRow> VAT_ROW_TERMS;
extern const TermGroup<Line> LINE_TERMS;
extern const TermGroup<AllowanceCharge> LINE_ALLOWANCE_TERMS; // this and the following stand in a line
extern const TermGroup<AllowanceCharge> LINE_CHARGE_TERMS;
extern const TermGroup<Classification> CLASSIFICATION_TERMS;
extern const TermGroup<ItemAttribute> ATTRIBUTE_TERMS;

// A term without its member, for lists and look-ups.
struct TermInfo {
    std::string number;
    std::string group; // "BG-4"
    std::string key; // "supplier.Sellername", "lines[].Itemname"
    std::string name;
    std::string ubl; // from the root; empty when it has no place
    std::string cii;
    Kind kind = Kind::text;
    Profile lowest = Profile::en16931;
};

const std::vector<TermInfo>& all_terms();
// Nothing for a number that no term has.
const TermInfo* find_term(std::string_view number);
// By the place of an element in an invoice of either syntax, as reports of checks give it:
// "/rsm:CrossIndustryInvoice[1]/rsm:ExchangedDocument[1]/ram:ID[1]".
const TermInfo* find_term_at(std::string_view xpath);
// "Rechnungsnummer" for "BT-1"; the number itself when no term has it.
std::string term_name(std::string_view number);

// The path with its area written out: `document/ram:ID` is `rsm:ExchangedDocument/ram:ID`.
std::string full_path(std::string_view path);

// Whether the member holds anything to write.
template <class Group>
bool has_value(const Group& group, const Term<Group>& term)
{
    return std::visit(
        [&](auto member) {
            if constexpr (std::is_same_v<decltype(member), std::string Group::*>)
                return !(group.*member).empty();
            else
                return (group.*member).has_value();
        },
        term.member);
}

template <class Group>
bool is_filled(const Group& group, const TermGroup<Group>& terms)
{
    for (const auto& term : terms.terms)
        if (has_value(group, term))
            return true;
    return false;
}

}
