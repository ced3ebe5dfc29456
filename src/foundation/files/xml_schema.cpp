#include "foundation/files/xml_schema.h"

#include "foundation/files/read_once.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

#include <fmt/format.h>
#include <libxml/xmlIO.h>
#include <libxml/xmlschemas.h>

namespace orvedo {

namespace {

using Findings = std::vector<XmlSchemaFinding>;

// Newer versions of the library hand over a constant error.
template <typename Error>
void collect(void* findings, Error* error)
{
    if (error->level >= XML_ERR_ERROR)
        static_cast<Findings*>(findings)->push_back(
            {trimmed(error->message ? error->message : ""), error->line, error->int2, error->code});
}

}

std::shared_ptr<const XmlSchema> XmlSchema::load(const std::filesystem::path& xsd)
{
    if (!is_file(xsd))
        throw XmlError("Das XML-Schema fehlt: " + from_path(xsd));
    static ReadOnce<std::shared_ptr<const XmlSchema>> loaded;
    return loaded.get(
        platform::absolute_path(xsd), [&] { return std::shared_ptr<const XmlSchema>(new XmlSchema(xsd)); });
}

XmlSchema::XmlSchema(const std::filesystem::path& xsd)
{
    // A schema names others by their address on the web; only those beside it are read.
    static const bool offline = (xmlSetExternalEntityLoader(xmlNoNetExternalEntityLoader), true);
    (void)offline;
    Findings findings;
    const std::unique_ptr<xmlSchemaParserCtxt, decltype(&xmlSchemaFreeParserCtxt)> parser(
        xmlSchemaNewParserCtxt(from_path(xsd).c_str()), xmlSchemaFreeParserCtxt);
    if (parser) {
        xmlSchemaSetParserStructuredErrors(parser.get(), collect, &findings);
        schema_.reset(xmlSchemaParse(parser.get()), xmlSchemaFree);
    }
    if (!schema_)
        throw XmlError(fmt::format("Das XML-Schema {} ist fehlerhaft: {}", from_path(xsd.filename()),
            findings.empty() ? "nicht lesbar"
                             : fmt::format("Zeile {}: {}", findings.front().line, findings.front().message)));
}

std::vector<XmlSchemaFinding> XmlSchema::check(const XmlDocument& document) const
{
    Findings findings;
    const std::unique_ptr<xmlSchemaValidCtxt, decltype(&xmlSchemaFreeValidCtxt)> run(
        xmlSchemaNewValidCtxt(schema_.get()), xmlSchemaFreeValidCtxt);
    if (!run)
        throw std::bad_alloc();
    xmlSchemaSetValidStructuredErrors(run.get(), collect, &findings);
    const int result = xmlSchemaValidateDoc(run.get(), document.get());
    if (result < 0 || (result > 0 && findings.empty()))
        throw XmlError("Die Prüfung gegen das XML-Schema ist fehlgeschlagen.");
    return findings;
}

}
