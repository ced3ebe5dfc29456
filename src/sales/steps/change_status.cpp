/*
 * Moves a document from one status to another and refuses with a German message where that is not
 * allowed. change_status loads the stored document, has enter_status judge and mark it, saves it
 * and reads it back to see whether the status arrived. enter_status asks the lifecycle first and
 * the contents second, and writes to the document only after both agreed. For invoices the
 * contents include the invoice that they name as the preceding one, whose down payments have to
 * fit the new document.
 */
#include "sales/steps/change_status.h"

#include "foundation/event_log.h"
#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/invoice_among_others.h"
#include "sales/files/artifact_store.h"
#include "sales/rules/draft.h"
#include "sales/rules/final_check.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"
#include "sales/worth/preceding.h"
#include "sales/worth/settlement.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

const Logger LOG("workflow");

std::string name_of(const std::string& doc_type, const std::string& doc_id)
{
    return fmt::format("{} {}", get_doc_type_label(doc_type), doc_id);
}

// Whoever takes back the last of an invoice cancels the whole. What was paid at the counter, or in
// advance without an invoice, has gone back with each part.
bool is_cancelled_part(const SalesRepository& repository, const Json& cancellation, const Json& invoice)
{
    // Places the cancellation among the other invoices; `named` is the place of the invoice that
    // it takes back, and without one there is nothing to be a part of.
    const InvoiceAmongOthers all(repository, cancellation);
    if (!all.named)
        return false;
    const auto& named = all.rows[*all.named];
    // A cancellation may carry its amounts with a minus, so the size is compared without the sign.
    const auto cancelled = std::abs(signed_cents(all.own, all.own.gross));
    const bool was_paid_before = named.variant == "STANDARD" && settle(invoice).is_paid()
        && !all.deducted_without_number(named).empty();
    // Less than the invoice is a part, unless it is exactly what its chain still amounts to. With
    // an invoice of 1000 and a chain that stands at 600, taking back 300 is a part and taking back
    // 600 is not. If the invoice was paid beforehand without a number, 600 remains a part as well.
    return cancelled < signed_cents(named, named.gross)
        && (was_paid_before || cancelled != all.sum_of(all.chains.chain_of(*all.named)));
}

// Without them it would take back, or claim, more than the named invoice did. A difference has none, nor has
// a part.
void check_down_payments(const SalesRepository& repository, const Json& document, const Json& named)
{
    // Where neither document deducts anything, there is nothing to compare, and the costlier look
    // at the other invoices is spared.
    const bool deducts = !list_at(document, "prepayments").empty();
    if (!deducts && list_at(named, "prepayments").empty())
        return;
    const auto effect = preceding_effect(document, extract_archive_row(named, DocumentType::INVOICE));
    const bool cancels = resolve_invoice_kind(document).variant == "CANCELLATION_INVOICE";
    const bool is_part = cancels && is_cancelled_part(repository, document, named);
    // A mere difference or a partial cancellation must not deduct again what the named invoice has
    // already deducted.
    if (deducts && (effect == PrecedingEffect::CHANGES || is_part))
        throw InvalidDocument(
            fmt::format("{} Rechnung {}: Die Abschläge hat sie schon verrechnet. Bitte im Dokumenteditor "
                        "unter „Abschläge“ entfernen.",
                is_part ? "Storniert wird nur ein Teil der" : "Berechnet wird nur der Unterschied zur",
                snapshot_primary_id(named)));
    // The opposite case: whoever takes back or replaces the whole invoice has to repeat its
    // deductions. A partial cancellation without any is fine.
    if (!deducts && !is_part && (cancels || effect == PrecedingEffect::REPLACES))
        throw InvalidDocument(fmt::format(
            "Die Rechnung {} verrechnet Abschläge, die hier fehlen. Bitte im Dokumenteditor unter "
            "„Abschläge“ dieselben eintragen.",
            snapshot_primary_id(named)));
}

// Answers the invoice at the root of a correction, or nothing when the correction names none that
// is known or it cannot be loaded.
std::optional<Json> find_corrected(const SalesRepository& repository, const Json& correction)
{
    const InvoiceAmongOthers all(repository, correction);
    return all.named ? repository.load_document(DocumentType::INVOICE, all.rows[all.corrected()].id)
                     : std::nullopt;
}

// An invoice that corrects another one names an invoice, not the order it began with.
void check_preceding_invoice(const SalesRepository& repository, const Json& document)
{
    const auto number = trimmed_at(document, "invoice.preceding_number");
    if (number.empty())
        return;
    if (const auto named = find_issued_invoice(repository, number)) {
        // If the named invoice states only a difference itself, its deductions say little about
        // the whole. A further correction is then held against the invoice that was corrected in
        // the first place, and against the named one if that cannot be found.
        const bool names_difference = resolve_invoice_kind(document).variant == "CORRECTION_INVOICE"
            && text_at(*named, PrecedingEffect::PATH) == PrecedingEffect::CHANGES;
        const auto invoice = names_difference ? find_corrected(repository, document) : named;
        check_down_payments(repository, document, invoice.value_or(*named));
        return;
    }
    // The number belongs to no issued invoice. It is refused when a confirmation or an offer bears
    // it; a number that is unknown altogether passes, as the invoice may have been written
    // elsewhere.
    for (const auto* type : {DocumentType::OC, DocumentType::OFFER})
        if (repository.document_exists(type, number))
            throw InvalidDocument(fmt::format("Als vorherige Rechnung ist „{}“ eingetragen. Das ist keine "
                                              "Rechnung, sondern: {}.",
                number, get_doc_type_label(type)));
}

