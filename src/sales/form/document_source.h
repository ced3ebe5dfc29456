#pragma once

#include "foundation/json.h"

namespace orvedo::sales {

// Where the snapshot builder gets its data. The editor, the master data and the settings implement it; tests
// use plain records. Each operation answers a fresh record and throws when it cannot: the build then fails
// as a whole, since half a document must never be stored.
class DocumentSource {
public:
    virtual ~DocumentSource() = default;

    virtual Json export_document_data() const = 0; // the editor's form, positions included
    virtual Json export_allowances_charges() const = 0; // `allowances` and `charges` of the whole document
    virtual Json export_masterdata() const = 0; // `seller`, `buyer` and `payment`
    virtual Json export_settings_to_dict() const = 0;
};

}
