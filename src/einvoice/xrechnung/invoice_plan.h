#pragma once

// Called by nothing yet: the program writes XML by `einvoice/xrechnung/generator.h`.

#include "einvoice/xrechnung/compiled_plan.h"
#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

// Invoices written by a plan, a tree that says of each element where its value comes from. The table of terms
// writes all that leaves the program; plans serve those who try a mapping of their own.
namespace orvedo::einvoice {

enum class SourceType { static_value, path, none };

struct AttributeRule {
    std::string name;
    SourceType source_type = SourceType::static_value;
    std::string source_value;
    bool required = true;
    std::string default_value;

    bool operator==(const AttributeRule&) const = default;
};

struct PlanElement {
    std::string qname; // "cbc:ID"
    SourceType source_type = SourceType::path;
    std::string source_pointer; // "invoice.Invoicenumber", "$line.Itemname"
    std::string static_value;
    std::string repeat_source; // a list; empty: the element stands once
    std::string item_name = "item"; // under which each entry of the list is known
    std::string occurs = "0..1"; // "1..1", "0..n" or "1..n"
    std::vector<AttributeRule> attributes;
    std::vector<PlanElement> children;
    std::string description;
    std::string bt_reference;

    bool is_required() const { return occurs.starts_with("1"); }
    bool allows_multiple() const { return occurs.ends_with("n"); }
    bool operator==(const PlanElement&) const = default;
};

struct InvoicePlan {
    std::string version = "1.0";
    std::string bundle_version = "3.0.2";
    std::string root_element = "Invoice";
    std::string root_namespace = "urn:oasis:names:specification:ubl:schema:xsd:Invoice-2";
    std::vector<PlanElement> elements;
    std::string description;
    std::string created_at;

    bool operator==(const InvoicePlan&) const = default;
};

// Reads the current form and that of the first plans. Throws std::runtime_error for anything else.
InvoicePlan parse_plan(const Json& plan);
Json to_json(const InvoicePlan& plan);

// What becomes of an attribute whose element no other term has made.
enum class LoneAttributes { left_out, with_element };
// Every target of the compiled plan as an element, below the containers of its path.
InvoicePlan to_invoice_plan(const CompiledPlan& plan, Syntax syntax = Syntax::UBL,
    LoneAttributes attributes = LoneAttributes::left_out);

struct RequiredElementMissingError : std::runtime_error {
    RequiredElementMissingError(const std::string& message, const PlanElement& element);
    Json to_dict() const;

    std::string qname;
    std::string bt_reference;
    std::string source_pointer;
    std::string occurs;
};

// A list that must have entries has none.
struct RepeatArrayMissingError : std::runtime_error {
    RepeatArrayMissingError(const std::string& message, const PlanElement& element);
    Json to_dict() const;

    std::string qname;
    std::string array_source;
    std::string occurs;
};

// An optional block that was left out, or one entry of a list.
struct SkippedOptional {
    std::string qname;
    std::string reason; // "empty_optional_aggregate"
    std::string bt_reference;
    std::optional<size_t> item_index;
};

// The record's JSON as UBL. Throws one of the errors above when something required is empty, an optional
// block with half of what it needs included; within another optional block, that one is left out as a whole.
std::string write_by_plan(
    const InvoicePlan& plan, const Json& record, std::vector<SkippedOptional>* skipped_optionals = nullptr);

}
