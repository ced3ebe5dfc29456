#pragma once

#include "foundation/files/xml.h"

#include <vector>

struct _xmlSchema;

namespace orvedo {

struct XmlSchemaFinding {
    std::string message;
    int line = 0; // 0 when unknown, as is the column
    int column = 0;
    int type = 0; // libxml2's number of the error, such as XML_SCHEMAV_ELEMENT_CONTENT

    std::string type_name() const; // "SCHEMAV_ELEMENT_CONTENT"
};

// An XSD file with all that it includes. Any number of threads may check with it at the same time.
class XmlSchema {
public:
    // Read at the first call and after the file has changed; reading takes longer than many checks. Throws
    // XmlError with the German message.
    static std::shared_ptr<const XmlSchema> load(const std::filesystem::path& xsd);

    // What is wrong, in document order; nothing for a valid document.
    std::vector<XmlSchemaFinding> check(const XmlDocument& document) const;

private:
    explicit XmlSchema(const std::filesystem::path& xsd);

    std::shared_ptr<_xmlSchema> schema_;
};

}
