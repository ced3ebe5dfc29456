/*
 * Translates between the prefixes and the namespace URIs of UBL invoices by one fixed table, and
 * splits or joins qualified names. Both directions use the same linear search, and parsing and
 * validating share one split, so a name without a colon counts as "Invoice" for both. An unknown
 * prefix makes parsing throw, while validating answers false.
 */
#include "einvoice/xrechnung/namespaces.h"

#include <algorithm>
#include <stdexcept>

namespace orvedo::einvoice {

namespace {

constexpr std::string_view ROOT = "Invoice";
constexpr size_t ONLY_IN_SIGNED = 2;

// The order matters: the last ONLY_IN_SIGNED rows are cut off for unsigned invoices, so a
// namespace that every invoice declares belongs before "xades".
constexpr Namespace NAMESPACES[] = {
    {ROOT, "urn:oasis:names:specification:ubl:schema:xsd:Invoice-2"},
    {"cbc", "urn:oasis:names:specification:ubl:schema:xsd:CommonBasicComponents-2"},
    {"cac", "urn:oasis:names:specification:ubl:schema:xsd:CommonAggregateComponents-2"},
    {"ext", "urn:oasis:names:specification:ubl:schema:xsd:CommonExtensionComponents-2"},
    {"xsi", "http://www.w3.org/2001/XMLSchema-instance"},
    {"xades", "http://uri.etsi.org/01903/v1.3.2#"},
    {"ds", "http://www.w3.org/2000/09/xmldsig#"},
};

// The member pointer picks the column to search. The result points into the static table, so it
// stays valid.
const Namespace* find(std::string_view Namespace::*member, std::string_view wanted)
{
    const auto found = std::ranges::find(NAMESPACES, wanted, member);
    return found == std::end(NAMESPACES) ? nullptr : found;
}

// "cbc:ID" gives "cbc" and "ID". Only the first colon splits, and both parts are views into the
// caller's string.
std::pair<std::string_view, std::string_view> split_qname(std::string_view qname)
{
    const auto colon = qname.find(':');
    return colon == std::string_view::npos ? std::pair(ROOT, qname)
                                           : std::pair(qname.substr(0, colon), qname.substr(colon + 1));
}

}

std::span<const Namespace> invoice_namespaces(bool is_signed)
{
    return std::span(NAMESPACES).first(std::size(NAMESPACES) - (is_signed ? 0 : ONLY_IN_SIGNED));
}

std::string get_namespace_for_prefix(std::string_view prefix)
{
    if (const auto* known = find(&Namespace::prefix, prefix))
        return std::string(known->uri);
    throw std::out_of_range("Unbekannter Namespace-Prefix: " + std::string(prefix));
}

std::string get_prefix_for_namespace(std::string_view uri)
{
    if (const auto* known = find(&Namespace::uri, uri))
        return std::string(known->prefix);
    throw std::out_of_range("Unbekannter Namespace: " + std::string(uri));
}

std::pair<std::string, std::string> parse_qname(std::string_view qname)
{
    const auto [prefix, local_name] = split_qname(qname);
    return {get_namespace_for_prefix(prefix), std::string(local_name)};
}

std::string create_qname(std::string_view prefix, std::string_view local_name)
{
    // The prefix is taken as given, without a look into the table.
    const auto colon = prefix.empty() || prefix == ROOT ? "" : std::string(prefix) + ":";
    return colon + std::string(local_name);
}

bool validate_qname(std::string_view qname)
{
    return find(&Namespace::prefix, split_qname(qname).first) != nullptr;
}

}
