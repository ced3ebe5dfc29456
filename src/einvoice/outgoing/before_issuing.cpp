#include "einvoice/outgoing/before_issuing.h"

#include "einvoice/bundles/reference.h"
#include "einvoice/mapping/document_values.h"
#include "einvoice/outgoing/advice.h"
#include "einvoice/outgoing/output_run.h"
#include "einvoice/zugferd/pack_store.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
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

bool has_leitweg_id(const Json& buyer)
{
    return sales::is_leitweg_id(text_at(buyer, "global_id"), text_at(buyer, "global_id_scheme"))
        || sales::is_leitweg_id(text_at(buyer, "endpoint_id"), text_at(buyer, "endpoint_scheme"));
}

bool has_other_address(const Json& buyer)
{
    const auto address = trimmed_at(buyer, "endpoint_id");
    return !address.empty()
        && std::ranges::none_of(std::array{"email", "contact_email"},
            [&](const char* mail) { return equals_ignoring_case(address, trimmed_at(buyer, mail)); });
}

bool is_german_business(const Json& buyer)
{
    return !trimmed_at(buyer, "vat_id").empty() && country_code(text_at(buyer, "country_code")) == "DE";
}

bool got_einvoice_before(const sales::SalesRepository& repository, const Json& buyer)
{
    const auto number = trimmed_at(buyer, "customer_number");
    const auto name = trimmed_at(buyer, "name");
    std::vector<std::string> versions;
    for (const auto& row : repository.list_invoices_for_archive_strict({.customer_number = number}))
        if (!number.empty() || equals_ignoring_case(row.customer, name))
            versions.push_back(row.snapshot_id);
    return std::ranges::any_of(sales::get_artifact_flags(versions), [](const auto& version) {
        const auto& files = version.second;
        return files.xml || files.zugferd_xml || files.zugferd_hybrid_pdf;
    });
}

bool expects_einvoice(
    const sales::SalesRepository& repository, const Json& buyer, const InstalledRules& rules)
{
    return has_leitweg_id(buyer)
        || ((rules.xrechnung || rules.zugferd)
            && (has_other_address(buyer) || is_german_business(buyer)
                || got_einvoice_before(repository, buyer)));
}

// What was attached in the editor lies beside the XML. A portal of authorities takes the XML alone.
std::string files_left_outside(const Json& invoice)
{
    std::vector<std::string> outside;
    std::set<std::string> inside;
    for (const auto& item : list_at(invoice, "attachments.items")) {
        const auto name = text_at(sales::normalize_attachment_item(item), "filename");
        if (flag_at(item, sales::EMBED_IN_XML))
            inside.insert(name);
        else if (!sales::is_web_address(item))
            outside.push_back(name);
    }
    std::erase_if(outside, [&](const std::string& name) { return inside.contains(name); });
    return outside.empty() || !has_leitweg_id(object_at(invoice, "buyer"))
        ? std::string()
        : fmt::format(
            "Angehängt, aber nicht in der E-Rechnung: {}. Das Portal einer Behörde bekommt nur, was "
            "unter „E-Rechnung“, „Anhänge“ hochgeladen ist.",
            join(outside, ", "));
}

}

std::string einvoice_fact_before_issuing(const sales::SalesRepository& repository, const Json& invoice)
{
    const auto rules = installed_rules();
    if (!expects_einvoice(repository, object_at(invoice, "buyer"), rules))
        return {};
    // XRechnung is stricter and needs no installed rules.
    const bool only_zugferd = rules.zugferd && !rules.xrechnung;
    const auto findings = only_zugferd
        ? check_document(invoice, {.kind = OutputKind::zugferd_xml, .profile = "EN16931"})
        : check_document(invoice, {});
    std::vector<std::string> faults;
    for (const auto& finding : findings)
        if (finding.severity == Severity::error && !is_said(finding, invoice)
            && !can_be_added(finding, invoice))
            faults.push_back(finding.message);
    if (faults.empty())
        return files_left_outside(invoice);
    const auto list = faults.size() == 1 ? " " + faults.front() + " " : "\n• " + join(faults, "\n• ") + "\n";
    return fmt::format("Als E-Rechnung lässt sich diese Rechnung so nicht schreiben:{}Nach „Final“ ist das "
                       "nicht mehr zu ändern.",
        list);
}

}
