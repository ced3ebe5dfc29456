/*
 * Joins one invoice record into another, either by replacing the target outright or by filling its
 * gaps alone. Single values are filled term by term through the tables of terms, while lists,
 * delivery, payment and totals are taken whole or left alone. The source is not changed.
 */
#include "einvoice/model/terms.h"
#include "foundation/text.h"

namespace orvedo::einvoice {

namespace {

template <class Group>
void fill(Group& target, const Group& source, const TermGroup<Group>& terms)
{
    // A value that still equals the default of a new group counts as unset, so that a preset does
    // not keep the source's value out. A value entered on purpose that happens to equal the
    // default is replaced as well.
    static const Group FRESH;
    for (const auto& term : terms.terms)
        std::visit(
            [&](auto member) {
                if (has_value(source, term) && (!has_value(target, term) || target.*member == FRESH.*member))
                    target.*member = source.*member;
            },
            term.member);
}

// The name alone decides: a line with a price but no name is blank and gives way.
bool is_blank(const Line& line)
{
    return trimmed(line.name).empty();
}

bool is_blank(const AllowanceCharge& item)
{
    return !item.amount || item.amount->is_zero();
}

template <class Group>
bool is_blank(const Group& group)
{
    return group == Group();
}

// A form shows one blank row where there is none.
template <class Group>
void fill(std::vector<Group>& target, const std::vector<Group>& source)
{
    // Two rows or more are kept even if they are all blank.
    if (target.empty() || (target.size() == 1 && is_blank(target.front())))
        if (!source.empty())
            target = source;
}

}

void merge(EInvoice& target, const EInvoice& source, Merge how)
{
    // Values that the source leaves empty are lost in the target too.
    if (how == Merge::overwrite) {
        target = source;
        return;
    }
    fill(target, source, INVOICE_TERMS);
    fill(target.seller, source.seller, SELLER_TERMS);
    fill(target.buyer, source.buyer, BUYER_TERMS);
    fill(target.payee, source.payee, PAYEE_TERMS);
    fill(target.tax_representative, source.tax_representative, TAX_REPRESENTATIVE_TERMS);
    // Parts of an address, an account or a sum make sense only together.
    const auto fill_whole = [](auto& to, const auto& from, const auto& terms) {
        if (!is_filled(to, terms))
            to = from;
    };
    fill_whole(target.delivery, source.delivery, DELIVERY_TERMS);
    fill_whole(target.payment, source.payment, PAYMENT_TERMS);
    fill_whole(target.totals, source.totals, TOTALS_TERMS);
    fill(target.preceding_invoices, source.preceding_invoices);
    fill(target.documents, source.documents);
    fill(target.allowances, source.allowances);
    fill(target.charges, source.charges);
    fill(target.lines, source.lines);
    fill(target.vat_rows, source.vat_rows);
    fill(target.further_notes, source.further_notes);
    if (!target.attachment.is_object())
        target.attachment = source.attachment;
    if (target.extension.empty())
        target.extension = source.extension;
}

}
