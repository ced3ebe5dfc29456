/*
 * Warns that an incoming invoice may already be stored under another document. It narrows the
 * other documents first by invoice number, then by sender, and describes the closest one left in a
 * German phrase. The sender is put together from the invoice XML and the document's record, in the
 * same way for both sides of the comparison.
 */
#include "einvoice/incoming/sent_before.h"

#include "database/rows.h"
#include "einvoice/incoming/finance_gate.h"
#include "einvoice/incoming/incoming_documents.h"
#include "einvoice/incoming/intake.h"
#include "einvoice/incoming/reader.h"
#include "einvoice/incoming/vendor_data.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/vendor_proposal.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

const Logger LOG("incoming_intake");

// "RE-2026/17" and "RE 2026-17" are one.
std::string plain_number(const Json& document)
{
    return letters_and_digits(text_at(document, "invoice_number"));
}

std::string describe_sent_before(const database::SQLiteStore& store, const std::string& document_id)
{
    const auto document = IncomingDocuments(store).get_incoming_document(document_id).value_or(Json());
    const auto number = plain_number(document);
    if (number.empty())
        return {};
    auto db = store.conn();
    // The query only leaves out documents without a number; the spelling is compared afterwards in
    // code. Its order matters: max_element below returns the first of equals, so the document
    // created last wins a tie.
    auto others = database::query(db,
        "SELECT id, source_type, invoice_number, invoice_date, vendor_number, vendor_name_raw"
        " FROM incoming_documents WHERE id <> ? AND invoice_number <> '' ORDER BY created_at DESC",
        {document_id});
    std::erase_if(others, [&](const Json& other) { return plain_number(other) != number; });
    if (others.empty())
        return {};

    const parties::Vendors vendors(store);
    const auto sender = sender_of(document);
    const auto known = parties::find_vendor(vendors, sender);
    // Two senders agree when their data match directly or when both lead to the same known vendor.
    // An empty result must not count as a match, or two unknown senders would pass for one.
    std::erase_if(others, [&](const Json& other) {
        const auto its_sender = sender_of(other);
        return !parties::is_same_vendor(sender, its_sender)
            && (known.empty() || parties::find_vendor(vendors, its_sender) != known);
    });
    if (others.empty())
        return {};

    const auto is_rejected = [&](const Json& other) {
        return read_finance_gate(store, text_at(other, "id")).acceptance == REJECTED_FOR_FINANCE;
    };
    // The pair compares the date first: a rejected invoice of the same date, (true, false), beats
    // an unrejected one of another date, (false, true).
    const auto closest = std::ranges::max_element(others, {}, [&](const Json& other) {
        return std::pair(
            text_at(other, "invoice_date") == text_at(document, "invoice_date"), !is_rejected(other));
    });
    const auto date = parse_date(text_at(*closest, "invoice_date"));
    return fmt::format("Rechnung {} von {}{}{}", text_at(*closest, "invoice_number"),
        text_or(trimmed_at(*closest, "vendor_name_raw"), sender.name), date ? " vom " + to_german(*date) : "",
        is_rejected(*closest) ? " (abgelehnt)" : "");
}

}

parties::Vendor sender_of(const Json& document)
{
    parties::Vendor vendor;
    try {
        if (const auto xml = received_xml(text_at(document, "id"), text_at(document, "source_type"));
            !xml.empty())
            vendor = vendor_of(read_invoice_file(xml));
    } catch (const std::exception& error) {
        LOG.info("No vendor data in the invoice: {}", error.what());
    }
    // The name in the XML goes before the one in the record. After a failed reading the vendor is
    // still empty here, so the record alone speaks.
    vendor.name = text_or(vendor.name, trimmed_at(document, "vendor_name_raw"));
    vendor.vendor_number = trimmed_at(document, "vendor_number");
    return vendor;
}

std::string find_sent_before(const database::SQLiteStore& store, const std::string& document_id) noexcept
{
    try {
        return describe_sent_before(store, document_id);
    } catch (const std::exception& error) {
        LOG.warning("Earlier invoices not compared: {}", error.what());
        return {};
    }
}

}
