/*
 * Reads what the export needs to know of an invoice out of its stored snapshot, and lists what a
 * user should check about it. read_datev_invoice tries several paths per field, since snapshots
 * may keep the same fact in different places, and takes over the amounts already worked out in the
 * booked invoice. remarks_on afterwards works on that result alone.
 */
#include "exports/datev/invoice_data.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/files/artifact_store.h"
#include "sales/worth/preceding.h"

namespace orvedo::exports {

namespace {

// The first text that is not blank.
std::string first_of(const Json& snapshot, std::initializer_list<std::string_view> paths)
{
    // The order of the paths is their rank, and a blank text counts as missing.
    for (const auto path : paths)
        if (auto text = trimmed_at(snapshot, path); !text.empty())
            return text;
    return {};
}

}

DatevInvoiceData read_datev_invoice(
    const std::string& id, const Json& snapshot, BookedInvoice booked, const StoredFiles& files)
{
    DatevInvoiceData invoice;
    // The id serves as number until the snapshot gives one, so messages can name the invoice even
    // without details.
    invoice.doc_id = invoice.invoice_number = id;
    invoice.booked = std::move(booked);
    if (!snapshot.is_object()) {
        // Replaces the blockers that the amounts came with: without a snapshot this is the one
        // that matters.
        invoice.booked.amounts.blockers
            = {{"DATEV_INVOICE_DETAILS_MISSING", "Rechnungsdetails fehlen (" + id + ").", "invoice"}};
        return invoice;
    }
    invoice.snapshot_id = trimmed_at(snapshot, "meta.snapshot_id");
    invoice.invoice_number = text_or(sales::document_number(snapshot), id);
    // Cuts a time off: "2024-03-05T10:00" leaves "2024-03-05". A date that cannot be read leaves
    // the field empty, which the Mapper blocks.
    invoice.invoice_date = parse_date(sales::document_date(snapshot).substr(0, 10));
    // The end of a period goes before a single date of service.
    invoice.served_until
        = parse_date(first_of(snapshot, {"invoice.service_period_end", "invoice.service_date"}));
    invoice.currency = sales::document_currency(snapshot);
    invoice.mandant_label = first_of(snapshot, {"seller.company_name", "seller.name"});
    invoice.customer_number = first_of(snapshot,
        {"buyer.customer_number", "buyer.customer_id", "buyer.number", "customer.customer_number",
            "invoice.customer_no", "invoice.customer_number", "doc.customer_number"});
    invoice.customer_name
        = first_of(snapshot, {"buyer.name", "buyer.customer_name", "customer.name", "customer_name"});
    invoice.debtor_number = first_of(snapshot, {"buyer.datev_debtor_number", "buyer.debtor_number"});
    invoice.buyer = object_at(snapshot, "buyer");
    // Looked up by snapshot, so snapshot_id must be set before.
    invoice.xrechnung_status
        = files.artifact(invoice.snapshot_id, sales::KIND_XR_XML) ? XRECHNUNG_PRESENT : XRECHNUNG_MISSING;
    // The "?" keeps the field filled when the preceding number is missing, since remarks_on takes
    // an empty one to mean that nothing is corrected.
    if (invoice.booked.amounts.variant == "CORRECTION_INVOICE"
        && !flag_at(snapshot, sales::PrecedingEffect::PATH))
        invoice.corrected_number = text_or(trimmed_at(snapshot, "invoice.preceding_number"), "?");
    return invoice;
}

// Gives hints for the user and changes nothing on the invoice; both can apply to the same one.
std::vector<DatevIssue> remarks_on(const DatevInvoiceData& invoice)
{
    std::vector<DatevIssue> remarks;
    const auto& number = invoice.invoice_number;
    if (!invoice.corrected_number.empty())
        remarks.push_back({"DATEV_CORRECTION_INVOICE",
            number + ": Die Korrekturrechnung ist mit ihrem Betrag gebucht. Bitte prüfen, ob die Rechnung "
                + invoice.corrected_number + ", die sie berichtigt, zurückzunehmen ist.",
            "invoice.preceding_number"});
    if (invoice.booked.has_payment_without_invoice)
        remarks.push_back({"DATEV_PREPAYMENT_WITHOUT_INVOICE",
            number
                + ": Eine Anzahlung nennt keine ausgestellte Abschlagsrechnung. Sie gilt als Zahlung, die "
                  "mit dem Kontoauszug gebucht wird.",
            "prepayments"});
    return remarks;
}

}
