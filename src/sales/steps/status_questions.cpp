/*
 * Decides what a person is told before a document changes its status, and words it as one German
 * question. facts_before_status compares the former status, still held in the document, with the
 * wanted one and gathers facts for that step. question_before_status takes those facts, adds a
 * warning when the step ends editing, and joins everything. Both must run before the new status is
 * written into the document, or they would see no change. An empty result means there is nothing
 * to ask.
 */
#include "sales/steps/status_questions.h"

#include "foundation/json_access.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "parties/companies.h"
#include "sales/document/doc_vocabulary.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/legal_name.h"
#include "sales/document/lifecycle.h"
#include "sales/facts/issuing_facts.h"
#include "sales/facts/source_facts.h"
#include "sales/store/invoice_claims.h"
#include "sales/store/sales_repository.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// What the customer owes on the stored invoice: "119,00 EUR", or nothing.
std::string open_claim(const SalesRepository& repository, const std::string& number)
{
    const auto invoices = repository.list_invoices_for_archive_strict();
    const database::SQLiteStore store(repository.db_path(), {.read_only = true});
    const auto received = read_money_received(store, invoices);
    const auto claims = read_invoice_worths(invoices, received).invoices;
    // claims is matched to invoices by position, so neither list may be sorted or filtered in
    // between. Amounts are in cents: 11900 becomes 119,00. A settled or overpaid invoice has no
    // positive rest and gives an empty text.
    for (size_t place = 0; place < invoices.size(); ++place)
        if (const auto open = claims[place].open(); invoices[place].id == number && open > 0)
            return fmt::format(
                "{} {}", format_money(static_cast<double>(open) / 100), invoices[place].currency);
    return {};
}

// "Rechnung RE-7 vom 31.12.2026 an Schmidt AG über 119,00 EUR". Who writes for several companies reads which.
std::string described(const SalesRepository& repository, const Json& document)
{
    const auto row = extract_archive_row(document, document_type(document));
    const auto title = row.doc_type == DocumentType::INVOICE ? get_invoice_variant_label_de(row.variant)
                                                             : get_doc_type_label(row.doc_type);
    const auto seller = legal_name(object_at(document, "seller"));
    const database::SQLiteStore store(repository.db_path(), {.read_only = true});
    // The seller is named only if more than one company is kept and the document has a seller
    // name.
    const bool has_several = parties::Companies(store).list_companies().size() > 1;
    // A date that can't be parsed is left out together with its "vom".
    const auto day = parse_date(row.date);
    return fmt::format("{} {}{}{} an {} über {} {}", title, row.number,
        day ? " vom " + to_german(*day) : std::string(),
        has_several && !seller.empty() ? " von " + seller : std::string(), text_or(row.customer, "—"),
        format_money(row.gross), row.currency);
}

}

Facts facts_before_status(const SalesRepository& repository, const Json& document, const std::string& to)
{
    // Only the former status is normalized. `to` is compared as given, so it has to come in
    // normalized form.
    const auto from = normalize_status(document_status(document));
    const auto type = document_type(document);
    // An order confirmation is checked once, on the step that ends editing. Cancelling it needs no
    // such check.
    if (type == DocumentType::OC && can_edit(type, from) && !can_edit(type, to)
        && to != DocumentStatus::CANCELED)
        return confirmation_facts(repository, document);
    if (from == to || type != DocumentType::INVOICE)
        return {};
    // Only the step from not issued to issued brings these facts. Moving on from one issued status
    // to another doesn't repeat them.
    auto facts = !is_issued(from) && is_issued(to) ? facts_before_issuing(repository, document) : Facts();
    if (to == DocumentStatus::ARCHIVED)
        if (const auto open = open_claim(repository, snapshot_primary_id(document)); !open.empty())
            facts.push_back(fmt::format("Auf dieser Rechnung sind noch {} offen. Archiviert verschwindet sie "
                                        "aus den offenen Posten und wird nicht mehr angemahnt. Kommt das "
                                        "Geld nicht mehr, sagen Sie es bitte Ihrem Steuerberater.",
                open));
    return facts;
}

std::string question_before_status(
    const SalesRepository& repository, Facts facts, const Json& document, const std::string& to)
{
    const auto doc_type = document_type(document);
    const auto from = normalize_status(document_status(document));
    // This holds for each document type, also for those that facts_before_status has no facts on.
    if (can_edit(doc_type, from) && !can_edit(doc_type, to))
        facts.push_back(fmt::format(
            "„{}“ lässt sich nicht rückgängig machen. Danach kann nicht mehr geändert werden:\n{}",
            get_status_label(to), described(repository, document)));
    // The warning comes after the facts given by the caller, so two entries A and B read as A,
    // blank line, B, blank line, "Fortfahren?".
    return facts.empty() ? std::string() : join(facts, "\n\n") + "\n\nFortfahren?";
}

}
