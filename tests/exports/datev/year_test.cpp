/*
 * Fills a store with invoices spread over 2026, exports the year month by month as DATEV batches
 * and compares the booked balances with separately computed totals. save_invoice adds to owed_ as
 * it saves, so the expected figures come from sales::settle and not from the exporter. The
 * balances can only be compared once the last month has been exported.
 */
#include "exports/datev/booking_batch_reader.h"
#include "exports/datev/run.h"
#include "sales/worth/settlement.h"
#include "support/export_fixture.h"
#include "support/invoice_kinds.h"

#include <fmt/format.h>

namespace orvedo::exports {

class BooksOfAYear : public ExportTest {
protected:
    void save_invoice(int index, sales::EditorForm form, sales::PartyForms parties)
    {
        // Every month gets its first and its last day.
        const std::chrono::month month(1 + index % 12);
        // Indexes 0 to 11 fall on the first day of their month, 12 to 23 on the last, and so on in
        // turn. Index 13 gives month 2 and 13 / 12 % 2 = 1, hence 2026-02-28.
        const auto day = index / 12 % 2 ? Date(std::chrono::year(2026) / month / std::chrono::last)
                                        : Date(std::chrono::year(2026) / month / 1);
        form.doc_number = fmt::format("RE-2026-{:05}", index);
        form.doc_date = to_iso(day);
        form.status = index % 3 ? "FINAL" : "ARCHIVED";
        form.currency = "EUR";
        parties.buyer.customer_number = fmt::format("K-{}", index % 7);
        // The number goes into the name too, so that the customers K-0 to K-6 differ in both.
        parties.buyer.name += " " + parties.buyer.customer_number;
        const auto snapshot = test::snapshot_of(form, parties);
        const auto total = sales::settle(snapshot).total;
        const bool credits
            = form.invoice_variant == "CREDIT_NOTE" || form.invoice_variant == "CANCELLATION_INVOICE";
        // A credit gives money back, whichever sign its positions have.
        owed_[parties.buyer.customer_number] += credits && !total.is_negative() ? -total : total;
        save(snapshot);
    }

    std::map<std::string, Decimal> owed_; // by customer number, worked out from the letters' totals
};

// Twelve hand-overs, each of what is new.
TEST_F(BooksOfAYear, HoldEveryInvoiceOnceAndToTheCent)
{
    int count = 0;
    for (const auto& kind : test::invoice_kinds()) {
        auto form = test::simple_invoice();
        auto parties = test::two_parties();
        kind.fill_in(form, parties);
        save_invoice(count++, form, parties);
    }
    test::RandomInvoices random;
    // The count runs on from the kinds, which keeps the document numbers unique.
    while (count < 120)
        save_invoice(count++, random.next(), test::two_parties());

    std::map<std::string, Decimal> balances;
    int booked = 0;
    for (unsigned month = 1; month <= 12; ++month) {
        const Date first = std::chrono::year(2026) / std::chrono::month(month) / 1;
        const Date last = std::chrono::year(2026) / std::chrono::month(month) / std::chrono::last;
        auto work = job(to_iso(first), to_iso(last));
        work.target = data_.scratch() / fmt::format("{}.csv", month);
        const auto result = export_datev_extf700(work, {.only_new = true});
        ASSERT_THAT(codes(result.blockers), testing::IsEmpty()) << month;
        booked += result.invoice_count;
        // A debtor can have bookings in several months, so balances are added up by account.
        for (const auto& [account, balance] : BookingBatchReader(result.csv_path).balances())
            balances[account] += *Decimal::parse(balance);
    }
    EXPECT_EQ(booked, count);
    // The stored customer joins the two maps: one goes by debtor account, the other by customer
    // number.
    for (const auto& customer : parties::Customers(store_).list_customers())
        EXPECT_EQ(
            balances[customer.datev_debtor_number].to_fixed(2), owed_[customer.customer_number].to_fixed(2))
            << customer.customer_number;
}

}
