#include "sales/steps/change_status.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_identity.h"
#include "sales/document/document_ids.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/document/preceding.h"
#include "sales/rules/draft.h"
#include "sales/rules/final_check.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("workflow");

std::string name_of(const StatusChange& change)
{
    return fmt::format("{} {}", get_doc_type_label(change.doc_type), change.doc_id);
}

// Without them it would take back, or claim, more than the named invoice did. A difference has none.
void check_down_payments(const Json& document, const Json& named)
{
    const auto effect = preceding_effect(document, extract_archive_row(named, DocumentType::INVOICE));
    const bool is_whole = resolve_invoice_kind(document).variant == "CANCELLATION_INVOICE"
        || effect == PrecedingEffect::REPLACES;
    if (is_whole && list_at(document, "prepayments").empty() && !list_at(named, "prepayments").empty())
        throw InvalidDocument(fmt::format(
            "Die Rechnung {} verrechnet Abschläge, die hier fehlen. Bitte im Dokumenteditor unter "
            "„Abschläge“ dieselben eintragen.",
            snapshot_primary_id(named)));
}

// An invoice that corrects another one names an invoice, not the order it began with.
void check_preceding_invoice(const SalesRepository& repository, const Json& document)
{
    const auto number = trimmed_at(document, "invoice.preceding_number");
    if (number.empty())
        return;
    if (const auto named = find_issued_invoice(repository, number)) {
        check_down_payments(document, *named);
        return;
    }
    for (const auto* type : {DocumentType::OC, DocumentType::OFFER})
        if (repository.document_exists(type, number))
            throw InvalidDocument(fmt::format("Als vorherige Rechnung ist „{}“ eingetragen. Das ist keine "
                                              "Rechnung, sondern: {}.",
                number, get_doc_type_label(type)));
}

void check_contents(const SalesRepository& repository, const StatusChange& change, const Json& document)
{
    // An archived draft is as final as any other: it counts in revenue and books.
    const bool issues_invoice = change.doc_type == DocumentType::INVOICE && is_issued(change.to)
        && !is_issued(normalize_status(document_status(document)));
    if (change.to != DocumentStatus::FINAL && !issues_invoice)
        return;
    if (const auto missing = missing_for_final(document); !missing.empty())
        throw InvalidDocument(
            fmt::format("{} ist noch nicht vollständig:\n\n• {}\n\nBitte im "
                        "Dokumenteditor ergänzen, speichern und dann erneut auf „{}“ setzen.",
                name_of(change), join(missing, "\n• "), get_status_label(change.to)));
    if (change.doc_type == DocumentType::INVOICE)
        check_preceding_invoice(repository, document);
}

}

std::string status_refusal(const std::string& doc_type, const std::string& from, const std::string& to)
{
    const auto check = DocumentLifecycleManager::validate_status_transition(doc_type, from, to);
    return check.allowed ? std::string() : check.reason;
}

void change_status(SalesRepository& repository, const StatusChange& change)
{
    auto document = repository.load_document(change.doc_type, change.doc_id);
    if (!document)
        throw SalesError(fmt::format("{} konnte nicht geladen werden.", name_of(change)));
    // The caller's list may be older than what somebody else has stored.
    const auto stored = normalize_status(document_status(*document));
    if (stored == change.to)
        return;
    if (const auto refusal = status_refusal(change.doc_type, stored, change.to); !refusal.empty())
        throw SalesError(refusal);
    check_contents(repository, change, *document);

    LOG.info("{} {}: {} → {}", change.doc_type, short_document_id(change.doc_id), stored, change.to);
    const auto version = text_at(*document, "meta.snapshot_id");
    set_status(*document, change.to);
    set_path(*document, "meta.doc_type", change.doc_type);
    set_path(*document, "meta.status_updated_at", local_now_iso());
    repository.save_document_snapshot(*document, {change.doc_type, version, true});
    const auto now = repository.load_document(change.doc_type, change.doc_id);
    const auto found = now ? normalize_status(document_status(*now)) : std::string();
    if (found != change.to)
        throw StatusNotStored(fmt::format("Der Status wurde nicht korrekt gespeichert.\n\n"
                                          "Erwartet: {}\nAktuell: {}\n\n"
                                          "Bitte versuchen Sie es erneut oder prüfen Sie die Log-Dateien.",
            get_status_label(change.to), now ? get_status_label(found) : "—"));
}

}
