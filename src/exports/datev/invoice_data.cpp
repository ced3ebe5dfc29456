#include "exports/datev/invoice_data.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/store/artifact_store.h"
#include "sales/store/document_reader.h"

namespace orvedo::exports {

namespace {

// The first text that is not blank.
std::string first_of(const Json& snapshot, std::initializer_list<std::string_view> paths)
{
    for (const auto path : paths)
        if (auto text = trimmed_at(snapshot, path); !text.empty())
            return text;
    return {};
}

}

InvoiceReader::InvoiceReader(
    const ExportJob& job, const StoredFiles& files, std::span<const sales::ArchiveRow> all)
    : job_(job), files_(files)
{
    for (const auto& row : all)
        by_number_.emplace(fold(row.number), &row);
}

void InvoiceReader::read(const std::vector<std::string>& ids, const Use& use)
{
    size_t done = 0;
    sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, ids,
        [&](const std::string& id, Json& snapshot) {
            job_.report("Rechnungen werden gelesen", done++, ids.size());
            auto invoice = from_snapshot(id, snapshot);
            std::vector<DatevIssue> warnings;
            deduct(invoice, warnings);
            use(invoice, warnings);
        });
}

DatevInvoiceData InvoiceReader::from_snapshot(const std::string& id, const Json& snapshot) const
{
    DatevInvoiceData invoice;
    invoice.doc_id = id;
    if (!snapshot.is_object()) {
        invoice.invoice_number = id;
        invoice.amounts.blockers.push_back(
            {"DATEV_INVOICE_DETAILS_MISSING", "Rechnungsdetails fehlen (" + id + ").", "invoice"});
        return invoice;
    }
    invoice.snapshot_id = trimmed_at(snapshot, "meta.snapshot_id");
    invoice.invoice_number = text_or(
        first_of(snapshot, {"invoice.number", "doc.document_number", "document_number", "doc_id"}), id);
    invoice.invoice_date = parse_date(
        first_of(snapshot, {"invoice.issue_date", "invoice.date", "doc.document_date", "dates.issue"})
            .substr(0, 10));
    invoice.currency = to_upper(text_or(
        first_of(snapshot, {"invoice.currency", "doc.currency", "amounts.currency", "currency"}), "EUR"));
    invoice.mandant_id
        = first_of(snapshot, {"doc.mandant_id", "invoice.mandant_id", "seller.company_profile_id"});
    invoice.mandant_label = first_of(snapshot, {"seller.company_name", "seller.name"});
    invoice.customer_number = first_of(snapshot,
        {"buyer.customer_number", "buyer.customer_id", "customer.customer_number", "invoice.customer_no"});
    invoice.customer_name
        = first_of(snapshot, {"buyer.name", "buyer.customer_name", "customer.name", "customer_name"});
    invoice.debtor_number = first_of(snapshot, {"buyer.datev_debtor_number", "buyer.debtor_number"});
    invoice.xrechnung_status
        = files_.artifact(invoice.snapshot_id, sales::KIND_XR_XML) ? XRECHNUNG_PRESENT : XRECHNUNG_MISSING;
    invoice.amounts = read_booked_amounts(snapshot, invoice.invoice_number);
    if (invoice.amounts.variant == "CORRECTION_INVOICE")
        invoice.corrected_number = text_or(trimmed_at(snapshot, "invoice.preceding_number"), "?");
    return invoice;
}

void InvoiceReader::deduct(DatevInvoiceData& invoice, std::vector<DatevIssue>& warnings)
{
    const auto& number = invoice.invoice_number;
    if (!invoice.corrected_number.empty())
        warnings.push_back({"DATEV_CORRECTION_INVOICE",
            number + ": Die Korrekturrechnung ist mit ihrem Betrag gebucht. Bitte prüfen, ob die Rechnung "
                + invoice.corrected_number + ", die sie berichtigt, zurückzunehmen ist.",
            "invoice.preceding_number"});
    auto payments = invoice.amounts.payments_without_invoice;
    for (const auto& named : invoice.amounts.deducted_invoices) {
        const auto* down_payment = find_down_payment(named, number);
        if (!down_payment) {
            ++payments;
            continue;
        }
        invoice.amounts.blockers.insert(
            invoice.amounts.blockers.end(), down_payment->blockers.begin(), down_payment->blockers.end());
        auto& deduction = invoice.deductions.emplace_back(named, down_payment->rates);
        if (invoice.amounts.total.is_negative()) // the final invoice itself is taken back, and so is this
            for (auto& rate : deduction.rates)
                rate = {rate.vat_rate, -rate.net, -rate.tax, -rate.gross};
    }
    if (payments > 0)
        warnings.push_back({"DATEV_PREPAYMENT_WITHOUT_INVOICE",
            number
                + ": Eine Anzahlung nennt keine ausgestellte Abschlagsrechnung. Sie gilt als Zahlung, die "
                  "mit dem "
                  "Kontoauszug gebucht wird.",
            "prepayments"});
}

const BookedAmounts* InvoiceReader::find_down_payment(
    const std::string& number, const std::string& final_invoice)
{
    const auto row = by_number_.find(fold(number));
    if (row == by_number_.end() || row->second->number == final_invoice || !is_issued(row->second->status)
        || takes_revenue_back(row->second->type_code, row->second->variant))
        return nullptr;
    const auto& id = row->second->id;
    const auto known = down_payments_.find(id);
    if (known != down_payments_.end())
        return &known->second;
    auto& amounts = down_payments_[id];
    sales::read_documents(*job_.source.documents, sales::DocumentType::INVOICE, {id},
        [&](const std::string&, Json& snapshot) { amounts = read_booked_amounts(snapshot, number); });
    return &amounts;
}

}