// A cancellation repeats what was issued, with all that it lacked.
std::vector<std::string> missing_anew(const SalesRepository& repository, const Json& document)
{
    auto missing = missing_for_final(document);
    if (!missing.empty() && resolve_invoice_kind(document).variant == "CANCELLATION_INVOICE")
        if (const auto named
            = find_issued_invoice(repository, trimmed_at(document, "invoice.preceding_number"))) {
            const auto lacked = missing_for_final(*named);
            // Only what the named invoice lacked too is forgiven. If that one lacked A, and the
            // cancellation lacks A and B, B is still reported.
            std::erase_if(
                missing, [&](const std::string& name) { return std::ranges::count(lacked, name) > 0; });
        }
    return missing;
}

void check_contents(const SalesRepository& repository, const Json& document, const std::string& to)
{
    const auto doc_type = document_type(document);
    // Completeness comes first, so the preceding invoice is looked at only for a document that
    // lacks nothing.
    if (const auto missing = missing_anew(repository, document); !missing.empty())
        throw InvalidDocument(fmt::format("{} ist noch nicht vollständig:\n\n• {}\n\nBitte im "
                                          "Dokumenteditor ergänzen und dann erneut auf „{}“ setzen.",
            name_of(doc_type, snapshot_primary_id(document)), join(missing, "\n• "), get_status_label(to)));
    if (doc_type == DocumentType::INVOICE)
        check_preceding_invoice(repository, document);
}

}

std::string status_refusal(const std::string& doc_type, const std::string& from, const std::string& to)
{
    const auto check = DocumentLifecycleManager::validate_status_transition(doc_type, from, to);
    return check.allowed ? std::string() : check.reason;
}

void enter_status(const SalesRepository& repository, Json& document, const std::string& to)
{
    // The present status is normalised, `to` is not: callers have to pass it in its normalised
    // spelling, or the comparison below misses an equal one.
    const auto from = normalize_status(document_status(document));
    if (from == to)
        return;
    if (const auto refusal = status_refusal(document_type(document), from, to); !refusal.empty())
        throw SalesError(refusal);
    // An archived draft is as final as any other: it counts in revenue and books.
    const bool issues_invoice
        = document_type(document) == DocumentType::INVOICE && is_issued(to) && !is_issued(from);
    // FINAL is checked for any type of document. An invoice is also checked when it first becomes
    // issued by another way, but not again when it moves on from one issued status to another that
    // is not FINAL.
    if (to == DocumentStatus::FINAL || issues_invoice)
        check_contents(repository, document, to);
    set_status(document, to);
    const auto now = local_now_iso();
    set_path(document, "meta.status_updated_at", now);
    // Happens on leaving the draft only, so later changes of status keep the time of issue. The
    // files are looked up by the snapshot id that the document bears at this moment, which is
    // still that of the draft when it comes from change_status.
    if (from == DocumentStatus::DRAFT) {
        set_path(document, "meta.issued_at", now);
        set_path(document, DRAFT_FILES, list_artifact_ids(text_at(document, "meta.snapshot_id")));
    }
}

void change_status(
    SalesRepository& repository, const StatusChange& change, const std::function<void(Json&)>& complete)
{
    const auto name = name_of(change.doc_type, change.doc_id);
    auto document = repository.load_document(change.doc_type, change.doc_id);
    if (!document)
        throw SalesError(fmt::format("{} konnte nicht geladen werden.", name));
    const auto version = text_at(*document, "meta.snapshot_id");
    // An empty version means that the caller does not know which one the user saw, and skips this
    // check.
    if (!change.version.empty() && change.version != version)
        throw SalesError(fmt::format("{} wurde inzwischen an anderer Stelle geändert.\n\nBitte laden Sie das "
                                     "Dokument neu und prüfen Sie es noch einmal.",
            name));
    // The caller's list may be older than what somebody else has stored.
    const auto stored = normalize_status(document_status(*document));
    // Nothing is completed, checked or saved when the status is already there, so a repeated click
    // does no harm.
    if (stored == change.to)
        return;
    if (complete)
        complete(*document);
    // enter_status takes the type from the document, and lifecycle and invoice checks depend on
    // it. It is set after `complete`, which is free to change the document.
    set_path(*document, "meta.doc_type", change.doc_type);
    enter_status(repository, *document, change.to);

    LOG.info("{} {}: {} → {}", change.doc_type, short_document_id(change.doc_id), stored, change.to);
    // Hands over the version that was loaded above, not the one of the caller, which may be empty.
    repository.save_document_snapshot(*document, {change.doc_type, version, true});
    const auto now = repository.load_document(change.doc_type, change.doc_id);
    // A document that cannot be read back gives an empty status and so counts as not stored.
    const auto found = now ? normalize_status(document_status(*now)) : std::string();
    if (found != change.to)
        throw StatusNotStored(fmt::format("Der Status wurde nicht korrekt gespeichert.\n\n"
                                          "Erwartet: {}\nAktuell: {}\n\n"
                                          "Bitte versuchen Sie es erneut oder prüfen Sie die Log-Dateien.",
            get_status_label(change.to), now ? get_status_label(found) : "—"));
}

}
