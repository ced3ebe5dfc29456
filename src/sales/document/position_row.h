#pragma once

#include "foundation/json.h"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The rows of the positions table and their arithmetic. Amounts are doubles, rounded by round2_half_even.
namespace orvedo::sales {

struct PositionRow {
    std::string description;
    std::string unit = "Stk"; // as shown
    std::string unit_code = "C62"; // UN/ECE recommendation 20
    double unit_price = 0.0; // net
    double quantity = 1.0;
    std::optional<double> tax_rate; // percent; none when the field is empty
    std::string vat_category = "S"; // UNTDID 5305
    std::string exempt_reason;
    std::string exempt_code;
    Json line_allowances = Json::array(); // items with `amount`, `percent`, `reason` and more
    Json line_charges = Json::array();
    std::string project_ref;
    std::string period_start;
    std::string period_end;
    std::string notes;
    std::string product_code;
    // What stands in the field where it is no number. The number then counts 0, and nothing is stored or
    // printed until the text is mended.
    std::string unreadable_quantity;
    std::string unreadable_price;

    bool operator==(const PositionRow&) const = default;
};

inline constexpr std::array UNIT_VALUES{"Stk", "Stück", "Std", "Std.", "Tag", "Tg", "Nacht", "Monat", "Jahr",
    "Pauschal", "Pauschale", "Psch", "m", "m²", "m³", "kg", "km", "kWh", "l"};

// No tax: E, G, K, Z and AE.
bool is_exempt_category(std::string_view vat_category);
std::string unit_code_of(std::string_view unit_text);
std::string unit_display(std::string_view unit_text, std::string_view unit_code);

// A row from a record of its own keys, as presets and other forms hold it.
PositionRow position_from_record(const Json& record);
Json position_record(const PositionRow& row);

// A row from a line of a document; throws std::invalid_argument when its price or quantity is no number.
PositionRow position_from_line(const Json& line);
// The line of a document; numbered from 1.
Json document_line(const PositionRow& row, int line_no);
Json document_lines(std::span<const PositionRow> rows);

// Quantity times price, less allowances, plus charges.
double line_net(const PositionRow& row);
void set_vat_category(PositionRow& row, const std::string& category);

// "−10.00€ (5.0%)" for the first allowance or charge; empty without any.
std::string allowance_summary(const PositionRow& row);
std::string charge_summary(const PositionRow& row);

// True when the user has described any position: an empty table is no work to lose.
bool has_described_position(std::span<const PositionRow> rows);

// Called by nothing yet: amounts are worked out by `sales/document/invoice_calculator.h`.

// Of each line only what amounts are worked out from; a missing rate is 0.
Json get_lines_for_calculation(std::span<const PositionRow> rows);

struct LinesCheck {
    std::vector<std::string> errors; // German
    std::vector<std::string> warnings;

    bool valid() const { return errors.empty(); }
};

LinesCheck validate_lines_for_snapshot(std::span<const PositionRow> rows);

struct PositionTotals {
    struct Rate {
        double rate = 0.0;
        double net = 0.0;
        double tax = 0.0;
    };

    double subtotal_net = 0.0;
    double tax_total = 0.0;
    double total_gross = 0.0;
    std::vector<Rate> tax_breakdown;
};

PositionTotals position_totals(std::span<const PositionRow> rows);

}
