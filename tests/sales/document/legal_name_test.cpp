/*
 * Checks how the legal form is added to a company's name and how the result reaches the document.
 * legal_name works on a single party and depends on its name, form and register number.
 * write_legal_name puts the result into the seller's name and the account holder, and payee_name
 * reads whom the money goes to.
 */
#include "sales/document/legal_name.h"

#include "foundation/json_access.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

// The form is added if there is a register number, the form is one to be named, and the name
// doesn't carry one yet. An existing form counts despite other spacing, case or abbreviation, such
// as "G. m. b. H." or "e. Kfr.". Parts of words don't count: the "ag" in "Verlag" doesn't stop AG
// from being added, nor do the initials in "E. V. Wiesner" stop GmbH.
TEST(LegalName, NamesTheFormOfARegisteredCompanyOnce)
{
    struct {
        const char* name;
        const char* form;
        const char* register_number;
        const char* written;
    } cases[] = {
        {"Elektro Wiesner", "GmbH", "HRB 7", "Elektro Wiesner GmbH"},
        {"Elektro Wiesner", "GmbH", "", "Elektro Wiesner"},
        {"Elektro Wiesner", "Einzelunternehmen", "HRA 7", "Elektro Wiesner"},
        {"Wiesner Bau-Gmbh", "GmbH", "HRB 7", "Wiesner Bau-Gmbh"},
        {"Wiesner GmbH & Co. KG", "KG", "HRA 7", "Wiesner GmbH & Co. KG"},
        {"Verlag Wiesner", "AG", "HRB 7", "Verlag Wiesner AG"},
        {"Wiesner e. K.", "e.K.", "HRA 7", "Wiesner e. K."},
        {"Jens Wiesner", "e.K.", "HRA 7", "Jens Wiesner e.K."},
        {"Wiesner OG", "OG", "FN 7", "Wiesner OG"},
        {"Jens Wiesner", "Kleingewerbe", "Handwerksrolle 7", "Jens Wiesner"},
        {"TSV Kiel e. V.", "e.V.", "VR 7", "TSV Kiel e. V."},
        {"TSV Kiel e.V. Abteilung Rudern", "e. V.", "VR 7", "TSV Kiel e.V. Abteilung Rudern"},
        {"TSV Kiel e.\u00a0V.", "e.V.", "VR 7", "TSV Kiel e.\u00a0V."},
        {"TSV Kiel", "e. V.", "VR 7", "TSV Kiel e. V."},
        {"Wiesner G. m. b. H.", "GmbH", "HRB 7", "Wiesner G. m. b. H."},
        {"Wiesner e. k.", "e.K.", "HRA 7", "Wiesner e. k."},
        {"Wiesner e. Kfr.", "e.K.", "HRA 7", "Wiesner e. Kfr."},
        {"Wiesner & Voß Part mbB", "PartG mbB", "PR 7", "Wiesner & Voß Part mbB"},
        {"E. V. Wiesner", "GmbH", "HRB 7", "E. V. Wiesner GmbH"},
        {"Bäckerei Kaufmann", "GmbH", "HRB 7", "Bäckerei Kaufmann GmbH"},
    };
    for (const auto& [name, form, register_number, written] : cases)
        EXPECT_EQ(legal_name({{"name", name}, {"legal_form", form}, {"hr_no", register_number}}), written);
}

TEST(LegalName, IsThatOfThePayeeUnlessTheAccountIsAnothers)
{
    Json document = {{"seller", {{"name", "Maler Lang"}, {"legal_form", "GmbH"}, {"hr_no", "HRB 7"}}},
        {"payment", {{"bank", {{"account_holder", "Maler Lang"}}}}}};
    // The account holder equals the seller's plain name here, so both places get the form. A
    // different holder is another person and stays as written.
    write_legal_name(document);
    EXPECT_EQ(text_at(document, "seller.name"), "Maler Lang GmbH");
    EXPECT_EQ(text_at(document, "payment.bank.account_holder"), "Maler Lang GmbH");
    set_path(document, "payment.bank.account_holder", "Eva Lang");
    EXPECT_EQ(payee_name(document), "Eva Lang");
}
}
