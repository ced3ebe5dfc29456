#pragma once

#include "sales/form/document_source.h"

namespace orvedo::sales {

// Everything the window knows of the open document as one record, the base of a snapshot. Throws when a
// source cannot deliver its part.
Json collect_ui_data(
    const DocumentSource& source, const std::string& doc_type, const std::string& document_id);

}
