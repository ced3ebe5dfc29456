#pragma once

#include "pdf/letter/letter_language.h"
#include "pdf/render/drawing_renderer.h"

#include <map>
#include <optional>

namespace orvedo::pdf {

enum class DrawnKind { offer, order_confirmation, invoice };

struct DrawnItem {
    std::string description;
    std::string unit;
    double quantity = 0.0;
    double unit_price = 0.0;
    double total = 0.0;
};

struct DrawnSums {
    double net = 0.0;
    double tax = 0.0;
    double gross = 0.0;
};

// What a drawn letter shows, taken from a template context or from an older flat record. A context may hold
// the `letter` that the templates lay out: what only that knows is taken from there.
struct DrawnDocument {
    DrawnKind kind = DrawnKind::offer;
    std::string title;
    std::string accent; // "#RRGGBB"
    std::string currency;
    std::vector<std::pair<std::string, std::string>> facts; // label and value
    std::vector<std::string> references; // lines
    Json seller;
    Json buyer;
    std::map<double, std::vector<DrawnItem>, std::greater<>> items; // by tax rate
    std::vector<std::pair<std::string, double>> adjustments; // discounts and charges on the whole document
    DrawnSums totals; // the document's own when it has them
    std::vector<std::string> notes; // on its taxes
    std::string intro;
    std::string closing;
    std::vector<std::string> payment; // how an invoice is paid, in lines
    std::optional<double> balance; // what is left of the total after prepayments; negative: paid back
    std::string legal_note;
    std::filesystem::path logo;
    std::vector<std::string> attachments;
};

// Throws std::runtime_error for a quantity, price or rate that is no number.
DrawnDocument read_drawn_document(const Json& data, const Json& company, DrawnKind kind,
    const LetterLanguage& language, const DrawingLook& look);

DrawnSums sums_of(double rate, const std::vector<DrawnItem>& items);

}
