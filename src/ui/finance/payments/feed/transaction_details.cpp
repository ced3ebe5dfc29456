/*
 * Turns a stored bank transaction into captioned lines and adds the documents that it is linked
 * to. Reading starts with the transaction itself, has its lines described without any database
 * access, and then walks its links, looking up a number for each one. The preview source comes
 * from the first link.
 */
#include "ui/finance/payments/feed/transaction_details.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "finance/bank/booking_refs.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/worth/archive_row.h"
#include "ui/finance/payments/feed/feed_rows.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

std::vector<InfoLine> info_lines(const std::vector<finance::BookingRefs::Field>& fields)
{
    std::vector<InfoLine> lines;
    for (const auto& [caption, value] : fields)
        lines.push_back({caption, value});
    return lines;
}

}

// The first six lines are there even when their values are empty, so the block keeps its shape;
// the import profile and bank reference are added only when they have a value. The BIC brings its
// own separator along, so an IBAN without one ends cleanly.
TransactionDetails describe_transaction(const Json& transaction)
{
    const finance::BookingRefs refs(transaction);
    const auto bic = text_at(transaction, "counterparty_bic");
    TransactionDetails details;
    details.lines = {
        {"Betrag:", money_text(number_at(transaction, "amount"), text_at(transaction, "currency"))},
        {"Buchungsdatum:", text_at(transaction, "booking_date")},
        {"Valuta:", text_at(transaction, "value_date")},
        {"Name:", text_at(transaction, "counterparty_name")},
        {"IBAN:", text_at(transaction, "counterparty_iban") + (bic.empty() ? "" : " / BIC: " + bic)},
        {"Verwendungszweck:", text_at(transaction, "purpose")},
    };
    const auto add = [&](const char* caption, const std::string& value) {
        if (!value.empty())
            details.lines.push_back({caption, value});
    };
    details.import_profile = refs.profile_label();
    add("Importprofil:", details.import_profile);
    const auto reference = refs.bank_reference();
    add("Bankreferenz:", reference);

    // DKB fields take precedence. The other references fill in only when there is neither a DKB
    // field nor a bank reference; with a bank reference alone, the second block stays without
    // title and lines.
    if (auto fields = refs.dkb_fields(); !fields.empty()) {
        details.more_title = "DKB Felder:";
        details.more = info_lines(fields);
    } else if (reference.empty()) {
        details.more_title = "Referenzen:";
        details.more = info_lines(refs.others());
    }
    return details;
}

// Any type that does not count as incoming is looked up as an invoice. A document that cannot be
// loaded is shown by its id, so a link to it still has something to display.
std::string linked_document_number(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& target_type, const std::string& target_id)
{
    if (finance::is_incoming_bank_link_target_type(target_type)) {
        const auto document = einvoice::IncomingDocuments(store).get_incoming_document(target_id);
        return document ? text_or(trimmed_at(*document, "invoice_number"), target_id) : target_id;
    }
    const auto invoice = repository.load_document(sales::DocumentType::INVOICE, target_id);
    return invoice ? sales::extract_archive_row(*invoice, sales::DocumentType::INVOICE).number : target_id;
}

TransactionDetails read_transaction_details(
    const database::SQLiteStore& store, const sales::SalesRepository& repository, long long transaction_id)
{
    const auto transaction = finance::BankTransactions(store).get_bank_transaction(transaction_id);
    if (!transaction)
        return {};
    auto details = describe_transaction(*transaction);
    // The preview must be taken before the link is appended, because the empty list is what marks
    // the first one. An amount of 119.5 becomes "119.50", and the date keeps the first ten
    // characters of the creation time; a shorter or empty text passes through whole.
    for (const Json& link : finance::BankLinks(store).get_links_for_bank_tx(transaction_id)) {
        const auto type = text_at(link, "target_type");
        const auto id = text_at(link, "target_id");
        if (details.links.empty())
            details.preview = target_preview(repository, type, id);
        details.links.push_back({{"type", type}, {"target_id", id},
            {"number", linked_document_number(store, repository, type, id)},
            {"amount", fmt::format("{:.2f}", number_at(link, "mapped_amount"))},
            {"date", text_at(link, "created_at").substr(0, 10)}});
    }
    return details;
}

}
