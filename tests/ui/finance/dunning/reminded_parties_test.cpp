/*
 * Checks which bank account a reminder asks the customer to pay into once the company's stored
 * data have changed since the invoice. The fixture stores the changed company, while remind builds
 * the invoice from the unchanged parties, lets take_present_company work on it and returns the
 * context for the letter.
 */
#include "ui/finance/dunning/reminded_parties.h"

#include "finance/dunning/dunning_context.h"
#include "parties/companies.h"
#include "support/invoice_kinds.h"
#include "support/store_fixture.h"

using namespace orvedo;
using namespace orvedo::ui;

namespace {

constexpr const char* NEW_ACCOUNT = "DE89370400440532013000";
constexpr const char* OWN_ACCOUNT = "DE02500105170137075030";

// A company that has issued an invoice, and changed its bank since.
class RemindedParties : public database::StoreTest {
protected:
    RemindedParties()
    {
        // A copy is changed and stored; invoice_parties_ keeps the old bank, as the invoice had
        // it.
        auto company = invoice_parties_.company;
        company.iban = NEW_ACCOUNT;
        company.bic = "COBADEFFXXX";
        company.phone = "0431 1";
        parties::Companies(store_).upsert_company(company);
    }
    // What the letter is made of.
    Json remind(const sales::EditorForm& form) const
    {
        auto invoice = test::snapshot_of(form, invoice_parties_);
        // Has to come before the context is built, which reads the company from the invoice.
        take_present_company(invoice, store_);
        return finance::build_dunning_context(
            invoice, {"RE-1", "RE-1", Decimal(100), "M1-RE-1"}, {.deadline = today()}, "de");
    }

    sales::PartyForms invoice_parties_ = test::two_parties();
    sales::EditorForm form_ = test::simple_invoice();
};

}

TEST_F(RemindedParties, TheMoneyIsWantedOnTodaysAccount)
{
    const auto letter = remind(form_);
    EXPECT_EQ(text_at(letter, "payment.bank.iban"), NEW_ACCOUNT);
    EXPECT_EQ(text_at(letter, "payment.bank.bic"), "COBADEFFXXX");
    EXPECT_EQ(text_at(letter, "seller.phone"), "0431 1");
    EXPECT_TRUE(flag_at(letter, "qr_epc_enabled"));

    // An account entered for this one invoice outranks the company's new one.
    auto own = form_;
    own.iban = OWN_ACCOUNT;
    EXPECT_EQ(text_at(remind(own), "payment.bank.iban"), OWN_ACCOUNT) << "of this invoice alone";
    // Renamed after the company was stored, so the invoice's seller is no longer the stored one
    // and its account must not be replaced.
    invoice_parties_.company.name = "Lang Immobilien GbR";
    EXPECT_EQ(text_at(remind(form_), "payment.bank.iban"), form_.iban) << "another company's";
}
