#pragma once

#include <filesystem>
#include <libxml/tree.h>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

// Nothing is fetched, and no entity expanded.
namespace orvedo {

struct XmlError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct FreeXmlDocument {
    void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
};
using XmlDocument = std::unique_ptr<xmlDoc, FreeXmlDocument>;

// For XML of our own making. Throws XmlError with the parser's message.
XmlDocument parse_xml(std::string_view text);

struct ForeignXmlError : XmlError {
    enum class Reason { unreadable, too_large, document_type, damaged };

    ForeignXmlError(Reason why, const std::string& message, int at_line = 0)
        : XmlError(message), reason(why), line(at_line)
    {
    }

    Reason reason;
    int line; // where it is damaged; 0 when unknown
};

constexpr size_t FOREIGN_XML_LIMIT = 50 * 1024 * 1024;

// For XML from outside, before anything else reads it: refuses a document type declaration, through which a
// file could read others or grow without end. Throws ForeignXmlError with the German message for the user.
XmlDocument parse_foreign_xml(std::string_view bytes, size_t limit = FOREIGN_XML_LIMIT);
XmlDocument parse_foreign_xml_file(const std::filesystem::path& path, size_t limit = FOREIGN_XML_LIMIT);

std::string_view xml_name(const xmlNode* element); // without prefix
std::string_view xml_namespace(const xmlNode* element);
// An attribute's value without white space at both ends; empty when there is none.
std::string xml_attribute(const xmlNode* element, const char* name, const char* name_space = nullptr);
// The text before the first child element, trimmed.
std::string xml_own_text(const xmlNode* element);
// All text of an element and of those in it, or of an attribute, with single blanks.
std::string xml_whole_text(const xmlNode* node);
// The next element in document order below `root`; none at the end.
const xmlNode* xml_next(const xmlNode* element, const xmlNode* root);

// For text and attribute values of HTML and XML.
std::string escape_html(std::string_view text);

}
