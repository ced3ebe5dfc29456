#pragma once

// Called by nothing yet: the program writes XML by `einvoice/xrechnung/generator.h`.

#include <span>
#include <string>
#include <string_view>
#include <utility>

// The namespaces of UBL invoices and the prefixes that stand for them.
namespace orvedo::einvoice {

struct Namespace {
    std::string_view prefix; // "Invoice" is written without one
    std::string_view uri;
};

// What every invoice declares; signed ones need two more.
std::span<const Namespace> invoice_namespaces(bool is_signed = false);

// Both throw std::out_of_range for what no invoice uses.
std::string get_namespace_for_prefix(std::string_view prefix);
std::string get_prefix_for_namespace(std::string_view uri);

// Namespace and local name of "cbc:ID".
std::pair<std::string, std::string> parse_qname(std::string_view qname);
std::string create_qname(std::string_view prefix, std::string_view local_name);
bool validate_qname(std::string_view qname);

}
