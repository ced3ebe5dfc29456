/*
 * Sends e-invoices through JSON and back into an invoice form, then maps that form again and
 * compares it with the start. The path is map_document, to_json, einvoice_from_json, to_invoice, a
 * snapshot of the form, and map_document once more. Some tests skip the JSON or begin with a
 * record made by hand. What counts is that the totals, VAT rows and allowances ask for the same
 * money as before.
 */
#include "einvoice/mapping/document_mapping.h"
#include "pdf/export/attachment_store.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/form/snapshot_builder.h"
#include "support/app_data.h"
#include "support/invoice_kinds.h"
#include "support/sample_documents.h"
#include "ui/einvoice/record_import.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

TEST(RecordImport, AnInvoiceComesBackFromItsRecord)
{
    const test::TemporaryAppData data;
    auto before = einvoice::map_document(test::sample_invoice());
    before.documents
        = {{.reference = "Plan", .mime_code = "text/csv", .filename = "plan.csv", .content = "1;2"}};
    before.payment.means_text = "SEPA-Überweisung";
    before.delivery.location = "LAGER-4";
    before.totals.paid = 100;
    // The amount due drops by the same 100 that is paid, so that the totals still agree with each
    // other. The comparison of totals at the end covers both.
    before.totals.due = *before.totals.gross - 100;
    const auto [form, parties] = to_invoice(einvoice::einvoice_from_json(einvoice::to_json(before)));
    const sales::FormSource source(form, parties, [] { return Json::object(); });
    const auto build = sales::SnapshotService(source).build_snapshot_from_ui("INVOICE");
    ASSERT_EQ(build.error, "");

    // This second mapping also gets the lookup for attachment paths, because the content of the
    // file is read from its result below.
    const auto after = einvoice::map_document(build.snapshot, pdf::attachment_path);
    ASSERT_EQ(after.documents.size(), 1u);
    EXPECT_EQ(einvoice::embedded_content(after.documents[0]), "1;2");
    EXPECT_EQ(after.number, before.number);
    EXPECT_EQ(after.buyer.name, before.buyer.name);
    EXPECT_EQ(after.seller.vat_id, before.seller.vat_id);
    EXPECT_EQ(after.payment.account, before.payment.account);
    EXPECT_EQ(after.payment.means_text, before.payment.means_text);
    EXPECT_EQ(after.delivery.location, before.delivery.location);
    EXPECT_EQ(after.totals, before.totals);
    EXPECT_EQ(after.vat_rows, before.vat_rows);
}

TEST(RecordImport, EveryKindOfInvoiceAsksForTheSameAgain)
{
    const test::TemporaryAppData data;
    for (const auto& kind : test::invoice_kinds()) {
        SCOPED_TRACE(kind.name);
        const auto before = einvoice::map_document(test::snapshot_of(kind));
        const auto record = einvoice::einvoice_from_json(einvoice::to_json(before));
        // The JSON must lose nothing by itself, so a difference further down comes from to_invoice
        // or the form.
        EXPECT_EQ(record, before);
        const auto [form, parties] = to_invoice(record);
        const auto after = einvoice::map_document(test::snapshot_of(form, parties));
        EXPECT_EQ(after.totals, before.totals);
        EXPECT_EQ(after.vat_rows, before.vat_rows);
        // at() throws when a line got lost on the way, which fails the test instead of reading
        // past the end.
        for (size_t i = 0; i < before.lines.size(); ++i)
            EXPECT_EQ(after.lines.at(i).allowances, before.lines[i].allowances);
        // With a negative gross or type code 381 the payment terms may come back different; for
        // other invoices they must match.
        const bool gives_back = before.totals.gross->is_negative() || before.type_code == "381";
        EXPECT_TRUE(gives_back || after.payment_terms == before.payment_terms) << after.payment_terms;
    }
}

TEST(RecordImport, APercentageStaysOneAtOneVatRate)
{
    const test::TemporaryAppData data;
    auto invoice = test::simple_invoice();
    // A crooked percentage shows whether the allowance comes back as a percentage and not merely
    // as its rounded amount.
    invoice.allowances = Json::array({test::item("percent", 3.333, "95")});
    const auto before = einvoice::map_document(test::snapshot_of(invoice, test::two_parties()));
    const auto [form, parties] = to_invoice(before);
    EXPECT_EQ(einvoice::map_document(test::snapshot_of(form, parties)).allowances, before.allowances);
}

// Ours would be spread over both rates.
TEST(RecordImport, ADiscountKeepsTheTaxThatItNames)
{
    const test::TemporaryAppData data;
    einvoice::EInvoice record;
    for (const int rate : {19, 7})
        record.lines.push_back(
            {.quantity = 1, .net_amount = 100, .net_price = 100, .vat_category = "S", .vat_rate = rate});
    record.allowances
        = {{.amount = 20, .base_amount = 200, .percentage = 10, .vat_category = "S", .vat_rate = 19}};
    const auto [form, parties] = to_invoice(record);
    // The 20 come off the 19 % line alone: (100 - 20) * 1.19 + 100 * 1.07 = 202.20. Spread evenly
    // it would be 90 * 1.19 + 90 * 1.07 = 203.40.
    constexpr double GROSS = 80 * 1.19 + 107;
    EXPECT_EQ(sales::form_totals(form).tax_inclusive, GROSS);
    // The discount must also survive being stored and loaded, so the same gross is expected from
    // the reopened form.
    const sales::FormSource source(form, parties, [] { return Json::object(); });
    const auto stored = sales::SnapshotService(source).build_snapshot_from_ui("INVOICE").snapshot;
    EXPECT_EQ(sales::form_totals(sales::load_form(stored).form).tax_inclusive, GROSS) << "opened again";
}
