/*
 * Builds an XML document in memory through libxml2's text writer, which appends each piece to one
 * buffer, so what is written cannot be changed later. Names go out as given, while attribute
 * values and text first pass through `allowed_in_xml`. The writing steps go through `check`, which
 * turns libxml2's negative answer into an exception. `finish` ends the document, gives up the
 * writer and copies the bytes out of the buffer.
 */
#include "foundation/files/xml_writer.h"

#include "foundation/letters.h"

#include <libxml/xmlwriter.h>
#include <stdexcept>

namespace orvedo {

namespace {

const xmlChar* as_xml(const std::string& text)
{
    return reinterpret_cast<const xmlChar*>(text.c_str());
}

void check(int written)
{
    if (written < 0)
        throw std::logic_error("XML written in an impossible order");
}

}

std::string allowed_in_xml(std::string_view text)
{
    auto result = without_hidden_signs(text);
    // The cast keeps bytes of 0x80 and above, which belong to longer UTF-8 letters, from counting
    // as negative and becoming blanks.
    for (char& letter : result)
        if (static_cast<unsigned char>(letter) < ' ' && letter != '\n' && letter != '\t' && letter != '\r')
            letter = ' ';
    return result;
}

// The writer is declared after the buffer and so destroyed before it, while the buffer it flushes
// into still exists.
XmlWriter::XmlWriter(Layout layout)
    : buffer_(xmlBufferCreate(), xmlBufferFree),
      writer_(xmlNewTextWriterMemory(buffer_.get(), 0), xmlFreeTextWriter)
{
    if (!writer_)
        throw std::bad_alloc();
    xmlBufferSetAllocationScheme(buffer_.get(), XML_BUFFER_ALLOC_DOUBLEIT);
    if (layout == Layout::indented) {
        xmlTextWriterSetIndent(writer_.get(), 1);
        xmlTextWriterSetIndentString(writer_.get(), BAD_CAST "  ");
    }
    check(xmlTextWriterStartDocument(writer_.get(), "1.0", "UTF-8", nullptr));
}

XmlWriter::~XmlWriter() = default;

XmlWriter& XmlWriter::open(const std::string& name)
{
    check(xmlTextWriterStartElement(writer_.get(), as_xml(name)));
    return *this;
}

XmlWriter& XmlWriter::name_space(const std::string& prefix, std::string_view uri)
{
    return attribute(prefix.empty() ? "xmlns" : "xmlns:" + prefix, uri);
}

XmlWriter& XmlWriter::attribute(const std::string& name, std::string_view value)
{
    // The cleaned copy is a temporary that lives to the end of this expression, long enough for
    // libxml2 to write it.
    check(xmlTextWriterWriteAttribute(writer_.get(), as_xml(name), as_xml(allowed_in_xml(value))));
    return *this;
}

XmlWriter& XmlWriter::text(std::string_view text)
{
    check(xmlTextWriterWriteString(writer_.get(), as_xml(allowed_in_xml(text))));
    return *this;
}

XmlWriter& XmlWriter::close()
{
    check(xmlTextWriterEndElement(writer_.get()));
    return *this;
}

XmlWriter& XmlWriter::element(const std::string& name, std::string_view text)
{
    return open(name).text(text).close();
}

std::string XmlWriter::finish()
{
    check(xmlTextWriterEndDocument(writer_.get()));
    writer_.reset(); // hands over what it still holds
    return {reinterpret_cast<const char*>(xmlBufferContent(buffer_.get())),
        static_cast<size_t>(xmlBufferLength(buffer_.get()))};
}

}
