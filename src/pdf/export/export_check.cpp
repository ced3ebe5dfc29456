#include "pdf/export/export_check.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::pdf {

namespace {

const Logger LOG("pdf_export_check");

struct CheckLevel {
    std::string_view doc_type;
    std::string_view status;
};

constexpr CheckLevel HARD_CHECKS[] = {
    {sales::DocumentType::INVOICE, "FINAL"},
    {sales::DocumentType::INVOICE, "SENT"},
    {sales::DocumentType::INVOICE, "ARCHIVED"},
    {sales::DocumentType::OFFER, "FINAL"},
    {sales::DocumentType::OFFER, "ARCHIVED"},
    {sales::DocumentType::OC, "CONFIRMED"},
    {sales::DocumentType::OC, "FINAL"},
    {sales::DocumentType::OC, "ARCHIVED"},
};

struct RequiredText {
    std::string_view path;
    const char* finding;
};

constexpr RequiredText REQUIRED_TEXTS[] = {
    {"seller.name", "Seller: Name fehlt"},
    {"seller.street", "Seller: Straße fehlt"},
    {"seller.postcode", "Seller: PLZ fehlt"},
    {"seller.city", "Seller: Ort fehlt"},
    {"buyer.name", "Buyer: Name fehlt"},
    {"buyer.street", "Buyer: Straße fehlt"},
    {"buyer.postcode", "Buyer: PLZ fehlt"},
    {"buyer.city", "Buyer: Ort fehlt"},
};

using Findings = std::vector<std::string>;

std::string as_list(const Findings& findings)
{
    return "• " + join(findings, "\n• ");
}

Findings missing_for_final_document(const Json& snapshot)
{
    Findings findings;
    for (const auto& [path, finding] : REQUIRED_TEXTS)
        if (!flag_at(snapshot, path))
            findings.push_back(finding);
    if (!flag_at(snapshot, "lines"))
        findings.push_back("Keine Positionen vorhanden");
    if (!flag_at(snapshot, "amounts"))
        findings.push_back("Amounts fehlen (SalesLogic-Berechnung fehlgeschlagen?)");
    else if (number_at(snapshot, "amounts.total_gross") == 0) // a cancellation is below it
        findings.push_back("Gesamtbetrag ist 0");
    return findings;
}

bool has_positions(const Json& snapshot)
{
    return !list_at(snapshot, "lines").empty();
}

// Older snapshots keep their totals in another block.
double total_gross(const Json& snapshot)
{
    return number_at(snapshot, flag_at(snapshot, "amounts") ? "amounts.total_gross" : "totals.gross_amount");
}

ExportVerdict soft_check(const Json& snapshot, sales::UserPrompt* prompt)
{
    if (has_positions(snapshot))
        return {true, "Validierung erfolgreich (SOFT CHECK)"};
    if (!prompt)
        return {true, "PDF wird mit leeren Positionen erstellt (DRAFT, kein Dialog möglich)"};
    if (prompt->confirm(
            "Keine Rechnungspositionen", "Keine Rechnungspositionen vorhanden.\n\nTrotzdem PDF erzeugen?"))
        return {true, "PDF wird mit leeren Positionen erstellt (DRAFT)"};
    return {false, "PDF-Erzeugung durch Nutzer abgebrochen (keine Positionen)"};
}

ExportVerdict hard_check(
    const Json& snapshot, const std::string& doc_type, const std::string& status, sales::UserPrompt* prompt)
{
    Findings errors;
    if (!has_positions(snapshot))
        errors.push_back("Keine Rechnungspositionen vorhanden");
    const auto known = sales::DocumentLifecycleManager::get_allowed_status_values(doc_type);
    if (std::find(known.begin(), known.end(), to_upper(status)) == known.end())
        errors.push_back(fmt::format("Status-Validierung fehlgeschlagen: Unbekannter Status {}", status));
    if (!flag_at(snapshot, "buyer.name"))
        errors.push_back("Käuferdaten fehlen (customer)");
    if (total_gross(snapshot) == 0)
        errors.push_back("Gesamtbetrag fehlt oder ist 0");
    if (errors.empty())
        return {true, "Validierung erfolgreich (HARD CHECK)"};

    const auto message = "PDF-Erzeugung nicht möglich (FINAL/SENT):\n\n" + as_list(errors);
    if (prompt)
        prompt->error("Validierung fehlgeschlagen", message);
    return {false, message};
}

}

PolicyVerdict validate_export_policy(const Json& snapshot, const std::string& doc_type)
{
    const auto status = sales::normalize_status(sales::document_status(snapshot));
    const auto policy = sales::get_export_policy(doc_type, status);
    LOG.info("Export-Policy für {}/{}: {}", doc_type, status, policy);
    if (policy == "none")
        return {{true, "Export erlaubt (keine Policy)"}};
    if (policy == "soft" && status == "DRAFT")
        return {{true,
                    "Hinweis: Dokument ist noch im DRAFT-Status.\nEs wird empfohlen, das Dokument zu "
                    "finalisieren."},
            true};
    if (policy == "soft")
        return {{true, "Export erlaubt (soft policy)"}};

    const auto findings = missing_for_final_document(snapshot);
    if (findings.empty())
        return {{true, fmt::format("Export erlaubt - {} Dokument validiert", status)}};
    return {{false,
        fmt::format("Export blockiert - Dokument {} erfüllt nicht alle Anforderungen:\n\n{}", status,
            as_list(findings))}};
}

std::string_view get_validation_policy(std::string_view doc_type, std::string_view status)
{
    const auto type = to_upper(doc_type);
    const auto upper_status = to_upper(status);
    for (const auto& check : HARD_CHECKS)
        if (check.doc_type == type && check.status == upper_status)
            return "hard";
    return "soft";
}

ExportVerdict validate_document_for_export(const Json& snapshot, sales::UserPrompt* prompt)
{
    const auto doc_type = sales::document_type(snapshot);
    const auto status = text_or(sales::document_status(snapshot), "DRAFT");
    const auto policy = get_validation_policy(doc_type, status);
    LOG.info("validate_invoice_for_export: {}/{} → Policy: {}", doc_type, status, policy);
    return policy == "soft" ? soft_check(snapshot, prompt) : hard_check(snapshot, doc_type, status, prompt);
}

}
