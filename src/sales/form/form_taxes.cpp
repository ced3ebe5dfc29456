/*
 * Carries over or clears the taxes of positions, allowances and charges when the corrected
 * invoice, the small business status or the customer's country changes. Entries of two forms are
 * matched by `counterpart`; where taxes are taken over, an entry without a match keeps its own.
 * Positions are structs and adjustments are JSON, so `forget_tax` and `category_of` exist for both
 * and `leave_taxes` can serve either.
 */
#include "sales/form/form_taxes.h"

#include "foundation/json_access.h"
#include "sales/form/counterpart.h"

#include <algorithm>
#include <utility>

namespace orvedo::sales {

namespace {

void take_adjustment_taxes(Json& items, const Json& from, TaxesOf which)
{
    for (size_t i = 0; i < items.size(); ++i) {
        auto& item = items[i];
        // An entry with a rate keeps it in this mode, and its category too, as the two belong
        // together.
        if (which == TaxesOf::untaxed && !is_missing(item, "tax_rate"))
            continue;
        if (const auto* found = counterpart(from, items, i))
            for (const auto* key : {"tax_rate", "tax_category_code"})
                item[key] = Json(get(*found, key));
    }
}

void forget_tax(PositionRow& row)
{
    // No rate is not the same as 0 %: it marks a tax still to be chosen. The category goes back to
    // "S" and the reasons for an exemption go with the old one.
    row.tax_rate.reset();
    row.vat_category = "S";
    row.exempt_reason.clear();
    row.exempt_code.clear();
}

void forget_tax(Json& adjustment)
{
    for (const auto* key : {"tax_rate", "tax_category_code"})
        adjustment.erase(key);
}

std::string category_of(const PositionRow& row)
{
    return row.vat_category;
}

std::string category_of(const Json& adjustment)
{
    return text_at(adjustment, "tax_category_code");
}

template <class Entries>
void leave_taxes(Entries& entries, const Entries& own, bool is_left)
{
    // Reverse charge, intra-community supply, export and supplies outside the scope of VAT hang on
    // where the customer is; "S" and "E" do not.
    const auto depends_on_country = [](const auto& entry) {
        constexpr std::string_view CATEGORIES[] = {"AE", "K", "G", "O"};
        return std::ranges::count(CATEGORIES, category_of(entry)) > 0;
    };
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto* former = counterpart(own, entries, i);
        // Either reason is enough: the entry has such a category while its country is left, or its
        // counterpart in `own` had one. The second holds even when `is_left` is false.
        if ((is_left && depends_on_country(entries[i])) || (former && depends_on_country(*former)))
            forget_tax(entries[i]);
    }
}

}

void take_taxes(EditorForm& form, const EditorForm& from, TaxesOf which)
{
    for (size_t i = 0; i < form.positions.size(); ++i) {
        auto& row = form.positions[i];
        if (which == TaxesOf::untaxed && row.tax_rate)
            continue;
        if (const auto* found = counterpart(from.positions, form.positions, i)) {
            row.tax_rate = found->tax_rate;
            row.vat_category = found->vat_category;
            row.exempt_reason = found->exempt_reason;
            row.exempt_code = found->exempt_code;
        }
    }
    take_adjustment_taxes(form.allowances, from.allowances, which);
    take_adjustment_taxes(form.charges, from.charges, which);
}

void change_tax_status(EditorForm& form, bool was_small_business, bool is_small_business)
{
    // Only giving up the status changes anything here; becoming a small business leaves the rates
    // alone.
    if (!was_small_business || is_small_business)
        return;
    // A row with 0 % and "E" loses its rate and becomes "S". One with 19 % stays, and so does one
    // with 0 % and "AE", which is untaxed for another reason.
    for (auto& row : form.positions)
        if (row.tax_rate.value_or(0.0) == 0.0 && (row.vat_category == "E" || row.vat_category == "S"))
            forget_tax(row);
    for (auto* items : {&form.allowances, &form.charges})
        for (auto& item : *items)
            if (number_at(item, "tax_rate") == 0.0)
                forget_tax(item);
}

void take_tax_status(EditorForm& form, std::optional<bool> of_corrected, bool is_small_business_today)
{
    // The old status is read in the same step that stores the new one. An empty one stands for the
    // company's status of today on either side: from true to empty, with false today, counts as
    // giving it up.
    const auto before = std::exchange(form.small_business, of_corrected);
    change_tax_status(
        form, before.value_or(is_small_business_today), of_corrected.value_or(is_small_business_today));
}

void leave_country_taxes(EditorForm& form, const EditorForm& own, bool is_left)
{
    leave_taxes(form.positions, own.positions, is_left);
    leave_taxes(form.allowances, own.allowances, is_left);
    leave_taxes(form.charges, own.charges, is_left);
}

}
