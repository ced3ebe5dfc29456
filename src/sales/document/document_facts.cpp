#include "sales/document/document_facts.h"

#include "foundation/json_access.h"
#include "sales/document/lifecycle.h"

namespace orvedo::sales {

std::string document_type(const Json& document)
{
    return normalize_doc_type(first_text(document, {"meta.doc_type", "doc.type", "doc.doc_type"}));
}

std::string document_status(const Json& document)
{
    return first_text(document, {"meta.status", "doc.status", "status"});
}

}
