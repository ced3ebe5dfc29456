/*
 * Parses XML text into a libxml2 tree and reads names, attributes and text from its nodes.
 * `parse_xml` yields the owning document, and `xml_next` walks its elements without recursion.
 * Names and namespaces are views into the tree, so they must not be used after the document is
 * gone; attribute values and own text are copies.
 */
#include "foundation/xml.h"

#include "foundation/text.h"

#include <libxml/parser.h>

namespace orvedo {

namespace {

std::string_view view(const xmlChar* text)
{
    return text ? std::string_view(reinterpret_cast<const char*>(text)) : std::string_view();
}

struct FreeParser {
    void operator()(xmlParserCtxt* parser) const { xmlFreeParserCtxt(parser); }
};

}

XmlDocument parse_xml(std::string_view text)
{
    static const bool initialised = (xmlInitParser(), true);
    (void)initialised;
    const std::unique_ptr<xmlParserCtxt, FreeParser> parser(xmlNewParserCtxt());
    XmlDocument document(xmlCtxtReadMemory(parser.get(), text.data(), static_cast<int>(text.size()), nullptr,
        nullptr, XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING));
    if (!document || !xmlDocGetRootElement(document.get())) {
        // The error belongs to the parser context, so its message is copied into the exception
        // before `parser` is freed.
        const xmlError* error = xmlCtxtGetLastError(parser.get());
        throw XmlError(error && error->message ? trimmed(error->message) : "no XML document");
    }
    return document;
}

std::string_view xml_name(const xmlNode* element)
{
    return view(element->name);
}

std::string_view xml_namespace(const xmlNode* element)
{
    return element->ns ? view(element->ns->href) : std::string_view();
}

std::string xml_attribute(const xmlNode* element, const char* name)
{
    xmlChar* value = xmlGetNoNsProp(element, reinterpret_cast<const xmlChar*>(name));
    std::string text = trimmed(view(value));
    // libxml2 returns an allocated copy that the caller must free, here after `text` has taken its
    // content.
    xmlFree(value);
    return text;
}

std::string xml_own_text(const xmlNode* element)
{
    std::string text;
    // Comments before the first child element are passed over, and the text around them is joined.
    for (const xmlNode* child = element->children; child && child->type != XML_ELEMENT_NODE;
         child = child->next) {
        if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE)
            text += view(child->content);
    }
    return trimmed(text);
}

const xmlNode* xml_next(const xmlNode* element, const xmlNode* root)
{
    if (const xmlNode* child = xmlFirstElementChild(const_cast<xmlNode*>(element)))
        return child;
    // Climbs until an ancestor has a next sibling. In a root with b, which holds c, and then d, c
    // leads up to b and on to d. `root` is tested before its siblings are, so the walk does not
    // leave it.
    for (const xmlNode* node = element; node && node != root; node = node->parent) {
        if (const xmlNode* next = xmlNextElementSibling(const_cast<xmlNode*>(node)))
            return next;
    }
    return nullptr;
}

}
