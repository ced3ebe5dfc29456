/*
 * Strips an SVG of references to anything outside it and returns the root element as text.
 * self_contained_svg parses the picture, cleans the root's attributes and then walks the tree,
 * where is_allowed decides on nodes and clean_attributes on what the remaining elements carry.
 */
#include "pdf/letter/svg_picture.h"

#include "foundation/files/xml.h"
#include "foundation/text.h"

#include <algorithm>

namespace orvedo::pdf {

namespace {

// SVG as inlined data is not in this list, because such a picture could hold references of its own
// that nobody checks here.
constexpr std::string_view OWN_PICTURES[] = {"data:image/png", "data:image/jpeg", "data:image/gif"};

// "#shade" and inlined pictures of the listed kinds pass; "photo.png" and an empty target do not.
bool is_own_target(const std::string& target)
{
    const auto text = to_lower(trimmed(target));
    return text.starts_with('#')
        || std::ranges::any_of(OWN_PICTURES, [&](std::string_view start) { return text.starts_with(start); });
}

// Style rules reach outside by url(…) and @import; an escaped letter may hide either.
bool has_outside_reference(const std::string& style)
{
    const auto text = to_lower(style);
    if (text.find('\\') != std::string::npos || text.find("@import") != std::string::npos)
        return true;
    for (auto at = text.find("url("); at != std::string::npos; at = text.find("url(", at + 1)) {
        // Blanks and quotes before the target are skipped, so url( '#a' ) is judged by "#a'". An
        // url( with nothing after it counts as outside.
        const auto target = text.find_first_not_of(" \t\r\n'\"", at + 4);
        if (target == std::string::npos || !is_own_target(text.substr(target)))
            return true;
    }
    return false;
}

void clean_attributes(xmlNode* element)
{
    for (auto* attribute = element->properties; attribute;) {
        // xmlRemoveProp frees the attribute, so its successor is read first.
        auto* next = attribute->next;
        const auto value = xml_whole_text(reinterpret_cast<const xmlNode*>(attribute));
        const std::string_view name = reinterpret_cast<const char*>(attribute->name);
        // libxml2 keeps a declared prefix apart from the name, so xlink:href is caught as "href"
        // too. Other attributes, such as style or fill, are searched like style rules.
        if (name == "href" || name == "src" ? !is_own_target(value) : has_outside_reference(value))
            xmlRemoveProp(attribute);
        attribute = next;
    }
}

bool is_allowed(const xmlNode* node)
{
    if (node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE)
        return true;
    // Comments, processing instructions and entity references are dropped here.
    if (node->type != XML_ELEMENT_NODE)
        return false;
    const auto name = xml_name(node);
    return name != "script" && name != "foreignObject"
        && (name != "style" || !has_outside_reference(xml_whole_text(node)));
}

void clean_children(xmlNode* parent)
{
    for (auto* child = parent->children; child;) {
        auto* next = child->next;
        if (!is_allowed(child)) {
            // xmlFreeNode does not detach a node from its parent, so unlinking has to come first.
            xmlUnlinkNode(child);
            xmlFreeNode(child);
        } else if (child->type == XML_ELEMENT_NODE) {
            clean_attributes(child);
            clean_children(child);
        }
        child = next;
    }
}

}

std::string self_contained_svg(std::string_view svg)
{
    const auto document = parse_xml(svg);
    if (document->intSubset)
        throw XmlError("a picture with a document type declaration is not read");
    auto* root = xmlDocGetRootElement(document.get());
    // clean_children looks only at what lies below its argument, so the root's own attributes need
    // this call.
    clean_attributes(root);
    clean_children(root);

    xmlBuffer* buffer = xmlBufferCreate();
    xmlNodeDump(buffer, document.get(), root, 0, 0); // style sheets before the root stay behind
    std::string text = reinterpret_cast<const char*>(xmlBufferContent(buffer));
    xmlBufferFree(buffer);
    return text;
}

}
