#include "sales/steps/status_questions.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_identity.h"
#include "sales/document/document_ids.h"
#include "sales/document/invoice_kind.h"
#include "sales/document/invoice_worth.h"
#include "sales/document/lifecycle.h"
#include "sales/document/preceding.h"
#include "sales/document/snapshot_model.h"
#include "sales/form/adjustments.h"
#include "sales/form/form_export.h"
#include "sales/form/form_load.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/preceding_invoice.h"
#include "sales/store/sales_repository.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace orvedo::sales {

namespace {

constexpr const char* ORDERS[] = {"reference.source_oc_id", "reference.source_offer_id"};

// What the customer owes on the stored invoice: "119,00 EUR", or nothing.
std::string open_claim(const SalesRepository& repository, const std::string& number)
{
    const auto invoices = repository.list_invoices_for_archive_strict();
    const auto received = read_money_received(database::SQLiteStore(repository.db_path()), invoices);
    const auto claims = read_invoice_worths(invoices, received).invoices;
    for (size_t place = 0; place < invoices.size(); ++place)
        if (const auto open = claims[place].open(); invoices[place].id == number && open > 0)
            return fmt::format(
                "{} {}", format_money(static_cast<double>(open) / 100), invoices[place].currency);
    return {};
}

bool is_same_order(const Json& one, const Json& other)
{
    return std::ranges::any_of(ORDERS, [&](const char* path) {
        const auto order = trimmed_at(one, path);
        return !order.empty() && order == trimmed_at(other, path);
    });
}

struct DownPayment {
    const ArchiveRow& invoice;
    long long due; // cents
};

// Those that no other of the invoices takes off.
std::vector<DownPayment> undeducted(std::span<const ArchiveRow> invoices)
{
    const auto worths = read_invoice_worths(invoices, {});
    std::vector<long long> deducted(invoices.size());
    for (const auto& taking : worths.taken)
        deducted[taking.from] += taking.gross;
    std::vector<DownPayment> found;
    for (size_t place = 0; place < invoices.size(); ++place)
        if (const auto due = worths.invoices[place].due; invoices[place].variant == "DOWN_PAYMENT"
            && is_issued(invoices[place].status) && due > 0 && deducted[place] <= 0)
            found.push_back({invoices[place], due});
    return found;
}

// What the customer would owe beside this invoice for the same order: "AR-1 (119,00 EUR)".
std::vector<std::string> forgotten_down_payments(const SalesRepository& repository, const Json& invoice)
{
    const auto variant = resolve_invoice_kind(invoice).variant;
    const bool has_order = is_same_order(invoice, invoice);
    if (!has_order || (variant != "STANDARD" && variant != "FINAL_INVOICE"))
        return {};
    auto invoices = repository.list_invoices_for_archive_strict();
    const auto number = snapshot_primary_id(invoice);
    std::erase_if(invoices, [&](const ArchiveRow& row) { return row.id == number; });
    invoices.push_back(extract_archive_row(invoice, DocumentType::INVOICE));
    invoices.back().status = DocumentStatus::FINAL; // as if it were issued: only then it deducts
    std::vector<std::string> forgotten;
    for (const auto& [row, due] : undeducted(invoices))
        if (const auto stored = repository.load_document(DocumentType::INVOICE, row.id);
            stored && is_same_order(invoice, *stored))
            forgotten.push_back(fmt::format(
                "{} ({} {})", row.number, format_money(static_cast<double>(due) / 100), row.currency));
    return forgotten;
}

bool lacks_due_date(const Json& invoice)
{
    const auto row = extract_archive_row(invoice, DocumentType::INVOICE);
    return row.due_date.empty() && row.amount_due > 0 && !is_refund(row);
}

// A typing error would leave the cancelled invoice owed, and dunned.
bool names_unknown_invoice(const SalesRepository& repository, const Json& invoice)
{
    const auto variant = resolve_invoice_kind(invoice).variant;
    return (variant == "CANCELLATION_INVOICE" || variant == "CORRECTION_INVOICE" || variant == "CREDIT_NOTE")
        && flag_at(invoice, "invoice.preceding_number")
        && !find_issued_invoice(repository, trimmed_at(invoice, "invoice.preceding_number"));
}

std::string amount_text(const ArchiveRow& row)
{
    return fmt::format("{} {}", format_money(std::abs(row.amount)), row.currency);
}

// Why a cancellation would not bring the invoice that it names to nothing; else empty.
std::string fault_of_cancellation(const SalesRepository& repository, const Json& invoice)
{
    const auto named = resolve_invoice_kind(invoice).variant == "CANCELLATION_INVOICE"
        ? find_issued_invoice(repository, trimmed_at(invoice, "invoice.preceding_number"))
        : std::nullopt;
    if (!named)
        return {};
    const auto invoices = repository.list_invoices_for_archive_strict();
    const auto found = std::ranges::find(invoices, snapshot_primary_id(*named), &ArchiveRow::id);
    if (found == invoices.end())
        return {};
    const auto worths = read_invoice_worths(invoices, {});
    const auto place = size_t(found - invoices.begin());
    const auto& worth = worths.invoices[place];
    if (worth.is_cancelled)
        return fmt::format(
            "Die Rechnung {} ist schon storniert. Der Kunde bekäme ihren Betrag noch einmal.", found->number);
    if (worth.replaced_by)
        return fmt::format(
            "An die Stelle der Rechnung {0} ist die Korrekturrechnung {1} getreten. Soll nichts "
            "berechnet werden, ist {1} zu stornieren.",
            found->number, invoices[*worth.replaced_by].number);
    for (const auto& taking : worths.taken)
        if (const auto& by = worths.invoices[taking.by];
            taking.chain == place && !taking.whole && taking.gross > 0 && !by.is_cancelled && !by.replaced_by)
            return fmt::format(
                "Die Rechnung {0} zieht {1} als bezahlt ab. Ist {1} storniert, bezahlt der Kunde "
                "diesen Betrag nirgends.",
                invoices[taking.by].number, found->number);
    const auto own = amount_text(extract_archive_row(invoice, DocumentType::INVOICE));
    if (const auto cancelled = amount_text(*found); cancelled != own)
        return fmt::format("Storniert werden {}, die Rechnung {} lautet aber über {}. Der Unterschied bleibt "
                           "stehen.",
            own, found->number, cancelled);
    return {};
}

// Older versions took the tax of a discount from one rate alone. A copy that nobody has opened since still
// has their total.
std::string fault_of_total(const Json& invoice)
{
    if (list_at(invoice, "allowances").empty() && list_at(invoice, "charges").empty())
        return {};
    auto [form, parties, has_texts, error] = load_form(invoice);
    if (parties.company.small_business)
        apply_smallbusiness_defaults(form);
    const auto stored = format_money(number_at(invoice, "amounts.total_gross"));
    const auto right = format_money(form_totals(form).tax_inclusive);
    return !error.empty() || stored == right
        ? std::string()
        : fmt::format("Gespeichert ist ein Betrag von {}, richtig sind {}. Bitte die Rechnung im "
                      "Dokumenteditor öffnen und speichern.",
            stored, right);
}

// What would cost money once the invoice has left the house.
std::vector<std::string> facts_before_issuing(const SalesRepository& repository, const Json& invoice)
{
    std::vector<std::string> facts;
    if (names_unknown_invoice(repository, invoice))
        facts.push_back(fmt::format("Unter den ausgestellten Rechnungen gibt es keine mit der Nummer „{}“. "
                                    "Die genannte Rechnung bleibt deshalb offen und wird weiter angemahnt.",
            trimmed_at(invoice, "invoice.preceding_number")));
    for (auto& fault : {fault_of_total(invoice), fault_of_cancellation(repository, invoice)})
        if (!fault.empty())
            facts.push_back(fault);
    if (const auto forgotten = forgotten_down_payments(repository, invoice); !forgotten.empty())
        facts.push_back(fmt::format("Für denselben Auftrag sind schon Abschläge berechnet, die hier nicht "
                                    "abgezogen werden: {}. Der Kunde müsste sie zusätzlich bezahlen. "
                                    "Abziehen lassen sie sich im Dokumenteditor unter „Abschläge“.",
            join(forgotten, ", ")));
    if (lacks_due_date(invoice))
        facts.emplace_back("Das Datum „Fällig am“ fehlt. Ohne es wird die Rechnung nie überfällig und nicht "
                           "angemahnt.");
    return facts;
}

}

std::string question_before_status(
    const SalesRepository& repository, const Json& document, const std::string& to)
{
    const auto doc_type = normalize_doc_type(snapshot_doc_type(document));
    const auto from = normalize_status(document_status(document));
    if (from == to)
        return {};
    const bool is_invoice = doc_type == DocumentType::INVOICE;
    auto facts = is_invoice && !is_issued(from) && is_issued(to) ? facts_before_issuing(repository, document)
                                                                 : std::vector<std::string>();
    if (is_invoice && to == DocumentStatus::ARCHIVED)
        if (const auto open = open_claim(repository, snapshot_primary_id(document)); !open.empty())
            facts.push_back(fmt::format("Auf dieser Rechnung sind noch {} offen. Archiviert verschwindet sie "
                                        "aus den offenen Posten und wird nicht mehr angemahnt.",
                open));
    if (can_edit(doc_type, from) && !can_edit(doc_type, to))
        facts.push_back(fmt::format("„{}“ lässt sich nicht rückgängig machen: {} {} kann danach nicht mehr "
                                    "geändert werden.",
            get_status_label(to), get_doc_type_label(doc_type), snapshot_primary_id(document)));
    return facts.empty() ? std::string() : join(facts, "\n\n") + "\n\nFortfahren?";
}

}
