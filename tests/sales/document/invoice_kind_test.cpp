/*
 * Runs invoices of different variants through resolve_invoice_kind and compares title, type code
 * and credit note flag with a table.
 */
#include "sales/document/invoice_kind.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

TEST(InvoiceKind, FollowsVariantAndTypeCode)
{
    struct {
        Json invoice;
        const char* title;
        const char* type_code;
        // Not the same as being a cancellation: a STORNORECHNUNG is 381 and a credit note, but
        // with storno_mode "correction" it becomes 384 and is none. An unknown variant keeps the
        // title "Rechnung" while its own 381 still decides.
        bool credit_note;
    } cases[] = {
        {Json::object(), "Rechnung", "380", false},
        {{{"invoice_variant", "Gutschrift"}}, "Gutschrift", "381", true},
        {{{"invoice_variant", "STORNORECHNUNG"}}, "Stornorechnung", "381", true},
        {{{"invoice_variant", "STORNORECHNUNG"}, {"storno_mode", "correction"}}, "Stornorechnung", "384",
            false},
        {{{"invoice_variant", "XYZ"}, {"invoice_type_code", "381"}}, "Rechnung", "381", true},
        {{{"invoice_variant", "FINAL_INVOICE"}, {"display_title", "Endabrechnung"}}, "Endabrechnung", "380",
            false},
    };
    for (const auto& [invoice, title, type_code, credit_note] : cases) {
        const auto kind = resolve_invoice_kind({{"invoice", invoice}});
        EXPECT_EQ(kind.title, title) << invoice;
        EXPECT_EQ(kind.type_code, type_code) << invoice;
        EXPECT_EQ(kind.is_credit_note, credit_note) << invoice;
    }
}

}
