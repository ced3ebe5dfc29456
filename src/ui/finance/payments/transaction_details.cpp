/*
 * Turns a stored bank transaction into captioned lines for display. describe_transaction() works
 * on the transaction's JSON alone: fixed lines first, then a second block with the DKB columns or,
 * failing these, the remaining references. read_transaction_details() loads the transaction by its
 * id, has it described and adds an entry for each linked document, whose number
 * linked_document_number() finds.
 */
#include "ui/finance/payments/transaction_details.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_links.h"
#include "finance/bank/bank_transactions.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/archive_row.h"
#include "sales/document/lifecycle.h"
#include "ui/finance/payments/feed_rows.h"

#include <fmt/format.h>

namespace orvedo::ui {

namespace {

constexpr const char* DKB_PROFILE = "dkb_umsatzliste_v1";

// Where the bank's own columns stand: imported ones under their name, older ones among the parser's notes.
struct DkbField {
    // Key in the "dkb" object of the references.
    const char* name;
    // Key in their "parser_refs" object.
    const char* older_name;
    const char* caption;
};
constexpr DkbField DKB_FIELDS[] = {
    {"status", "status_raw", "Status:"},
    {"umsatztyp", "umsatztyp_raw", "Umsatztyp:"},
    {"zahlungspflichtige", "zahlungspflichtige_raw", "Zahlungspflichtige*r:"},
    {"zahlungsempfaenger", "zahlungsempfaenger_raw", "Zahlungsempfänger*in:"},
    {"kundenreferenz", "kundenreferenz_raw", "Kundenreferenz:"},
    {"mandatsreferenz", "mandatsreferenz_raw", "Mandatsreferenz:"},
    {"glaeubiger_id", "glaeubiger_id_raw", "Gläubiger-ID:"},
    {"iban_raw", "counterparty_iban_raw", "IBAN (roh):"},
};

// Lower case and trimmed, so that it can be compared with DKB_PROFILE directly.
std::string profile_id(const Json& refs)
{
    return to_lower(trimmed(first_text(refs, {"csv_profile_id", "parser_refs.csv_profile_id"})));
}

std::vector<InfoLine> dkb_lines(const Json& refs)
{
    const auto& stored = object_at(refs, "dkb");
    std::vector<InfoLine> lines;
    for (const auto& field : DKB_FIELDS) {
        // The place is chosen for the whole record, not field by field: once "dkb" has a single
        // entry, a field missing there is not looked up in "parser_refs".
        auto value = stored.empty() ? trimmed_at(object_at(refs, "parser_refs"), field.older_name)
                                    : trimmed_at(stored, field.name);
        if (!value.empty())
            lines.push_back({field.caption, std::move(value)});
    }
    return lines;
}

std::vector<InfoLine> other_references(const Json& refs)
{
    std::vector<InfoLine> lines;
    // Nested objects and arrays are skipped, so "parser_refs" does not turn up as a line of raw
    // JSON. {"a": "x", "b": {"c": 1}} gives the one line "a:" with "x".
    for (const auto& [key, value] : refs.items())
        if (auto text = trimmed(as_text(value)); !value.is_structured() && !text.empty())
            lines.push_back({key + ":", std::move(text)});
    return lines;
}

}

std::string csv_profile_label(const Json& refs)
{
    if (profile_id(refs) == DKB_PROFILE)
        return "DKB CSV";
    return trimmed(
        first_text(refs, {"csv_profile_label", "csv_profile_name", "parser_refs.csv_profile_name"}));
}

TransactionDetails describe_transaction(const Json& transaction)
{
    // Missing or unreadable references become an empty object. Valid JSON may still be an array or
    // a number, hence the second test: items() and the lookups by key below count on an object.
    auto refs = parse_json(text_at(transaction, "refs_json")).value_or(Json::object());
    if (!refs.is_object())
        refs = Json::object();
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
    // The lines above appear even when their value is empty; those added here do not.
    const auto add = [&](const char* caption, const std::string& value) {
        if (!value.empty())
            details.lines.push_back({caption, value});
    };
    add("Importprofil:", csv_profile_label(refs));
    const auto reference = trimmed_at(refs, "bank_reference");
    add("Bankreferenz:", reference);

    // The profile alone is enough, because older imports have no "dkb" object and keep the columns
    // in "parser_refs".
    if (!object_at(refs, "dkb").empty() || profile_id(refs) == DKB_PROFILE) {
        details.more_title = "DKB Felder:";
        details.more = dkb_lines(refs);
    }
    // Also reached when the DKB block found no values; its title is then replaced. A bank
    // reference is already among the lines and keeps this fallback away.
    if (details.more.empty() && reference.empty()) {
        details.more_title = "Referenzen:";
        details.more = other_references(refs);
    }
    return details;
}

std::string linked_document_number(const database::SQLiteStore& store,
    const sales::SalesRepository& repository, const std::string& target_type, const std::string& target_id)
{
    // Whatever is not an incoming document is looked up as an outgoing invoice. On both ways a
    // document that cannot be found is shown by its id, so the link stays recognisable.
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
    // An unknown id gives empty details, without even the fixed captions.
    const auto transaction = finance::BankTransactions(store).get_bank_transaction(transaction_id);
    if (!transaction)
        return {};
    auto details = describe_transaction(*transaction);
    for (const Json& link : finance::BankLinks(store).get_links_for_bank_tx(transaction_id)) {
        const auto type = text_at(link, "target_type");
        const auto id = text_at(link, "target_id");
        // The preview belongs to the first link. The test has to come before push_back(), after
        // which the list is no longer empty.
        if (details.links.empty())
            details.preview = target_preview(repository, type, id);
        // An amount of 12.5 is written as "12.50". Of the creation time the first ten characters
        // stay, which in an ISO timestamp are the date.
        details.links.push_back(
            {{"type", type}, {"number", linked_document_number(store, repository, type, id)},
                {"amount", fmt::format("{:.2f}", number_at(link, "mapped_amount"))},
                {"date", text_at(link, "created_at").substr(0, 10)}});
    }
    return details;
}

}
