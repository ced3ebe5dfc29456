/*
 * Reads the identifier of the rules an invoice follows and turns it into a name for display. The
 * reader returns the raw id; the other two functions work on that text alone and need no document.
 */
#include "einvoice/xrechnung/specification_id.h"

#include "foundation/matching.h"
#include "foundation/text.h"

namespace orvedo::einvoice {

std::string read_specification_id(const xmlDoc* invoice)
{
    const auto* root = xmlDocGetRootElement(invoice);
    // "ID" is a common name in CII, so it counts only once the guideline element has been met;
    // UBL's CustomizationID needs no such context.
    bool in_guideline = false;
    for (const auto* node = root ? xml_next(root, root) : nullptr; node; node = xml_next(node, root)) {
        const auto name = xml_name(node);
        if (name == "CustomizationID" || (in_guideline && name == "ID"))
            return xml_own_text(node);
        if (name == "GuidelineSpecifiedDocumentContextParameter")
            in_guideline = true;
        // It stands at the top: no long invoice is searched for it.
        if (name == "ExchangedDocument" || name == "AccountingSupplierParty")
            break;
    }
    return {};
}

bool is_xrechnung(std::string_view specification_id)
{
    return to_lower(specification_id).find("xrechnung") != std::string::npos;
}

std::string describe_specification(const std::string& specification_id)
{
    // The order matters, as these ids extend the EN 16931 one:
    // "…#compliant#urn:factur-x.eu:1p0:basic" becomes "Factur-X BASIC". The plain id is therefore
    // compared as a whole, last.
    static const std::regex XRECHNUNG(R"(xrechnung[_:](\d+\.\d+))", std::regex::icase);
    static const std::regex PROFILE(R"((?:factur-x\.eu:1p0|zugferd\.de:2p\d):(\w+))", std::regex::icase);
    std::smatch found;
    if (finds(specification_id, found, XRECHNUNG))
        return "XRechnung " + found.str(1);
    if (finds(specification_id, found, PROFILE))
        return "Factur-X " + to_upper(found.str(1));
    return specification_id == "urn:cen.eu:en16931:2017" ? "EN 16931" : specification_id;
}

}
