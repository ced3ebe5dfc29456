/*
 * Warns before an invoice is locked, if its customer is likely to want an e-invoice that it could
 * not become. First the installed rules and the buyer's data decide whether an e-invoice is
 * expected at all; if not, nothing is said. Then the document is checked, and errors that can no
 * longer be mended afterwards are listed. Only when there are none does the text turn to
 * attachments that would stay outside the XML.
 */
#include "einvoice/outgoing/before_issuing.h"

#include "einvoice/bundles/reference.h"
#include "einvoice/mapping/document_values.h"
#include "einvoice/outgoing/advice.h"
#include "einvoice/outgoing/output_run.h"
#include "einvoice/zugferd/pack_store.h"
#include "foundation/json_access.h"
#include "foundation/letters.h"
#include "foundation/text.h"
#include "sales/document/lifecycle.h"
#include "sales/files/artifact_store.h"
#include "sales/form/form_load.h"
#include "sales/rules/final_check.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <set>

namespace orvedo::einvoice {

namespace {

constexpr std::string_view NO_DUE_DATE = "BR-CO-25";
constexpr std::string_view NO_ACCOUNT = "BR-61";

// The question says it in its own words.
bool is_said(const Finding& finding, const Json& invoice)
{
    // A missing due date is dropped in any case, a missing account only when `fault_of_account`
    // has something to say about it, too.
    return finding.rule == NO_DUE_DATE
        || (finding.rule == NO_ACCOUNT && !sales::fault_of_account(invoice).empty());
}

struct InstalledRules {
    bool xrechnung = false;
    bool zugferd = false;
};

InstalledRules installed_rules()
{
    InstalledRules rules;
    // Each look-up has its own try block, so that a failure of one leaves the answer of the other.
    // A flag that stays false means that these rules cannot be used.
    try {
        rules.xrechnung = !find_active_bundle().empty();
    } catch (const std::exception&) {
        // None is active.
    }
    try {
        rules.zugferd = ZugferdPackManager().get_active_pack().has_value();
    } catch (const std::exception&) {
        // It cannot be used.
    }
    return rules;
}

// The customer's own, or one that was typed into this invoice alone.
bool has_leitweg_id(const Json& invoice)
{
    // The two ids carry a scheme that helps to tell their kind. The reference is free text without
    // one, so it goes through `is_checked_leitweg_id` instead.
    const auto& buyer = object_at(invoice, "buyer");
    return sales::is_leitweg_id(text_at(buyer, "global_id"), text_at(buyer, "global_id_scheme"))
        || sales::is_leitweg_id(text_at(buyer, "endpoint_id"), text_at(buyer, "endpoint_scheme"))
        || is_checked_leitweg_id(compact(text_at(invoice, "reference.buyer_reference")));
}

bool has_other_address(const Json& buyer)
{
    // An electronic address that only repeats one of the buyer's mail addresses, whatever its
    // case, is no sign that e-invoices are expected.
    const auto address = trimmed_at(buyer, "endpoint_id");
    return !address.empty()
        && std::ranges::none_of(std::array{"email", "contact_email"},
            [&](const char* mail) { return equals_ignoring_case(address, trimmed_at(buyer, mail)); });
}

bool is_german_business(const Json& buyer)
{
    return !trimmed_at(buyer, "vat_id").empty() && country_code(text_at(buyer, "country_code")) == "DE";
}

std::vector<sales::ArchiveRow> invoices_to(const sales::SalesRepository& repository, const Json& buyer)
{
    const auto number = trimmed_at(buyer, "customer_number");
    const auto name = trimmed_at(buyer, "name");
    // With a customer number, the repository selects the rows. Without one, they are narrowed here
    // by the buyer's name, ignoring case.
    auto rows = repository.list_invoices_for_archive_strict({.customer_number = number});
    if (number.empty())
        std::erase_if(
            rows, [&](const sales::ArchiveRow& row) { return !equals_ignoring_case(row.customer, name); });
    return rows;
}

bool got_einvoice_before(const sales::SalesRepository& repository, const Json& buyer)
{
    std::vector<std::string> versions;
    for (const auto& row : invoices_to(repository, buyer))
        versions.push_back(row.snapshot_id);
    // One call fetches the flags of all versions. Any kind of e-invoice file on a single one is
    // enough.
    return std::ranges::any_of(sales::get_artifact_flags(versions), [](const auto& version) {
        const auto& files = version.second;
        return files.xml || files.zugferd_xml || files.zugferd_hybrid_pdf;
    });
}

bool expects_einvoice(
    const sales::SalesRepository& repository, const Json& invoice, const InstalledRules& rules)
{
    const auto& buyer = object_at(invoice, "buyer");
    // A Leitweg-ID is enough by itself; the weaker signs count only where rules are installed. The
    // history comes last because it reads the other invoices, and `||` skips it once a sign is
    // found.
    return has_leitweg_id(invoice)
        || ((rules.xrechnung || rules.zugferd)
            && (has_other_address(buyer) || is_german_business(buyer)
                || got_einvoice_before(repository, buyer)));
}

// What was attached in the editor lies beside the XML, unless it was uploaded for it, too.
std::set<std::string> files_beside(const Json& invoice)
{
    std::set<std::string> beside, inside;
    for (const auto& item : list_at(invoice, "attachments.items"))
        if (!sales::is_web_address(item))
            (flag_at(item, sales::EMBED_IN_XML) ? inside : beside)
                .insert(text_at(sales::normalize_attachment_item(item), "filename"));
    // A name that occurs both with and without the flag is inside the XML and need not be
    // mentioned.
    std::erase_if(beside, [&](const std::string& name) { return inside.contains(name); });
    return beside;
}

// "Stunden 2026-03.pdf" is the file of each month.
std::string without_digits(std::string name)
{
    // The March and April files both become "Stunden -.pdf" and compare as equal.
    std::erase_if(name, is_digit);
    return name;
}

// The portals of authorities take the XML alone. Who leaves the same file outside each month knows it.
std::string files_left_outside(const sales::SalesRepository& repository, const Json& invoice)
{
    auto files = files_beside(invoice);
    if (files.empty() || !has_leitweg_id(invoice))
        return {};
    // Only the latest issued invoice to this buyer is the yardstick: drafts are removed first,
    // since nobody has sent them. A file whose name without digits was already outside there is
    // not mentioned again.
    auto rows = invoices_to(repository, object_at(invoice, "buyer"));
    std::erase_if(rows, [](const sales::ArchiveRow& row) { return !sales::is_issued(row.status); });
    const auto last = std::ranges::max_element(rows, {}, &sales::ArchiveRow::date);
    if (last != rows.end())
        for (const auto& known :
            files_beside(repository.load_document(sales::DocumentType::INVOICE, last->id).value_or(Json())))
            std::erase_if(files,
                [&](const std::string& name) { return without_digits(name) == without_digits(known); });
    return files.empty()
        ? std::string()
        : fmt::format("Angehängt, aber nicht in der E-Rechnung: {}. Das Portal einer Behörde bekommt nur, "
                      "was unter „E-Rechnung“, „Anhänge“ hochgeladen ist.",
            fmt::join(files, ", "));
}

}

std::string einvoice_fact_before_issuing(const sales::SalesRepository& repository, const Json& invoice)
{
    const auto rules = installed_rules();
    if (!expects_einvoice(repository, invoice, rules))
        return {};
    // XRechnung is stricter and needs no installed rules.
    const bool only_zugferd = rules.zugferd && !rules.xrechnung;
    // The EN16931 profile is checked only where ZUGFeRD rules alone are installed. With both kinds
    // or neither, the default options apply.
    const auto findings = only_zugferd
        ? check_document(invoice, {.kind = OutputKind::zugferd_xml, .profile = "EN16931"})
        : check_document(invoice, {});
    std::vector<std::string> faults;
    // What the question already says, and what can be entered after issuing, is no reason to hold
    // the invoice back.
    for (const auto& finding : findings)
        if (finding.severity == Severity::error && !is_said(finding, invoice)
            && !can_be_added(finding, invoice))
            faults.push_back(finding.message);
    if (faults.empty())
        return files_left_outside(repository, invoice);
    // A single fault continues the sentence; two or more stand below it as a list, one to a line.
    const auto list = faults.size() == 1 ? " " + faults.front() + " " : "\n• " + join(faults, "\n• ") + "\n";
    return fmt::format("Als E-Rechnung lässt sich diese Rechnung so nicht schreiben:{}Nach „Final“ ist das "
                       "nicht mehr zu ändern.",
        list);
}

}
