/*
 * Checks that defaults fill the gaps of a form, nested objects included, and leave given values
 * alone.
 */
#include "sales/form/ui_defaults.h"

#include "foundation/time.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(UiDefaults, FillOnlyWhatTheFormLeavesOut)
{
    const Json form
        = {{"currency", "CHF"}, {"buyer", {{"name", "Meier"}}}, {"dates", {{"valid_until", nullptr}}}};
    const Json empty = Json::object();
    const Json expected = {{"currency", "CHF"}, {"buyer", {{"name", "Meier"}}},
        {"dates", {{"valid_until", ""}, {"issue", to_iso(today())}}}, {"profile", "standard"},
        {"status", "DRAFT"}, {"seller", empty}, {"texts", empty}, {"reference", empty}, {"settings", empty},
        {"lines", Json::array()}};
    EXPECT_EQ(apply_defaults(form, "offer"), expected);
    // Only the offer gets "valid_until", where null becomes an empty text; an invoice has no such
    // key.
    EXPECT_FALSE(apply_defaults(empty, "INVOICE")["dates"].contains("valid_until"));
}

}
