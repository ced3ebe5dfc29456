#include "sales/document/legal_name.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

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
    };
    for (const auto& [name, form, register_number, written] : cases)
        EXPECT_EQ(legal_name({{"name", name}, {"legal_form", form}, {"hr_no", register_number}}), written);
}

}
