#pragma once

#include "foundation/json.h"
#include "sales/form/adjustments.h"
#include "ui/widgets/look/code_list.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

// Allowances and charges as the whole program passes them on: records with `reason_code`, `reason`, `amount`,
// `percent`, `tax_category_code`, `tax_rate` and `type`.
namespace orvedo::ui {

struct Adjustments {
    Json allowances = Json::array();
    Json charges = Json::array();
};

enum class AdjustmentKind { allowance, charge };

struct CodeLabel {
    const char* code;
    const char* label;
};

// Those that the receiver of an e-invoice knows, under the names that he reads.
CodeList reason_codes(AdjustmentKind kind);
std::span<const CodeLabel> tax_categories();
// The rates that a category allows, as texts; the first one is the usual one.
std::vector<std::string> tax_rates(const std::string& category);

inline constexpr const char* TAX_OF_POSITIONS = "Ein Prozentsatz hat die Steuersätze der Positionen.";

// One entry as its fields show it.
struct AdjustmentEntry {
    AdjustmentKind kind = AdjustmentKind::allowance;
    std::string amount;
    std::string percent;
    std::string reason;
    std::string reason_code;
    std::string tax_category = "S";
    std::string tax_rate = "19";
    Json origin = Json::object(); // further members travel with the item

    // Without amount and percentage an entry says nothing, whatever else it holds.
    bool is_blank() const;
    // It then has the tax rates of the positions, whatever stands in its own fields.
    bool is_percentage() const;
};

AdjustmentEntry new_adjustment(AdjustmentKind kind, const sales::TaxChoice& tax);
AdjustmentEntry read_adjustment(const Json& item, AdjustmentKind kind);

struct EntryFaults {
    bool reason = false; // neither text nor code
    bool rate = false;
    bool amount = false; // no number
    bool percent = false;

    bool any() const { return reason || rate || amount || percent; }
};
EntryFaults check_adjustment(const AdjustmentEntry& entry);
// The record of an entry. A number that cannot be read counts 0 and stays beside it as a text, which
// `sales::unreadable_fields` names.
Json write_adjustment(const AdjustmentEntry& entry);

}
