/*
 * Composes plausible invoices step by step in one shared draft. The buyer is chosen first, because
 * that decides the tax category and rate which all positions and allowances then use. Company,
 * kind of invoice, payment and dates follow, each with small chances of a gap or a slip. The steps
 * note their main choices in the story, and the finished draft is moved out to the caller.
 */
#pragma once

#include "support/invoice_kinds.h"

#include <random>

namespace orvedo::test {

// Invoices as small businesses write them for customers who get e-invoices, and what they forget now and
// then. The same seed gives the same ones.
class OrdinaryInvoices {
public:
    explicit OrdinaryInvoices(unsigned seed) : random_(seed) { }

    struct Draft {
        sales::EditorForm form;
        sales::PartyForms parties;
        std::string story; // for messages
    };

    Draft next()
    {
        // Replaces the whole draft, so nothing remains of the one before, which was moved away.
        draft_ = {simple_invoice(), two_parties(), {}};
        // A German buyer by default; the foreign cases in choose_buyer hand their own country and
        // VAT number to sell_to afterwards.
        draft_.parties.buyer.vat_id = "DE987654321";
        draft_.parties.buyer.endpoint_id = "rechnungen@meier.example";
        draft_.parties.buyer.endpoint_scheme = "EM";
        const auto& [category, rate] = choose_buyer();
        choose_company();
        draft_.form.positions.clear();
        // At least one position is made, which choose_dates relies on.
        for (int i = number(1, 5); i > 0; --i)
            draft_.form.positions.push_back(make_position(category, rate));
        choose_kind();
        choose_payment();
        choose_dates();
        if (number(0, 4) == 0)
            draft_.form.allowances = Json::array(
                {item(number(0, 1) ? "percent" : "amount", number(1, 9), "95", rate, category)});
        if (number(0, 9) == 0)
            deliver_to_site();
        // A member is not moved on return by itself; without std::move the draft would be copied.
        return std::move(draft_);
    }

private:
    using Tax = std::pair<const char*, double>;

    int number(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
    // One time in twelve.
    bool rarely() { return number(0, 11) == 0; }
    void tell(const std::string& words) { draft_.story += words + ", "; }

    // Returns the tax for the whole invoice. Half of the draws keep the German buyer at a plain
    // rate, 19 % twice as often as 7 %; the other cases have a tenth each.
    Tax choose_buyer()
    {
        auto& parties = draft_.parties;
        switch (number(0, 9)) {
        case 0:
            tell("Austrian customer, reverse charge");
            sell_to(parties, "AT", "ATU12345678", "Wien", "1010");
            return {"AE", 0};
        case 1:
            tell("EU supply");
            sell_to(parties, "FR", "FR12345678901", "Lyon", "69001");
            return {"K", 0};
        case 2:
            tell("export");
            sell_to(parties, "CH", "", "Basel", "4051");
            return {"G", 0};
        case 3:
            tell("§ 13b");
            return {"AE", 0};
        case 4:
            tell("authority");
            parties.buyer.global_id = "04011000-12345-34";
            parties.buyer.global_id_scheme = "0204";
            return {"S", 19};
        default:
            return {"S", number(0, 2) == 0 ? 7 : 19};
        }
    }

    // Both gaps can strike the same company. Either one empties the VAT number and leaves the tax
    // number as it was.
    void choose_company()
    {
        auto& company = draft_.parties.company;
        if (number(0, 5) == 0) {
            tell("tax number only");
            company.vat_id = "";
        }
        if (number(0, 9) == 0) {
            tell("small business");
            company.small_business = true;
            company.vat_id = "";
        }
        if (rarely()) {
            tell("no BIC");
            // Company and form each hold a BIC, so both are emptied.
            company.bic = draft_.form.bic = "";
        }
    }

    sales::PositionRow make_position(const char* category, double rate)
    {
        // Quantities go in quarters from 0.25 to 225, prices from 1.00 to 900.00. One row in
        // twelve lacks its description, and one in twelve has the quantity 0.
        auto row = position(rarely() ? "" : "Leistung", rarely() ? 0 : number(1, 900) / 4.0,
            number(100, 90000) / 100.0, rate, category);
        // The allowance takes the tax of its row, so that it falls into the same tax group.
        if (number(0, 5) == 0)
            row.line_allowances = Json::array({item("percent", number(1, 20), "95", rate, category)});
        return row;
    }

    void choose_kind()
    {
        auto& form = draft_.form;
        // Repeated entries weigh the draw: three in eight are standard invoices. The range of
        // number below must match the length of the list.
        const char* const kinds[] = {"STANDARD", "STANDARD", "STANDARD", "DOWN_PAYMENT", "FINAL_INVOICE",
            "CANCELLATION_INVOICE", "CREDIT_NOTE", "CORRECTION_INVOICE"};
        form.invoice_variant = kinds[number(0, 7)];
        tell(form.invoice_variant);
        // The larger prepayment can exceed the total of a small invoice, which leaves a negative
        // amount to pay.
        if (form.invoice_variant == "FINAL_INVOICE")
            prepay(form, number(0, 1) ? "50" : "5000", "AR-1");
        if (form.invoice_variant == "CANCELLATION_INVOICE" && number(0, 1))
            form.invoice_storno_mode = "CORRECTION";
        // These kinds refer to an earlier invoice. Its number is always given, its date is missing
        // one time in twelve.
        if (form.invoice_variant == "CANCELLATION_INVOICE" || form.invoice_variant == "CORRECTION_INVOICE"
            || form.invoice_variant == "CREDIT_NOTE") {
            form.invoice_preceding_number = "RE-2026-0000";
            form.invoice_preceding_date = rarely() ? "" : "2026-02-01";
        }
    }

    void choose_payment()
    {
        auto& form = draft_.form;
        const char* const means[] = {"58 - SEPA-Überweisung", "58 - SEPA-Überweisung", "30 - Überweisung",
            "BANK_TRANSFER", "59 - SEPA-Lastschrift", "54 - Kreditkarte", "10 - Barzahlung", "68"};
        form.payment_method = means[number(0, 7)];
        tell(form.payment_method);
        // Filled in whatever the method, so a transfer carries mandate and card data too. When
        // skipped, a direct debit or card payment goes without these entries.
        if (!rarely()) {
            form.payment_mandate_id = "M-100";
            form.payment_creditor_id = "DE98ZZZ09999999999";
            form.payment_debit_iban = "DE75512108001245126199";
            form.payment_card_pan = "1111";
        }
        if (number(0, 4) == 0)
            form.payment_terms_text = "Zahlbar in 14 Tagen #SKONTO#TAGE=7#PROZENT=2.00#";
    }

    void choose_dates()
    {
        auto& form = draft_.form;
        if (number(0, 3) == 0) {
            form.service_date = "2026-02-01";
            // The rare value ends the period before it begins, on 2026-01-02 instead of after
            // 2026-02-01.
            form.service_period_end = rarely() ? "2026-01-02" : "2026-02-28";
            form.positions[0].period_start = "2026-02-03";
            // The rare value lets the position run past the end of the invoice's period, to
            // 2026-03-03.
            form.positions[0].period_end = rarely() ? "2026-03-03" : "2026-02-20";
        }
    }

    void deliver_to_site()
    {
        auto& form = draft_.form;
        tell("site");
        form.del_street = "Am Wall";
        form.del_city = "Bremen";
        // Half of the sites lack the postal code.
        form.del_zip = number(0, 1) ? "28195" : "";
        form.del_country = "DE";
    }

    std::mt19937 random_;
    Draft draft_;
};

}
