/*
 * Checks a snapshot for missing fields and for amounts that do not add up, and returns the
 * findings as German texts. validate_snapshot builds a Check for a single run, whose steps append
 * to one shared list in a fixed order. Without amounts the run ends early with what it has found
 * so far. An amount that is not a number is no finding: it throws std::invalid_argument out of
 * validate_snapshot.
 */
#include "sales/rules/snapshot_check.h"

#include "foundation/decimal.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"

#include <cmath>
#include <fmt/format.h>
#include <stdexcept>

namespace orvedo::sales {

namespace {

// Absorbs the noise of adding doubles: 0.1 + 0.2 passes as 0.3, while 90.0 against 90.02 is
// reported.
constexpr double TOLERANCE = 0.01;

// An amount with the text under which findings show it: 90.0, but a whole number 0 as 0.
struct Amount {
    double value = 0.0;
    std::string text = "0";
};

// For calculated values: dump writes them in the same form as those taken from the snapshot.
Amount to_amount(double value)
{
    return {value, Json(value).dump()};
}

Amount checked_amount(const Json& record, std::initializer_list<const char*> keys)
{
    const Json* value = nullptr;
    for (const auto* key : keys)
        if (!value || is_unset(*value))
            value = is_missing(record, key) ? nullptr : &get(record, key);
    if (!value)
        return {};
    if (!value->is_number())
        throw std::invalid_argument("Betrag ist keine Zahl: " + value->dump());
    return {value->get<double>(), value->dump()};
}

bool differ(double a, double b)
{
    return std::abs(a - b) > TOLERANCE;
}

class Check {
public:
    // Keeps references only, so the snapshot and the codes must outlive the Check.
    Check(const Json& snapshot, const std::set<std::string>& eas_codes)
        : snapshot_(snapshot), eas_codes_(eas_codes), amounts_(object_at(snapshot, "amounts")),
          lines_(list_at(snapshot, "lines"))
    {
    }

    std::vector<std::string> run()
    {
        require("doc_type");
        require("seller.name");
        require("buyer.name");
        check_endpoint("buyer");
        check_endpoint("seller");
        check_buyer_reference();
        if (lines_.empty())
            report("lines fehlt oder ist leer");
        // Every amount would read as 0 from here on, and the checks below would only add findings
        // that follow from this one.
        if (amounts_.empty()) {
            report("amounts fehlt");
            return findings_;
        }
        check_totals();
        check_breakdown();
        // Missing lines are already reported; their sum of 0 would add a second finding for the
        // same cause.
        if (!lines_.empty())
            check_lines();
        // Warnings go into the same list as the errors and differ only by their prefix. A missing
        // payable also reads as 0 and leads here.
        if (checked_amount(amounts_, {"payable"}).value == 0.0)
            report("Warnung: payable ist 0.00. Prüfen Sie, ob das Dokument bereits ausgeglichen wurde oder "
                   "ob es sich um eine 0-Rechnung handelt.");
        return findings_;
    }

private:
    void report(std::string finding) { findings_.push_back(std::move(finding)); }

    void require(const char* path)
    {
        if (!flag_at(snapshot_, path))
            report(std::string(path) + " fehlt");
    }

    void check_endpoint(const std::string& role)
    {
        const auto& party = object_at(snapshot_, role);
        const auto scheme = trimmed_at(party, "endpoint_scheme");
        // Without an endpoint id the scheme does not matter, even if one is given.
        if (trimmed_at(party, "endpoint_id").empty())
            return;
        if (scheme.empty())
            report(role + ".endpoint_scheme fehlt (EndpointID gesetzt)");
        else if (!eas_codes_.empty() && !eas_codes_.contains(scheme))
            report(fmt::format("{}.endpoint_scheme ungültig (nicht in EAS): {}", role, scheme));
    }

    void check_buyer_reference()
    {
        // The profile may stand in several places, and the first that has a text counts. Capitals
        // and surrounding blanks make no difference.
        const auto profile = to_upper(trimmed(first_text(snapshot_,
            {"invoice_profile", "meta.invoice_profile", "doc.invoice_profile", "profile", "meta.profile",
                "doc.profile"})));
        // Not `document_type`: what the sales logic has just built lacks its `meta` yet.
        const auto doc_type = to_upper(first_text(snapshot_, {"doc_type", "doc.doc_type"}));
        if (profile != "B2G" || doc_type != DocumentType::INVOICE)
            return;
        // Blanks alone count as missing.
        if (trimmed(first_text(snapshot_, {"invoice.buyer_reference", "buyer_reference"})).empty())
            report("invoice.buyer_reference fehlt (B2G Pflichtfeld)");
    }

