/*
 * Builds the choices for code fields from the e-invoice code lists and adjusts each copy: which
 * entries lead, whether the field may be empty, and how typed text becomes a code. The last two
 * functions gather what the fields of a form have refused and show it as one warning.
 */
#include "ui/widgets/dialogs/code_lists.h"

#include "foundation/numbers.h"
#include "parties/countries.h"
#include "sales/worth/payment_means.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/look/code_box.h"
#include "ui/widgets/look/form_binding.h"

#include <algorithm>

namespace orvedo::ui {

namespace {

// They begin the lists of codes.
constexpr size_t USUAL_ADDRESS_SCHEMES = 4;
// Also the place where payment_means() starts to sort, so the source list must have at least this
// many entries.
constexpr size_t USUAL_PAYMENT_MEANS = 7;

constexpr std::string_view USUAL_PARTY_SCHEMES[] = {"0204", "0088", "0060", "0177"};

}

CodeList code_list(einvoice::CodeList list)
{
    CodeList codes;
    for (const auto& [code, name] : einvoice::get_codelist(list))
        codes.choices.push_back({code, name});
    return codes;
}

CodeList country_list()
{
    auto countries = code_list(einvoice::CodeList::countries);
    // Text that names no country becomes an empty code.
    countries.meaning = [](std::string_view text) { return parties::country_code_of(text).value_or(""); };
    return countries;
}

CodeList address_schemes()
{
    auto schemes = code_list(einvoice::CodeList::address_schemes);
    schemes.may_be_empty = true;
    schemes.usual = USUAL_ADDRESS_SCHEMES;
    return schemes;
}

// The registers of numbers are the schemes that begin with 0; some carry electronic addresses as well.
CodeList party_id_schemes()
{
    auto schemes = code_list(einvoice::CodeList::address_schemes);
    schemes.may_be_empty = true;
    std::erase_if(schemes.choices, [](const CodeChoice& scheme) { return !scheme.code.starts_with('0'); });
    // The four usual schemes move to the front and keep the order they had among themselves. The
    // returned range begins at the first of the others, so 9956 lands between the two groups. It
    // is inserted after the erasure because it does not begin with 0 and would be dropped by it.
    const auto others = std::ranges::stable_partition(schemes.choices,
        [](const CodeChoice& scheme) { return std::ranges::count(USUAL_PARTY_SCHEMES, scheme.code) > 0; });
    schemes.choices.insert(others.begin(), {"9956", "Benutzerdefiniert"});
    return schemes;
}

// The unusual ones follow by their number.
CodeList payment_means()
{
    auto means = code_list(einvoice::CodeList::payment_means);
    means.usual = USUAL_PAYMENT_MEANS;
    means.meaning = [](std::string_view text) { return sales::payment_means_code(text); };
    std::ranges::stable_sort(
        means.choices.begin() + USUAL_PAYMENT_MEANS, means.choices.end(), {}, [](const CodeChoice& choice) {
            // A code that is no number goes behind the numeric ones.
            constexpr long long LAST = 999999;
            return parse_integer(choice.code).value_or(LAST);
        });
    return means;
}

bool tell_refusals(QWidget& form)
{
    const auto refusals = take_refusals(form);
    if (!refusals.isEmpty())
        notify_warning("Eingaben prüfen", refusals.join('\n'), &form);
    return !refusals.isEmpty();
}

bool confirm_codes(QWidget& dialog)
{
    if (finish_typing(dialog))
        return !tell_refusals(dialog);
    // Taken and dropped, so that the next call of tell_refusals() does not bring them up again.
    take_refusals(dialog); // the field says so itself
    return false;
}

}
