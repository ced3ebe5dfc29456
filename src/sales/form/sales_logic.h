#pragma once

#include "sales/document/invoice_calculator.h"

#include <string>

namespace orvedo::sales {

// The business rules of a document that need neither the database nor the window.
class SalesLogic {
public:
    static constexpr const char* DEFAULT_CURRENCY = "EUR";
    static constexpr const char* DEFAULT_PROFILE = "standard";
    static constexpr const char* DEFAULT_LANG = "de";

    // The collected form, settings and parties as a business snapshot: values of the form stay, computed
    // amounts, rates and categories replace theirs.
    Json build_ui_snapshot(const Json& ui_data, const std::string& doc_type) const;

    // The `amounts` block of a snapshot.
    Json calculate_totals(
        const Json& lines, const Json& allowances = Json::array(), const Json& charges = Json::array()) const;

    static std::string generate_thread_id();
};

}
