/*
 * Merges two sources into one list for display: the events of the document itself and the audit of
 * payments linked to it. Both are turned into rows of time, action and details, then sorted
 * together. A source that fails is logged and leaves out its rows, so the list may be incomplete
 * without the caller being told.
 */
#include "finance/incoming/receipt_history.h"

#include "einvoice/incoming/incoming_documents.h"
#include "finance/bank/bank_terms.h"
#include "finance/bank/payment_audit.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::finance {

namespace {

const Logger LOG("incoming_history");

// Limits the document's own events; the payment audit is read without this limit.
constexpr int MOST_EVENTS = 300;
constexpr size_t MOST_FIELDS = 8;

struct EventName {
    std::string_view type;
    const char* text;
};
// Keys are in lower case, as event_text() lowers the type before it searches. Both vendor events
// that receipt_changes.cpp writes, "vendor_assigned" and "assigned_vendor", read the same to the
// user.
constexpr EventName EVENT_NAMES[] = {
    {"captured", "Erfasst"},
    {"updated", "Aktualisiert"},
    {"validated", "Validiert"},
    {"accepted_for_finance", "Für Finanzen freigegeben"},
    {"rejected_for_finance", "Abgelehnt"},
    {"manual_metadata_started", "Manuelle Metadaten gestartet"},
    {"manual_metadata_saved", "Manuelle Metadaten gespeichert"},
    {"vendor_assigned", "Lieferant zugeordnet"},
    {"assigned_vendor", "Lieferant zugeordnet"},
    {"metadata_copied_from_bank_tx", "Daten aus Bankbuchung übernommen"},
};

std::string event_text(const std::string& event_type)
{
    const auto type = to_lower(trimmed(event_type));
    const auto* found = std::ranges::find(EVENT_NAMES, std::string_view(type), &EventName::type);
    // An unknown type is shown in lower case, an empty one as "Event".
    return found == std::end(EVENT_NAMES) ? text_or(type, "Event") : found->text;
}

// Further names are dropped without a sign that there were more.
std::string first_fields(const Json& meta, const char* key)
{
    std::vector<std::string> names;
    for (const auto& name : list_at(meta, key))
        if (names.size() < MOST_FIELDS)
            names.push_back(as_text(name));
    return join(names, ", ");
}

// The metadata of an assigned vendor 70001 give "Quelle: incoming_assign_vendor | Lieferant-Nr:
// 70001". Parts without text vanish together with their label.
std::string details_of(const Json& meta)
{
    const auto status = to_upper(text_or(trimmed_at(meta, "validation_status"), trimmed_at(meta, "status")));
    // `status` may hold a state of another kind. A value like "CAPTURED" is no validation result
    // and is left out.
    const bool is_light = status == "GREEN" || status == "YELLOW" || status == "RED";
    // The HTML report goes first. Of its path the row shows just the file name.
    const auto report = first_text(meta, {"report_html_path", "report_path"});
    const std::pair<const char*, std::string> parts[] = {
        {"Status: ", is_light ? einvoice::validation_text(status) : ""},
        {"Beleg-Nr: ", trimmed_at(meta, "invoice_number")},
        {"Report: ", from_path(to_path(report).filename())},
        {"Quelle: ", trimmed_at(meta, "source")},
        {"Felder: ", first_fields(meta, "changed_fields")},
        {"Übernommen: ", first_fields(meta, "copied_fields")},
        {"Lieferant-Nr: ", trimmed_at(meta, "vendor_number")},
    };
    std::vector<std::string> texts;
    for (const auto& [label, text] : parts)
        if (!text.empty())
            texts.push_back(label + text);
    return text_or(join(texts, " | "), "—");
}

std::string details_of_link(const Json& event)
{
    // A number is written with two decimals, 119.5 as "119.50"; other content appears as its text,
    // and a missing amount as a dash.
    const auto& amount = get_path(event, "details.amount");
    const auto link = text_at(event, "details.link_id");
    return fmt::format("Transaktion-ID: {}, Betrag: {}{}", text_at(event, "entity_id"),
        amount.is_number() ? fmt::format("{:.2f}", amount.get<double>()) : text_or(as_text(amount), "—"),
        link.empty() ? "" : fmt::format(" (Link: {})", link));
}

// One source that cannot be read leaves the other.
template <class Read>
void try_to_read(const char* what, Read read)
{
    // Rows added before the failure stay in the list.
    try {
        read();
    } catch (const std::exception& error) {
        LOG.warning("{}: {}", what, error.what());
    }
}

}

std::vector<ReceiptHistoryRow> read_receipt_history(
    const database::SQLiteStore& store, const std::string& document_id)
{
    std::vector<ReceiptHistoryRow> rows;
    try_to_read("events", [&] {
        for (const auto& event :
            einvoice::IncomingDocuments(store).list_incoming_document_events(document_id, {}, MOST_EVENTS))
            rows.push_back(
                {text_at(event, "ts"), event_text(text_at(event, "event_type")), details_of(event["meta"])});
    });
    try_to_read("payment links", [&] {
        for (const auto& event :
            PaymentAuditService(store).get_payment_audit_for_target(TARGET_TYPE_INCOMING_DOC, document_id))
            rows.push_back({text_at(event, "ts_utc"), text_or(text_at(event, "action"), "payment_event"),
                details_of_link(event)});
    });
    // Compares the times as text, which gives the right order as long as both sources write them
    // in the same format. Being stable, it keeps document events before payment events of the same
    // time.
    std::ranges::stable_sort(rows, std::greater(), &ReceiptHistoryRow::ts);
    return rows;
}

}
