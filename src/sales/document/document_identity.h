#pragma once

#include "foundation/json.h"

#include <string>

namespace orvedo::sales {

// By what a stored version is known.
struct DocumentIdentity {
    std::string doc_type;
    std::string doc_id;
    std::string snapshot_id;
    std::string status;

    bool is_invoice() const;
};

// Settles the snapshot's identity and writes it wherever it is read from: a row, a file or an e-invoice made
// of the snapshot must never carry the number of the document it was copied from. An empty type is taken from
// the snapshot. Throws InvalidDocument when it has no number.
DocumentIdentity write_identity(Json& snapshot, const std::string& doc_type);

}
