#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

namespace orvedo::finance {

// What the bank's file said of a booking beyond its own columns, as the import has kept it.
class BookingRefs {
public:
    explicit BookingRefs(const Json& transaction);

    struct Field {
        std::string caption; // "Umsatztyp:"
        std::string value;
    };

    // Exports of DKB say more than others.
    bool is_dkb() const;
    std::string profile_label() const; // "DKB CSV"; empty for other formats than CSV
    std::string bank_reference() const;
    std::string raw_iban() const; // before it was found plausible
    // Those that are filled.
    std::vector<Field> dkb_fields() const;
    std::vector<Field> others() const;

private:
    Json refs_;
};

}
