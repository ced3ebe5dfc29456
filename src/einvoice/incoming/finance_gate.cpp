/*
 * Decides whether a received e-invoice may be released for finance, rejected or deleted, and
 * records the first two decisions as events. read_finance_gate derives the present state from the
 * document's events at each call. The refusal functions compare a document with such a gate and
 * touch no storage themselves. accept_for_finance and reject_for_finance go through decide, which
 * reads document and gate afresh and appends an event when the refusal is empty; as the newest
 * decision, this event then is the new state.
 */
#include "einvoice/incoming/finance_gate.h"

#include "einvoice/incoming/incoming_documents.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"

#include <algorithm>

namespace orvedo::einvoice {

namespace {

struct Term {
    std::string_view code;
    const char* text;
};
constexpr Term ACCEPTANCES[] = {
    {"", "Ausstehend"},
    {PENDING_ACCEPTANCE, "Ausstehend"},
    {ACCEPTED_FOR_FINANCE, "Freigegeben"},
    {REJECTED_FOR_FINANCE, "Abgelehnt"},
};
constexpr Term VALIDATIONS[]
    = {{"GREEN", "Grün"}, {"YELLOW", "Gelb"}, {"RED", "Rot"}, {"NO_XML_ATTACHMENT", "Kein XML-Anhang"}};

bool is_einvoice(const Json& document)
{
    return IncomingDocuments::is_erechnung_incoming_source_type(text_at(document, "source_type"));
}

// 2026-01-31T09:15:00
std::string utc_seconds()
{
    auto time = utc_now_iso();
    time.pop_back();
    return time;
}

// Asks again at the last moment: a colleague may have decided meanwhile.
template <class Refusal, class Meta>
std::string decide(const database::SQLiteStore& store, const std::string& document_id, const char* event,
    Refusal refusal, Meta meta)
{
    IncomingDocuments documents(store);
    const auto document = documents.get_incoming_document(document_id);
    // A document that no longer exists goes in as null, which has no id, so the refusal's first
    // test answers for it and no event is appended.
    const auto reason = refusal(document.value_or(Json()), read_finance_gate(store, document_id));
    if (reason.empty())
        documents.append_incoming_document_event(document_id, event, meta);
    return reason;
}

}

FinanceGate read_finance_gate(const database::SQLiteStore& store, const std::string& document_id)
{
    const IncomingDocuments documents(store);
    return {documents.get_incoming_finance_acceptance_state(document_id),
        documents.get_latest_incoming_validation_status(document_id),
        !documents.list_incoming_document_events(document_id, {"accepted_for_finance"}, 1).empty()};
}

std::string acceptance_text(std::string_view acceptance)
{
    const auto code = to_upper(trimmed(acceptance));
    // Blanks and case do not matter, and a code that is not in the table comes back normalised: "
    // on_hold " gives "ON_HOLD".
    const auto* found = std::ranges::find(ACCEPTANCES, std::string_view(code), &Term::code);
    return found == std::end(ACCEPTANCES) ? code : found->text;
}

std::string validation_text(std::string_view validation)
{
    const auto code = to_upper(trimmed(validation));
    const auto* found = std::ranges::find(VALIDATIONS, std::string_view(code), &Term::code);
    return found == std::end(VALIDATIONS) ? "—" : found->text;
}

std::string refusal_to_accept(const Json& document, const FinanceGate& gate)
{
    if (trimmed_at(document, "id").empty())
        return "Kein gültiger Belegkontext.";
    if (!is_einvoice(document))
        return "Nur E-Rechnungs-Eingänge können aus der Inbox übernommen werden.";
    if (gate.validation != "GREEN")
        return "Übernahme nur bei Validierungsstatus Grün möglich.";
    // A rejected invoice passes this test: a later release outweighs the rejection.
    if (gate.acceptance == ACCEPTED_FOR_FINANCE)
        return "Dieser Eingang ist bereits für Finanzen freigegeben.";
    return {};
}

std::string refusal_to_reject(const Json& document, const FinanceGate& gate)
{
    if (trimmed_at(document, "id").empty())
        return "Kein gültiger Belegkontext.";
    if (!is_einvoice(document))
        return "Nur E-Rechnungs-Eingänge können abgelehnt werden.";
    // The validation plays no part here, and a released invoice may still be rejected.
    if (gate.acceptance == REJECTED_FOR_FINANCE)
        return "Dieser Eingang ist bereits als abgelehnt markiert.";
    return {};
}

std::string refusal_to_delete(const Json& document, const FinanceGate& gate)
{
    if (trimmed_at(document, "id").empty())
        return "Kein Eingang ausgewählt.";
    if (!is_einvoice(document))
        return "Nur importierte E-Rechnungs-Eingänge sind hier löschbar.";
    if (gate.acceptance == ACCEPTED_FOR_FINANCE)
        return "Freigegebene Eingänge können nicht gelöscht werden.";
    // Accepted, then rejected: acceptance is REJECTED_FOR_FINANCE by now, so the test above lets
    // it pass, but was_released is still true and refuses.
    if (gate.was_released)
        return "Der Eingang war schon für Finanzen freigegeben und muss aufbewahrt werden.";
    return {};
}

std::string accept_for_finance(
    const database::SQLiteStore& store, const std::string& document_id, const std::string& source)
{
    // GREEN can be a constant here, because refusal_to_accept refuses other validation results
    // before the event is appended.
    return decide(store, document_id, "accepted_for_finance", refusal_to_accept,
        Json{{"source", source}, {"validation_status", "GREEN"}, {"accepted_at", utc_seconds()}});
}

std::string reject_for_finance(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& source, const std::string& reason)
{
    return decide(store, document_id, "rejected_for_finance", refusal_to_reject,
        Json{{"source", source}, {"rejected_at", utc_seconds()}, {"reason", reason}});
}

}
