#pragma once

#include <libxml/tree.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

// Foreign XML: nothing is fetched, no entity expanded and no huge document taken.
namespace orvedo {

struct XmlError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct FreeXmlDocument {
    void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
};
using XmlDocument = std::unique_ptr<xmlDoc, FreeXmlDocument>;

// Throws XmlError with the parser's message.
XmlDocument parse_xml(std::string_view text);

std::string_view xml_name(const xmlNode* element); // without prefix
std::string_view xml_namespace(const xmlNode* element);
// An attribute's value without white space at both ends; empty when there is none.
std::string xml_attribute(const xmlNode* element, const char* name);
// The text before the first child element, trimmed.
std::string xml_own_text(const xmlNode* element);
// The next element in document order below `root`; none at the end.
const xmlNode* xml_next(const xmlNode* element, const xmlNode* root);

}
