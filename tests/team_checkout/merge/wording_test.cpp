/*
 * Checks that two versions of a record become labelled differences with the old value first, where
 * the exact match on the list also proves that changed fields such as updated_at yield no entry.
 */
#include "team_checkout/merge/wording.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvedo::team_checkout {
namespace {

TEST(Wording, NamesWhatIsOtherwiseInACompany)
{
    const Json there = {{"zip", "24103"}, {"register", "Amtsgericht Kiel"}, {"updated_at", "gestern"}};
    const Json here = {{"zip", "89073"}, {"register", "Amtsgericht Ulm"}, {"updated_at", "heute"}};
    EXPECT_THAT(describe_differences({{.table = "suppliers", .before = there, .after = here}}),
        testing::ElementsAre(Difference{"PLZ", "24103", "89073"},
            Difference{"Handelsregister", "Amtsgericht Kiel", "Amtsgericht Ulm"}));
}

TEST(Wording, NamesWhatIsOtherwiseInACustomer)
{
    // Four fields change but two entries are expected: zip and postcode share the label PLZ and
    // are reported once, and endpoint_id is left out.
    const Json there = {{"zip", "24103"}, {"postcode", "24103"}, {"bank_iban", "DE1"}, {"endpoint_id", "a"}};
    const Json here = {{"zip", "89073"}, {"postcode", "89073"}, {"bank_iban", "DE2"}, {"endpoint_id", "b"}};
    EXPECT_THAT(describe_differences({{.table = "customers", .before = there, .after = here}}),
        testing::ElementsAre(Difference{"PLZ", "24103", "89073"}, Difference{"IBAN", "DE1", "DE2"}));
}

}
}