    void check_totals()
    {
        const auto line_net = checked_amount(amounts_, {"subtotal_net", "line_net"});
        const auto allowances = checked_amount(amounts_, {"allowance_total"});
        const auto charges = checked_amount(amounts_, {"charge_total"});
        const auto tax_exclusive = checked_amount(amounts_, {"tax_exclusive"});
        const auto tax = checked_amount(amounts_, {"tax_total", "tax_amount"});
        const auto gross = checked_amount(amounts_, {"total_gross", "tax_inclusive"});
        const auto payable = checked_amount(amounts_, {"payable"});

        // A line_net of 100 with allowances of 10 and charges of 5 must give a tax_exclusive of
        // 95.
        const auto expected_exclusive = to_amount(line_net.value - allowances.value + charges.value);
        if (differ(tax_exclusive.value, expected_exclusive.value))
            report(fmt::format(
                "BR-CO-13 verletzt: tax_exclusive ({}) != line_net ({}) - allowance_total ({}) + "
                "charge_total ({}) = {}",
                tax_exclusive.text, line_net.text, allowances.text, charges.text, expected_exclusive.text));
        // Without groups there is nothing to add up, and check_breakdown reports their absence.
        if (const auto& groups = list_at(amounts_, "tax_breakdown"); !groups.empty())
            if (const auto sum = sum_of(groups, {"tax_amount"}); differ(tax.value, sum.value))
                report(fmt::format(
                    "BR-CO-14 verletzt: tax_total ({}) != Sum(tax_breakdown) ({})", tax.text, sum.text));
        // Starts from the stated tax_exclusive, not from the expected one, so that an error there
        // does not show up again in the gross amount.
        const auto expected_gross = to_amount(tax_exclusive.value + tax.value);
        if (differ(gross.value, expected_gross.value))
            report(
                fmt::format("BR-CO-15 verletzt: total_gross ({}) != tax_exclusive ({}) + tax_total ({}) = {}",
                    gross.text, tax_exclusive.text, tax.text, expected_gross.text));
        // Only a warning, since prepayments can rightly make the two differ.
        if (differ(payable.value, gross.value))
            report(fmt::format(
                "Warnung: payable ({}) != total_gross ({}). Prüfen Sie Anzahlungen / Teilzahlungen.",
                payable.text, gross.text));
    }

    void check_breakdown()
    {
        const auto& groups = list_at(amounts_, "tax_breakdown");
        if (groups.empty())
            report("BR-CO-18 verletzt: Mindestens eine VAT breakdown (BG-23) erforderlich");
        for (size_t i = 0; i < groups.size(); ++i) {
            const auto taxable = checked_amount(groups[i], {"taxable_amount"});
            const auto rate = checked_amount(groups[i], {"rate"});
            const auto tax = checked_amount(groups[i], {"tax_amount"});
            // Calculated in Decimal, so that the binary form of a double does not tip the
            // rounding. The rate is a percentage: 200 at 19 gives 38.
            const auto expected = to_amount(Decimal::from_double(taxable.value)
                                                .percent(Decimal::from_double(rate.value))
                                                .rounded()
                                                .to_double());
            if (differ(tax.value, expected.value))
                report(fmt::format(
                    "BR-CO-17 verletzt in tax_breakdown[{}]: tax_amount ({}) != round(taxable_amount "
                    "({}) * rate ({}) / 100, 2) = {}",
                    i, tax.text, taxable.text, rate.text, expected.text));
        }
    }

    void check_lines()
    {
        // Each line gives its amount_net, or its line_total when that is missing or unset.
        const auto lines_sum = sum_of(lines_, {"amount_net", "line_total"});
        const auto subtotal = checked_amount(amounts_, {"subtotal_net"});
        if (differ(lines_sum.value, subtotal.value))
            report(fmt::format("Lines-Summe ({}) stimmt nicht mit amounts.subtotal_net ({}) überein",
                lines_sum.text, subtotal.text));
        const auto& rates = list_at(amounts_, "by_tax_rate");
        // Reported on its own, as comparing an empty sum with tax_total would name the wrong
        // cause.
        if (rates.empty()) {
            report("amounts.by_tax_rate fehlt oder ist leer");
            return;
        }
        const auto tax_sum = sum_of(rates, {"tax"});
        const auto tax_total = checked_amount(amounts_, {"tax_total"});
        if (differ(tax_sum.value, tax_total.value))
            report(fmt::format("Steuer-Breakdown-Summe ({}) stimmt nicht mit amounts.tax_total ({}) überein",
                tax_sum.text, tax_total.text));
    }

    static Amount sum_of(const Json& items, std::initializer_list<const char*> keys)
    {
        // An item without any of the keys adds 0; one whose amount is not a number ends the whole
        // check with the exception of checked_amount.
        double sum = 0.0;
        for (const auto& item : items)
            sum += checked_amount(item, keys).value;
        return to_amount(sum);
    }

    const Json& snapshot_;
    const std::set<std::string>& eas_codes_;
    const Json& amounts_;
    const Json& lines_;
    std::vector<std::string> findings_;
};

}

std::vector<std::string> validate_snapshot(const Json& snapshot, const std::set<std::string>& eas_codes)
{
    // The Check lives only for this expression, which keeps its references valid; the findings are
    // returned as a copy.
    return Check(snapshot, eas_codes).run();
}

}
