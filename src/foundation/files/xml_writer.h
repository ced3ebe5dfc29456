#pragma once

#include <memory>
#include <string>
#include <string_view>

struct _xmlBuffer;
struct _xmlTextWriter;

namespace orvedo {

// Without signs that show nothing, and with blanks for control characters.
std::string allowed_in_xml(std::string_view text);

// Writes an XML document from top to bottom:
//
//     XmlWriter xml;
//     xml.open("Invoice").name_space("", INVOICE).name_space("cbc", BASIC);
//     xml.element("cbc:ID", "RE-1");
//     xml.open("cbc:Amount").attribute("currencyID", "EUR").text("12.50").close();
//     write_file_atomic(path, xml.finish());
//
// Values are escaped, and hold only what is allowed in XML.
class XmlWriter {
public:
    enum class Layout { indented, compact };

    explicit XmlWriter(Layout layout = Layout::indented);
    ~XmlWriter();
    XmlWriter(const XmlWriter&) = delete;
    XmlWriter& operator=(const XmlWriter&) = delete;

    XmlWriter& open(const std::string& name); // with its prefix
    // These two follow `open` directly. An empty prefix names the default namespace.
    XmlWriter& name_space(const std::string& prefix, std::string_view uri);
    XmlWriter& attribute(const std::string& name, std::string_view value);
    XmlWriter& text(std::string_view text);
    XmlWriter& close();

    // Closes what is open and answers the document in UTF-8. Nothing can be written afterwards.
    std::string finish();

    // Called by nothing yet.
    // An element that holds nothing but text.
    XmlWriter& element(const std::string& name, std::string_view text);

private:
    std::unique_ptr<_xmlBuffer, void (*)(_xmlBuffer*)> buffer_;
    std::unique_ptr<_xmlTextWriter, void (*)(_xmlTextWriter*)> writer_;
};

}
