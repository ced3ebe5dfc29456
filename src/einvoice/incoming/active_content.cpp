/*
 * Looks through a parsed XML file for a stylesheet instruction or for XHTML and SVG elements, and
 * stops at the first one it finds.
 */
#include "einvoice/incoming/active_content.h"

#include "foundation/files/xml.h"

namespace orvedo::einvoice {

namespace {

bool is_active(std::string_view name_space)
{
    return name_space == "http://www.w3.org/1999/xhtml" || name_space == "http://www.w3.org/2000/svg";
}

}

bool may_run_scripts(const std::filesystem::path& xml)
{
    try {
        const auto document = parse_foreign_xml_file(xml);
        // Such an instruction usually stands beside the root element, so the walk below, which
        // starts at the root, would not meet it.
        for (const auto* node = document->children; node; node = node->next)
            if (node->type == XML_PI_NODE && xmlStrEqual(node->name, BAD_CAST "xml-stylesheet"))
                return true;
        const auto* root = xmlDocGetRootElement(document.get());
        for (const auto* element = root; element; element = xml_next(element, root))
            if (is_active(xml_namespace(element)))
                return true;
        return false;
    } catch (const std::exception&) {
        return true; // nobody knows what is in it
    }
}

}
